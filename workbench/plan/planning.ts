import type { DraftForm } from '../../contract/drafts.ts';
import type { ImageSlot } from '../../contract/image-suite.ts';
import type { ProductPlan } from '../../contract/product-plan.ts';
import type { PlannedProduct } from '../../images/plans/planned-product.ts';
import type { Planning } from '../../images/plans/sop-image-workbench/index.ts';
import { capture } from './p6-product-plan-dependencies.ts';
import { rebuild } from './sop-sku-plan.ts';

/** What a plan does with the images that the seller has finished. */
export const planning: Planning = { capture, withCurrentSkus };

/** The plan for the SKUs that the draft has now. What the seller has decided about them stays. */
export function withCurrentSkus(
  plan: ProductPlan,
  { form, item_code }: Pick<PlannedProduct, 'form' | 'item_code'>,
): ProductPlan {
  const current = withoutRemovedSkus(plan, form);
  const { sku_plan, sku_copy, images } = current;
  if (!sku_plan) return current;
  return { ...current, sku_plan: rebuild(sku_plan, { form, rows: sku_copy, images, item_code }) };
}

function withoutRemovedSkus(plan: ProductPlan, { skus = [] }: DraftForm): ProductPlan {
  const { images, sku_copy, image_content_version } = plan;
  const isCurrent = (id: string) => skus.some(sku => sku.id === id);
  // Images from the image workbench belong together. They follow the SKUs there.
  const isNeeded = ({ kind, sku_ids }: ImageSlot) =>
    Boolean(image_content_version) || kind !== 'sku' || sku_ids.some(isCurrent);
  return {
    ...plan,
    ...(images && { images: images.filter(isNeeded) }),
    ...(sku_copy && { sku_copy: sku_copy.filter(({ id }) => isCurrent(id)) }),
  };
}
