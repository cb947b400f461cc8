import type { Settlement } from '../../../../contract/images/decisions.ts';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/making.ts';
import { withParts } from '../../../../contract/images/painted-parts.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { NO_LIMIT } from '../../../kit/time-limit.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { SUITE_PLACE } from '../edit-planned-images.ts';
import { placeOf, takeStep } from '../step-under-way.ts';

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
