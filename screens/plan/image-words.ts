import type { ImageSlot } from '../../contract/image-suite.ts';
import { linesOf } from '../../contract/image-texts.ts';

/** The texts on an image, in one line. */
export function imageWords({ copy }: ImageSlot): string {
  return linesOf(copy).join(' · ');
}

/** What an image will show, beside its words. The scene of a designed image is written for whoever makes it. */
export function imagePicture({ recipe, scene }: ImageSlot): string {
  return recipe?.design?.visual_goal?.replace(/^“.*?”：/, '') ?? scene;
}
