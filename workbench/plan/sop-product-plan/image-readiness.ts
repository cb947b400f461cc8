import type { ReadinessResult } from '../../../contract/plan-readiness.ts';
import type { ProductPlan } from '../../../contract/product-plan.ts';
import type { PlannedProduct } from '../../../images/plans/planned-product.ts';

/** Whether the images that the plan's policy asks for can be made. `sources` are the photos that they are made from. */
export function imageReadiness(
  _plan: ProductPlan,
  _product: Pick<PlannedProduct, 'preparation' | 'form' | 'sources'>,
): ReadinessResult {
  throw new Error('not built yet');
}
