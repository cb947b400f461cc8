/*
 * Paints an image over the whole canvas, lays a filled box on it, writes the text into that box
 * and returns the result as a PNG data URL.
 */
import type { LabelRect } from '../../../contract/images/decisions.ts';
import type { TextTools } from './fonts-and-line-breaks.page.ts';
import type { PictureTools } from './pictures.page.ts';

/** An image that gets a mark. */
export interface LabelDrawing {
  /** In Base64. */
  image: string;
  text: string;
  rect: Required<LabelRect>;
  colors: { text: string; background: string };
}

export default async function drawLabel(
  { image, text, rect, colors }: LabelDrawing,
  { newCanvas, loadPicture, refusal, fitText, writeText }: PictureTools & TextTools,
) {
  const { canvas, pen } = newCanvas(innerWidth, innerHeight);
  pen.drawImage(await loadPicture(image), 0, 0, canvas.width, canvas.height);
  const { x, y, width, height, font_size, padding } = rect;
  pen.fillStyle = colors.background;
  pen.fillRect(x, y, width, height);
  // Padding counts only at the sides: a box 200 wide with padding 10 leaves 180 for text.
  const place = { width: width - 2 * padding, height: font_size, sizes: [font_size, font_size] } as const;
  const fitted = fitText(pen, text, place);
  if (!fitted) throw refusal('text_overflow');
  // Centres the text by its fitted height: 24 in a box of 40 starts 8 below its top.
  writeText(pen, fitted, { x: x + padding, y: y + (height - fitted.height) / 2, color: colors.text });
  return { picture: canvas.toDataURL() };
}
