import type { ListingHandoff, PlanCompletion } from '../../../contract/product-plan.ts';
import type { PlannedProduct } from '../../../images/plans/planned-product.ts';

export function listingHandoffStatus(
  _product: PlannedProduct,
  _builderId: string,
  _completion: PlanCompletion,
): ListingHandoff {
  throw new Error('not built yet');
}
