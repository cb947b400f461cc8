import type { TitleSource } from '../../../contract/product-plan.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { PLAN_INSTRUCTION } from '../plan-steps.ts';
import { productInstructionScope } from '../shared.ts';
import type { PlanFacts } from './plan-facts.ts';

/** Where the page shows how each action has ended. */
export const PLACES = {
  /** The steps that bring the plan nearer to the stores. Only the last one is of interest. */
  step: 'editor.step',
  strategy: 'editor.strategy',
  title: 'editor.title',
  hero: 'editor.hero',
} as const;

/** Has the plan proposed anew, or the part of it that the seller's wish is about. */
export function generate(product: OpenProduct, wish: string, { plan }: Pick<PlanFacts, 'plan'>) {
  const isNew = product.state().job?.preparation.operation_plan === undefined;
  return product.act(
    'sop.preparation_plan_generate',
    {
      content: wish.trim() ? wish : PLAN_INSTRUCTION,
      scope: plan ? productInstructionScope(wish) : 'full',
      unified_image_system: true,
      // The texts of the first plan fill the draft.
      ...(isNew && { product_plan_mode: true, image_content_version: 2 }),
    },
    { place: PLACES.step, work: '正在生成商品方案', saves: ['instruction'] },
  );
}

export function readRules(product: OpenProduct) {
  return product.act(
    'sop.preparation_category_rules',
    { force_refresh: true },
    { place: PLACES.step, work: '正在读取平台的类目规则' },
  );
}

export function savePolicy(product: OpenProduct, { policy }: Pick<PlanFacts, 'policy'>) {
  return product.act(
    'sop.preparation_plan_policy_save',
    { execution_policy: policy },
    { place: PLACES.step, saves: ['execution_policy'] },
  );
}

export function checkPlan(product: OpenProduct) {
  return product.act('sop.preparation_plan_readiness_check', {}, { place: PLACES.step });
}

/** Since the program was started. */
let titleRequests = 0;
const TITLE_WISH = '根据已确认商品事实重新拟一个30字标题';

/** Asks a model for another title. The same request would get the same one again. */
export function proposeTitle(product: OpenProduct) {
  titleRequests += 1;
  const wish = product.state().unsaved.instruction?.trim() || TITLE_WISH;
  return product.act(
    'sop.preparation_plan_generate',
    { scope: 'title', content: `${wish}；标题建议第${titleRequests}次` },
    { place: PLACES.title, work: '正在生成标题', saves: ['final_title'] },
  );
}

export function saveTitle(product: OpenProduct, title: string, source: TitleSource) {
  return product.act(
    'sop.preparation_plan_title_set',
    { title, source },
    { place: PLACES.title, saves: ['final_title'] },
  );
}
