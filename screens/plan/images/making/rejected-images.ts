import {
  type ConnectorPlanView,
  type ConnectorSlotView,
  MOST_RETRIES,
  type RejectedSlot,
} from '../../../../contract/image-production.ts';
import { NOT_OPEN_YET } from '../../../../contract/phrases.ts';
import type { OpenProduct, UnsavedInput } from '../../open-product/index.ts';

/** The finished images that the seller wants made again. A reason is about the picture that they have seen. */
export function rejectedImages(
  { state, slots }: ConnectorPlanView,
  { rejected_images = [] }: Readonly<UnsavedInput>,
): RejectedSlot[] {
  if (state !== 'ready' && state !== 'paused') return [];
  return rejected_images.filter(({ id, asset_sha256, reason }) => {
    const slot = slots.find(slot => slot.id === id);
    return reason.trim() !== '' && slot?.asset?.sha256 === asset_sha256 && !whyNotAgain(slot);
  });
}

/** Keeps why an image has to be made again, until the next run. An empty reason keeps the image. */
export function rejectImage(product: OpenProduct, { id, asset }: ConnectorSlotView, reason: string): void {
  const others = product.state().unsaved.rejected_images?.filter(image => image.id !== id) ?? [];
  const isWanted = asset && reason.trim() !== '';
  const rejected = isWanted ? [...others, { id, asset_sha256: asset.sha256, reason }] : others;
  product.keepInput({ rejected_images: rejected.length > 0 ? rejected : undefined });
}

/** Why an image can't be made again. Empty when it can. */
export function whyNotAgain({ production, quality_retries }: ConnectorSlotView): string {
  if (production.method === 'source_passthrough') return '这张是你的照片，不需要制作';
  return quality_retries >= MOST_RETRIES ? `已重做 ${MOST_RETRIES} 次，再做一次的${NOT_OPEN_YET}` : '';
}
