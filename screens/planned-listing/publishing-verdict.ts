import { targetStores } from '../../contract/listings/drafts.ts';
import { sellerText } from '../../contract/seller-texts/index.ts';
import { isPublished, isUnderWay } from '../builder/draft-standing.ts';
import type { Tone } from '../kit/state-colors.tsx';
import {
  awaitedStep,
  BEGUN,
  doubt,
  ending,
  INTERRUPTED,
  lastMessage,
  preparationOf,
  publicationIn,
  publicationOf,
  type Saying,
  type Sent,
  type Situation,
  sayingOf,
} from './publish-bar-text.ts';
import { isDone, type ListingStep, nextStep } from './steps-before-publishing.ts';

/** What the page says first about the listing, and which of its buttons can be used. */
export interface Verdict {
  tag: string;
  tone: Tone;
  text: string;
  /** What the text is about. Its ways out stand beside it. */
  step?: ListingStep;
  /** Undefined when there is nothing to prepare. */
  canPrepare?: boolean;
  canKeep: boolean;
  canPublish: boolean;
}

export function verdictOf(situation: Situation): Verdict {
  const { job, draft } = situation;
  const awaited = awaitedStep(situation);
  if (awaited) return verdict(awaited);
  const { obstacle, steps, check, preparing } = situation;
  const next = nextStep(steps);
  const message = lastMessage(situation);
  if (message?.kind === 'loading') {
    const canPrepare = next && draft.state === 'editing' ? false : undefined;
    return verdict(['处理中', 'info', preparing.work || message.text], { canPrepare });
  }
  if (isWithStores(situation)) return verdict(publicationOf(situation));
  const begun = BEGUN[draft.state];
  if (begun) {
    // After a failure, the seller still has to know how far the listing is.
    const [tag, tone, text] = ending(message, begun, message?.kind === 'error' ? begun[2] : '');
    return verdict([tag, tone, text + publicationIn(situation)], {
      canKeep: draft.state === 'syncing',
      canPublish: true,
    });
  }
  if (obstacle) return verdict(['方案有变化', 'warning', sellerText(obstacle.text)]);
  const isComplete = steps.every(isDone);
  // Until the product was read after the last edit, nobody knows whether all steps are still done.
  const isKnown = situation.checkCurrent && job.revision === draft.revision;
  const canPublish = isComplete && isKnown && check?.errors.length === 0;
  // A listing can't be kept with a SKU that has no text yet.
  const canKeep = job.preparation.listing_handoff?.ready === true;
  const isPreparedNext = next?.state === 'next';
  const does = isPreparedNext ? preparationOf(situation) : canPublish ? publicationIn(situation) : '';
  // A lost answer doesn't matter when it was the last one.
  const last = message?.text === INTERRUPTED && !next ? undefined : message;
  // Without its images, a listing can be kept, but nobody can come back and publish it.
  const isKept = last?.kind === 'success' && !isComplete;
  const now = sayingOf(situation, isComplete, isKept);
  const saying = situation.inDoubt ? doubt(draft, does) : ending(isKept ? undefined : last, now, does);
  return verdict(saying, {
    step: shownStep(steps),
    canPrepare: next && next.task !== undefined,
    canPublish,
    canKeep: canKeep && targetStores(draft.form).length > 0 && (!isComplete || canPublish),
  });
}

function verdict([tag, tone, text]: Saying, can: Partial<Verdict> = {}): Verdict {
  return { tag, tone, text, canKeep: false, canPublish: false, ...can };
}

/**
 * Whether only the publish tasks lead on. The draft may tell it before the product was read again, and the seller may have
 * marked tasks as done that were never started.
 */
export function isWithStores({ job, draft }: Pick<Sent, 'job' | 'draft'>): boolean {
  const isBegun = isPublished(draft) || isUnderWay(draft) || Boolean(job.runtime?.length);
  return draft.state === 'ready' && isBegun;
}

/** What the text is about. Whatever that is, the seller can take their own images as long as there are no others. */
function shownStep(steps: ListingStep[]): ListingStep | undefined {
  const shown = nextStep(steps) ?? steps.find(step => !isDone(step));
  const hasOther = steps.some(step => step !== shown && step.ways?.includes('own'));
  return shown && hasOther ? { ...shown, ways: [...(shown.ways ?? []), 'own'] } : shown;
}
