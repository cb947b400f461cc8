import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { SKU_PHOTO } from '../../../contract/recognized-messages.ts';

const FINISHED = ['frozen', 'history', 'accepted', 'promoted'];

/** Whether results were made from an image or from a whole draft. Then it stays as it is. */
export function isFinished({
  frozen,
  history,
  accepted,
  state = '',
}: Pick<ImageSlot, 'frozen' | 'history' | 'accepted' | 'state'>): boolean {
  return Boolean(frozen || history || accepted) || FINISHED.includes(state);
}

/** What the first of the waiting images needs. With the others, the seller decides all at once. */
export function waitingReason(images: ImageSlot[]): string | undefined {
  const [first, ...others] = images.flatMap(({ needs_processing }) => needs_processing || []);
  if (!first || others.length === 0) return first;
  return `${first.replace(/。$/, '')}。还有 ${others.length} 张图片缺少资料，可以一起补充，或删除这些图片`;
}

/** A SKU's image needs a photo of that SKU. Designs and templates say so in these words, earlier ones in others. */
export function lacksSkuPhoto({ kind, needs_processing = '' }: ImageSlot): boolean {
  return kind === 'sku' && [SKU_PHOTO, '真实主体图'].some(words => needs_processing.includes(words));
}
