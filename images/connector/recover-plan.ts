import { withParts } from '../../contract/images/painted-parts.ts';
import { SLOTS_BY_OUTCOME } from './after-failed-request.ts';
import type { Connector } from './connector-options.ts';
import { endedReplacement } from './ended-replacement.ts';
import { changePictures, isStuckPart, isUnanswered } from './image-state.ts';
import type { ConnectorPlan, ConnectorSlot } from './plan-fields.ts';
import { failedText } from './problem-texts.ts';
import { isOpenReview } from './reviews/check-once.ts';
import { hasWhollyPassed, questionOf } from './reviews/set-review.ts';

const INTERRUPTED = '软件中途退出，图片停止制作。做好的图片都已保留';
const FOUND = '上次的结果已经查到，可以继续做图';
export const UNKNOWN = '有请求的结果未知，可能已经扣费，不会自动重发';
const NOT_RECEIVED = '软件中途退出，没有收到图片，可能已经扣费';

/**
 * Finds out what has become of a plan that nobody works on any more. Its last request may have been answered: the engine knows
 * that. The answer to a check may have come too late. Nothing is sent.
 */
export async function recoverPlan(
  plan: ConnectorPlan,
  { plans, provider }: Pick<Connector, 'plans' | 'provider'>,
): Promise<ConnectorPlan> {
  const isCutOff = plan.state === 'working';
  if (!isCutOff && plan.state !== 'uncertain') return plan;
  const found = new Map<string, Partial<ConnectorSlot>>();
  for (const slot of withParts(plan.slots)) {
    const changes = await recoverSlot(slot, provider);
    if (changes) found.set(slot.id, changes);
  }
  const slots = changePictures(plan.slots, ({ id }) => found.get(id));
  const isOpen = hasOpenEnds({ ...plan, slots });
  if (!isCutOff && isOpen && found.size === 0) return plan;
  const end = endOf({ ...plan, slots }, isOpen, isCutOff ? INTERRUPTED : FOUND);
  const stored = { slots, pause_requested: undefined, ...end };
  return plans.change(plan.id, { ...stored, ...endedReplacement({ ...plan, ...stored }) });
}

function endOf(plan: ConnectorPlan, isOpen: boolean, error: string): Pick<ConnectorPlan, 'state' | 'error'> {
  if (isOpen) return { state: 'uncertain', error: UNKNOWN };
  if (hasWhollyPassed(plan)) return { state: 'ready', error: undefined };
  return { state: 'paused', error };
}

/** What has become of a picture; undefined when nothing has. */
async function recoverSlot(
  { state, attempt, asset, error, quality_review_attempt: review }: ConnectorSlot,
  provider: Connector['provider'],
): Promise<Partial<ConnectorSlot> | undefined> {
  // With an error, the engine has told already that nobody knows more.
  if (state === 'submitting' && !error) {
    const { state: outcome } = await provider.outcome(attempt?.id ?? '');
    return { ...SLOTS_BY_OUTCOME[outcome], ...(outcome === 'unknown' && { error: NOT_RECEIVED }) };
  }
  const isOpen = asset !== undefined && isOpenReview(review, asset.sha256);
  if (isOpen === (state === 'qa_unknown')) return undefined;
  return isOpen ? { state: 'qa_unknown' } : { state: 'downloaded', error: undefined };
}

/** What the engine knows by now of a request counts more than what anybody has said of it. Nothing is sent. */
export async function takeUpAnswers(
  plan: ConnectorPlan,
  { plans, provider }: Pick<Connector, 'plans' | 'provider'>,
): Promise<ConnectorPlan> {
  let known = plan;
  for (const { id, attempt } of withParts(plan.slots).filter(mayBeAnswered)) {
    const { state } = await provider.outcome(attempt?.id ?? '');
    if (state === 'unknown') continue;
    const found = { ...SLOTS_BY_OUTCOME[state], error: undefined, settled: undefined };
    known = await plans.changeSlot(plan.id, id, now => (now.attempt?.id === attempt?.id ? found : {}));
  }
  return known;
}

/** Whether its answer was lost. A person may also have said that it never ran. */
function mayBeAnswered({ state, attempt, settled }: ConnectorSlot): boolean {
  if (!attempt) return false;
  const hasNotRun = settled?.settlement === 'not_executed' && settled.call_id === attempt.id;
  return state === 'submitting' || (state === 'rejected' && hasNotRun);
}

/** Where a plan stands when a person has decided about one of its calls. There can be several. */
export function afterDecision(plan: ConnectorPlan): Pick<ConnectorPlan, 'state' | 'error'> {
  if (hasOpenEnds(plan)) return { state: 'uncertain', error: UNKNOWN };
  const stuck = withParts(plan.slots).filter(isStuckPart);
  // The next run would pay for others, and end here again.
  if (plan.state === 'manual_review' && stuck.length > 0)
    return { state: 'manual_review', error: failedText(stuck, plan.slots) };
  return { state: 'paused', error: undefined };
}

/** Whether a person has to say what has become of a request or of a check. Until then, nothing of the plan goes on. */
export function hasOpenEnds(plan: ConnectorPlan): boolean {
  const isOpen = (slot: ConnectorSlot) => isUnanswered(slot) || slot.state === 'qa_unknown';
  return (
    withParts(plan.slots).some(isOpen) || isOpenReview(plan.set_qa_attempt, questionOf(plan).asset_sha256)
  );
}
