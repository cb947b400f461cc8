import type { DetailRow, DetailType, SlotRecipe } from '../../../contract/images/planned-image.ts';
import type { Rect, StoreStyleVisual } from '../../../contract/images/store-styles.ts';
import type { ColorTools, Palette } from './colors.page.ts';
import type { SubjectTools } from './cut-out.page.ts';
import type { FittedText, TextTools } from './fonts-and-line-breaks.page.ts';
import type { PictureTools } from './pictures.page.ts';
import type { ProductTools } from './product-placement.page.ts';

/** A detail image. Shoppers see all of a listing below each other, as one page. */
export interface DetailDrawing {
  type: DetailType;
  /** From 1. Neighbours of the same type look different. */
  number: number;
  height: number;
  title: string;
  body: string;
  /** The SKUs that the body lists. */
  rows?: DetailRow[];
  /** Photos, in Base64: the product, the one that the colours come from, and what is behind the product. */
  photo: string;
  colors: string;
  background?: string;
  /** The part of the photo that a close-up shows. */
  crop?: SlotRecipe['detail_region'];
  style: Pick<StoreStyleVisual, 'background' | 'subject_ratio' | 'safe_margin_ratio'>;
}

/** A list as it fits. */
interface FittedList {
  rows: { text: FittedText; amount?: string }[];
  columns: number;
  size: number;
  /** Free above and below each row. */
  padding: number;
  height: number;
}

export default async function drawDetail(
  { type, number, height: HEIGHT, title, body, rows, photo, colors, background, crop, style }: DetailDrawing,
  tools: PictureTools & SubjectTools & ProductTools & TextTools & ColorTools,
) {
  type Ground = Palette['grounds'][number];

  const { newCanvas, loadPicture, fillBox, refusal, subjectOf, paletteOf } = tools;
  const { loadProduct, partFor, placeIn, drawPart, fitText, writeText, firstClause, font } = tools;
  const WIDTH = 750;
  const MIDDLE = WIDTH / 2;
  /** Free at each side of texts, and of the boxes that they stand in. */
  const EDGE = 56;
  const BOX_EDGE = 28;
  const COLUMN = WIDTH - 2 * EDGE;
  const GAP = 32;
  /** Between a title and its text, and between the parts of a text. */
  const TEXT_GAP = 18;
  /** Between the product and the edge of its window. */
  const WINDOW_PADDING = 40;
  /** In a long list the place is needed for the texts. */
  const COLUMN_GAP = { usual: 44, long: 24 };
  const LONG_LIST = 12;
  const CORNER = 24;
  /** The opacity of lines. */
  const FAINT = 0.15;
  /** Smaller letters can't be read on a phone. */
  const SMALLEST = 24;
  /** Clothes have so many SKUs that shoppers look for their own, and enlarge the image. */
  const SMALLEST_IN_TABLE = 20;
  /** The lowest part of a product, as a share of its height, and the opacity of the shadow there. */
  const FOOT = 0.05;
  const SHADOW = 0.5;
  /** A photo gets blurred beyond this. */
  const LARGEST_SCALE = 2;
  /** The letters of a single text, and the height that it may take with them. */
  const STATEMENTS = [
    { height: 150, sizes: [60, 40], weight: 700, leading: 1.3 },
    { height: 160, sizes: [40, 34], weight: 700, leading: 1.4 },
    { height: 420, sizes: [34, SMALLEST], weight: 400, leading: 1.5 },
  ] as const;
  /** What speaks for the product is read first, also by those who scroll past. */
  const LOUD = { height: 200, sizes: [88, 62], weight: 700, leading: 1.25 } as const;
  /**
   * The letters of a list, and the share of the place that it may take with them. The product has the rest. `padding` is free
   * above and below a row, as a share of the letters' size.
   */
  const LISTS = [
    { share: 0.48, sizes: [38, 32], padding: 0.5 },
    { share: 0.58, sizes: [34, 28], padding: 0.5 },
    { share: 0.7, sizes: [30, 26], padding: 0.45 },
    { share: 1, sizes: [28, SMALLEST], padding: 0.25 },
    { share: 1, sizes: [22, SMALLEST_IN_TABLE], padding: 0.35 },
  ] as const;

  const { canvas, pen } = newCanvas(WIDTH, HEIGHT, style.background);
  pen.imageSmoothingQuality = 'high';
  const product = await loadProduct(photo, { region: crop, isOnColor: background !== undefined });
  const { isFramed, isClean, isPale } = product;
  if (background && isFramed)
    throw refusal(
      'product_not_cut_out',
      '照片里的商品抠不出来，放不到AI画的背景前。请换一张透明底或轮廓清楚的白底照片，或改用“本机绘制背景”',
    );
  const palette = paletteOf(subjectOf(await loadPicture(colors)).picture);
  const [strong, soft, other] = palette.grounds as [Ground, Ground, Ground];
  const plain: Ground = { color: style.background, ink: palette.ink, quiet: strong.color };

  /** What is behind the product. */
  const paper = isPale ? soft.color : style.background;
  if (isPale && !background) {
    const all = { x: BOX_EDGE, y: BOX_EDGE, width: WIDTH - 2 * BOX_EDGE, height: HEIGHT - 2 * BOX_EDGE };
    fillBox(pen, all, paper, CORNER);
  }

  const regions: Record<string, Rect> = {};
  const text_measurements: Record<string, Pick<FittedText, 'lines' | 'size'>> = {};
  const list = rows
    ? rows.map(({ specification, quantity, unit }) => ({ text: specification, amount: `${quantity}${unit}` }))
    : body.split('\n').map(text => ({ text, amount: undefined }));
  const columnGap = list.length > LONG_LIST ? COLUMN_GAP.long : COLUMN_GAP.usual;
  const subject_rect = list.length > 1 ? drawList() : await drawStatement();
  return { picture: canvas.toDataURL(), subject_rect, regions, text_measurements, font: font(SMALLEST) };

  /** One text, and the product as large as possible. */
  async function drawStatement(): Promise<Rect> {
    const ground = background ? undefined : { D2: strong, D3: other, D7: soft }[String(type)];
    const { ink, quiet } = ground ?? plain;
    const padding = ground ? GAP : 0;
    const headTop = ground ? BOX_EDGE + padding : EDGE;
    const head = fitText(pen, title, { width: COLUMN, height: 40, sizes: [28, SMALLEST], weight: 700 });
    const top = headTop + (head?.height ?? 0) + TEXT_GAP;
    /** All of the image is coloured, and the product stands in a window. */
    const isCard = ground !== undefined && number % 2 === 0;
    const isStaged = isCard ? !isFramed : background !== undefined;
    const stagePadding = isStaged
      ? Math.min(WINDOW_PADDING, (COLUMN - style.subject_ratio.min * WIDTH) / 2)
      : 0;
    const productBottom = HEIGHT - Math.max(isCard || isPale ? EDGE : 44, marginOf(HEIGHT));
    const gap = isCard ? 0 : GAP;
    const room = productBottom - leastHeight() - 2 * stagePadding - gap - padding - top;
    const [statement, more] = fitStatement(room);
    if (!head || !statement) throw noRoom(fitStatement(room + leastHeight()).length > 0);

    const moreTop = top + statement.height + TEXT_GAP;
    const bottom = (more ? moreTop + more.height : top + statement.height) + padding;
    if (ground) {
      const height = (isCard ? HEIGHT - BOX_EDGE : bottom) - BOX_EDGE;
      fillBox(pen, { x: BOX_EDGE, y: BOX_EDGE, width: WIDTH - 2 * BOX_EDGE, height }, ground.color, CORNER);
    }
    // Nobody reads a long text whose lines begin at different places.
    const isLong = Math.max(statement.lines.length, more?.lines.length ?? 0) > 3;
    const start = isLong ? { x: EDGE } : ({ x: MIDDLE, align: 'center' } as const);
    write('title', head, { ...start, y: headTop, color: quiet });
    write('body', statement, { ...start, y: top, color: ink });
    if (more) write('more', more, { ...start, y: moreTop, color: ink });
    const place = { x: EDGE, y: bottom + gap, width: COLUMN, height: productBottom - bottom - gap };
    if (!isStaged) return drawProduct(place);
    // Any product can be seen on a light ground. What the program cuts from white needs white around it.
    if (background) {
      const height = HEIGHT - BOX_EDGE - place.y;
      await drawBackground(background, { x: BOX_EDGE, y: place.y, width: WIDTH - 2 * BOX_EDGE, height });
    } else if (!isClean || ground === strong) fillBox(pen, place, paper, CORNER);
    const free = {
      x: place.x + stagePadding,
      y: place.y + stagePadding,
      width: place.width - 2 * stagePadding,
      height: place.height - 2 * stagePadding,
    };
    return drawProduct(free, background !== undefined);
  }

  /** In one piece, or a clause in large letters and the rest. */
  function fitStatement(room: number): FittedText[] {
    const fit = (text: string, { height, ...letters }: (typeof STATEMENTS)[number] | typeof LOUD) =>
      fitText(pen, text, { width: COLUMN, height: Math.min(height, room), ...letters });
    const [first, rest] = firstClause(body) ?? [];
    const clause = first && fit(first, STATEMENTS[0]);
    const more = rest && fit(rest, STATEMENTS[2]);
    if (clause && more && clause.height + TEXT_GAP + more.height <= room) return [clause, more];
    const statements = type === 'D2' ? [LOUD, ...STATEMENTS] : STATEMENTS;
    for (const letters of statements) {
      const fitted = fit(body, letters);
      if (fitted) return [fitted];
    }
    return [];
  }

  /** Fills the place, so a part of the picture may be cut off. */
  async function drawBackground(picture: string, { x, y, width, height }: Rect): Promise<void> {
    const image = await loadPicture(picture);
    const scale = Math.max(width / image.naturalWidth, height / image.naturalHeight);
    const [w, h] = [image.naturalWidth * scale, image.naturalHeight * scale];
    pen.save();
    pen.beginPath();
    pen.roundRect(x, y, width, height, CORNER);
    pen.clip();
    pen.drawImage(image, x + (width - w) / 2, y + (height - h) / 2, w, h);
    pen.restore();
  }

  /** Several texts below the product. */
  function drawList(): Rect {
    const ground = type === 'D5' ? soft : type === 'D8' ? strong : undefined;
    const padding = ground ? 16 : 0;
    const bottom = HEIGHT - (ground ? BOX_EDGE + padding : EDGE - 12);
    const head = fitText(pen, title, { width: COLUMN, height: 60, sizes: [48, 40], weight: 700 });
    const top = EDGE + (head?.height ?? 0) + GAP;
    const room = bottom - top - GAP - padding;
    const fitted = fitList(room, leastHeight());
    if (!head || !fitted) throw noRoom(fitList(room, 0) !== undefined);

    write('title', head, { x: MIDDLE, y: EDGE, color: palette.ink, align: 'center' });
    const boxTop = bottom - fitted.height - padding;
    const box = { x: BOX_EDGE, y: boxTop, width: WIDTH - 2 * BOX_EDGE, height: bottom + padding - boxTop };
    if (ground) fillBox(pen, box, ground.color, CORNER);
    writeList(fitted, boxTop + padding, ground ?? plain);
    return drawProduct({ x: EDGE, y: top, width: COLUMN, height: boxTop - GAP - top });
  }

  /** The product gets at least as much of the room as it needs. A long list is easier to read when each row is one line. */
  function fitList(room: number, needed: number): FittedList | undefined {
    const most = list.length < 6 ? 1 : list.length < 12 ? 2 : 3;
    let first: FittedList | undefined;
    for (const { share, sizes, padding } of rows ? LISTS : LISTS.slice(0, -1))
      for (let columns = 1; columns <= most; columns += 1)
        for (let size: number = sizes[0]; size >= sizes[1]; size -= 2) {
          const fitted = fitRows(size, columns, Math.round(size * padding));
          if (!fitted || fitted.height > Math.min(room * share, room - needed)) continue;
          if (list.length <= LONG_LIST || fitted.rows.every(({ text }) => text.lines.length === 1))
            return fitted;
          first ??= fitted;
        }
    return first;
  }

  function fitRows(size: number, columns: number, padding: number): FittedList | undefined {
    pen.font = font(size, 700);
    const amounts = list.map(({ amount }) => (amount ? pen.measureText(amount).width + size * 0.4 : 0));
    const width = columnWidth(columns) - markWidth(size) - Math.max(...amounts);
    const fitted: FittedList['rows'] = [];
    for (const { text, amount } of list) {
      const row = fitText(pen, text, { width, height: HEIGHT, sizes: [size, size] });
      if (!row) return undefined;
      fitted.push({ text: row, amount });
    }
    const inColumn = Math.ceil(fitted.length / columns);
    const heights = Array.from({ length: columns }, (_, column) =>
      fitted
        .slice(column * inColumn, (column + 1) * inColumn)
        .reduce((sum, { text }) => sum + text.height + 2 * padding, 0),
    );
    return { rows: fitted, columns, size, padding, height: Math.max(...heights) };
  }

  function columnWidth(columns: number): number {
    return (COLUMN - (columns - 1) * columnGap) / columns;
  }

  /** Of the number of a step, or of a point. */
  function markWidth(size: number): number {
    if (rows) return 0;
    return type === 'D6' ? size * 1.9 : size;
  }

  function writeList(
    { rows: fitted, columns, size, padding }: FittedList,
    top: number,
    ground: Ground,
  ): void {
    const width = columnWidth(columns);
    const inColumn = Math.ceil(fitted.length / columns);
    let y = top;
    for (const [index, { text, amount }] of fitted.entries()) {
      const x = EDGE + Math.floor(index / inColumn) * (width + columnGap);
      const color = ground.ink;
      if (index % inColumn === 0) y = top;
      else fillBox(pen, { x, y: y - 1, width, height: 2 }, color, 0, FAINT);
      y += padding;
      write(`row-${index + 1}`, text, { x: x + markWidth(size), y, color });
      if (amount) {
        const bold = { ...text, lines: [amount], weight: 700, height: size };
        write(`amount-${index + 1}`, bold, { x: x + width, y, color, align: 'right' });
      }
      if (!rows) drawMark(index + 1, { x, y: y + size / 2, size }, ground);
      y += text.height + padding;
    }
  }

  function drawMark(
    number: number,
    { x, y, size }: Record<'x' | 'y' | 'size', number>,
    ground: Ground,
  ): void {
    const radius = type === 'D6' ? size * 0.68 : size * 0.16;
    pen.fillStyle = ground.quiet;
    pen.beginPath();
    pen.arc(x + radius, y, radius, 0, 2 * Math.PI);
    pen.fill();
    if (type !== 'D6') return;
    Object.assign(pen, { font: font(size * 0.8, 700), fillStyle: strong.ink, textAlign: 'center' });
    pen.fillText(String(number), x + radius, y);
  }

  function marginOf(side: number): number {
    return Math.ceil(style.safe_margin_ratio * side);
  }

  /** The product is as high as this when it is as small as the store's style allows. */
  function leastHeight(): number {
    const { width, height } = product.core;
    const { min } = style.subject_ratio;
    return Math.ceil(Math.min(min * HEIGHT, (min * WIDTH * height) / width));
  }

  /** In a room, things don't float: they stand at the lower edge of their place. */
  function drawProduct(place: Rect, isStanding = false): Rect {
    const { min, max } = style.subject_ratio;
    const most = { width: Math.min(max * WIDTH, WIDTH - 2 * marginOf(WIDTH)), height: max * HEIGHT };
    const sharpest = Math.max(LARGEST_SCALE, leastHeight() / product.core.height);
    const rect = placeIn(product, place, most, sharpest);
    if (isStanding) {
      rect.y = place.y + place.height - rect.height;
      drawShadowBelow(rect);
    }
    if (Math.max(rect.width / WIDTH, rect.height / HEIGHT) < min - 1 / WIDTH) throw noRoom(true);
    if (isFramed) {
      // Otherwise a photo on white would have no end.
      const { x, y, width, height } = rect;
      fillBox(pen, { x: x - 1, y: y - 1, width: width + 2, height: height + 2 }, palette.ink, CORNER, FAINT);
    }
    drawPart(pen, product, partFor(product, rect), rect, CORNER);
    regions.product = rect;
    return rect;
  }

  /** Without a shadow where it stands, a product looks like a sticker. It has the form of the product's lowest part. */
  function drawShadowBelow({ x, y, width, height }: Rect): void {
    const { picture } = product;
    const foot = picture.height * FOOT;
    const depth = height * FOOT;
    pen.save();
    pen.filter = `brightness(0) blur(${Math.round(depth / 4)}px)`;
    pen.globalAlpha = SHADOW;
    const top = y + height - depth / 2;
    pen.drawImage(picture, 0, picture.height - foot, picture.width, foot, x, top, width, depth);
    pen.restore();
  }

  function write(name: string, text: FittedText, place: Parameters<typeof writeText>[2]): void {
    regions[name] = writeText(pen, text, place);
    text_measurements[name] = { lines: text.lines, size: text.size };
  }

  /** Says what a person can do. With a smaller product, the texts would fit. */
  function noRoom(isProductLarge: boolean): Error {
    const [longest = ''] = list.map(({ text }) => text).toSorted((a, b) => b.length - a.length);
    const what =
      longest.length > 60
        ? `“${longest.slice(0, 12)}…”有 ${longest.length} 字`
        : `“${title}”有 ${list.length} 行`;
    const advice = rows ? '请把规格文字写短，或从图片规划里删除这张图' : '请写短一些';
    const least = Math.round(style.subject_ratio.min * 100);
    return isProductLarge && least > 25
      ? refusal('product_too_large', `店铺风格要求商品占图片的${least}%以上，文字放不下，请调小这个比例`)
      : refusal('text_overflow', `${what}，一张图放不下，${advice}`);
  }
}
