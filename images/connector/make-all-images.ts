import { isDrawnHere, isLost, isPaidFor } from '../../contract/images/costs.ts';
import { withParts } from '../../contract/images/painted-parts.ts';
import type { SlotReview } from '../../contract/images/reviews.ts';
import { messageOf } from '../../platform/failure.ts';
import { type Connector, isStopping } from './connector-options.ts';
import { endedReplacement } from './ended-replacement.ts';
import { generateSlotImage } from './generate-image.ts';
import {
  canBeMadeAgain,
  findPicture,
  hasPassed,
  isUnanswered,
  isUnchecked,
  waitsForParts,
} from './image-state.ts';
import type { ConnectorPlan, ConnectorSlot, MadeSlot } from './plan-fields.ts';
import { failedText, numberOf, ODD, oddText, type Problem, problemOf, problemText } from './problem-texts.ts';
import { actOn } from './product-order.ts';
import { postJobStatus, tellProduct } from './product-progress.ts';
import { prepareRetries } from './put-failed-aside.ts';
import { hasOpenEnds, UNKNOWN } from './recover-plan.ts';
import { requireImage } from './restore-lost-image.ts';
import { ReviewFailure } from './reviews/check-once.ts';
import { reviewSlotQuality } from './reviews/image-review.ts';
import { isSetReviewed, reviewImageSet } from './reviews/set-review.ts';
import { partName } from './scenes-and-backgrounds/plan-parts.ts';
import { checkExecutionPreconditions, checkProfileDrift } from './unchanged-since-order.ts';

/** Those that the service didn't give in this run, by their ids. The others are finished all the same. */
type Refused = Map<string, Problem & { wasted: boolean }>;

/** How a run of a plan has ended. */
type End = Pick<ConnectorPlan, 'state' | 'error'>;

const PAUSED: End = { state: 'paused', error: undefined };
/** After so many images or checks that were paid for nothing, the others would probably cost as much for nothing. */
const MOST_WASTED = 2;

/**
 * Makes all images of a plan, lets a model check them, and makes those again that have failed, until the whole set has passed.
 * It begins nothing more as soon as the seller wants a pause. It never fails: the plan says how it has ended.
 */
export async function executePlan(id: string, connector: Connector): Promise<void> {
  const { plans } = connector;
  const end = await run(id, connector).catch((error): End => ({ state: 'paused', error: messageOf(error) }));
  const isOpen = end.state === 'paused' && hasOpenEnds(plans.read(id));
  const known = isOpen ? { state: 'uncertain' as const, error: end.error ?? UNKNOWN } : end;
  const ended = await plans.change(id, current => ({
    ...known,
    pause_requested: undefined,
    ...endedReplacement({ ...current, ...known }),
  }));
  await tellProduct(connector, ended);
}

async function run(id: string, connector: Connector): Promise<End> {
  const { plans } = connector;
  const { job_id, request_id, producer } = plans.read(id);
  // Only one producer makes the images of an order.
  await actOn(connector, job_id, 'claim', { request_id, producer });
  const refused: Refused = new Map();
  for (;;) {
    const stopped = (await makeImages(id, connector, refused)) ?? (await checkImages(id, connector));
    if (stopped) return stopped;
    const { slots } = plans.read(id);
    const pictures = withParts(slots);
    const failed = pictures.filter((slot): slot is MadeSlot => slot.asset !== undefined && !hasPassed(slot));
    const left = failed.filter(canBeMadeAgain);
    const again = left.filter(({ fits_set }) => !fits_set);
    if (again.length > 0) await prepareRetries(id, again, connector);
    // Their last part has just passed.
    else if (slots.some(slot => !refused.has(slot.id) && canBeDrawnNow(slot))) continue;
    else if (pictures.some(slot => refused.has(slot.id) && !isLost(slot))) return stoppedBy(refused, slots);
    // The seller has agreed to other images only.
    else if (left.length > 0) return { state: 'paused', error: oddText(left, slots) };
    else if (failed.length > 0 || pictures.some(isLost))
      return { state: 'manual_review', error: failedText(failed, slots) };
    else {
      const end = await checkSet(id, connector);
      if (end) return end;
    }
  }
}

function canBeDrawnNow(slot: ConnectorSlot): boolean {
  return isDrawnHere(slot.production) && !slot.asset && !waitsForParts(slot);
}

/** An image that can't be drawn from the product's data waits for the seller. All others can be tried again. */
function stoppedBy(refused: Refused, slots: readonly ConnectorSlot[]): End {
  const isWaiting = slots.some(({ id, state }) => refused.has(id) && state === 'needs_review');
  return { state: isWaiting ? 'needs_review' : 'paused', error: problemText([...refused.values()]) };
}

/**
 * Makes the images that aren't there yet, one after the other. Those that are drawn here come first: without one of them, the
 * seller couldn't accept the others, so these aren't paid then. An image that waits for painted parts is tried without them.
 */
async function makeImages(id: string, connector: Connector, refused: Refused): Promise<End | undefined> {
  const { plans } = connector;
  const { slots } = plans.read(id);
  const drawn = slots.filter(({ production }) => isDrawnHere(production));
  const isHeldBack = () => drawn.some(({ id }) => refused.has(id));
  for (const { id: slot_id } of new Set([...drawn, ...withParts(slots)])) {
    if (isStopping(id, connector)) return PAUSED;
    const plan = plans.read(id);
    const slot = findPicture(plan, slot_id) as ConnectorSlot;
    if (refused.has(slot_id) || isLost(slot) || (slot.scene_preflight && waitsForParts(slot))) continue;
    if (isHeldBack() && isPaidFor(slot.production) && !slot.asset && slot.state !== 'received') continue;
    const { request } = await checkExecutionPreconditions(connector, plan);
    if (slot.asset) {
      await requireImage(plan, slot, request, connector);
      continue;
    }
    if (isPaidFor(slot.production)) checkProfileDrift(plan, await connector.channels.list());
    const done = plan.slots.filter(({ asset }) => asset).length;
    const part = partName(slot);
    const evidence = part
      ? `正在画第 ${numberOf(slot, plan.slots)} 张图片里${part}`
      : `正在制作第 ${Math.min(done + 1, plan.slots.length)}/${plan.slots.length} 张图片`;
    await postJobStatus(connector, plan, 'working', evidence);
    // The seller may have paused while this was checked.
    if (isStopping(id, connector)) return PAUSED;
    const made = await generateSlotImage(plan, slot, request, connector);
    if (made.state === 'made') continue;
    const problem = problemOf(slot, plan.slots, made.error);
    if (made.state === 'stopped') {
      const isOpen = withParts(plans.read(id).slots).some(isUnanswered);
      return isOpen
        ? { state: 'uncertain', error: problemText([problem]) }
        : { state: 'paused', error: made.error };
    }
    refused.set(slot_id, { ...problem, wasted: made.wasted });
    const wasted = [...refused.values()].filter(({ wasted }) => wasted).length;
    if (wasted === MOST_WASTED) {
      const { state, error } = stoppedBy(refused, plans.read(id).slots);
      return { state, error: `${error}。其他图片可能也会白付费，请先核对图片服务，再继续做图` };
    }
  }
  return isHeldBack() ? stoppedBy(refused, plans.read(id).slots) : undefined;
}

/** Has each new image checked. A single one without a verdict doesn't keep the others from theirs. */
async function checkImages(id: string, connector: Connector): Promise<End | undefined> {
  const { plans } = connector;
  const open: Problem[] = [];
  const unjudged: Problem[] = [];
  for (const { id: slot_id } of withParts(plans.read(id).slots)) {
    const plan = plans.read(id);
    const slot = findPicture(plan, slot_id) as ConnectorSlot;
    if (!isUnchecked(slot)) continue;
    if (isStopping(id, connector)) return PAUSED;
    const { request } = await checkExecutionPreconditions(connector, plan);
    await postJobStatus(connector, plan, 'working', `正在检查第 ${numberOf(slot, plan.slots)} 张图片`);
    try {
      const review = await reviewSlotQuality(plan, slot, request, connector);
      const isFine = hasPassed({ ...slot, review });
      await plans.changeSlot(id, slot_id, {
        review,
        state: isFine ? 'completed' : 'downloaded',
        error: undefined,
        // Nobody looks at the whole set of images that weren't designed together.
        ...(isFine && !plan.v2 && { fits_set: true }),
      });
    } catch (error) {
      if (!(error instanceof ReviewFailure)) throw error;
      const state = error.isOpen ? 'qa_unknown' : 'downloaded';
      await plans.changeSlot(id, slot_id, { state, error: error.message });
      // The others would meet the same.
      if (error.end === 'not_sent')
        return isStopping(id, connector) ? PAUSED : { state: 'paused', error: error.message };
      (error.isOpen ? open : unjudged).push(problemOf(slot, plan.slots, error.message));
      if (open.length + unjudged.length === MOST_WASTED) break;
    }
  }
  if (open.length > 0) return { state: 'uncertain', error: problemText(open) };
  return unjudged.length > 0 ? { state: 'paused', error: problemText(unjudged) } : undefined;
}

/** Has the whole set checked. Images that don't fit the others are made again like those that have failed alone. */
async function checkSet(id: string, connector: Connector): Promise<End | undefined> {
  const { plans } = connector;
  const plan = plans.read(id);
  if (isSetReviewed(plan)) return { state: 'ready', error: undefined };
  if (isStopping(id, connector)) return PAUSED;
  const { request } = await checkExecutionPreconditions(connector, plan);
  await postJobStatus(connector, plan, 'working', '自动复核整套图片的版式、视觉DNA和文字一致性');
  try {
    const { status, failed_slot_ids, issues } = await reviewImageSet(plan, request, connector);
    if (status === 'passed') return { state: 'ready', error: undefined };
    if (failed_slot_ids.length === 0)
      return { state: 'manual_review', error: '套图复核未能定位具体失败图片槽，请人工核对整套图片' };
    const issue = `${ODD}：${issues.join('；') || '版式或风格不同'}`;
    await plans.change(id, ({ slots }) => ({
      slots: slots.map(slot =>
        failed_slot_ids.includes(slot.id)
          ? { ...slot, state: 'downloaded', review: withIssue(slot.review, issue) }
          : slot,
      ),
    }));
    return undefined;
  } catch (error) {
    if (!(error instanceof ReviewFailure)) throw error;
    if (error.end === 'not_sent' && isStopping(id, connector)) return PAUSED;
    return { state: error.isOpen ? 'uncertain' : 'paused', error: error.message };
  }
}

function withIssue(review: SlotReview | undefined, issue: string): SlotReview | undefined {
  return (
    review && {
      ...review,
      passed: false,
      checks: { ...review.checks, issues: [...review.checks.issues, issue] },
    }
  );
}
