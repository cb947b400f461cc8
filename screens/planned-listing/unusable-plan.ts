import type { Draft, DraftSku } from '../../contract/listings/drafts.ts';
import { isPrice } from '../../contract/money.ts';
import { sellerText } from '../../contract/seller-texts/index.ts';
import { hasOwnPrices } from '../../contract/skus/skus-from-tables.ts';
import type { PlanHandoff } from '../kit/navigate.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';
import { skusWithoutPhoto } from '../plan/photos/skus-without-photo.ts';
import { textDifferences } from '../plan/plan-editor/changes-since-adoption.ts';

/** The marketplace for which plans are made. */
const PLATFORM = '拼多多';

/** Why a listing can't be made of the plan that was handed over. */
export interface Obstacle {
  text: string;
  /** How the seller goes on. "newer": with the version that was adopted since. "plan": in the product plan. */
  way: 'newer' | 'plan';
}

/** What is wrong with the hand-off itself. Then no product is read. */
export function handoffFault({ product_plan_id, frozen_version_id, target_platform }: PlanHandoff): string {
  if (!/^[0-9a-f]{64}$/.test(product_plan_id)) return '没有找到这个商品方案，请从商品方案重新进入';
  if (!frozen_version_id) return '这个商品方案还没有采用，请先在商品方案里采用';
  return target_platform === PLATFORM ? '' : '目标平台与当前上架任务不一致';
}

/**
 * The same as the host refuses when the seller publishes, before they try. Once the product record was asked for, nothing
 * that is planned since changes the listing.
 */
export function obstacleOf(
  job: PlannedJob,
  { state: draftState, form }: Draft,
  { frozen_version_id }: PlanHandoff,
): Obstacle | null {
  if (draftState !== 'editing') return null;
  const { operation_plan: plan = {}, listing_handoff: handoff } = job.preparation;
  const { adopted_version: version, state } = plan;
  if (version?.id !== frozen_version_id) {
    const way = version && handoff?.ready ? 'newer' : 'plan';
    return { way, text: '商品方案冻结版本与当前方案不一致，已拒绝开始上架' };
  }
  if (!job.builder_id || version.builder_id !== job.builder_id)
    return { way: 'plan', text: '商品方案与上架资料绑定不一致，已拒绝开始上架' };
  if (state !== '已采用方案') return { way: 'plan', text: '商品有新的方案还没有采用，请先在商品方案里采用' };
  if (handoff?.ready || hasUnfinishedSku(job)) return null;
  const isChanged = textDifferences(job, form).length > 0;
  const reason = isChanged
    ? '标题或SKU和已采用的方案不同，请改回一致，或重新采用方案'
    : handoff?.reason && sellerText(handoff.reason);
  return { way: 'plan', text: reason || '方案还不能上架，请到“核对与采用”处理列出的问题' };
}

/** What a new SKU lacks is a step of the page. Once it has everything, the plan is adopted with it. */
function hasUnfinishedSku(job: PlannedJob): boolean {
  const { form, preparation } = job;
  const planned = new Set(preparation.operation_plan?.adopted?.sku_copy?.map(({ id }) => id));
  const withoutPhoto = skusWithoutPhoto(job);
  const isFinished = (sku: DraftSku) =>
    (sku.value1.trim() || sku.value2.trim()) &&
    (isPrice(sku.price) || !hasOwnPrices(preparation)) &&
    !withoutPhoto.includes(sku);
  return form.skus?.some(sku => !planned.has(sku.id) && !isFinished(sku)) ?? false;
}
