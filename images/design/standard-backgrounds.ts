import type { ImageSlot } from '../../contract/images/planned-image.ts';

/** A standard image shows the product alone, cut from its own photo. There are two, each on its own background. */
export const STANDARD_BACKGROUNDS = ['#ffffff', '#f5f5f5'] as const;

/** A standard image is only accepted with these words, and with nothing but a background in its recipe. */
export const STANDARD_SCENE = '可靠原图主体完整保留的白底/浅灰底标准主图，无新增文字';

/** What makes a main image a standard one. */
export function standardHero(photo: string, background: (typeof STANDARD_BACKGROUNDS)[number]) {
  return {
    image_type: 'standard_hero',
    copy: '',
    scene: STANDARD_SCENE,
    fact_ids: [],
    reference_ids: [photo],
    recipe: { version: 1, background },
  } satisfies Partial<ImageSlot>;
}
