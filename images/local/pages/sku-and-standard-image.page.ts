import type { Rect, StoreStyleVisual } from '../../../contract/images/store-styles.ts';
import type { Subject, SubjectTools } from './cut-out.page.ts';
import type { FittedText, TextTools } from './fonts-and-line-breaks.page.ts';
import type { PictureTools } from './pictures.page.ts';
import type { ProductTools } from './product-placement.page.ts';

/** The product by itself on a plain canvas, as large as possible. */
export interface StandardDrawing {
  /** In Base64. */
  photo: string;
  /** The photo is shown as it is, with everything around the product. */
  isWhole: boolean;
  /** The product isn't cut out, even if it could be. */
  isFramed: boolean;
  /** How many times the product is shown. */
  copies: number;
  width: number;
  height: number;
  margin: number;
  background: StoreStyleVisual['background'];
  subject_ratio: StoreStyleVisual['subject_ratio'];
  /** What stands above the product: first what it is, then how many there are. */
  captions: string[];
}

/** What the page has measured. */
export interface StandardMeasures {
  /** Around all copies. */
  subject_rect: Rect;
  subject_rects: Rect[];
  bounds_kind: Subject['bounds_kind'];
  /** The part of the photo that is shown. */
  source_rect: Rect;
  source_size: Pick<Rect, 'width' | 'height'>;
  text_measurements: (Rect & { text: string; size: number })[];
}

export default async function drawStandard(
  {
    photo,
    isWhole,
    isFramed,
    copies,
    width,
    height,
    margin,
    background,
    subject_ratio,
    captions,
  }: StandardDrawing,
  tools: PictureTools & SubjectTools & ProductTools & TextTools,
): Promise<StandardMeasures & { picture: string }> {
  const { newCanvas, loadPicture, refusal, subjectOf, fitText, writeText } = tools;
  const { shownProduct, partFor, drawPart } = tools;
  /** Where the texts are. Below them is the place for a bar in the colour of the store. */
  const CAPTIONS = [
    [{ middle: 56, height: 64, sizes: [64, 24], color: '#1f1f1f' }],
    [
      { middle: 38, height: 44, sizes: [44, 24], color: '#1f1f1f' },
      { middle: 78, height: 30, sizes: [30, 24], color: '#595959' },
    ],
  ] as const;
  const BELOW_CAPTIONS = 132;
  /** Between copies. */
  const GAP = 28;
  const UNEVEN_ROWS = 0.75;
  const HIGH_STACK = 0.9;
  /** Of a photo that is shown with its surroundings. */
  const CORNER = 24;

  const { canvas, pen } = newCanvas(width, height, background);
  const text_measurements = captions.map((caption, place) => {
    const line = CAPTIONS[captions.length - 1]?.[place];
    const text =
      line && fitText(pen, caption, { ...line, width: width - 2 * margin, weight: 600, leading: 1.3 });
    if (!text) throw refusal(place === 0 ? 'specification_overflow' : 'quantity_overflow');
    return write(text, line);
  });

  const source = await loadPicture(photo);
  const source_size = { width: source.naturalWidth, height: source.naturalHeight };
  const subject = isWhole || isFramed ? wholePhoto() : subjectOf(source);
  const { bounds_kind, source_rect } = subject;
  const top = captions.length > 0 ? Math.max(margin, BELOW_CAPTIONS) : margin;
  const room = { width: width - 2 * margin, height: height - margin - top };
  const most = { width: subject_ratio.max * width, height: subject_ratio.max * height };
  const product = shownProduct(subject, copies === 1);
  const part = isWhole
    ? source_rect
    : partFor(product, {
        width: Math.min(room.width, most.width),
        height: Math.min(room.height, most.height),
      });
  const subject_rects = arrange(part);
  for (const place of subject_rects) drawPart(pen, product, part, place, CORNER);
  const subject_rect = around(subject_rects);
  if (Math.max(subject_rect.width / width, subject_rect.height / height) < subject_ratio.min - 1 / width)
    throw refusal('subject_too_small');
  return {
    picture: canvas.toDataURL(),
    subject_rect,
    subject_rects,
    bounds_kind,
    source_rect,
    source_size,
    text_measurements,
  };

  function write(text: FittedText, { middle, color }: { middle: number; color: string }) {
    const y = Math.round(middle - text.height / 2);
    const place = writeText(pen, text, { x: width / 2, y, color, align: 'center' });
    return { text: text.lines.join('\n'), size: text.size, ...place };
  }

  function wholePhoto(): Subject {
    const whole = newCanvas(source_size.width, source_size.height);
    whole.pen.drawImage(source, 0, 0);
    const source_rect = { x: 0, y: 0, ...source_size };
    return { picture: whole.canvas, bounds_kind: 'conservative_full_frame', source_rect };
  }

  /** The places of all copies: in as many rows as make them largest, and each row in the middle. */
  function arrange(product: Pick<Rect, 'width' | 'height'>): Rect[] {
    const scaleIn = (columns: number) => {
      const rows = Math.ceil(copies / columns);
      return Math.min(
        (Math.min(room.width, most.width) - (columns - 1) * GAP) / columns / product.width,
        (Math.min(room.height, most.height) - (rows - 1) * GAP) / rows / product.height,
      );
    };
    // Full rows look better than large copies, and side by side better than one above the other.
    const looks = (columns: number) =>
      scaleIn(columns) * (copies % columns ? UNEVEN_ROWS : 1) * (columns ** 2 < copies ? HIGH_STACK : 1);
    const choices = Array.from({ length: copies }, (_, place) => place + 1);
    const columns = choices.reduce((best, next) => (looks(next) > looks(best) ? next : best));
    const size = {
      width: Math.max(1, Math.floor(product.width * scaleIn(columns))),
      height: Math.max(1, Math.floor(product.height * scaleIn(columns))),
    };
    const rows = Math.ceil(copies / columns);
    const firstY = top + (room.height - rows * (size.height + GAP) + GAP) / 2;
    return Array.from({ length: copies }, (_, copy) => {
      const row = Math.floor(copy / columns);
      const inRow = Math.min(columns, copies - row * columns);
      const firstX = (width - inRow * (size.width + GAP) + GAP) / 2;
      return {
        x: Math.round(firstX + (copy % columns) * (size.width + GAP)),
        y: Math.round(firstY + row * (size.height + GAP)),
        ...size,
      };
    });
  }

  function around(places: Rect[]): Rect {
    const x = Math.min(...places.map(place => place.x));
    const y = Math.min(...places.map(place => place.y));
    const right = Math.max(...places.map(place => place.x + place.width));
    const bottom = Math.max(...places.map(place => place.y + place.height));
    return { x, y, width: right - x, height: bottom - y };
  }
}
