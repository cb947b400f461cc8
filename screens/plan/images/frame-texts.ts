import { plainPurpose } from '../../../contract/images/drawn-images.ts';
import type { ImageSlot, SlotRecipe } from '../../../contract/images/planned-image.ts';
import { linesOf } from '../../../contract/images/texts.ts';
import type { WallFrame } from './wall.tsx';

type Shown = Pick<ImageSlot, 'kind' | 'copy' | 'sku_ids' | 'role_label' | 'image_type'> & {
  recipe?: SlotRecipe | null;
};

/**
 * What a frame on the wall says of its image: what the image is for, and its words. They are the same before the image is made
 * and while it is made. `skus` are the short names of the SKUs, by their ids.
 */
export function frameTexts(
  image: Shown,
  skus: ReadonlyMap<string, string>,
): Pick<WallFrame, 'name' | 'words'> {
  const { kind, copy, sku_ids, role_label = plainPurpose(image) } = image;
  return {
    name: skus.get(kind === 'sku' ? (sku_ids[0] ?? '') : '') ?? role_label,
    words: linesOf(copy).flatMap(line => {
      // "iPhone 13 Pro" is one name.
      if (kind === 'sku') return line.split(/ \/ | (?=\p{Script=Han})|(?<=\p{Script=Han}) /u);
      // What follows a label belongs to it: "适合犬种：泰迪、比熊".
      return line.includes('：') ? line : line.split('、');
    }),
  };
}
