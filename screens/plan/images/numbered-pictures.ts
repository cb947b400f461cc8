import { partsOf, type WithParts } from '../../../contract/images/painted-parts.ts';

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
