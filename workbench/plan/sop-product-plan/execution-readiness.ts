import type { ReadinessResult } from '../../../contract/plan-readiness.ts';
import type { ProductPlan } from '../../../contract/product-plan.ts';
import type { StoreRecord } from '../../../contract/stores.ts';
import type { PlannedProduct } from '../../../images/plans/planned-product.ts';

/** Whether a whole plan can be carried out. */
export function executionReadiness(
  _plan: ProductPlan,
  _product: PlannedProduct,
  _stores: StoreRecord[],
): ReadinessResult {
  throw new Error('not built yet');
}
