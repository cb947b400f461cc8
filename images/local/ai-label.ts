import type { AuxiliaryLabel, LabelRect } from '../../contract/images/decisions.ts';
import type { ImageSize } from '../../contract/images/sizes.ts';
import type { Rect } from '../../contract/images/store-styles.ts';
import { isRecord } from '../../contract/payload.ts';
import { refuse } from '../../platform/refusal.ts';
import { type Draw, drawPage, photoForPage } from './drawn-image.ts';
import type { LabelDrawing } from './pages/ai-label.page.ts';

/** What the mark looks like that says that an image was made with AI. */
export const AI_LABEL = {
  text: 'AI生成',
  colors: { text: '#000000', background: '#ffffff', background_opacity: 1 },
} as const satisfies Pick<AuxiliaryLabel, 'text' | 'colors'>;

/** In pixels. */
const SMALLEST = { width: 100, height: 48 };
const LETTERS = { smallest: 20, usual: [24, 48], largest: 64 } as const;
const PADDING = { smallest: 4, usual: 12 };
/** The mark that a service draws itself is here, in one of the corners. */
const SERVICE_MARK = { width: 220, height: 120 };
/** How wide the text is, in letters of full width. */
const TEXT_WIDTH = 3;

const BAD_TEXT = '辅助标识文字参数无效';

/** Where a mark is drawn, with the size of its letters. Fails when it doesn't fit on the image, or when nobody could read it. */
export function labelRect(rect: unknown, image: ImageSize): Required<LabelRect> {
  const { x, y, width, height, ...letters } = (isRecord(rect) ? rect : {}) as unknown as LabelRect;
  const isPlaced =
    [x, y, width, height].every(Number.isFinite) &&
    Math.min(x, y) >= 0 &&
    width >= SMALLEST.width &&
    height >= SMALLEST.height &&
    x + width <= image.width &&
    y + height <= image.height;
  if (!isPlaced) throw refuse('辅助标识位置或尺寸无效', 400);
  const padding = wholeNumber(letters.padding) ?? PADDING.usual;
  const [least, most] = LETTERS.usual;
  const fitting = Math.floor(Math.min(height * 0.55, (width - 2 * padding) / TEXT_WIDTH));
  const font_size = wholeNumber(letters.font_size) ?? Math.max(least, Math.min(most, fitting));
  const isReadable =
    font_size >= LETTERS.smallest &&
    font_size <= LETTERS.largest &&
    padding >= PADDING.smallest &&
    padding <= width / 4 &&
    font_size + padding <= height;
  if (!isReadable) throw refuse(BAD_TEXT, 400);
  return { x, y, width, height, font_size, padding };
}

/** Whether a mark would cover the one of the service. Its corner is 0 at the bottom right, and then clockwise. */
export function overlapsProviderLabel(rect: Rect, image: ImageSize, corner = 0): boolean {
  const width = Math.min(SERVICE_MARK.width, image.width);
  const height = Math.min(SERVICE_MARK.height, image.height);
  const x = corner === 1 || corner === 2 ? 0 : image.width - width;
  const y = corner === 0 || corner === 1 ? image.height - height : 0;
  return rect.x < x + width && rect.x + rect.width > x && rect.y < y + height && rect.y + rect.height > y;
}

/** Draws the mark on an image. Gives a PNG of the same size. */
export async function renderAiLabel(
  draw: Draw,
  bytes: Buffer,
  { width, height }: ImageSize,
  rect: Required<LabelRect>,
): Promise<Buffer> {
  const argument: LabelDrawing = { image: await photoForPage(bytes), rect, ...AI_LABEL };
  const page = new URL('./pages/ai-label.page.ts', import.meta.url);
  const messages = { text_overflow: BAD_TEXT };
  return (await drawPage(draw, { page, width, height, argument, messages })).picture;
}

function wholeNumber(value: unknown): number | undefined {
  return Number.isSafeInteger(value) ? Number(value) : undefined;
}
