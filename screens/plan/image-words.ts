import { plainPurpose } from '../../contract/images/drawn-images.ts';
import { wantedParts } from '../../contract/images/painted-parts.ts';
import type { ImageSlot } from '../../contract/images/suite.ts';
import { linesOf } from '../../contract/images/texts.ts';
import type { RuleHit } from '../../contract/products/forbidden-words.ts';

/** The texts on an image, in one line. */
export function imageWords({ copy }: ImageSlot): string {
  return linesOf(copy).join(' · ');
}

/** Where a forbidden word stands. Images are known by their numbers. */
export function placeOfWord({ field, ref, label }: RuleHit, images: ImageSlot[] = []): string {
  const number = images.findIndex(({ id }) => id === ref) + 1;
  return field === 'images' && number > 0 ? `第 ${number} 张图片的文字` : label;
}

/**
 * What an image will show, beside its words. The scene of a designed image is written for whoever makes it, and that of one
 * that a template draws names the template.
 */
export function imagePicture(image: ImageSlot): string {
  const { recipe, scene, image_type } = image;
  if (image_type !== 'marketing_hero' && image_type !== 'typed_detail')
    return recipe?.design?.visual_goal?.replace(/^“.*?”：/, '') ?? scene;
  const painted = wantedParts(image).map(({ name }) => name);
  return [plainPurpose(image), painted.length > 0 && `AI画${painted.join('、')}`].filter(Boolean).join('，');
}
