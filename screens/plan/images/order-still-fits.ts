import { type ImageSlot, isWaiting } from '../../../contract/images/planned-image.ts';
import { same } from '../../kit/merge-changes.ts';
import { imageOrder } from '../image-source.ts';
import type { ProductState } from '../open-product/index.ts';
import { isHandedOver } from './edit-planned-images.ts';

/**
 * Whether the ordered images are still those that the seller has planned. Others have to be ordered first. With `orGoesOn`,
 * some may have got what they lacked since: the order is good without them.
 */
export function isOrderCurrent(
  { job, unsaved }: Pick<ProductState, 'job' | 'unsaved'>,
  { orGoesOn = false } = {},
): boolean {
  const order = job && imageOrder(job);
  if (!order || order.state === 'stale') return false;
  const { image_draft: draft, adopted } = job.preparation.operation_plan ?? {};
  if (!draft || isHandedOver(job)) return true;
  const waited = new Set(orGoesOn ? adopted?.images?.filter(isWaiting).map(({ id }) => id) : []);
  const planned = draft.images.filter(({ id }) => !waited.has(id));
  return !unsaved.image_draft && same(planned.flatMap(ordered), adopted?.images?.flatMap(ordered));
}

/** What the seller decides about an image. One that waits for something isn't ordered. */
export function ordered(image: ImageSlot): object[] {
  const { id, copy, scene, manual_theme, reference_ids, style_ref_ids } = image;
  return isWaiting(image) ? [] : [{ id, copy, scene, manual_theme, reference_ids, style_ref_ids }];
}
