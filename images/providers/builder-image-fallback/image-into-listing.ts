import { basename } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Invoke } from '../../../contract/commands/index.ts';
import type { SingleImageCategory } from '../../../contract/images/single-image.ts';
import type { Draft, DraftAsset } from '../../../contract/listings/drafts.ts';
import { DRAFT_GONE, DRAFT_LOCKED, REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { messageOf } from '../../../platform/failure.ts';
import { Refusal } from '../../../platform/refusal.ts';
import { waitAtMost } from '../../../platform/wait.ts';

interface NewImage {
  /** The listing draft. */
  id: string;
  path: string;
  category: SingleImageCategory;
}

class Unanswered extends Refusal {
  constructor() {
    super('软件没有回应，请稍后再试', { status: 504 });
  }
}

const ANSWER_LIMIT_MS = 20_000;
const LIMIT_MS = 60_000;
const PAUSE_MS = 200;
const MOST_READS = 3;

export async function readListing(invoke: Invoke, id: string): Promise<Draft> {
  for (let tries = 1; ; tries += 1) {
    try {
      return await answerOf(invoke('builder.get', { id }));
    } catch (error) {
      if (!leavesDoubt(messageOf(error))) throw error;
      // The sidecar has ended. The next request starts it again, and a read is never in doubt.
      if (tries === MOST_READS) throw new Unanswered();
    }
  }
}

/**
 * Puts an image into a listing, once: after a failure, the listing itself shows whether it is there. Undefined when the
 * listing can't be changed any more. A program that is `closing` leaves the next attempt to its next start.
 */
export async function addToListing(
  invoke: Invoke,
  { id, path, category }: NewImage,
  closing: AbortSignal,
): Promise<Draft | undefined> {
  const deadline = performance.now() + LIMIT_MS;
  for (;;) {
    try {
      const listing = await readListing(invoke, id);
      if (imageFrom(path, listing)) return listing;
      if (listing.state !== 'editing') return undefined;
      const { revision } = listing;
      return await answerOf(invoke('builder.add_images', { id, revision, paths: [path], category }));
    } catch (error) {
      const reason = messageOf(error);
      if (reason.includes(DRAFT_GONE) || reason.includes(DRAFT_LOCKED)) return undefined;
      // A second attempt with the same revision can't add the image twice.
      const worthwhile =
        error instanceof Unanswered || reason.includes(REVISION_CONFLICT) || leavesDoubt(reason);
      if (!worthwhile || closing.aborted || performance.now() > deadline) throw error;
      await pause(PAUSE_MS);
    }
  }
}

/** The image of a listing that was added from this file. */
export function imageFrom(path: string, { assets }: Draft): DraftAsset | undefined {
  return assets.find(({ name }) => name === basename(path));
}

async function answerOf(answer: Promise<Draft>): Promise<Draft> {
  const draft = await waitAtMost(ANSWER_LIMIT_MS, answer);
  if (!draft) throw new Unanswered();
  return draft;
}
