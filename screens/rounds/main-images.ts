import { IMAGES_OF_LINK } from '../../contract/limits.ts';
import {
  type ImageChange,
  type ImageEntry,
  type ImageSlot,
  slotState,
  type WorkState,
} from '../../contract/rounds/state.ts';

/** What can be done with the main images of a link right now. Nothing else is offered. */

/** The images that the listing gets, the first one first. */
export function shownSlots({ slots, order }: Pick<ImageEntry, 'slots' | 'order'>): ImageSlot[] {
  return slots
    .toSorted((a, b) => order.indexOf(a.slot_id) - order.indexOf(b.slot_id))
    .slice(0, IMAGES_OF_LINK);
}

/** The ids of these images after one of them has changed places with a neighbour. */
export function movedOrder(entry: Pick<ImageEntry, 'slots' | 'order'>, slotId: string, by: 1 | -1): string[] {
  const ids = shownSlots(entry).map(({ slot_id }) => slot_id);
  const place = ids.indexOf(slotId);
  const neighbour = ids[place + by];
  return neighbour ? ids.with(place, neighbour).with(place + by, slotId) : ids;
}

/** How many images are made when the seller asks for those that are missing, how many of them have failed, and how many come. */
export function missingImages({ slots, scheduler }: Pick<ImageEntry, 'slots' | 'scheduler'>) {
  const states = slots.map(slotState);
  const countOf = (state: WorkState) => states.filter(other => other === state).length;
  const [failed, waiting] = [countOf('failed'), countOf('waiting')];
  // While images are made, those that wait come by themselves, or with “继续”.
  const isIdle = scheduler.state === 'idle';
  return {
    missing: failed + countOf('stopped') + (isIdle ? waiting : 0),
    failed,
    coming: isIdle ? 0 : waiting,
  };
}

/**
 * Whether the first request for an image can be asked for in addition to the one step that stands beside the image: when nothing
 * was found, or when another image has been ordered since.
 */
export function canQueryFirst({ request }: ImageSlot, change: ImageChange | undefined): boolean {
  return request.state === 'not_found' || (request.state === 'unknown' && change !== undefined);
}

/** Whether the seller's own image stands where a model has made one, too. */
export function canRestoreAi({ versions, current_version_id }: ImageSlot): boolean {
  const current = versions.find(({ version_id }) => version_id === current_version_id);
  return current?.source === 'seller' && versions.some(({ source }) => source === 'model');
}
