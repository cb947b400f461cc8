import type { ImageDraft } from '../../../contract/image-plans.ts';
import type { ProductPlan } from '../../../contract/product-plan.ts';
import type { PlannedProduct } from '../../../images/plans/planned-product.ts';

/** What is checked less strictly. */
export interface ValidationOptions {
  /** The listing's texts don't count yet. */
  image_only?: boolean;
  /** The images are those of this draft, on which the seller still works. */
  editable_image_draft?: ImageDraft | null;
}

/** The plan, when everything in it is well-formed and rests on the product's data. Fails with the first fault. */
export function validate(
  _plan: ProductPlan,
  _product: PlannedProduct,
  _options?: ValidationOptions,
): ProductPlan {
  throw new Error('not built yet');
}
