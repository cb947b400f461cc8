/*
 * Exports one function that takes a plan, its product and reference bindings; every call throws
 * before reading any of them.
 */
import type { ReferenceBinding } from '../../../contract/attachments.ts';
import type { ProductPlan } from '../../../contract/product-plan.ts';
import type { PlannedProduct } from '../../../images/plans/planned-product.ts';

export function autoTypeUnifiedImages(
  _plan: ProductPlan,
  _product: PlannedProduct,
  _bindings: ReferenceBinding[],
): ProductPlan {
  throw new Error('not built yet');
}
