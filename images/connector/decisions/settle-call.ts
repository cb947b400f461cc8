/*
 * Records the seller's word on a call that has no usable end. The wish has to name the call that
 * is open in the plan. It is compared before the question and again inside the change, because the
 * plan may move on while the question is on the screen. For an image one slot is rewritten, for
 * the check of the set the fields of the plan, and `afterDecision` then adds what follows for the
 * plan as a whole.
 */
import type { PayloadOf } from '../../../contract/commands/index.ts';
import type { Settled, Settlement, Unsettled } from '../../../contract/images/decisions.ts';
import type { ReviewJournal } from '../../../contract/images/reviews.ts';
import type { Question } from '../../../platform/desktop/page-messages.ts';
import type { Connector } from '../connector-options.ts';
import { changePictures, faultsOf, findPicture, paintedUntilNow } from '../image-state.ts';
import type { ConnectorPlan, ConnectorSlot, MadeSlot } from '../plan-fields.ts';
import { callText } from '../problem-texts.ts';
import { findOrder } from '../product-order.ts';
import { archive } from '../put-failed-aside.ts';
import { afterDecision, takeUpAnswers } from '../recover-plan.ts';
import { unsettledCall } from './unsettled.ts';

export type SettleWish = PayloadOf<'sop.image_settle'>;

/**
 * As a `Record` this needs a text for each `Settlement`. The consequence has to say what the next
 * run will cost, since that is what the seller agrees to.
 */
const QUESTIONS: Record<Settlement, { message: string; consequence: string; button: string }> = {
  not_executed: {
    message: '服务商的记录里，确实没有执行这次请求？',
    consequence:
      '确认后，继续做图时会重新制作这一张，再付费 1 次。如果服务商其实执行过，就会重复扣费。以后找到答复，仍然可以导入。',
    button: '确认没有执行',
  },
  discard_result: {
    message: '放弃这次已经付费的结果？',
    consequence: '已付的费用不会退回。放弃后，继续做图时会重新制作这一张，再付费 1 次。',
    button: '放弃这次结果',
  },
  review_again: {
    message: '允许再检查一次？',
    consequence: '上次检查可能已经计费。允许后，继续时会再检查一次，另按模型用量计费。图片不会重新制作。',
    button: '允许再检查',
  },
};

/**
 * A person says how a call has ended that the program can't go on with. It is on disk before anything follows from it, and only
 * the next run that the seller agrees to sends anything. When the call has moved on meanwhile, nothing changes.
 */
export async function settleCall(
  { plan_id, slot_id, call_id, settlement }: SettleWish,
  connector: Connector,
): Promise<{ plan: ConnectorPlan; cancelled?: true }> {
  const { plans, ask } = connector;
  const plan = await takeUpAnswers(plans.read(plan_id), connector);
  // A wish fits only if the open call has the same id and offers this settlement. It takes the
  // plan as a parameter because it is used for two different readings of it.
  const openIn = (plan: ConnectorPlan) => {
    const open = unsettledCall(plan, slot_id);
    return open?.call_id === call_id && open.settlements.includes(settlement) ? open : undefined;
  };
  const open = openIn(plan);
  if (!open) return { plan };
  // An order that can't be found doesn't stop the decision. The title then goes without a product
  // name, and no picture is archived.
  const order = await findOrder(connector, plan).catch(() => undefined);
  const question = questionAbout(open, settlement, plan, slot_id, order?.request.input.name);
  if ((await ask(question)) !== 1) return { plan, cancelled: true };

  const settled: Settled = { call_id, settlement, at: new Date().toISOString() };
  const slot = findPicture(plan, slot_id);
  // Archiving comes before the change, because `settledSlots` takes the asset off the slot. If it
  // fails, the error ends the call here and the settlement isn't written.
  const isPictureLeft = settlement === 'discard_result' && slot?.asset !== undefined && order !== undefined;
  if (isPictureLeft) await archive(slot as MadeSlot, order.request.output_directory, call_id);
  return {
    plan: await plans.change(plan.id, current => {
      if (!openIn(current)) return {};
      const change: Partial<ConnectorPlan> =
        slot_id === undefined
          ? { ...withoutSetReview(current), settled }
          : { slots: settledSlots(current, slot_id, settled) };
      // `afterDecision` gets the plan with the change already in it, and what it returns wins over
      // fields of the same name.
      return { ...change, ...afterDecision({ ...current, ...change }) };
    }),
  };
}

/**
 * 'review_again' keeps the picture and sets only its check aside. The other two reject the slot,
 * so that it can be made again. A discarded result without an asset ends just like 'not_executed'.
 */
function settledSlots({ slots }: ConnectorPlan, slot_id: string, settled: Settled): ConnectorSlot[] {
  return changePictures(slots, (slot): Partial<ConnectorSlot> | undefined => {
    if (slot.id !== slot_id) return undefined;
    const { settled: last, settled_history = [] } = slot;
    // The latest decision stands in `settled`, older ones move to the history. After decisions A,
    // B and C, `settled` is C and the history is [A, B].
    const known = { settled, settled_history: last ? [...settled_history, last] : settled_history };
    // Its call stays, so that an answer that is found later can still be read.
    const unmade: Partial<ConnectorSlot> = { ...known, state: 'rejected', error: undefined };
    if (settled.settlement === 'discard_result' && slot.asset) {
      // Both are read from the slot as it still is: the return below drops its asset and its
      // review.
      const made_before = paintedUntilNow(slot as MadeSlot);
      const retry_issues = faultsOf(slot);
      return { ...unmade, asset: undefined, review: undefined, made_before, retry_issues };
    }
    if (settled.settlement !== 'review_again') return unmade;
    const { quality_review_attempt: review, quality_review_attempt_history: earlier = [] } = slot;
    return {
      ...known,
      state: 'downloaded',
      error: undefined,
      quality_review_attempt: undefined,
      quality_review_attempt_history: setAside(review, earlier),
    };
  });
}

function withoutSetReview({
  set_qa_attempt: review,
  set_qa_attempt_history: earlier = [],
}: ConnectorPlan): Partial<ConnectorPlan> {
  // With `set_qa_attempt` gone, `unsettledSet` finds nothing open any more. The old verdict goes
  // too, as it belongs to the check that is set aside.
  return {
    set_qa: undefined,
    set_qa_attempt: undefined,
    set_qa_attempt_history: setAside(review, earlier),
  };
}

/** The same question may be asked again then. */
function setAside(review: ReviewJournal | undefined, earlier: ReviewJournal[]): ReviewJournal[] {
  // The journal is copied with its new status and goes to the end of the list. Without a journal
  // the list stays as it is.
  return review ? [...earlier, { ...review, status: 'set_aside' }] : earlier;
}

/**
 * The confirming button must stay second, since `settleCall` takes only answer 1 as consent. An
 * empty `name` is filtered out, so that the title has no separator at its end.
 */
function questionAbout(
  open: Unsettled,
  settlement: Settlement,
  { slots }: ConnectorPlan,
  slot_id: string | undefined,
  name = '',
): Question {
  const { message, consequence, button } = QUESTIONS[settlement];
  const slot = findPicture({ slots }, slot_id);
  return {
    title: ['核对图片', name].filter(Boolean).join(' · '),
    message,
    detail: `${callText(open, slot, slots)}\n\n${consequence}`,
    buttons: ['返回', button],
  };
}
