import type { ImageSlotState } from '../../contract/image-production.ts';
import { STATES_BY_OUTCOME } from './generate-image.ts';
import { type ConnectorPlan, type ConnectorSlot, isUnanswered } from './plan-record.ts';
import { isOpenReview } from './reviews/journal.ts';
import { questionOf } from './reviews/set-review.ts';
import type { Connector } from './surroundings.ts';

const INTERRUPTED = '软件中途退出，图片停止制作。做好的图片都已保留';
const FOUND = '上次请求的结果已经查到，可以继续做图';
const UNKNOWN = '软件中途退出，有请求的结果未知，可能已经扣费，不会自动重发';

/**
 * Finds out what has become of a plan that nobody works on any more. Its last request may have been answered: the engine knows
 * that. Nothing is sent.
 */
export async function recoverPlan(
  plan: ConnectorPlan,
  { plans, provider }: Pick<Connector, 'plans' | 'provider'>,
): Promise<ConnectorPlan> {
  const isCutOff = plan.state === 'working';
  const found = new Map<string, ImageSlotState>();
  for (const { id, state, attempt } of plan.slots) {
    if (state !== 'submitting') continue;
    const { state: outcome } = await provider.outcome(attempt?.id ?? '');
    if (outcome !== 'unknown') found.set(id, STATES_BY_OUTCOME[outcome]);
  }
  if (!isCutOff && found.size === 0) return plan;
  return plans.change(plan.id, current => {
    const slots = current.slots.map((slot): ConnectorSlot => {
      const { asset, quality_review_attempt: review } = slot;
      const isReviewOpen = asset && isOpenReview(review, asset.sha256);
      return { ...slot, state: found.get(slot.id) ?? (isReviewOpen ? 'qa_unknown' : slot.state) };
    });
    const isOpen = slots.some(hasOpenEnd) || isOpenSetReview(current);
    const error = isOpen ? UNKNOWN : isCutOff ? INTERRUPTED : FOUND;
    return { slots, state: isOpen ? 'uncertain' : 'paused', error, pause_requested: undefined };
  });
}

/** Whether a person has to say what has become of a request or of a check. */
export function hasOpenEnd(slot: ConnectorSlot): boolean {
  return isUnanswered(slot) || slot.state === 'qa_unknown';
}

export function isOpenSetReview(plan: ConnectorPlan): boolean {
  return isOpenReview(plan.set_qa_attempt, questionOf(plan).asset_sha256);
}
