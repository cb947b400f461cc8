import type { ImageSlot, WorkState } from './state.ts';

/** What the place of an image says when it isn't there. */
export function slotState({
  current_version_id,
  request,
}: Pick<ImageSlot, 'current_version_id' | 'request'>): WorkState {
  return current_version_id ? 'completed' : request.state;
}
