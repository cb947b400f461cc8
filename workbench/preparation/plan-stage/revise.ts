import type { ProductView } from '../../../contract/products/listing-jobs.ts';
import type { ProductPlan, ProductPlanRecord } from '../../../contract/products/plan.ts';
import type { PlanProvenance } from '../../../contract/products/plan-readiness.ts';
import type { WithFields } from '../../../contract/with-fields.ts';
import type { PlannedProduct } from '../../../images/plans/planned-product.ts';
import { Refusal, refuse } from '../../../platform/refusal.ts';
import { withCurrentSkus } from '../../plan/current-skus.ts';
import { refresh } from '../../plan/p6-product-plan-dependencies.ts';
import {
  executionReadyPlan,
  PLAN_PROVENANCE,
  refusalOf,
  validate,
} from '../../plan/sop-product-plan/index.ts';
import { plannedProduct } from '../planned-images.ts';
import { viewProduct } from '../product-view.ts';
import type { ProductJob } from '../record.ts';
import type { Services, Work } from '../work.ts';

/** The record of a plan with what the seller looks at. */
export type ShownRecord = ProductPlanRecord & { revision: number; proposed: ProductPlan };

/** The plan that the seller looks at. Fails when it was adopted, or when it has changed since the seller has read it. */
export function shownPlan({ job, body }: Pick<Work, 'job' | 'body'>): ShownRecord {
  const plan = job.preparation.operation_plan;
  if (plan?.state !== '待审核方案' || !plan.proposed || body.plan_revision !== plan.revision)
    throw refuse('经营方案已变化，请重新读取');
  return plan as ShownRecord;
}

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

/** What a revision changes: at least the plan itself. */
export type RevisedRecord = WithFields<ProductPlanRecord, 'proposed'>;

/** Stores changes of the plan as its next revision. Images that don't fit them any more are marked. */
export async function storeRevision(
  work: Work,
  services: Services,
  changes: RevisedRecord,
  provenance: Required<Pick<PlanProvenance, 'source' | 'generated_by'>>,
): Promise<ProductView> {
  const { job, draft, persist } = work;
  revisePlan(job, changes, provenance);
  refresh(plannedProduct(job, draft));
  await persist();
  return viewProduct(services, job, draft);
}

/** The id of a plan's version. */
export function planVersionId({ id }: Pick<ProductJob, 'id'>, revision: number | undefined): string {
  return `${id}:plan:${revision ?? 0}`;
}

/**
 * Takes over a changed plan as its next revision. What was checked before doesn't hold for it, and the next request for a
 * proposal is a new one.
 */
export function revisePlan(
  job: ProductJob,
  changes: RevisedRecord,
  provenance: Required<Pick<PlanProvenance, 'source' | 'generated_by'>>,
): void {
  const { preparation } = job;
  const revision = (preparation.operation_plan?.revision ?? 0) + 1;
  preparation.operation_plan = {
    ...preparation.operation_plan,
    request_digest: '',
    readiness_preview: null,
    ...changes,
    revision,
    execution_ready_plan: executionReadyPlan({
      planVersionId: planVersionId(job, revision),
      provenance: { ...PLAN_PROVENANCE, ...provenance },
    }),
  };
}
