import type { SlotRecipe } from '../../../contract/images/planned-image.ts';
import type { Rect } from '../../../contract/images/store-styles.ts';
import type { Subject, SubjectTools } from './cut-out.page.ts';
import type { PictureTools } from './pictures.page.ts';

/** How images show the product of a photo. */
export type ProductTools = ReturnType<typeof productTools>;

/** The product, either cut out or with all that is around it. */
export interface ShownProduct {
  picture: HTMLCanvasElement;
  /** It can't be told from what is around it, so it stands in a frame. */
  isFramed: boolean;
  /** Somebody has cut it out. What the program cuts from white may have white left in it, as behind a handle. */
  isClean: boolean;
  /** On white, hardly anything of it would be seen. */
  isPale: boolean;
  /** What has to be seen of the picture, and how far its background goes. A frame may have any size between the two. */
  core: Rect;
  reach: Rect;
  /** Where the wall behind the product ends. */
  floor?: number;
}

type Size = Pick<Rect, 'width' | 'height'>;
type Span = [start: number, end: number];

export default function productTools({ newCanvas, loadPicture, subjectOf }: PictureTools & SubjectTools) {
  /** The longer side of the small picture in which things are looked for. */
  const SMALL = 192;
  /** Two pixels of it differ more than this where a thing begins, and less on a wall. */
  const EDGE_STEP = 6;
  /** White things on white paper differ by less. There it is a multiple of what is usual in the picture, and at least the second. */
  const EVEN = { times: 4, least: 3 };
  /** Fewer such pixels in a line are dust. */
  const DUST = 2;
  /** What is as near to the edge goes on beyond it. */
  const BESIDE_EDGE = 2;
  /** Free around the product, as a share of its size. */
  const FREE = 0.1;
  /** Less of a photo isn't sharp enough. */
  const SMALLEST_PART = 0.55;
  /** How much of the free wall beside a product may be repeated. */
  const REPEATED = 0.6;
  /** A strip of floor that takes less of a frame looks like a mistake. */
  const LEAST_FLOOR = 0.08;
  /** A close-up shows enough without the outermost part of its photo. */
  const OUTERMOST = 0.1;
  /** How light a white thing is, and how much of it. It is looked at in a picture with sides of this length. */
  const WHITE = { from: 220, share: 0.6, side: 48 };
  /**
   * A shadow lies in the lowest part of a picture, and lets through about half of what is below it, but for a thin edge at the
   * product. Above it are only grains. All as shares of the height, and of what can't be seen through.
   */
  const SHADOW = { from: 0.6, most: 144, edge: 0.04, grain: 8, dust: 0.01 };
  /** Room beside a picture that is wider than high makes its product smaller. This share of the width is worth it. */
  const MOST_ROOM = 0.1;

  /**
   * `region` is the part of the photo that is shown. The product goes on beyond it, so it isn't cut out. With `isOnColor`, white
   * inside the product stays white.
   */
  async function loadProduct(
    photo: string,
    { region, isOnColor }: { region?: SlotRecipe['detail_region']; isOnColor?: boolean },
  ): Promise<ShownProduct> {
    const whole = await loadPicture(photo);
    if (region) {
      const picture = partOf(whole, region);
      const isAll = region.every((share, side) => share === (side < 2 ? 0 : 1));
      return {
        picture,
        isFramed: true,
        isClean: false,
        isPale: false,
        ...frameOf(picture, isAll ? OUTERMOST : 0),
      };
    }
    return shownProduct(subjectOf(whole, { isOnColor }));
  }

  /** What was cut out is shown as a whole, and anything else in a frame. Several of them don't each have to be in the middle. */
  function shownProduct(
    { picture, bounds_kind }: Pick<Subject, 'picture' | 'bounds_kind'>,
    isAlone = true,
  ): ShownProduct {
    const isFramed = bounds_kind === 'conservative_full_frame';
    const isClean = bounds_kind === 'alpha_visible';
    if (isFramed) return { picture, isFramed, isClean, isPale: false, ...frameOf(picture) };
    const centred = isAlone ? withEvenSides(picture) : picture;
    const all = { x: 0, y: 0, width: centred.width, height: centred.height };
    return {
      picture: centred,
      isFramed,
      isClean,
      isPale: isClean && isWhite(picture),
      core: all,
      reach: all,
    };
  }

  function isWhite(picture: HTMLCanvasElement): boolean {
    const { pen } = newCanvas(WHITE.side, WHITE.side);
    pen.drawImage(picture, 0, 0, WHITE.side, WHITE.side);
    const { data } = pen.getImageData(0, 0, WHITE.side, WHITE.side);
    let [white, all] = [0, 0];
    for (let place = 0; place < data.length; place += 4) {
      if (Number(data[place + 3]) < 128) continue;
      all += 1;
      white += Number(Math.min(...data.subarray(place, place + 3)) > WHITE.from);
    }
    return white > all * WHITE.share;
  }

  /** A shadow falls to one side. With as much room at the other one, the product itself is in the middle. */
  function withEvenSides(picture: HTMLCanvasElement): HTMLCanvasElement {
    const { width, height } = picture;
    const data = picture.getContext('2d')?.getImageData(0, 0, width, height).data ?? [];
    const isProduct = (x: number) => {
      let [high, low] = [0, 0];
      for (let y = 0; y < height; y += 1) {
        const alpha = Number(data[(y * width + x) * 4 + 3]);
        if (y < height * SHADOW.from) high += Number(alpha > SHADOW.grain);
        else low += Number(alpha > SHADOW.most);
      }
      return high > height * SHADOW.dust || low > height * SHADOW.edge;
    };
    const columns = [...Array(width).keys()];
    const left = Math.max(0, columns.findIndex(isProduct));
    const right = width - 1 - columns.findLastIndex(isProduct);
    if (left === right || right === width) return picture;
    const room = Math.round(Math.min(Math.abs(left - right), Math.max(height - width, width * MOST_ROOM)));
    const even = newCanvas(width + room, height);
    even.pen.drawImage(picture, right > left ? room : 0, 0);
    return even.canvas;
  }

  function partOf(
    whole: HTMLImageElement,
    [left, top, width, height]: [number, number, number, number],
  ): HTMLCanvasElement {
    const { naturalWidth, naturalHeight } = whole;
    const size = [width * naturalWidth, height * naturalHeight].map(side => Math.max(1, Math.round(side)));
    const part = newCanvas(size[0] as number, size[1] as number, '#ffffff');
    part.pen.drawImage(whole, -left * naturalWidth, -top * naturalHeight);
    return part.canvas;
  }

  /**
   * In front of a wall, a product needs little of its photo, and the wall may go on beyond it. `outermost` is the share that
   * isn't needed at a side without a wall.
   */
  function frameOf(
    picture: HTMLCanvasElement,
    outermost = 0,
  ): Pick<ShownProduct, 'core' | 'reach' | 'floor'> {
    const { width, height } = picture;
    const small = smallOf(picture);
    const found = standoutIn(small);
    const free = Math.max(
      FREE * Math.max(found.width, found.height),
      (SMALLEST_PART * Math.max(width, height) - Math.max(found.width, found.height)) / 2,
    );
    const across = spanOf([found.x, found.x + found.width], width, free, outermost);
    const down = spanOf([found.y, found.y + found.height], height, free, outermost);
    const rect = ([x, right]: Span, [y, bottom]: Span): Rect => ({
      x,
      y,
      width: right - x,
      height: bottom - y,
    });
    return {
      core: rect(across.core, down.core),
      reach: rect(across.reach, down.reach),
      floor: floorIn(small),
    };
  }

  /** The same from left to right, or from top to bottom. */
  function spanOf([start, end]: Span, length: number, free: number, outermost: number) {
    const core: Span = [
      start > 0 ? Math.max(start - free, 0) : length * outermost,
      end < length ? Math.min(end + free, length) : length * (1 - outermost),
    ];
    const reach: Span = [-start * REPEATED, length + (length - end) * REPEATED];
    return { core: core.map(Math.round) as Span, reach: reach.map(Math.round) as Span };
  }

  function smallOf(picture: HTMLCanvasElement) {
    const scale = Math.min(1, SMALL / Math.max(picture.width, picture.height));
    const [width, height] = [picture.width, picture.height].map(side => Math.ceil(side * scale)) as Span;
    const { pen } = newCanvas(width, height);
    pen.imageSmoothingQuality = 'high';
    pen.drawImage(picture, 0, 0, width, height);
    const { data } = pen.getImageData(0, 0, width, height);
    /** How much two pixels differ in the colour in which they differ most. */
    const difference = (one: number, other: number) => {
      const by = (channel: number) =>
        Math.abs(Number(data[one * 4 + channel]) - Number(data[other * 4 + channel]));
      return Math.max(by(0), by(1), by(2));
    };
    const differences = Array.from({ length: width * height - 2 }, (_, pixel) =>
      difference(pixel, pixel + 2),
    );
    const usual = Number(differences.toSorted((a, b) => a - b)[differences.length >> 1]);
    const edge = Math.min(EDGE_STEP, Math.max(EVEN.least, usual * EVEN.times));
    return { width, height, scale, edge, difference };
  }

  /**
   * What stands in front of a wall. Walls and floors are nearly the same from left to right, and things aren't. On a table of
   * wood, or in a meadow, that is the whole picture.
   */
  function standoutIn({ width, height, scale, edge, difference }: ReturnType<typeof smallOf>): Rect {
    const columns = new Uint16Array(width);
    const rows = new Uint16Array(height);
    for (let y = 0; y < height; y += 1)
      for (let x = 2; x < width; x += 1) {
        if (difference(y * width + x, y * width + x - 2) <= edge) continue;
        columns[x - 1] = Number(columns[x - 1]) + 1;
        rows[y] = Number(rows[y]) + 1;
      }
    const span = (counts: Uint16Array): Span => {
      const first = counts.findIndex(count => count >= DUST);
      const last = counts.findLastIndex(count => count >= DUST);
      if (first < 0) return [0, counts.length];
      return [
        first > BESIDE_EDGE ? first : 0,
        last < counts.length - 1 - BESIDE_EDGE ? last + 1 : counts.length,
      ];
    };
    const [left, right] = span(columns);
    const [top, bottom] = span(rows);
    return {
      x: left / scale,
      y: top / scale,
      width: (right - left) / scale,
      height: (bottom - top) / scale,
    };
  }

  /** A floor begins at the same height on both sides. */
  function floorIn({ width, height, scale, difference }: ReturnType<typeof smallOf>): number | undefined {
    const isStep = (pixel: number) => difference(pixel, pixel - 2 * width) > EDGE_STEP;
    for (let y = height - 1; y > height / 2; y -= 1)
      if (isStep(y * width) && isStep((y + 1) * width - 1)) return (y - 1) / scale;
    return undefined;
  }

  /** What a frame of these proportions shows. A picture that is cut out is always whole. */
  function partFor({ core, reach, floor = Infinity }: ShownProduct, room: Size): Rect {
    const proportions = room.width / room.height;
    const width = Math.round(Math.min(reach.width, Math.max(core.width, core.height * proportions)));
    const height = Math.round(Math.min(reach.height, Math.max(core.height, width / proportions)));
    const start = (from: number, length: number, first: number, end: number) =>
      Math.round(Math.min(Math.max(from - length / 2, first), end - length));
    const x = start(core.x + core.width / 2, width, reach.x, reach.x + reach.width);
    const y = start(core.y + core.height / 2, height, reach.y, reach.y + reach.height);
    const ofFloor = Math.ceil(y + height - floor);
    const isStrip = ofFloor > 0 && ofFloor < height * LEAST_FLOOR;
    return { x, y: isStrip ? Math.max(y - ofFloor, reach.y) : y, width, height };
  }

  /** Where a product stands that is as large as its room and the store's style allow: in the middle. */
  function placeIn(product: ShownProduct, { x, y, ...free }: Rect, most: Size, sharpest = Infinity): Rect {
    const room = { width: Math.min(free.width, most.width), height: Math.min(free.height, most.height) };
    const part = partFor(product, room);
    const scale = Math.min(room.width / part.width, room.height / part.height, sharpest);
    const width = Math.round(part.width * scale);
    const height = Math.round(part.height * scale);
    return {
      x: Math.round(x + (free.width - width) / 2),
      y: Math.round(y + (free.height - height) / 2),
      width,
      height,
    };
  }

  /** A part of the product's picture. Beyond the picture's edge, its wall is repeated as in a mirror. */
  function drawPart(
    pen: CanvasRenderingContext2D,
    { picture, isFramed }: ShownProduct,
    part: Rect,
    { x, y, width, height }: Rect,
    corner: number,
  ): void {
    const shown = newCanvas(part.width, part.height);
    for (const column of [-1, 0, 1])
      for (const row of [-1, 0, 1]) {
        const [flipX, flipY] = [column ? -1 : 1, row ? -1 : 1];
        const left = column > 0 ? 2 * picture.width : 0;
        const top = row > 0 ? 2 * picture.height : 0;
        shown.pen.setTransform(flipX, 0, 0, flipY, left - part.x, top - part.y);
        shown.pen.drawImage(picture, 0, 0);
      }
    pen.save();
    pen.beginPath();
    pen.roundRect(x, y, width, height, isFramed ? corner : 0);
    pen.clip();
    pen.imageSmoothingQuality = 'high';
    pen.drawImage(shown.canvas, x, y, width, height);
    pen.restore();
  }

  return { loadProduct, shownProduct, partFor, placeIn, drawPart };
}
