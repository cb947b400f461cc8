import type { ImageSlot } from './planned-image.ts';

/**
 * Some images that are drawn here want pictures from a model: scenes for their cards, or what stands behind the product. These
 * parts show neither the product nor a word. Both come from the photo and the facts.
 */
export interface WithParts<Part> {
  scene_cards?: Part[];
  detail_visual?: Part;
}

export function partsOf<Part>({ scene_cards = [], detail_visual }: WithParts<Part>): Part[] {
  return detail_visual ? [...scene_cards, detail_visual] : scene_cards;
}

/** All pictures of a plan. The parts of an image stand before it, because they are made first. */
export function withParts<Picture extends WithParts<Picture>>(images: readonly Picture[]): Picture[] {
  return images.flatMap(image => [...partsOf(image), image]);
}

/** The same images with these parts alone. */
export function onlyParts<Part>(
  images: readonly WithParts<Part>[],
  isMeant: (part: Part) => boolean,
): WithParts<Part>[] {
  return images.map(({ scene_cards, detail_visual }) => ({
    scene_cards: scene_cards?.filter(isMeant),
    detail_visual: detail_visual && isMeant(detail_visual) ? detail_visual : undefined,
  }));
}

/** What a model paints for images that are drawn here, such as “3 个场景和背景”. Empty when there is nothing. */
export function partsText(images: readonly WithParts<unknown>[]): string {
  const { length: all } = images.flatMap(partsOf);
  const { length: scenes } = images.flatMap(({ scene_cards = [] }) => scene_cards);
  if (all === 0) return '';
  return `${all} 个${(scenes === all && '场景') || (scenes === 0 && '背景') || '场景和背景'}`;
}

/** A part that a planned image wants. */
export interface WantedPart {
  id: string;
  /** As the seller knows it. */
  name: string;
  /** The card that it is for. Others stand behind the product. */
  card_id?: string;
}

export function wantedParts({
  id,
  recipe,
}: Pick<ImageSlot, 'id'> & { recipe?: ImageSlot['recipe'] | null }): WantedPart[] {
  if (recipe?.visual?.mode === 'ai_background') return [{ id: `${id}--background`, name: '背景' }];
  const cards = recipe?.template_id === 'T1' ? (recipe.cards ?? []) : [];
  return cards
    .filter(({ generation }) => generation !== undefined)
    .map(({ card_id, label }) => ({ id: `${id}--scene--${card_id}`, name: `“${label}”的场景`, card_id }));
}
