/*
 * Keeps the record of how far a plan's version has come on its way to adoption, and on what check
 * that rests. transitionExecutionReady moves a record along NEXT_STATES and asks for a passed
 * readiness at the last two steps. readExecutionReadyPlan tests a stored record for its shape and
 * against the state of its plan, and replaces one that fails by a draft or a legacy record.
 * Records are never changed in place: each step returns a new one.
 */
import { isFilled, isRecord } from '../../../contract/payload.ts';
import type { ProductPlanRecord } from '../../../contract/products/plan.ts';
import {
  EXECUTION_STATES,
  type ExecutionReadyPlan,
  type ExecutionState,
  type PlanProvenance,
  type ReadinessResult,
} from '../../../contract/products/plan-readiness.ts';
import { isAdopted } from '../../../images/plans/planned-product.ts';
import { refuse } from '../../../platform/refusal.ts';

/** The way of a plan's version to its adoption. A version that has changed begins anew. */
const NEXT_STATES: Readonly<Record<ExecutionState, readonly ExecutionState[]>> = {
  draft: ['ready_checking'],
  ready_checking: ['execution_ready', 'draft'],
  execution_ready: ['adopted', 'ready_checking'],
  adopted: [],
  legacy_adopted: [],
};

/** A plan comes from the product's confirmed facts. Each change adds who has made it. */
export const PLAN_PROVENANCE: PlanProvenance = {
  source: 'product_plan',
  facts: 'preparation.facts(status=confirmed)',
  generated_by: 'product_plan',
};

/**
 * Without arguments this gives a draft that hasn't been checked. Its empty version id doesn't
 * count as filled, so a stored record needs a real id to be accepted on reading.
 */
export function executionReadyPlan({
  planVersionId = '',
  state = 'draft',
  provenance = PLAN_PROVENANCE,
  readiness = pendingReadiness('方案还没有检查'),
}: {
  planVersionId?: string;
  state?: ExecutionState;
  provenance?: PlanProvenance;
  readiness?: ReadinessResult;
}): ExecutionReadyPlan {
  return { schema_version: 1, plan_version_id: planVersionId, state, readiness, provenance };
}

/** The record of a plan as far as it can be relied on, else a new one that says so. */
export function readExecutionReadyPlan(
  plan: ProductPlanRecord | undefined,
  jobId: string,
): ExecutionReadyPlan {
  // The plan's state decides when there is one; the adopted field is asked only for plans without
  // a state.
  const hasAdopted = plan?.state ? isAdopted(plan) : Boolean(plan?.adopted);
  const record = plan?.execution_ready_plan;
  if (isWellFormed(record) && isReliable(record, hasAdopted)) return record;
  if (!hasAdopted) {
    return executionReadyPlan({
      provenance: { source: 'product_plan.rebuilt', legacy_adopted: false },
      readiness: pendingReadiness('当前方案尚未建立有效 Readiness 记录'),
    });
  }
  // The adoption is kept, but the readiness stays unproven. Job “job” with revision 2 gives
  // legacy:job:2, and without job id and revision it is legacy:job:unknown.
  return executionReadyPlan({
    planVersionId: `legacy:${jobId || 'job'}:${plan?.revision ?? 'unknown'}`,
    state: 'legacy_adopted',
    provenance: { source: 'product_plan.legacy', legacy_adopted: true },
    readiness: pendingReadiness('方案采用时没有做完整检查'),
  });
}

export function transitionExecutionReady(
  record: ExecutionReadyPlan,
  state: ExecutionState,
  readiness?: ReadinessResult,
): ExecutionReadyPlan {
  // An unknown state has no entry in NEXT_STATES, so it is treated as a draft and can only go to
  // ready_checking.
  const current = EXECUTION_STATES.includes(record.state) ? record.state : 'draft';
  if (!NEXT_STATES[current].includes(state)) throw refuse(`方案状态不能从 ${current} 转为 ${state}`);
  // The proof has to come with this call. A result that the record already holds may be from an
  // earlier check and isn't enough.
  if (state === 'execution_ready' && !provenReadiness(readiness))
    throw refuse('方案还没有通过完整检查，请先处理检查列出的问题');
  // Here the record itself must hold the proof; a readiness passed in along with the adoption
  // doesn't replace it.
  if (state === 'adopted' && !provenReadiness(record.readiness))
    throw refuse('只有通过完整 Readiness 的方案才能进入 adopted');
  const next: ExecutionReadyPlan = { ...record, schema_version: 1, state };
  // Without a new readiness the old one stays, also when a version goes back to ready_checking.
  return readiness ? { ...next, readiness } : next;
}

function pendingReadiness(reason: string): ReadinessResult {
  return {
    execution_ready: false,
    blocking_items: [
      {
        code: 'readiness_pending',
        section: 'execution_policy',
        field: 'readiness',
        reason,
        user_action: '在后续阶段执行完整 Readiness 检查',
      },
    ],
    warnings: [],
    rule_evidence: {},
  };
}

/** Records come from files that local clients can write, too. */
function isWellFormed(record: ExecutionReadyPlan | undefined): record is ExecutionReadyPlan {
  return (
    isRecord(record) &&
    record.schema_version === 1 &&
    EXECUTION_STATES.includes(record.state) &&
    isFilled(record.plan_version_id) &&
    validReadiness(record.readiness)
  );
}

/**
 * Tests only the outer shape; what the two lists contain isn't looked at.
 */
function validReadiness(readiness: unknown): boolean {
  return (
    isRecord(readiness) &&
    typeof readiness.execution_ready === 'boolean' &&
    Array.isArray(readiness.blocking_items) &&
    Array.isArray(readiness.warnings) &&
    isRecord(readiness.rule_evidence)
  );
}

/**
 * The record has to agree with its plan. An adopted plan needs an adopted record with proof, and
 * any other plan a record that isn't adopted, with proof if it claims execution_ready.
 */
function isReliable({ state, readiness }: ExecutionReadyPlan, hasAdopted: boolean): boolean {
  if (hasAdopted) return state === 'adopted' && provenReadiness(readiness);
  if (state === 'execution_ready') return provenReadiness(readiness);
  return state === 'draft' || state === 'ready_checking';
}

/**
 * Both parts are needed, as a stored record could say true and still list blocking items.
 */
function provenReadiness(readiness: ReadinessResult | undefined): boolean {
  return readiness?.execution_ready === true && readiness.blocking_items.length === 0;
}
