import type { SlotRecipe } from '../../../contract/images/planned-image.ts';
import type { Rect, StoreStyleVisual } from '../../../contract/images/store-styles.ts';
import type { ColorTools, Palette } from './colors.page.ts';
import type { SubjectTools } from './cut-out.page.ts';
import type { FittedText, TextTools } from './fonts-and-line-breaks.page.ts';
import type { PictureTools } from './pictures.page.ts';
import type { ProductTools } from './product-placement.page.ts';

/** A marketing image. Eight of them stand side by side, and on a phone each is as wide as a thumb. */
export interface MarketingDrawing {
  /** The photo that shows the product, in Base64. */
  photo: string;
  /** The part of it that is shown. */
  crop?: SlotRecipe['detail_region'];
  /** The photo that the colours come from. */
  colors: string;
  style: StoreStyleVisual;
  /** From 1. Neighbours look different. */
  number: number;
  /** The same on all images. */
  title: string;
  /** What only this image says. So it is much larger. */
  body: string;
}

interface Look {
  /** Of the palette. */
  ground: number;
  /** All of the image is coloured, and the product stands in a window. Otherwise only the text is on a coloured ground. */
  isTile: boolean;
  /** The text stands below the product. */
  isBelow: boolean;
}

/** The texts from top to bottom. */
interface Texts {
  lines: { text: FittedText; y: number; isQuiet: boolean }[];
  height: number;
}

export default async function drawMarketing(
  { photo, crop, colors, style, number, title, body }: MarketingDrawing,
  tools: PictureTools & SubjectTools & ProductTools & TextTools & ColorTools,
) {
  const { newCanvas, loadPicture, fillBox, refusal, subjectOf, paletteOf } = tools;
  const { loadProduct, partFor, placeIn, drawPart, fitText, writeText, firstClause } = tools;
  const SIZE = 1024;
  /** What is left of the background around the coloured ground. */
  const EDGE = 24;
  /** The texts begin a little further in. */
  const WIDEST_EDGE = 48;
  const CORNER = 48;
  /** Between the edge of the coloured ground and the texts. */
  const PADDING = 48;
  const TEXT_WIDTH = SIZE - 2 * (EDGE + PADDING);
  /** Between the edge of a tile and the window in it. */
  const FRAME = 32;
  const WINDOW_CORNER = 28;
  const GAP = 44;

  const LOOKS: Look[] = [
    { ground: 0, isTile: true, isBelow: false },
    { ground: 1, isTile: false, isBelow: true },
    { ground: 2, isTile: false, isBelow: false },
    { ground: 3, isTile: true, isBelow: true },
    { ground: 0, isTile: false, isBelow: false },
    { ground: 1, isTile: true, isBelow: true },
    { ground: 2, isTile: true, isBelow: false },
    { ground: 3, isTile: false, isBelow: true },
  ];
  /** On the others, a dark product would be lost. */
  const LIGHT_GROUNDS = [1, 2];
  /** The room for the body, and its smallest letters there. The product gets what is left, so large letters come first. */
  const ROOMS = [
    [300, 120],
    [140, 88],
    [250, 68],
    [340, 44],
    [440, 30],
    [340, 30],
    [250, 30],
    [140, 30],
  ] as const;
  /** The first room is only for products that are as wide as this then: they are low, and leave much free. */
  const WIDE = 0.8;
  /** The width of a photo that fills the place below a text, as a share of its height. */
  const WIDE_PHOTO = 1.3;

  const look = LOOKS[(number - 1) % LOOKS.length] as Look;
  const { canvas, pen } = newCanvas(SIZE, SIZE, style.background);
  const product = await loadProduct(photo, { region: crop });
  const { isFramed, isClean, isPale } = product;
  // Beside a narrow photo, much would stay empty.
  const isNarrow = isFramed && product.reach.width < product.core.height * WIDE_PHOTO;
  const isTile = look.isTile || Boolean(crop) || isNarrow || isPale;
  const hasWindow = isTile && !isFramed && !(isClean && LIGHT_GROUNDS.includes(look.ground));
  const { texts, place } = arrange();
  const { grounds } = paletteOf(subjectOf(await loadPicture(colors)).picture);
  const { color, ink, quiet } = grounds[look.ground] as Palette['grounds'][number];
  const pale = String(grounds[1]?.color);

  const textEnd = EDGE + PADDING + texts.height;
  // A photo below the ground is as wide, so that both look like one card in two parts.
  const edge = isFramed && !isTile ? Math.min(place.x, WIDEST_EDGE) : EDGE;
  const inner = SIZE - 2 * edge;
  fill({ x: edge, y: edge, width: inner, height: isTile ? inner : textEnd + PADDING - edge }, color, CORNER);
  if (hasWindow) fill(windowBelow(textEnd), isPale ? pale : style.background, WINDOW_CORNER);
  const subject_rect = turned(place);
  drawPart(pen, product, partFor(product, place), subject_rect, isTile ? WINDOW_CORNER : CORNER);
  const top = look.isBelow ? SIZE - textEnd : EDGE + PADDING;
  const text_measurements = texts.lines.map(({ text, y, isQuiet }) => ({
    text: text.lines.join('\n'),
    size: text.size,
    ...writeText(pen, text, { x: EDGE + PADDING, y: top + y, color: isQuiet ? quiet : ink }),
  }));
  return { picture: canvas.toDataURL(), subject_rect, text_measurements };

  /** The largest letters with which the product is as large as the store wants it. The text stands on top here. */
  function arrange(): { texts: Texts; place: Rect } {
    let reason = 'text_overflow';
    for (const [room, smallest] of ROOMS) {
      const texts = fitTexts(room, smallest);
      if (!texts) continue;
      const place = placeBelow(EDGE + PADDING + texts.height);
      if (room === ROOMS[0][0] && widthIn(place) < WIDE * SIZE) continue;
      if (Math.max(place.width, place.height) >= style.subject_ratio.min * SIZE) return { texts, place };
      reason = 'layout_overlap';
    }
    throw refusal(reason);
  }

  function fitTexts(room: number, smallest: number): Texts | undefined {
    const width = TEXT_WIDTH;
    const name =
      fitText(pen, title, { width, height: 84, sizes: [40, 28], leading: 1.3 }) ??
      fitText(pen, title, { width, height: 240, sizes: [28, 22], leading: 1.3 });
    const [first = body, rest] = firstClause(body) ?? [];
    const large = { width, height: room, sizes: [200, smallest], weight: 700, leading: 1.25 } as const;
    const claim = fitText(pen, first, rest ? { ...large, sizes: [84, Math.max(smallest, 56)] } : large);
    if (!name || !claim) return undefined;
    const lines = [
      { text: name, y: 0, isQuiet: true },
      { text: claim, y: name.height + 20, isQuiet: false },
    ];
    const height = name.height + 20 + claim.height;
    if (!rest) return { lines, height };
    const left = room - claim.height - 24;
    const more = fitText(pen, rest, { width, height: left, sizes: [44, Math.max(smallest / 2, 28)] });
    return (
      more && {
        lines: [...lines, { text: more, y: height + 24, isQuiet: false }],
        height: height + 24 + more.height,
      }
    );
  }

  /** Where the window of a tile is, below texts that end there. */
  function windowBelow(textEnd: number): Rect {
    const x = EDGE + FRAME;
    const y = textEnd + GAP;
    return { x, y, width: SIZE - 2 * x, height: SIZE - x - y };
  }

  function placeBelow(textEnd: number): Rect {
    const frame = windowBelow(textEnd);
    const [above, around] = isFramed
      ? isTile
        ? [0, 0]
        : [FRAME, -FRAME]
      : isTile
        ? [FRAME, FRAME]
        : [PADDING, 0];
    const top = frame.y + above;
    const margin = Math.max(frame.x + around, Math.ceil(style.safe_margin_ratio * SIZE));
    const largest = style.subject_ratio.max * SIZE;
    return placeIn(
      product,
      { x: margin, y: top, width: SIZE - 2 * margin, height: SIZE - margin - top },
      { width: largest, height: largest },
    );
  }

  /** How wide the product itself is in its place. */
  function widthIn(place: Rect): number {
    return (place.width * product.core.width) / partFor(product, place).width;
  }

  /** Everything is arranged with the text on top. When it stands below, the image is turned over. */
  function turned(place: Rect): Rect {
    return look.isBelow ? { ...place, y: SIZE - place.y - place.height } : place;
  }

  function fill(place: Rect, color: string, corner: number): void {
    fillBox(pen, turned(place), color, corner);
  }
}
