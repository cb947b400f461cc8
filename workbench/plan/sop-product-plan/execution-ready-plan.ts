/*
 * Gives the signatures for making an execution-ready plan, reading it for a job and moving it to
 * another state. Each call throws before it looks at its arguments, so no record is returned and
 * no state changes.
 */
import type {
  ExecutionReadyPlan,
  ExecutionState,
  PlanProvenance,
  ReadinessResult,
} from '../../../contract/plan-readiness.ts';
import type { ProductPlanRecord } from '../../../contract/product-plan.ts';

export function executionReadyPlan(_version: {
  planVersionId?: string;
  state?: ExecutionState;
  provenance?: PlanProvenance;
  readiness?: ReadinessResult;
}): ExecutionReadyPlan {
  throw new Error('not built yet');
}
export function readExecutionReadyPlan(
  _plan: ProductPlanRecord | undefined,
  _jobId: string,
): ExecutionReadyPlan {
  throw new Error('not built yet');
}
export function transitionExecutionReady(
  _record: ExecutionReadyPlan,
  _state: ExecutionState,
  _readiness?: ReadinessResult,
): ExecutionReadyPlan {
  throw new Error('not built yet');
}
