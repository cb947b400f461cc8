/*
 * Draws a product photo without captions and accepts the result only if the product could be
 * separated from its background. The version is checked before the drawing, the bounds after it,
 * since they are known only from the drawing's measures.
 */
import { NeedsReviewError } from '../design/needs-review.ts';
import type { DrawnImage } from './drawn-image.ts';
import { drawStandard, type StandardInput } from './sku-and-standard-image.ts';

interface HeroInput extends StandardInput {
  version?: number;
}

const VERSION = 1;

/** The standard main image: the product alone, without any text. A photo in which it can't be told from its background is refused. */
export async function standardizeHero({ version = VERSION, ...input }: HeroInput): Promise<DrawnImage> {
  // A missing version counts as 1; any other is refused before work is spent on drawing.
  if (version !== VERSION)
    throw new NeedsReviewError('标准主图配方版本不受支持，请重新规划图片', 'unsupported_recipe_version', {
      recipe_version: version,
    });
  const { bytes, transform, measures } = await drawStandard(input, '标准主图的照片', {});
  const { bounds_kind } = measures;
  // This value means that the full frame was kept. It also serves as the error's reason, with the
  // measures as details.
  if (bounds_kind === 'conservative_full_frame')
    throw new NeedsReviewError(
      '标准主图需要白底或透明背景的照片，这张照片的背景无法去掉。请换一张，或到“核对与采用”改用照片上架',
      bounds_kind,
      { ...measures },
    );
  return {
    bytes,
    transform: {
      ...transform,
      version,
      recipe_version: version,
      image_type: 'standard_hero',
      crop: 'deterministic_visible_bounds',
      copies: 1,
      text_policy: 'no_added_text',
      shadow: 'none',
      pixel_policy: 'resample_then_alphaover',
    },
    analysis: { decision: 'accepted', image_type: 'standard_hero', recipe_version: version, ...measures },
  };
}
