import type { Payload } from '../../../../contract/commands/index.ts';
import type { ListingJob } from '../../../../contract/products/listing-jobs.ts';
import { messageOf } from '../../../../platform/failure.ts';
import { BlockedFileError } from '../../../../platform/files.ts';
import { Refusal } from '../../../../platform/refusal.ts';
import { markChanged } from '../../changes.ts';
import type { Work } from '../../work.ts';

/** The receipt of a delivery that waits for its end. */
export function interruptedReceipt({ state, preparation }: ListingJob): Payload | undefined {
  return state === 'needs_reconcile' ? preparation?.pending_receipt?.input : undefined;
}

/**
 * The job waits until its delivery can be finished. When the images were refused before they were in the draft, because
 * they are lost or don't fit any more, that will never be: then the seller can go on without them.
 */
export async function noteInterruption({ job, draft, persist }: Work, error: unknown): Promise<void> {
  const isOver = job.state === 'editing' && error instanceof Refusal && !(error instanceof BlockedFileError);
  if (isOver) {
    markChanged(job, draft);
    job.preparation.pending_receipt = undefined;
  }
  job.state = isOver ? 'editing' : 'needs_reconcile';
  job.error = messageOf(error);
  // When this can't be stored, the next reader of the job tries again.
  await persist().catch(() => {});
}
