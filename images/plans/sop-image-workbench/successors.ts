import type { ImageSlot } from '../../../contract/image-suite.ts';
import { isWaiting } from './bundle.ts';
import { isSameText } from './texts.ts';

/** What an image wants of a fresh plan: nothing but its own place, a new plan, or one that is ready to be made. */
export type Wish = 'stay' | 'new' | 'ready';

/** From the closest resemblance to the loosest. */
const RESEMBLANCES: ((image: ImageSlot, planned: ImageSlot) => boolean)[] = [
  showsSame,
  (image, planned) => image.id === planned.id,
  (image, planned) => typeOf(image) === typeOf(planned),
  () => true,
];

/**
 * Finds the freshly planned image that takes the place of an existing one, by the id of the existing one. Each is used
 * once, and none that an image which stays shows already.
 */
export function successors(
  images: readonly ImageSlot[],
  wishOf: (image: ImageSlot) => Wish,
  planned: readonly ImageSlot[],
): Map<string, ImageSlot> {
  const free = new Set([...planned.filter(slot => !isWaiting(slot)), ...planned.filter(isWaiting)]);
  const found = new Map<string, ImageSlot>();
  for (const resembles of RESEMBLANCES)
    for (const image of images) {
      const wish = wishOf(image);
      if (found.has(image.id) || (wish === 'stay' && resembles !== showsSame)) continue;
      const successor = free
        .values()
        .find(
          slot => isSameKind(image, slot) && resembles(image, slot) && !(wish === 'ready' && isWaiting(slot)),
        );
      if (!successor) continue;
      free.delete(successor);
      found.set(image.id, successor);
    }
  return found;
}

/** No image takes the place of one of another kind, and none that of another SKU. */
function isSameKind(image: ImageSlot, planned: ImageSlot): boolean {
  return (
    image.kind === planned.kind &&
    image.image_type === planned.image_type &&
    String(image.sku_ids) === String(planned.sku_ids)
  );
}

function showsSame(image: ImageSlot, planned: ImageSlot): boolean {
  return image.copy !== '' && !isWaiting(image) && isSameText(image.copy, planned.copy);
}

function typeOf({ role, detail_type, recipe }: ImageSlot): string | undefined {
  return role ?? detail_type ?? recipe?.theme_kind ?? recipe?.background;
}
