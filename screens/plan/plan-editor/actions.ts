/*
 * Wraps the plan editor's commands to the product, each a single call of product.act whose result
 * goes back to the caller. The place given with a command decides where its outcome is kept, so
 * commands with the same place share one.
 */
import type { ExecutionPolicy, TitleSource } from '../../../contract/product-plan.ts';
import { PLAN_PLACE } from '../generate-plan.ts';
import type { OpenProduct } from '../open-product/index.ts';

export function readRules(product: OpenProduct) {
  return product.act(
    'sop.preparation_category_rules',
    { force_refresh: true },
    { place: PLAN_PLACE, work: '正在读取平台的类目规则' },
  );
}

export function savePolicy(product: OpenProduct, execution_policy: ExecutionPolicy) {
  return product.act(
    'sop.preparation_plan_policy_save',
    { execution_policy },
    { place: 'execution_policy', saves: ['execution_policy'] },
  );
}

export function checkPlan(product: OpenProduct) {
  return product.act('sop.preparation_plan_readiness_check', {}, { place: PLAN_PLACE });
}

/** Since the program was started. */
let titleRequests = 0;
const TITLE_WISH = '根据已确认商品事实重新拟一个30字标题';

/** Asks a model for another title. The same request would get the same one again. */
export function proposeTitle(product: OpenProduct) {
  // Counted before the command is sent, so a failed request uses up its number too.
  titleRequests += 1;
  // A blank instruction is trimmed to nothing and gives way to the standard wish. The first
  // request then ends in 第1次, the next in 第2次.
  const wish = product.state().unsaved.instruction?.trim() || TITLE_WISH;
  return product.act(
    'sop.preparation_plan_generate',
    { scope: 'title', content: `${wish}；标题建议第${titleRequests}次` },
    { place: 'final_title', work: '正在生成标题', saves: ['final_title'] },
  );
}

export function saveTitle(product: OpenProduct, title: string, source: TitleSource) {
  return product.act(
    'sop.preparation_plan_title_set',
    { title, source },
    { place: 'final_title', saves: ['final_title'] },
  );
}
