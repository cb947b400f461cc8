import { plainPurpose } from '../../contract/images/drawn-images.ts';
import { wantedParts } from '../../contract/images/painted-parts.ts';
import type { ImageSlot } from '../../contract/images/planned-image.ts';
import { linesOf } from '../../contract/images/texts.ts';

/** The texts on an image, in one line. */
export function imageWords({ copy }: ImageSlot): string {
  return linesOf(copy).join(' · ');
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
