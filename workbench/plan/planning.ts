import type { Planning } from '../../images/plans/sop-image-workbench/index.ts';
import { capture } from './p6-product-plan-dependencies.ts';
import { rebuild } from './sop-sku-plan.ts';

/** What a plan does with the images that the seller has finished. */
export const planning: Planning = {
  capture,
  buildSkuPlan: (skus, { sku_copy, images }, { form, item_code }) =>
    rebuild(skus, { form, rows: sku_copy, images, item_code }),
};
