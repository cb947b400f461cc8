import type { ImageSlot, WorkState } from './state.ts';

/** How far the image of a place is. Once there is one, its request says nothing any more. */
export function slotState({
  current_version_id,
  request,
}: Pick<ImageSlot, 'current_version_id' | 'request'>): WorkState {
  return current_version_id ? 'completed' : request.state;
}
