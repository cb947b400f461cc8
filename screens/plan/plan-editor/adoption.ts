import type { JobView } from '../../../contract/jobs.ts';
import { ask } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { settleTyping } from '../../kit/typed-text.ts';
import type { ActionOptions, OpenProduct } from '../open-product/index.ts';
import { PLACES } from './actions.ts';
import { isOrderedElsewhere, type PlanFacts, planFacts } from './plan-facts.ts';

/** Why the plan can't be adopted yet. Undefined when it can. */
export function whyNotAdopted({
  isPolicyChanged,
  preview,
  blocking,
  openHits,
  isTitleChanged,
}: PlanFacts): string | undefined {
  if (isPolicyChanged) return '先保存“图片与发布”的设置';
  if (!preview) return '先检查方案';
  if (blocking.length > 0) return `还有 ${blocking.length} 项要处理`;
  if (openHits.length > 0) return `还有 ${openHits.length} 处违禁词要确认`;
  return isTitleChanged ? '先保存最终标题' : undefined;
}

/** With `goes_on`, images are made and the listing gets its publish tasks, as the seller has decided for the plan. */
export async function adopt(
  product: OpenProduct,
  { goes_on }: { goes_on: boolean },
): Promise<JobView | undefined> {
  settleTyping();
  const { job, unsaved } = product.state();
  if (!job) return undefined;
  // The seller may have typed something just before the click.
  const facts = planFacts({ job, unsaved }, true);
  const reason = whyNotAdopted(facts);
  if (reason) {
    product.tell(PLACES.step, { kind: 'warning', text: reason });
    return undefined;
  }

  const { policy, confirmedHits: confirmed_rule_hits } = facts;
  const options: ActionOptions = { place: PLACES.step, work: '正在采用方案', saves: ['rule_hits'] };
  const view = isOrderedElsewhere(policy)
    ? await product.act('sop.preparation_listing_prepare', { confirmed_rule_hits }, options)
    : await product.act(
        'sop.preparation_plan_adopt',
        { confirmed_rule_hits, execution_policy: policy, ...(!goes_on && { defer_production: true }) },
        options,
      );
  if (!view) await followFailure(product);
  const { image_auto_start: start } = view ?? {};
  if (start && 'error' in start) {
    const text = `方案已采用，图片生产未启动：${userErrorText(start.error)}`;
    product.tell(PLACES.step, { kind: 'warning', text });
  }
  return view;
}

/** What follows on an adoption can fail, and the plan stays adopted. The listing's progress shows why it didn't go on. */
async function followFailure(product: OpenProduct): Promise<void> {
  await product.read();
  const { state, error } = product.state().job?.preparation.operation_plan ?? {};
  if (state === '已采用方案' && error) product.tell(PLACES.step, null);
}

export async function continueListing(product: OpenProduct): Promise<void> {
  const options = { place: PLACES.step, work: '正在继续上架' };
  if (!(await product.act('sop.preparation_plan_continue', {}, options))) await followFailure(product);
}

/** Makes the draft as it is now the adopted plan. Nothing is made or listed yet. */
export async function adoptAgain(product: OpenProduct, changes: number): Promise<void> {
  const agreed = await ask({
    title: '按现在的商品重新采用方案',
    content: `采用后的 ${changes} 处改动会进入新的一版方案。采用后再继续上架。`,
    okText: '重新采用',
    cancelText: '返回',
  });
  if (!agreed) return;
  const { adopted_rule_hits = [] } = product.state().job?.preparation.operation_plan ?? {};
  const confirmed_rule_hits = adopted_rule_hits.map(({ id }) => id);
  await product.act(
    'sop.preparation_plan_adopt',
    { confirmed_rule_hits, defer_production: true },
    { place: PLACES.step, work: '正在重新采用方案' },
  );
}
