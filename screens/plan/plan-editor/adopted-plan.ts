import { type Draft, type DraftForm, type DraftSku, skuLabel } from '../../../contract/drafts.ts';
import { isPrice } from '../../../contract/money.ts';
import { hasOwnPrices } from '../../../contract/sku-matrix.ts';
import type { PlanHandoff } from '../../kit/navigate.ts';
import type { PlannedJob } from '../open-product/index.ts';
import { isMadeByHand, skusWithoutPhoto } from '../photos/product-photos.ts';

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
  const isChanged = differencesOf(job, form).length > 0;
  const reason = isChanged ? '标题或SKU和已采用的方案不同，请改回一致，或重新采用方案' : handoff?.reason;
  return { way: 'plan', text: reason || '商品方案尚未准备好上架' };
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

/** A text that isn't the same in the adopted plan and in the draft. Undefined where the text doesn't exist. */
export interface Difference {
  name: string;
  adopted?: string;
  draft?: string;
}

export const TITLE = '商品标题';

/**
 * The texts that were changed in the draft since the plan was adopted. A listing with the seller's own images can also have
 * other SKUs than its plan.
 */
export function differencesOf(job: PlannedJob, { title = '', skus = [] }: DraftForm): Difference[] {
  const { preparation } = job;
  const { adopted: plan, adopted_version: version } = preparation.operation_plan ?? {};
  const { title: planned = '', sku_copy = [] } = plan ?? {};
  const canHaveOthers = version?.product_plan_only && isMadeByHand(job);
  const adopted = new Map(sku_copy.map(row => [row.id, row]));
  const own = new Map(skus.map(sku => [sku.id, sku]));
  const rows = [...new Set([...adopted.keys(), ...own.keys()])].map((id, index) => ({
    name: `SKU ${index + 1}`,
    adopted: textOf(adopted.get(id)),
    draft: textOf(own.get(id)),
  }));
  return [
    ...(title === planned ? [] : [{ name: TITLE, adopted: planned, draft: title }]),
    ...rows
      .filter(({ adopted, draft }) => adopted !== draft)
      .filter(({ adopted, draft }) => !canHaveOthers || (adopted !== undefined && draft !== undefined)),
  ];
}

/** Gives the draft the adopted texts again. SKUs that were added or removed stay so. */
export function withAdoptedTexts({ preparation }: PlannedJob): (form: DraftForm) => Partial<DraftForm> {
  const { title, sku_copy = [] } = preparation.operation_plan?.adopted ?? {};
  const adopted = new Map(sku_copy.map(({ id, value1, value2 }) => [id, { value1, value2 }]));
  return ({ skus = [] }): DraftForm => ({
    title,
    skus: skus.map((sku): DraftSku => ({ ...sku, ...adopted.get(sku.id) })),
  });
}

function textOf(sku: { value1: string; value2: string } | undefined): string | undefined {
  return sku && skuLabel(sku);
}
