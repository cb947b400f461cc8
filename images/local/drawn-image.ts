import { IMAGE_FORMATS, imageFormat } from '../../contract/images/formats.ts';
import type { Rect, StoreStyleVisual } from '../../contract/images/store-styles.ts';
import { DrawingError } from '../../platform/desktop/drawing.ts';
import type { Drawing, Drawn } from '../../platform/desktop/index.ts';
import { nativeImage } from '../../platform/images.ts';
import { pageScript } from '../../platform/page-script.ts';
import { NeedsReviewError } from '../design/needs-review.ts';

/** Draws on a hidden page of the program's own browser. */
export type Draw = (drawing: Drawing) => Promise<Drawn>;

/** An image that was drawn here, from the product's own photo. */
export interface DrawnImage {
  /** A PNG. */
  bytes: Buffer;
  /** How it was made. With the same photo, the same comes of it again. */
  transform: DrawnTransform;
  analysis: DrawnAnalysis;
}

interface DrawnTransform {
  version: number;
  background: StoreStyleVisual['background'];
  text_policy: string;
  [part: string]: unknown;
}

/** What was measured on the image. */
export interface DrawnAnalysis {
  /** Where the product is. Store styles say how large it may be. */
  subject_rect: Rect;
  [measure: string]: unknown;
}

/** With a canvas of this size, a page draws what its module says. */
interface PageDrawing {
  /** Of a `*.page.ts` module. */
  page: URL;
  width: number;
  height: number;
  argument: unknown;
  /** What the seller reads, by the reason that the page gives. */
  messages?: Readonly<Record<string, string>>;
}

/** Runs a drawing page. When it can't draw, a person has to look at the image: the page says why in its error's details. */
export async function drawPage(draw: Draw, { page, messages = {}, ...drawing }: PageDrawing): Promise<Drawn> {
  const [script, ...tools] = await Promise.all([page, ...TOOLS].map(pageScript));
  try {
    return await draw({ ...drawing, script: `argument => (${script})(argument, ${toolbox(tools)})` });
  } catch (error) {
    if (!(error instanceof DrawingError)) throw error;
    const { message } = error;
    const { reason = 'render_failed', ...details } = error.details ?? {};
    const known = messages[String(reason)];
    throw new NeedsReviewError(known ?? message, String(reason), known ? { message, ...details } : details);
  }
}

/** What drawing pages share. Each gets it as its second argument, because a page can't import anything. */
const TOOLS = [
  'pictures',
  'cells',
  'white-paper',
  'cut-out',
  'product-placement',
  'fonts-and-line-breaks',
  'colors',
].map(name => new URL(`./pages/${name}.page.ts`, import.meta.url));

/** Each tool can use those before it. */
function toolbox(tools: string[]): string {
  return `[${tools.join(', ')}].reduce((known, tools) => ({ ...known, ...tools(known) }), {})`;
}

/** In pixels a side: more than any image that is drawn here, more than a small picture in it, and enough to see colours. */
const LARGEST_PHOTO = { drawn: 2048, card: 640, colors: 256 };

/** A JPEG of this quality looks like its photo. */
const QUALITY = 95;

/** A photo as pages get it: upright, and small enough that nothing else has to wait. */
export async function photoForPage(
  bytes: Buffer,
  use: keyof typeof LARGEST_PHOTO = 'drawn',
): Promise<string> {
  const side = LARGEST_PHOTO[use];
  const photo = await nativeImage.decode(bytes, { width: side, height: side });
  const isJpeg = imageFormat(bytes) === IMAGE_FORMATS.jpeg;
  return (await (isJpeg ? photo.jpeg(QUALITY) : photo.png())).toString('base64');
}
