import { SQUARE } from '../../contract/images/sizes.ts';
import type { Rect } from '../../contract/images/store-styles.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { type Draw, drawPage, photoForPage } from './drawn-image.ts';
import type { SkuStyleDrawing } from './pages/sku-style.page.ts';

/** The colour that a SKU image has from the photo whose style the seller has chosen. */
interface StylePalette {
  version: 2;
  /** Of the photo. */
  asset_id: string;
  sha256: string;
  /** Such as "#d9a441". */
  accent_color: string;
  accent_rect: Rect;
  product_pixels_changed: false;
  quantity_layout_changed: false;
}

/** Between the texts of a SKU image and the product. */
const BAR = { x: 80, y: 101, width: 864, height: 6 };

/** Gives a SKU image a thin bar in the colour of a style photo. The marketing images have the same colour from it. */
export async function applySkuStyle({
  draw,
  bytes,
  style_bytes,
  style_id,
  style_sha256,
}: {
  draw: Draw;
  bytes: Buffer;
  style_bytes: Buffer;
  style_id: string;
  style_sha256: string;
}): Promise<{ bytes: Buffer; style_palette: StylePalette }> {
  if (bytesDigest(style_bytes) !== style_sha256)
    throw refuse('SKU风格图SHA与冻结来源不一致，请重新选择风格参考图');
  const argument: SkuStyleDrawing = {
    image: bytes.toString('base64'),
    style: await photoForPage(style_bytes, 'colors'),
    bar: BAR,
  };
  const page = new URL('./pages/sku-style.page.ts', import.meta.url);
  const { width, height } = SQUARE;
  const { picture, measures } = await drawPage(draw, { page, width, height, argument });
  return {
    bytes: picture,
    style_palette: {
      version: 2,
      asset_id: style_id,
      sha256: style_sha256,
      accent_color: String(measures.accent_color),
      accent_rect: BAR,
      product_pixels_changed: false,
      quantity_layout_changed: false,
    },
  };
}
