import { SQUARE } from '../../contract/images/sizes.ts';
import type { StoreStyleVisual } from '../../contract/images/store-styles.ts';
import { ImageError } from '../../platform/images.ts';
import { NeedsReviewError } from '../design/needs-review.ts';
import { isAnimated } from './animated-photo.ts';
import { type Draw, drawPage, photoForPage } from './drawn-image.ts';
import type { StandardDrawing, StandardMeasures } from './pages/sku-and-standard-image.page.ts';

/** What an image needs that shows the product by itself. */
export interface StandardInput {
  draw: Draw;
  /** Of the product's photo. */
  bytes: Buffer;
  /** In pixels, by default 1024 a side. */
  width?: number;
  height?: number;
  background?: StoreStyleVisual['background'];
  /** Of the stores that the image is for. */
  style_visual?: StoreStyleVisual;
  /** The product stands in a frame, even if it could be cut out. */
  isFramed?: boolean;
}

/** What stays free at each side. A store's style may want more. */
const LEAST_MARGIN = 64;

const ANY_SIZE = { min: 0, max: 1 };

const MESSAGES = {
  specification_overflow: '规格文案超出安全排版范围，请把规格文字改短',
  quantity_overflow: '数量文案超出安全排版范围，请把单位改短',
  subject_too_small: '店铺风格要求的商品太大，图上放不下。请在店铺风格中调小商品占比或留白',
  timeout: '图片没有画完，请再试一次',
};

/** Draws it. `name` is what messages call the photo. */
export async function drawStandard(
  { draw, bytes, style_visual, isFramed = false, ...input }: StandardInput,
  name: string,
  {
    copies = 1,
    captions = [],
    isWhole = false,
  }: Partial<Pick<StandardDrawing, 'copies' | 'captions' | 'isWhole'>>,
) {
  const { width = SQUARE.width, height = SQUARE.height } = input;
  const background = style_visual?.background ?? input.background ?? '#ffffff';
  const styleMargin = Math.round((style_visual?.safe_margin_ratio ?? 0) * Math.max(width, height));
  const margin = Math.max(LEAST_MARGIN, styleMargin);
  const argument: StandardDrawing = {
    photo: await readPhoto(bytes, name, isWhole),
    isWhole,
    isFramed,
    copies,
    width,
    height,
    margin,
    background,
    subject_ratio: style_visual?.subject_ratio ?? ANY_SIZE,
    captions,
  };
  const page = new URL('./pages/sku-and-standard-image.page.ts', import.meta.url);
  const { picture, measures } = await drawPage(draw, { page, width, height, argument, messages: MESSAGES });
  return {
    bytes: picture,
    transform: { fit: 'contain', background, margin },
    measures: measures as unknown as StandardMeasures,
  };
}

async function readPhoto(bytes: Buffer, name: string, isWhole: boolean): Promise<string> {
  // Nobody can tell which of its pictures shows the product.
  if (!isWhole && isAnimated(bytes))
    throw new NeedsReviewError(
      `${name}编码或动画不可靠，请换一张不动的照片`,
      'unsupported_or_animated_format',
    );
  try {
    return await photoForPage(bytes);
  } catch (error) {
    if (!(error instanceof ImageError)) throw error;
    if (error.reason === 'too-large')
      throw new NeedsReviewError(`${name}尺寸超出处理范围，请缩小后再添加`, 'photo_too_large');
    throw new NeedsReviewError(`${name}无法解码，请换一张照片`, 'decode_failed');
  }
}
