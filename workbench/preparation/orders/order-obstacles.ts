import { isWaiting } from '../../../contract/images/planned-image.ts';
import { categoryNames } from '../../../contract/listings/drafts.ts';
import { isFilled } from '../../../contract/payload.ts';
import type { ProductionInput, ProductionModule } from '../../../contract/products/orders.ts';
import type { ProductPlan } from '../../../contract/products/plan.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';
import { orderableImages, waitingReason } from '../../../images/plans/sop-image-workbench/index.ts';
import { refuse } from '../../../platform/refusal.ts';
import { project } from '../../../skus/tables/sop-source-skus/index.ts';
import { assertCurrent, IMAGES_RENEWED } from '../../plan/p6-product-plan-dependencies.ts';
import { refusalOf } from '../../plan/sop-product-plan/index.ts';
import { readAttachedPhoto, usedPhotos } from '../files/photos-for-images.ts';
import { openImages, plannedProduct } from '../planned-images.ts';
import { currentMatrix, SOURCE_CHANGED } from '../readiness.ts';
import type { ProductDraft, ProductJob } from '../record.ts';
import { priceFaults } from '../skus/missing-table-prices.ts';
import { matrixProjection } from '../skus/table-prices.ts';
import type { Services, Work } from '../work.ts';

/** These make the texts of a SKU wrong, too. Other faults concern its price only. */
const FAULTS_OF_ALL_MODULES = /绑定|计价数量/;

/** Fails when SKUs can't be made from their source table as it is now. */
export async function requirePricedSource(
  { job, draft }: Work,
  services: Services,
  module: ProductionModule,
): Promise<void> {
  if (job.preparation.pricing.mode !== 'source_plus') return;
  const matrix = currentMatrix(job.preparation);
  if (!matrix) throw refuse(SOURCE_CHANGED);
  const priced = project(await matrixProjection({ job, draft }, services, matrix), draft.form);
  const faults = priceFaults(priced, fault => module === 'skus' || FAULTS_OF_ALL_MODULES.test(fault));
  if (faults.length > 0) throw refuse(faults.join('；'));
}

/** When the category is chosen only later, images that were paid for don't fit the product any more. */
export function requireCategory({ form }: ProductDraft): void {
  if (!categoryNames(form).every(isFilled)) throw refuse('请先选好三级类目，再开始做图');
}

/** Images are paid for when they are made. So none is ordered from a plan that is older than the product. */
export function requireCurrentPlan(job: ProductJob, draft: ProductDraft): void {
  const plan = job.preparation.operation_plan?.adopted;
  const product = plannedProduct(job, draft);
  assertCurrent(product, plan);
  if (!plan?.images?.length) return;
  const waiting = obstacleTo(plan);
  if (waiting) {
    const planned = openImages(product);
    throw refuse(planned?.images.length ? (obstacleTo(planned) ?? IMAGES_RENEWED) : waiting);
  }
  const images = plan.images.filter(({ kind }) => kind === 'sku');
  for (const sku of draft.form.skus) {
    if (!images.some(({ sku_ids }) => sku_ids.includes(sku.id)))
      throw refuse(`方案里还没有SKU“${skuLabel(sku)}”的图片，请重新采用方案，再开始做图`);
  }
}

/**
 * Why an order would lead to nothing. Images that are drawn by templates are accepted together: when a SKU has no photo, or the
 * seller has typed what can't stand there, the others would be paid for in vain.
 */
function obstacleTo(plan: Pick<ProductPlan, 'images' | 'image_system_version'>): string | undefined {
  if (plan.image_system_version === 2) return refusalOf(() => orderableImages(plan));
  return waitingReason((plan.images ?? []).filter(({ kind, manual }) => kind === 'sku' || manual));
}

/** An order leaves out images that wait. When one of them doesn't any more, the seller wants it with the others. */
export function requireLatestImages(job: ProductJob, draft: ProductDraft): void {
  const { images = [] } = job.preparation.operation_plan?.adopted ?? {};
  const waiting = new Set(images.filter(isWaiting).map(({ id }) => id));
  if (waiting.size === 0) return;
  const planned = openImages(plannedProduct(job, draft))?.images ?? [];
  if (planned.some(image => waiting.has(image.id) && !isWaiting(image))) throw refuse(IMAGES_RENEWED);
}

/** Images are paid for, so all of their photos must be whole, and still those that the seller has added. */
export async function requirePhotos(
  { id, preparation }: ProductJob,
  { source_images }: ProductionInput,
  { root }: Services,
): Promise<void> {
  // One after the other, because a decoded photo needs much memory.
  for (const photo of usedPhotos(preparation, source_images)) await readAttachedPhoto(root, id, photo);
}
