import { asList } from '../../../../contract/payload.ts';
import { createRegistry, storeIds } from '../../../../images/local/sop-store-style.ts';
import { isAdopted } from '../../../../images/plans/planned-product.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { verifySkus } from '../../../plan/current-skus.ts';
import { assertCurrent } from '../../../plan/p6-product-plan-dependencies.ts';
import {
  blockingRuleHits,
  copyInfo,
  productPlanCompletion,
  validate,
} from '../../../plan/sop-product-plan/index.ts';
import { nameWords } from '../../adopted-copy.ts';
import { same } from '../../digests.ts';
import { judgeTitle } from '../../title-check.ts';
import type { Adoption } from './adoption.ts';
import { requireNone } from './readiness.ts';

/** What an adoption refuses. */

export function areImagesCurrent({ product, plan }: Adoption): void {
  assertCurrent(product, plan);
}

/** The images must be those that the seller has just finished in the image workbench. */
export function areImagesFinished({ record, product, plan }: Adoption): void {
  const { state, image_draft } = record;
  const isFinished =
    state === '待审核方案' &&
    image_draft?.state === 'promoted' &&
    plan.image_draft_version_id === image_draft.version_id &&
    same(plan.images?.map(({ id }) => id).sort(), image_draft.images.map(({ id }) => id).sort());
  if (!isFinished) throw refuse('图片规划刚刚有改动，请到“商品图片”看一下，再开始做图');
  validate(plan, product, { image_only: true });
}

/** The plan may have got its style for other stores. */
export function isStyleCurrent({ services: { root }, product, plan: { style_profiles } }: Adoption): void {
  if (style_profiles) createRegistry({ root }).resolve(storeIds(product.form), style_profiles);
}

/** What is paid and delivered must be what the seller has seen in the plan. */
export function areSkusCurrent({ record, product }: Adoption): void {
  verifySkus(record.proposed, product);
}

/** The names of a plan whose images were adopted can't be chosen anew, so its rules may have expired. */
export function areSpecNamesAllowed({ record, plan, product }: Adoption): void {
  verifySkus(plan, product, { requireRule: !isAdopted(record) });
}

export async function areTextsComplete({ work, services, product: { form } }: Adoption): Promise<void> {
  const { job, draft, persist } = work;
  const { preparation } = job;
  const title = preparation.copy_skills?.title?.adopted;
  if (title) title.title_rule = await judgeTitle(services, draft, title.value);
  const { completed, blocking_items } = copyInfo(preparation, form);
  if (completed) return;
  await persist();
  requireNone(blocking_items, '商品文案还没有完成：', {
    code: 'product_plan_copy_incomplete',
    // Only the reason for a forbidden word says which text it is about.
    textOf: ({ code, user_action, reason }) =>
      code === 'copy_advertising_blocker' ? reason : `${user_action}（${reason}）`,
  });
}

export function isEnoughForListing({ work: { job }, product: { form } }: Adoption): void {
  const { preparation } = job;
  const progress = productPlanCompletion({ ...preparation, copy_info: copyInfo(preparation, form) }, form);
  if (!progress.can_create_task) throw refuse(`还不能开始上架：${progress.blocking_items[0]}`);
}

/** The seller looks at each word that the law forbids. It may have another meaning in its text. */
export function areWordsConfirmed({ work: { body }, hits }: Adoption): void {
  const confirmed = asList(body.confirmed_rule_hits);
  const open = blockingRuleHits(hits).filter(({ id }) => !confirmed.includes(id));
  if (open.length > 0) throw refuse(`还有 ${open.length} 处违禁词没有确认：${nameWords(open)}`);
}
