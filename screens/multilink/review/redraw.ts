import { requestState } from '../../../contract/rounds/slots.ts';
import type { ImageChange, ImageSlot, ImageSlotRequest } from '../../../contract/rounds/state.ts';
import { ask } from '../../kit/actions/index.ts';
import type { OpenRound } from '../open-round/index.ts';

/** The newest request for an image of this place. Its outcome decides what may be paid next. */
export function lastRequest(slot: ImageSlot, changes: readonly ImageChange[] = []): ImageSlotRequest {
  return (changes.find(({ slot_id }) => slot_id === slot.slot_id) ?? slot).request;
}

/** Has another image made for a place. When an earlier one may have been paid for nothing, the seller is asked first. */
export async function redrawImage(
  round: OpenRound,
  linkId: string,
  slot: Pick<ImageSlot, 'slot_id'>,
): Promise<void> {
  const { slot_id } = slot;
  const state = round.state().round;
  const current = state?.images.links[linkId]?.slots.find(other => other.slot_id === slot_id);
  if (!current) return;
  const request = lastRequest(current, state?.manual_changes[linkId]?.images);
  const redraw = { link_id: linkId, operation: 'redraw', slot_id } as const;
  if (requestState(request) !== 'not_found') {
    await round.act('v2_image', redraw);
    return;
  }
  const isAgreed = await ask({
    title: '再画一张图片？',
    content: `图片服务没有找到“图片${current.display_index}”上次的结果。上次那张可能已经收费，再画一张会再收一次。`,
    okText: '再画一张',
    cancelText: '返回',
    danger: true,
  });
  if (isAgreed) await round.act('v2_image', { ...redraw, again: true });
}

/** Asks once more what has become of an image. This is never charged. */
export async function queryImage(round: OpenRound, linkId: string, slotId: string): Promise<void> {
  const changes = round.state().round?.manual_changes[linkId]?.images ?? [];
  const isChange = changes.some(({ slot_id }) => slot_id === slotId);
  const operation = isChange ? 'query_redraw' : 'query_origin';
  await round.act('v2_image', { link_id: linkId, operation, slot_id: slotId });
}
