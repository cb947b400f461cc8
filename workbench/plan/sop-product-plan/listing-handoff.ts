import {
  keepsImages,
  type ListingHandoff,
  type PlanCompletion,
  type ProductPlan,
  type ProductPlanRecord,
} from '../../../contract/products/plan.ts';
import { DIMENSIONS, values } from '../../../contract/skus/sop-sku-limits.ts';
import type { PlannedProduct } from '../../../images/plans/planned-product.ts';
import { assertCurrent } from '../p6-product-plan-dependencies.ts';
import { planHash } from '../plan-hashes.ts';
import { refusalOf } from './blocking-items.ts';

/** Whether the seller can make a listing of the adopted plan, and whether that listing can be published. */
export function listingHandoffStatus(
  product: PlannedProduct,
  builderId: string,
  completion: PlanCompletion,
): ListingHandoff {
  const { operation_plan: plan = {}, listing_task_draft } = product.preparation;
  const { adopted, adopted_version: version } = plan;
  const { can_complete, can_create_task, blocking_items } = completion;
  if (!adopted || !version?.id || !version.builder_snapshot) return notReady('先采用当前商品方案');
  if (!version.product_plan_only) return notReady('这个方案已连同店铺一起采用，请在商品方案里继续上架');
  if (version.freeze_mode === 'image_only') return notReady('目前只采用了方案的图片，请再采用整个商品方案');
  if (version.builder_id !== builderId) return notReady('方案属于另一份填写记录，请从“商品方案”重新开始上架');

  const isForListing = version.listing_draft || listing_task_draft?.frozen_version_id === version.id;
  const missing = blocking_items.join('；');
  if (!can_complete && !(isForListing && can_create_task)) return notReady(missing);
  if (planHash(adopted) !== version.plan_hash) return notReady('商品方案内容与冻结版本不一致，请重新核对');
  if (product.form.title !== version.builder_snapshot.title || !hasPlannedTexts(product, adopted))
    return notReady('标题或SKU和已采用的方案不同，请改回一致，或重新采用方案');

  const reason = can_complete ? refusalOf(() => checkImages(product, adopted)) : missing;
  const publish_ready = !reason;
  return {
    ready: true,
    publish_ready,
    readiness: publish_ready ? 'publish_ready' : 'listing_ready',
    frozen_version_id: version.id,
    ...(reason && ({ reason } satisfies Partial<ListingHandoff>)),
  };
}

function notReady(reason: string): ListingHandoff {
  return { ready: false, reason };
}

/**
 * Whether the draft has the SKU texts of a plan. Images are made for the SKUs of the plan; a listing with the seller's own
 * images can get others, as it gets other prices.
 */
export function hasPlannedTexts({ form }: Pick<PlannedProduct, 'form'>, plan: ProductPlan): boolean {
  const { sku_copy = [] } = plan;
  const planned = new Map(sku_copy.map(row => [row.id, row]));
  const own = values(form);
  const canHaveOthers = keepsImages(plan);
  return (
    (canHaveOthers || own.length === sku_copy.length) &&
    own.every(sku => {
      const row = planned.get(sku.id);
      return row ? DIMENSIONS.every(key => row[key] === sku[key]) : canHaveOthers;
    })
  );
}

/** The check marks outdated images, so it gets a plan of its own. */
function checkImages(product: PlannedProduct, adopted: ProductPlan): void {
  const plan = { ...adopted };
  const { image_draft } = product.preparation.operation_plan ?? {};
  const operation_plan: ProductPlanRecord = { state: '已采用方案', adopted: plan, image_draft };
  assertCurrent({ ...product, preparation: { ...product.preparation, operation_plan } }, plan);
}
