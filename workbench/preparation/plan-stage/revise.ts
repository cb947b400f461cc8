import type { PlanProvenance } from '../../../contract/plan-readiness.ts';
import type { ProductPlan, ProductPlanRecord } from '../../../contract/product-plan.ts';
import { refuse } from '../../../platform/refusal.ts';
import { executionReadyPlan } from '../../plan/sop-product-plan/index.ts';
import type { ProductJob } from '../record.ts';
import type { Work } from '../work.ts';

/** A plan that the seller can still change. */
export type ProposedPlan = ProductPlanRecord & { revision: number; proposed: ProductPlan };

/** The plan that the seller looks at. Fails when it was adopted, or when it has changed since the seller has read it. */
export function shownPlan({ job, body }: Pick<Work, 'job' | 'body'>, message = '经营方案已变化，请重新读取') {
  const plan = job.preparation.operation_plan;
  if (plan?.state !== '待审核方案' || !plan.proposed || body.plan_revision !== plan.revision)
    throw refuse(message);
  return plan as ProposedPlan;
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
  changes: Partial<ProductPlanRecord>,
  provenance: Pick<PlanProvenance, 'source' | 'generated_by'>,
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
      provenance: { ...provenance, facts: 'preparation.facts(status=confirmed)' },
    }),
  };
}
