import type { JobView, ProductView } from '../../contract/products/listing-jobs.ts';
import { DRAFT_GONE } from '../../contract/recognized-messages.ts';
import type { QueueNotes, SourcingRecord } from '../../contract/sourcing/records.ts';
import { textDigest, writtenDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { Refusal, refuse } from '../../platform/refusal.ts';
import { externalId } from './request-id.ts';
import type { PlanSurroundings } from './surroundings.ts';

/** `deleted`: the seller has deleted its listing, so nothing can be done with it any more. */
export type FoundPlan = ProductView | 'deleted' | undefined;

/** The plan that a record has led to. One that was skipped may name the plan of another record. */
export function findPlan(
  surroundings: PlanSurroundings,
  { id, status, plan_id, payload }: SourcingRecord,
): Promise<FoundPlan> {
  const own = textDigest(payload.external_request_id || externalId(id));
  return readPlan(surroundings, status === 'skipped' ? own : plan_id || own);
}

export async function readPlan({ invoke }: PlanSurroundings, id: string): Promise<FoundPlan> {
  try {
    return productOf(await invoke('sop.get', { id }));
  } catch (error) {
    if (messageOf(error) === DRAFT_GONE) return 'deleted';
    if (error instanceof Refusal && error.status === 404) return undefined;
    throw error;
  }
}

export function productOf(job: JobView): ProductView {
  if (!job.preparation || !job.form) throw refuse('原请求已经建过方案，但详情未完整返回，请先核对');
  return job as ProductView;
}

/** The product was created with all that belongs to it. */
export function isStarted({ preparation }: ProductView): boolean {
  return Boolean(preparation.plan_source ?? preparation.source_fallback);
}

/** Whoever has written its title: such a plan is never generated again by itself. */
export function isGenerated({ preparation }: ProductView): boolean {
  return Boolean(preparation.operation_plan?.proposed?.title?.trim());
}

/** Nobody knows how its last step has ended. */
export function isUncertain({ state }: ProductView): boolean {
  return state === 'needs_reconcile';
}

/** What the seller would lose if the offer's rows were written into the plan again. */
export function queueSignature({ form }: Pick<ProductView, 'form'>): string {
  return writtenDigest(form);
}

/** Whether the seller has worked on the plan since the queue has left it. */
export function isEdited(
  product: ProductView,
  { queue_signature, queue_written }: Partial<QueueNotes>,
): boolean {
  return Boolean(queue_signature) && ![queue_signature, queue_written].includes(queueSignature(product));
}
