import { type ImageSlot, isWaiting } from '../../../contract/images/planned-image.ts';
import { linesOf } from '../../../contract/images/texts.ts';
import { factPieces, factSentences } from '../../../contract/products/fact-pieces.ts';

/** What an existing image wants of a fresh plan. */
export type Wish =
  /** To be planned anew. */
  | 'new'
  /** The same, but only when nothing is missing for it. */
  | 'ready'
  /** Nothing. What it shows must not come a second time. */
  | 'stay'
  /** A place for the seller's own text. The text that was planned there must not come back elsewhere. */
  | 'own text';

type Trait = (slot: ImageSlot) => string | undefined;

/** In what an image and its successor are alike, from the closest resemblance to the loosest. */
const RESEMBLANCES: { trait: Trait; for: Wish[] }[] = [
  { trait: shownText, for: ['new', 'ready', 'stay'] },
  { trait: ({ id }) => id, for: ['new', 'ready', 'own text'] },
  { trait: typeOf, for: ['new', 'ready'] },
  { trait: anything, for: ['new', 'ready'] },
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
  const found = new Map<string, ImageSlot>();
  // These don't come anywhere else, but an image that shows one of them already keeps it.
  const typed = new Set(images.filter(image => wishOf(image) === 'own text').map(among(textOf)));
  /** Whether another image says all of it already, in a table or in the seller's own words, or several say a piece each. */
  const isToldElsewhere = (slot: ImageSlot) => {
    const lines = linesOf(slot.copy);
    const pieces = lines.flatMap(factPieces);
    const shown = images
      .filter(image => {
        const wish = wishOf(image);
        return image.kind === slot.kind && (wish === 'own text' || (wish === 'stay' && image.role));
      })
      // "少掉屑；两面都能用" is one line on images of earlier versions.
      .map(({ copy }) => [...linesOf(copy), ...factSentences(copy)]);
    return (
      shown.some(texts => holdsLines(texts, lines)) ||
      (pieces.length > lines.length && holdsLines(shown.flat(), pieces))
    );
  };

  // No image waits as long as there is one that can be made.
  for (const group of [planned.filter(slot => !isWaiting(slot)), planned.filter(isWaiting)]) {
    const free = new Set(group);
    for (const { trait, for: wishes } of RESEMBLANCES) {
      const keyOf = among(trait);
      const candidates = Map.groupBy(free, keyOf);
      for (const image of images) {
        const wish = wishOf(image);
        const key = keyOf(image);
        if (found.has(image.id) || !wishes.includes(wish) || !key) continue;
        const fits = (slot: ImageSlot) =>
          free.has(slot) &&
          (trait === shownText || wish === 'own text' || !typed.has(among(shownText)(slot) ?? '')) &&
          !(wish === 'ready' && (isWaiting(slot) || isToldElsewhere(slot)));
        const successor = candidates.get(key)?.find(fits);
        if (!successor) continue;
        free.delete(successor);
        found.set(image.id, successor);
      }
    }
  }

  for (const image of images) {
    const successor = found.has(image.id) ? undefined : substitute(image, wishOf(image), planned);
    if (successor) found.set(image.id, successor);
  }
  return found;
}

function holdsLines(shown: string[], lines: string[]): boolean {
  return lines.length > 0 && lines.every(line => shown.includes(line));
}

/** Some plans may be used twice: one that waits shows nothing, and of one with another text only the rest is seen. */
function substitute(image: ImageSlot, wish: Wish, planned: readonly ImageSlot[]): ImageSlot | undefined {
  const alike = (trait: Trait) => planned.filter(slot => among(trait)(slot) === among(trait)(image));
  if (wish === 'new') return alike(anything).find(isWaiting);
  if (wish !== 'own text') return undefined;
  // Only a designed image can have texts of another type.
  return alike(typeOf)[0] ?? alike(anything).find(({ recipe }) => recipe?.design);
}

/** Images are compared only with those of the same kind and the same SKU, and standard images only with each other. */
function among(trait: Trait): Trait {
  return slot => {
    const { kind, image_type, sku_ids } = slot;
    const value = trait(slot);
    return value === undefined
      ? undefined
      : JSON.stringify([kind, image_type === 'standard_hero', sku_ids, value]);
  };
}

/** An image that waits shows nothing yet. A designed one without a text shows the product, which must not come twice either. */
function shownText(slot: ImageSlot): string | undefined {
  if (isWaiting(slot)) return undefined;
  return textOf(slot) ?? (slot.recipe?.design && '');
}

function textOf({ copy }: ImageSlot): string | undefined {
  return copy === '' ? undefined : linesOf(copy).join('\n');
}

function typeOf({ role, detail_type, recipe }: ImageSlot): string | undefined {
  return role ?? detail_type ?? recipe?.theme_kind ?? recipe?.background;
}

function anything(): string {
  return '';
}
