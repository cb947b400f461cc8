import type { Rect } from '../../../contract/images/store-styles.ts';
import type { ColorTools } from './colors.page.ts';
import type { SubjectTools } from './cut-out.page.ts';
import type { PictureTools } from './pictures.page.ts';

/** A SKU image gets a bar in the colour of its shop. Both pictures are in Base64. */
export interface SkuStyleDrawing {
  image: string;
  /** The photo whose style the seller has chosen. */
  style: string;
  bar: Rect;
}

export default async function drawSkuStyle(
  { image, style, bar }: SkuStyleDrawing,
  { newCanvas, loadPicture, subjectOf, paletteOf }: PictureTools & SubjectTools & ColorTools,
) {
  const [drawn, model] = await Promise.all([image, style].map(loadPicture));
  if (!drawn || !model) throw new Error('缺少图片');
  const { canvas, pen } = newCanvas(drawn.naturalWidth, drawn.naturalHeight);
  pen.drawImage(drawn, 0, 0);
  pen.fillStyle = paletteOf(subjectOf(model).picture).grounds[0]?.color ?? '';
  pen.fillRect(bar.x, bar.y, bar.width, bar.height);
  const [red = 0, green = 0, blue = 0] = pen.getImageData(bar.x, bar.y, 1, 1).data;
  const accent_color = `#${[red, green, blue].map(value => value.toString(16).padStart(2, '0')).join('')}`;
  return { picture: canvas.toDataURL(), accent_color };
}
