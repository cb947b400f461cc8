import type { ImageSlot } from '../../contract/images/planned-image.ts';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import type { ProductPlan } from '../../contract/products/plan.ts';
import type { PlannedProduct } from '../../images/plans/planned-product.ts';
import type { Planning } from '../../images/plans/sop-image-workbench/index.ts';
import { capture } from './p6-product-plan-dependencies.ts';
import { rebuild, type SkuPlanParts, verify } from './sop-sku-plan.ts';

/** What a plan does with the images that the seller has finished. */
export const planning: Planning = { capture, withCurrentSkus };

type ListedProduct = Pick<PlannedProduct, 'form' | 'item_code'>;

/** What the SKUs of a plan are made from. */
export function skuPartsOf({ sku_copy: rows, images }: ProductPlan, product: ListedProduct): SkuPlanParts {
  const { form, item_code } = product;
  return { form, rows, images, item_code };
}

/** Fails when the SKUs of a plan aren't those that the product has now. */
export function verifySkus(
  plan: ProductPlan,
  product: ListedProduct,
  rules?: { requireRule: boolean },
): void {
  if (plan.sku_plan) verify(plan.sku_plan, skuPartsOf(plan, product), rules);
}

/** The plan for the SKUs that the draft has now. What the seller has decided about them stays. */
export function withCurrentSkus(plan: ProductPlan, product: ListedProduct): ProductPlan {
  const current = withoutRemovedSkus(plan, product.form);
  const { sku_plan } = current;
  return sku_plan ? { ...current, sku_plan: rebuild(sku_plan, skuPartsOf(current, product)) } : current;
}

function withoutRemovedSkus(plan: ProductPlan, { skus = [] }: DraftForm): ProductPlan {
  const { images, sku_copy, image_content_version } = plan;
  const isCurrent = (id: string) => skus.some(sku => sku.id === id);
  // Images from the image workbench belong together. They follow the SKUs there.
  const isNeeded = ({ kind, sku_ids }: ImageSlot) =>
    Boolean(image_content_version) || kind !== 'sku' || sku_ids.some(isCurrent);
  const current: ProductPlan = { ...plan };
  if (images) current.images = images.filter(isNeeded);
  if (sku_copy) current.sku_copy = sku_copy.filter(({ id }) => isCurrent(id));
  return current;
}
