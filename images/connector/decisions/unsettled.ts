import { isLost } from '../../../contract/images/costs.ts';
import type { Unsettled } from '../../../contract/images/decisions.ts';
import type { ReviewJournal } from '../../../contract/images/reviews.ts';
import { findPicture, hasPassed, isStuckPart, isUnanswered } from '../image-state.ts';
import type { ConnectorPlan, ConnectorSlot } from '../plan-fields.ts';
import { isOpenReview } from '../reviews/check-once.ts';
import { isSetReviewed, questionOf } from '../reviews/set-review.ts';

/** The call of an image that a person has to settle. Nothing is sent for this image before, and no restart settles it. */
function unsettledImage(slot: ConnectorSlot): Unsettled | null {
  const { state, asset, error, attempt, provider_request_id = '', quality_review_attempt: review } = slot;
  // A verdict can still come while the seller is asked.
  if (state === 'qa_unknown' && review && isOpenReview(review, asset?.sha256 ?? ''))
    return unsettledReview(review);
  if (!attempt) return null;
  const call = { call_id: attempt.id, at: attempt.at, provider_request_id };
  // The service's records may also show that the image was paid, though nobody can get it any more.
  if (isUnanswered(slot)) return { ...call, settlements: ['not_executed', 'discard_result'] };
  // A whole image that has no try left has its own way to another one.
  const isUseless = isLost(slot) || (state === 'received' && error) || isStuckPart(slot);
  return isUseless ? { ...call, settlements: ['discard_result'] } : null;
}

/** The same for the check of the whole set. It may also have failed without a word about any image. */
function unsettledSet(plan: ConnectorPlan): Unsettled | null {
  const { slots, set_qa, set_qa_attempt: review } = plan;
  if (!review) return null;
  const { input_digest, asset_sha256 } = questionOf(plan);
  const hasFailed =
    review.input_digest === input_digest &&
    set_qa?.failed_slot_ids.length === 0 &&
    slots.every(hasPassed) &&
    !isSetReviewed(plan);
  return hasFailed || isOpenReview(review, asset_sha256) ? unsettledReview(review) : null;
}

function unsettledReview({ id: call_id, started_at: at }: ReviewJournal): Unsettled {
  return { call_id, at, provider_request_id: '', settlements: ['review_again'] };
}

/** Without `slot_id`, the call is the check of the whole set. */
export function unsettledCall(plan: ConnectorPlan, slot_id?: string): Unsettled | null {
  if (plan.state === 'working' || plan.state === 'accepted') return null;
  if (slot_id === undefined) return unsettledSet(plan);
  const slot = findPicture(plan, slot_id);
  return slot ? unsettledImage(slot) : null;
}
