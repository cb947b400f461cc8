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
  const { sku_plan, sku_copy, images } = plan;
  if (!sku_plan) return plan;
  return { ...plan, sku_plan: rebuild(sku_plan, { form, rows: sku_copy, images, item_code }) };
}
