import { partsOf, type WithParts } from '../../../contract/painted-parts.ts';

/** What a model paints for images that are drawn here, such as “3 个场景和背景”. Empty when there is nothing. */
export function partsText(images: readonly WithParts<unknown>[]): string {
  const { length: all } = images.flatMap(partsOf);
  const { length: scenes } = images.flatMap(({ scene_cards = [] }) => scene_cards);
  if (all === 0) return '';
  return `${all} 个${(scenes === all && '场景') || (scenes === 0 && '背景') || '场景和背景'}`;
}

/** A picture of a plan: an image, or a part of one. Both are known by the image's number. */
export interface NumberedPicture<Picture> {
  picture: Picture;
  number: number;
}

/** All pictures in the order in which the seller sees them: each image, and then its parts. */
export function picturesOf<Picture extends WithParts<Picture>>(
  images: readonly Picture[],
): NumberedPicture<Picture>[] {
  return images.flatMap((image, index) =>
    [image, ...partsOf(image)].map(picture => ({ picture, number: index + 1 })),
  );
}
