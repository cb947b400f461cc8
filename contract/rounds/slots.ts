import type { ImageSlot, ImageSlotRequest, WorkState } from './state.ts';

/** What the place of an image says when it isn't there. */
export type SlotState = WorkState | 'not_found';

export function slotState({
  current_version_id,
  request,
}: Pick<ImageSlot, 'current_version_id' | 'request'>): SlotState {
  return current_version_id ? 'completed' : requestState(request);
}

export function requestState({ state, not_found }: ImageSlotRequest): SlotState {
  return state === 'unknown' && not_found ? 'not_found' : state;
}
