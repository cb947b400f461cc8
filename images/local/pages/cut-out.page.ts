import type { Rect } from '../../../contract/images/store-styles.ts';
import type { Cells, CellTools } from './cells.page.ts';
import type { PictureTools } from './pictures.page.ts';
import type { Paper, PaperTools } from './white-paper.page.ts';

/** Cuts a product out of its photo. */
export type SubjectTools = ReturnType<typeof subjectTools>;

/** A photo without what is around the product, if that can be told. */
export interface Subject {
  picture: HTMLCanvasElement;
  /**
   * How the product was told from its background: by the photo's transparency, or by white that touches its edge. In any other
   * photo nobody can tell for certain, so all of it is shown.
   */
  bounds_kind: 'alpha_visible' | 'exact_white_nonbackground' | 'conservative_full_frame';
  /** The part of the photo that the picture shows. */
  source_rect: Rect;
}

export default function subjectTools({
  newCanvas,
  cellsOf,
  eachNear,
  stepsFrom,
  NEVER,
  FAR,
  DUST_CELLS,
  findPaper,
  contrastsOf,
}: PictureTools & CellTools & PaperTools) {
  /** A pixel with less than this can't be seen. */
  const VISIBLE_ALPHA = 3;
  /** As a share of the photo. Round corners of a screenshot have less. */
  const LEAST_TRANSPARENT = 0.01;
  /** A line around a photo isn't wider, as a share of its size. */
  const WIDEST_FRAME = 0.015;
  /** Such a line has the same light nearly everywhere, and another one than what is inside. */
  const SAME_LIGHT = { within: 8, share: 0.95 };
  const LEAST_STEP = 4;
  /** A product that differs less from the paper has no edge through which paper could shine. */
  const LEAST_CONTRAST = 24;
  /** How much darker than paper a product is that can't be taken for its shadow. */
  const DARK = 110;
  /** A shadow has hardly any colour, and changes little from one pixel to the next. */
  const MOST_TINT = 20;
  const SHADOW_STEP = 8;
  /** Grains of paper differ from it by less. A seed beside its bag doesn't. */
  const GRAIN = 16;
  /** What a pixel shows. All others show the product. */
  const [PAPER, SHADOW, UNKNOWN] = [1, 2, 3];
  /** The channel that says most about how light a pixel is. */
  const GREEN = 1;
  /** What is darker than white paper by less than the first lets it through, and by more than the second nothing. */
  const [VEIL, SOLID] = [0.12, 0.35];
  /** How dark plain paper may be, and from where on something on it is seen in full. */
  const [UNEVEN, SHADOW_BEGINS] = [0.015, 0.05];

  /**
   * On a white or light grey canvas, white inside the product may become the canvas, too: that looks right in the handle of a mug,
   * and nobody sees it on a white label. With `isOnColor`, it stays white.
   */
  function subjectOf(photo: HTMLImageElement, { isOnColor = false } = {}): Subject {
    const { naturalWidth: width, naturalHeight: height } = photo;
    const { canvas, pen } = newCanvas(width, height);
    pen.drawImage(photo, 0, 0);
    const all = pen.getImageData(0, 0, width, height);
    const whole: Subject = {
      picture: canvas,
      bounds_kind: 'conservative_full_frame',
      source_rect: { x: 0, y: 0, width, height },
    };
    if (isTransparent(all)) return visibleOf(canvas, 'alpha_visible', whole.source_rect) ?? whole;
    const inside = withoutFrame(all);
    const pixels = pen.getImageData(inside.x, inside.y, inside.width, inside.height);
    const cells = cellsOf(pixels);
    const paper = findPaper(cells, isOnColor);
    if (!paper) return whole;
    if (paper.canFade) fadePaper(pixels, cells, paper);
    else clearPaper(pixels, cells, paper);
    const cut = newCanvas(inside.width, inside.height);
    cut.pen.putImageData(pixels, 0, 0);
    if (!paper.canFade) drawShadow(cut.pen, cells, paper);
    return visibleOf(cut.canvas, 'exact_white_nonbackground', inside) ?? whole;
  }

  function isTransparent({ data, width, height }: ImageData): boolean {
    let transparent = 0;
    for (let place = 3; place < data.length; place += 4)
      if (Number(data[place]) < VISIBLE_ALPHA) transparent += 1;
    return transparent > width * height * LEAST_TRANSPARENT;
  }

  /** The part of a canvas on which something can be seen, if there is any. */
  function visibleOf(
    canvas: HTMLCanvasElement,
    bounds_kind: Subject['bounds_kind'],
    start: Pick<Rect, 'x' | 'y'>,
  ): Subject | undefined {
    const { width, height } = canvas;
    const data = canvas.getContext('2d')?.getImageData(0, 0, width, height).data ?? [];
    let [left, top, right, bottom] = [width, height, -1, -1];
    for (let y = 0; y < height; y += 1)
      for (let x = 0; x < width; x += 1) {
        if (Number(data[(y * width + x) * 4 + 3]) < VISIBLE_ALPHA) continue;
        if (x < left) left = x;
        if (x > right) right = x;
        if (y < top) top = y;
        bottom = y;
      }
    if (right < 0) return undefined;
    const size = { width: right - left + 1, height: bottom - top + 1 };
    const { canvas: picture, pen } = newCanvas(size.width, size.height);
    pen.drawImage(canvas, -left, -top);
    return { picture, bounds_kind, source_rect: { x: start.x + left, y: start.y + top, ...size } };
  }

  /** The photo without a line around it, such as those of screenshots. */
  function withoutFrame({ data, width, height }: ImageData): Rect {
    const widest = Math.ceil(Math.max(width, height) * WIDEST_FRAME);
    /** The lightness of a line of pixels, if it is the same everywhere. */
    const lineLight = (first: number, step: number, length: number): number | undefined => {
      const lights = new Uint8Array(length).map((_, place) =>
        Number(data[(first + place * step) * 4 + GREEN]),
      );
      const middle = Number(lights.toSorted()[length >> 1]);
      const same = lights.filter(light => Math.abs(light - middle) < SAME_LIGHT.within).length;
      return same > length * SAME_LIGHT.share ? middle : undefined;
    };
    const frameWidth = (line: (depth: number) => number | undefined): number => {
      const inside = line(widest) ?? 255;
      for (let depth = widest - 1; depth >= 0; depth -= 1)
        if (Math.abs((line(depth) ?? inside) - inside) > LEAST_STEP) return depth + 1;
      return 0;
    };
    const left = frameWidth(depth => lineLight(depth, width, height));
    const right = frameWidth(depth => lineLight(width - 1 - depth, width, height));
    const top = frameWidth(depth => lineLight(depth * width, 1, width));
    const bottom = frameWidth(depth => lineLight((height - 1 - depth) * width, 1, width));
    return { x: left, y: top, width: width - left - right, height: height - top - bottom };
  }

  /**
   * Makes everything as transparent as it is light, from the paper on up to the product. So no edge can be wrong, and on a white
   * canvas the photo looks as before. On other light ones, white parts of the product are hardly darker.
   */
  function fadePaper(
    { data, width, height }: ImageData,
    cells: Cells,
    { distance, colors, white }: Paper,
  ): void {
    const { columns, size, light } = cells;
    const paper = [...light.keys()].filter(cell => distance[cell] === 0);
    const steps = stepsFrom(cells, paper, cell => Number(light[cell]) >= Number(white[cell]) * (1 - SOLID));
    const isInside = steps.map((_, cell) => {
      let isNear = false;
      eachNear(cells, cell, near => {
        isNear ||= steps[near] !== NEVER;
      });
      return Number(!isNear);
    });
    for (let y = 0; y < height; y += 1)
      for (let x = 0; x < width; x += 1) {
        const cell = Math.floor(y / size) * columns + Math.floor(x / size);
        if (isInside[cell]) continue;
        const place = (y * width + x) * 4;
        const lightest = Number(white[cell]);
        const least = Math.min(Number(data[place]), Number(data[place + 1]), Number(data[place + 2]));
        let darkness = shadowOf(least / lightest);
        // On the paper, what is darker than its shadow is dust.
        if (distance[cell] === 0)
          darkness = Math.min(darkness, shadowOf(Number(colors[cell * 3 + GREEN]) / lightest) + 0.05);
        const solid = Math.min(1, Math.max(0, (darkness - VEIL) / (SOLID - VEIL)));
        const alpha = darkness + (1 - darkness) * solid;
        for (const channel of alpha > 0 ? [0, 1, 2] : [])
          data[place + channel] = lightest + (Number(data[place + channel]) - lightest) / alpha;
        data[place + 3] = alpha * 255;
      }
  }

  /** How dark something is on white paper, by its share of the paper's light. Paper itself isn't white everywhere. */
  function shadowOf(light: number): number {
    const darkness = Math.max(0, 1 - light);
    return darkness * Math.min(1, Math.max(0, (darkness - UNEVEN) / (SHADOW_BEGINS - UNEVEN)));
  }

  /** Makes the paper transparent, and the edge of the product as transparent as paper shines through it. */
  function clearPaper(photo: ImageData, cells: Cells, paper: Paper): void {
    const { data } = photo;
    const { kinds, edge, ...pixels } = pixelsOf(photo, cells, paper);
    const mixed = edge.flatMap(pixel => {
      if (kinds[pixel] !== UNKNOWN || !pixels.touchesPaper(pixel, 2)) return [];
      let most = 0;
      pixels.eachAround(pixel, 3, near => {
        most = Math.max(most, pixels.difference(near, pixel));
      });
      return most < LEAST_CONTRAST ? [] : { pixel, share: pixels.difference(pixel) / most };
    });
    for (const { pixel, share } of mixed) {
      for (const channel of [0, 1, 2]) {
        const white = pixels.paperAt(pixel, channel);
        data[pixel * 4 + channel] = white - pixels.darkness(pixel, channel) / share;
      }
      data[pixel * 4 + 3] = share * 255;
    }
    for (const pixel of edge) {
      if (kinds[pixel] !== SHADOW) continue;
      const share = (pixels.darkness(pixel, GREEN) - pixels.spotsAt(pixel)) / pixels.paperAt(pixel, GREEN);
      data.set([0, 0, 0, share * 255], pixel * 4);
    }
    for (let pixel = 0; pixel < kinds.length; pixel += 1) if (kinds[pixel] === PAPER) data[pixel * 4 + 3] = 0;
  }

  /** What each pixel shows. Only those near the product have to be looked at: everywhere else, its cell tells. */
  function pixelsOf({ data, width, height }: ImageData, cells: Cells, paper: Paper) {
    const { distance, colors, noise } = paper;
    const contrasts = contrastsOf(cells, paper);
    const kinds = new Uint8Array(width * height);
    const edge: number[] = [];
    for (let y = 0; y < height; y += 1) {
      const row = Math.floor(y / cells.size) * cells.columns;
      for (let x = 0; x < width; x += 1) {
        const steps = distance[row + Math.floor(x / cells.size)];
        if (steps === FAR) continue;
        kinds[y * width + x] = steps === 0 ? PAPER : UNKNOWN;
        if (steps !== 0) edge.push(y * width + x);
      }
    }

    const cellOf = (pixel: number) =>
      Math.floor(pixel / width / cells.size) * cells.columns + Math.floor((pixel % width) / cells.size);
    const paperAt = (pixel: number, channel: number) => Number(colors[cellOf(pixel) * 3 + channel]);
    /** How much darker than the paper a pixel is. */
    const darkness = (pixel: number, channel: number) =>
      paperAt(pixel, channel) - Number(data[pixel * 4 + channel]);
    /** How much a pixel differs from the paper, which may be that of a pixel near by. */
    const difference = (pixel: number, near = pixel) => {
      const start = cellOf(near) * 3;
      return Math.max(
        Math.abs(Number(colors[start]) - Number(data[pixel * 4])),
        Math.abs(Number(colors[start + 1]) - Number(data[pixel * 4 + 1])),
        Math.abs(Number(colors[start + 2]) - Number(data[pixel * 4 + 2])),
      );
    };
    /** Compressed photos have spots around dark things. */
    const spotsAt = (pixel: number) => 3 + noise * 2 + Number(contrasts[cellOf(pixel)]) * 0.1;

    const eachAround = (pixel: number, reach: number, visit: (near: number) => void) =>
      eachNear({ columns: width, rows: height }, pixel, visit, reach);
    const touchesPaper = (pixel: number, reach: number) => {
      let touches = false;
      eachAround(pixel, reach, near => {
        touches ||= kinds[near] === PAPER || kinds[near] === SHADOW;
      });
      return touches;
    };
    /** Goes on from the paper, as long as the next pixel belongs to it. */
    const spread = (kind: number, belongs: (pixel: number, from: number) => boolean) => {
      const open = edge.filter(pixel => touchesPaper(pixel, 1));
      for (const pixel of open) {
        if (kinds[pixel] === UNKNOWN && belongs(pixel, pixel)) kinds[pixel] = kind;
        if (kinds[pixel] === UNKNOWN) continue;
        eachAround(pixel, 1, near => {
          if (kinds[near] !== UNKNOWN || !belongs(near, pixel)) return;
          kinds[near] = kind;
          open.push(near);
        });
      }
    };

    spread(PAPER, pixel => difference(pixel) <= spotsAt(pixel));
    // Just beside a dark product, its shadow gets darker so fast that only single pixels tell it from the product.
    spread(SHADOW, (pixel, from) => {
      const contrast = Number(contrasts[cellOf(pixel)]);
      if (contrast < DARK || difference(pixel) > contrast / 2) return false;
      const [red = 0, green = 0, blue = 0] = [0, GREEN, 2].map(channel => darkness(pixel, channel));
      const isGrey = Math.abs(red - green) < MOST_TINT && Math.abs(blue - green) < MOST_TINT;
      return isGrey && Math.abs(green - darkness(from, GREEN)) <= SHADOW_STEP + noise * 2;
    });
    // What is left alone on the paper are its grains, and light spots in a shadow. On a dark ground, one would see each of them.
    const seen = new Uint8Array(kinds.length);
    for (const first of edge) {
      if (kinds[first] !== UNKNOWN || seen[first]) continue;
      const area = [first];
      seen[first] = 1;
      let isProduct = false;
      for (const pixel of area)
        eachAround(pixel, 1, near => {
          isProduct ||= kinds[near] === 0;
          if (kinds[near] !== UNKNOWN || seen[near]) return;
          seen[near] = 1;
          area.push(near);
        });
      const isGrain =
        area.length < DUST_CELLS * cells.size ** 2 &&
        area.every(pixel => difference(pixel) <= GRAIN + spotsAt(pixel));
      const isLight = () => area.filter(pixel => darkness(pixel, GREEN) < 0).length > area.length / 2;
      if (!isProduct && (isGrain || isLight())) for (const pixel of area) kinds[pixel] = PAPER;
    }
    return { kinds, edge, paperAt, darkness, difference, spotsAt, eachAround, touchesPaper };
  }

  /** Draws the shadows that were on the paper, behind the product. */
  function drawShadow(
    pen: CanvasRenderingContext2D,
    { columns, rows, size }: Cells,
    { distance, colors, white }: Paper,
  ): void {
    const shadow = newCanvas(columns, rows);
    const pixels = shadow.pen.createImageData(columns, rows);
    for (let cell = 0; cell < distance.length; cell += 1) {
      if (distance[cell] === FAR) continue;
      const light = Math.min(
        Number(colors[cell * 3]),
        Number(colors[cell * 3 + 1]),
        Number(colors[cell * 3 + 2]),
      );
      pixels.data[cell * 4 + 3] = 255 * shadowOf(light / Number(white[cell]));
    }
    shadow.pen.putImageData(pixels, 0, 0);
    pen.globalCompositeOperation = 'destination-over';
    pen.drawImage(shadow.canvas, 0, 0, columns * size, rows * size);
  }

  return { subjectOf };
}
