import type { AcceptanceTexts, Settlement } from '../../../../contract/images/decisions.ts';
import { withParts } from '../../../../contract/images/painted-parts.ts';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/production.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { NO_LIMIT, STEP_LIMIT } from '../../../kit/time-limit.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { SUITE_PLACE } from '../edited-draft.ts';
import { readPlans } from '../production.ts';
import { placeOf, takeStep } from '../steps.ts';

/** Copying many images takes long on some computers. The next click then waits for the same work. */
const ACCEPTANCE_LIMIT = { ...STEP_LIMIT, unanswered: '软件没有回应，结果未知：图片可能已经放进商品' };

/** Puts the finished images into the listing. `texts` are only needed when nobody has designed them. */
export function acceptImages(
  product: OpenProduct,
  { id: plan_id }: ConnectorPlanView,
  texts?: AcceptanceTexts,
): Promise<void> {
  return takeStep(product, 'accepting', async () => {
    await product.saveEdits();
    const wish = { plan_id, visual_confirmed: true, ...texts } as const;
    await invokeInBackground('sop.image_accept', wish, ACCEPTANCE_LIMIT).catch(async failure => {
      // Only the answer may have been lost.
      const plans = await readPlans(product.id);
      if (plans.find(({ id }) => id === plan_id)?.state !== 'accepted') throw failure;
    });
    // What they wanted made again is in the listing now.
    product.keepInput({ rejected_images: undefined, acceptance: undefined });
    await product.read();
  });
}

/** Lets the seller say how a call has ended: that of an image, or the check of the whole set. */
export function settleCall(
  product: OpenProduct,
  plan: ConnectorPlanView,
  settlement: Settlement,
  slot?: ConnectorSlotView,
): Promise<void> {
  const place = slot ? placeOf(slot) : SUITE_PLACE;
  const take = async () => {
    const { call_id = '' } = (slot ?? plan).unsettled ?? {};
    const wish = { plan_id: plan.id, slot_id: slot?.id, call_id, settlement };
    const answer = await invokeInBackground('sop.image_settle', wish, NO_LIMIT);
    const { settled } = (slot ? withParts(answer.slots).find(({ id }) => id === slot.id) : answer) ?? {};
    if (!answer.cancelled && settled?.call_id !== call_id)
      product.tell(place, { kind: 'warning', text: '这次请求刚刚有了新的结果，不用再核对' });
  };
  return takeStep(product, 'settling', take, place);
}

/** Saves what the people of the image service need to find the request. */
export function exportRequest(
  product: OpenProduct,
  plan: Pick<ConnectorPlanView, 'id'>,
  slot: Pick<ConnectorSlotView, 'id'>,
): Promise<void> {
  const take = async () => {
    const wish = { plan_id: plan.id, slot_id: slot.id };
    if (await invokeInBackground('sop.image_recovery_export', wish, NO_LIMIT))
      product.tell(placeOf(slot), { kind: 'success', text: '核对信息已导出' });
  };
  return takeStep(product, 'filing', take, placeOf(slot));
}

/** Reads what the image service has answered, from the file that the seller has completed. */
export function importAnswer(
  product: OpenProduct,
  plan: ConnectorPlanView,
  slot: ConnectorSlotView,
): Promise<void> {
  const take = async () => {
    const wish = { plan_id: plan.id, slot_id: slot.id };
    if (await invokeInBackground('sop.image_recover_response', wish, NO_LIMIT))
      product.tell(placeOf(slot), { kind: 'success', text: '答复已导入，继续做图就能收到图片' });
  };
  return takeStep(product, 'filing', take, placeOf(slot));
}
