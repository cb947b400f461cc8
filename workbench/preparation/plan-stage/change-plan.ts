import type { JobView } from '../../../contract/jobs.ts';
import type { PlanProvenance } from '../../../contract/plan-readiness.ts';
import type { ProductPlan, ProductPlanRecord } from '../../../contract/product-plan.ts';
import type { PlannedProduct } from '../../../images/plans/planned-product.ts';
import { Refusal } from '../../../platform/refusal.ts';
import { refresh } from '../../plan/p6-product-plan-dependencies.ts';
import { withCurrentSkus } from '../../plan/planning.ts';
import { refusalOf, validate } from '../../plan/sop-product-plan/index.ts';
import { plannedProduct } from '../planned-images.ts';
import { viewProduct } from '../view.ts';
import type { Services, Work } from '../work.ts';
import { revisePlan, shownPlan } from './revise.ts';

/**
 * The plan under review with a change that leaves it valid. The product may have changed since the plan was proposed. What
 * is wrong for that reason is no fault of the change: the seller mends one thing after the other.
 */
export function changePlan(
  work: Work,
  change: (plan: ProductPlan, product: PlannedProduct) => ProductPlan,
): ProductPlan {
  const { proposed, image_draft } = shownPlan(work);
  const product = plannedProduct(work.job, work.draft);
  const check = (plan: ProductPlan) =>
    validate(withCurrentSkus(plan, product), product, { editable_image_draft: image_draft });
  const changed = change(proposed, product);
  try {
    check(changed);
  } catch (error) {
    if (!(error instanceof Refusal) || error.message !== refusalOf(() => check(proposed))) throw error;
  }
  return changed;
}

/** Stores changes of the plan as its next revision. Images that don't fit them any more are marked. */
export async function storeRevision(
  work: Work,
  services: Services,
  changes: Partial<ProductPlanRecord>,
  provenance: Pick<PlanProvenance, 'source' | 'generated_by'>,
): Promise<JobView> {
  const { job, draft, persist } = work;
  revisePlan(job, changes, provenance);
  refresh(plannedProduct(job, draft));
  await persist();
  return viewProduct(services, job, draft);
}
