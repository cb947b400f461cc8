import type { ImageSlot } from '../../../contract/image-suite.ts';
import { isWaiting } from './bundle.ts';
import { linesOf } from './texts.ts';

/** What an image wants of a fresh plan. */
export type Wish =
  /** To be planned anew. */
  | 'new'
  /** The same, but only when nothing is missing for it. */
  | 'ready'
  /** Nothing. What it shows must not come a second time. */
  | 'stay'
  /** Nothing, either. The seller has given it another text, and the old one must not come back elsewhere. */
  | 'edited';

/** In what an image and its successor are alike, from the closest resemblance to the loosest. */
const RESEMBLANCES: Record<string, { of: (slot: ImageSlot) => string | undefined; for: Wish[] }> = {
  text: { of: slot => (slot.manual ? undefined : shownText(slot)), for: ['new', 'ready', 'stay'] },
  id: { of: ({ id }) => id, for: ['new', 'ready', 'edited'] },
  type: { of: typeOf, for: ['new', 'ready'] },
  kind: { of: () => '', for: ['new', 'ready'] },
};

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
  const typed = new Set(images.filter(({ manual }) => manual).map(textKey));
  const isTyped = (slot: ImageSlot) => typed.has(textKey(slot) ?? '');

  for (const { of, for: wishes } of Object.values(RESEMBLANCES)) {
    const candidates = Map.groupBy(free, keyOf(of));
    for (const image of images) {
      const wish = wishOf(image);
      const key = keyOf(of)(image);
      if (found.has(image.id) || !wishes.includes(wish) || !key) continue;
      const successor = candidates
        .get(key)
        ?.find(
          slot =>
            free.has(slot) && (image.manual || !isTyped(slot)) && !(wish === 'ready' && isWaiting(slot)),
        );
      if (!successor) continue;
      free.delete(successor);
      found.set(image.id, successor);
    }
  }
  return found;
}

const textKey = keyOf(shownText);

/** No image takes the place of one of another kind, and none that of another SKU. */
function keyOf(of: (slot: ImageSlot) => string | undefined): (slot: ImageSlot) => string | undefined {
  return slot => {
    const value = of(slot);
    return value === undefined
      ? undefined
      : JSON.stringify([slot.kind, slot.image_type, slot.sku_ids, value]);
  };
}

/** An image that waits shows nothing yet. */
function shownText(slot: ImageSlot): string | undefined {
  return isWaiting(slot) || slot.copy === '' ? undefined : linesOf(slot.copy).join('\n');
}

function typeOf({ role, detail_type, recipe }: ImageSlot): string | undefined {
  return role ?? detail_type ?? recipe?.theme_kind ?? recipe?.background;
}
