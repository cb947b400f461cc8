import type { Rect } from '../../../contract/store-styles.ts';
import type pictureTools from './pictures.page.ts';
import type { Cells, Paper, PaperTools } from './white-paper.page.ts';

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
  findPaper,
  contrastsOf,
}: Pick<ReturnType<typeof pictureTools>, 'newCanvas'> & PaperTools) {
  /** A pixel with less than this can't be seen. */
  const VISIBLE_ALPHA = 3;
  /** As a share of the photo. Round corners of a screenshot have less. */
  const LEAST_TRANSPARENT = 0.01;
  /** A line around a photo isn't wider, as a share of its size. */
  const WIDEST_FRAME = 0.015;
  /** A product that differs less from the paper has no edge through which paper could shine. */
  const LEAST_CONTRAST = 24;
  /** How much darker than paper a product is that can't be taken for its shadow. */
  const DARK = 110;
  /** What a pixel shows. The others show the product. */
  const [PAPER, SHADOW, UNKNOWN] = [1, 2, 3];
  /** The darkness of paper that isn't a shadow yet. */
  const FAINTEST_SHADOW = 0.04;

  /**
   * On a plain light canvas, white inside the product may become the canvas, too: that looks right in the handle of a mug, and
   * nobody sees it on a white label. Anywhere else it stays white.
   */
  function subjectOf(photo: HTMLImageElement, { isOnPlain = false } = {}): Subject {
    const { naturalWidth: width, naturalHeight: height } = photo;
    const { canvas, pen } = newCanvas(width, height);
    pen.drawImage(photo, 0, 0);
    const all = pen.getImageData(0, 0, width, height);
    if (isTransparent(all)) return visibleOf(canvas, 'alpha_visible', { x: 0, y: 0 });
    const inside = withoutFrame(all);
    const pixels = pen.getImageData(inside.x, inside.y, inside.width, inside.height);
    const cells = cellsOf(pixels);
    const paper = findPaper(cells, isOnPlain);
    if (!paper) {
      const source_rect = { x: 0, y: 0, width, height };
      return { picture: canvas, bounds_kind: 'conservative_full_frame', source_rect };
    }
    clearPaper(pixels, cells, paper);
    const product = newCanvas(inside.width, inside.height);
    product.pen.putImageData(pixels, 0, 0);
    const cut = newCanvas(inside.width, inside.height);
    drawShadow(cut.pen, cells, paper);
    cut.pen.drawImage(product.canvas, 0, 0);
    return visibleOf(cut.canvas, 'exact_white_nonbackground', inside);
  }

  function isTransparent({ data, width, height }: ImageData): boolean {
    let transparent = 0;
    for (let place = 3; place < data.length; place += 4)
      if (Number(data[place]) < VISIBLE_ALPHA) transparent += 1;
    return transparent > width * height * LEAST_TRANSPARENT;
  }

  function visibleOf(
    canvas: HTMLCanvasElement,
    bounds_kind: Subject['bounds_kind'],
    start: Pick<Rect, 'x' | 'y'>,
  ): Subject {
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
      const lights = new Uint8Array(length).map((_, place) => Number(data[(first + place * step) * 4 + 1]));
      const middle = Number(lights.toSorted()[length >> 1]);
      const same = lights.filter(light => Math.abs(light - middle) < 8).length;
      return same > length * 0.95 ? middle : undefined;
    };
    const frameWidth = (line: (depth: number) => number | undefined): number => {
      const inside = line(widest) ?? 255;
      for (let depth = widest - 1; depth >= 0; depth -= 1)
        if (Math.abs((line(depth) ?? inside) - inside) > 4) return depth + 1;
      return 0;
    };
    const left = frameWidth(depth => lineLight(depth, width, height));
    const right = frameWidth(depth => lineLight(width - 1 - depth, width, height));
    const top = frameWidth(depth => lineLight(depth * width, 1, width));
    const bottom = frameWidth(depth => lineLight((height - 1 - depth) * width, 1, width));
    return { x: left, y: top, width: width - left - right, height: height - top - bottom };
  }

  /**
   * Makes the paper transparent, and the edge of the product as transparent as paper shines through it. Only pixels near the
   * product have to be looked at, since everywhere else the cells are certain.
   */
  function clearPaper({ data, width, height }: ImageData, cells: Cells, paper: Paper): void {
    const { distance, colors, noise } = paper;
    const contrasts = contrastsOf(cells, paper);
    const kinds = new Uint8Array(width * height);
    const edge: number[] = [];
    for (let y = 0; y < height; y += 1) {
      const row = Math.floor(y / cells.size) * cells.columns;
      for (let x = 0; x < width; x += 1) {
        const steps = distance[row + Math.floor(x / cells.size)];
        if (steps === 255) continue;
        const pixel = y * width + x;
        kinds[pixel] = steps === 0 ? PAPER : UNKNOWN;
        if (steps !== 0) edge.push(pixel);
      }
    }

    const cellOf = (pixel: number) =>
      Math.floor(pixel / width / cells.size) * cells.columns + Math.floor((pixel % width) / cells.size);
    /** How much lighter the paper of a cell is than a pixel, by channel. */
    const darkness = (pixel: number, cell: number, channel: number) =>
      Number(colors[cell * 3 + channel]) - Number(data[pixel * 4 + channel]);
    const difference = (pixel: number, cell: number) =>
      Math.max(
        Math.abs(darkness(pixel, cell, 0)),
        Math.abs(darkness(pixel, cell, 1)),
        Math.abs(darkness(pixel, cell, 2)),
      );
    const eachAround = (pixel: number, reach: number, visit: (near: number) => void) => {
      const x = pixel % width;
      const y = (pixel - x) / width;
      const right = Math.min(width - 1, x + reach);
      const bottom = Math.min(height - 1, y + reach);
      for (let row = Math.max(0, y - reach); row <= bottom; row += 1)
        for (let column = Math.max(0, x - reach); column <= right; column += 1) visit(row * width + column);
    };
    const touches = (pixel: number, reach: number) => {
      let isNear = false;
      eachAround(pixel, reach, near => {
        isNear ||= kinds[near] === PAPER || kinds[near] === SHADOW;
      });
      return isNear;
    };
    /** Goes on from what is known, as long as the next pixel belongs to it. */
    const spread = (kind: number, belongs: (pixel: number, from: number) => boolean) => {
      const open = edge.filter(pixel => kinds[pixel] !== UNKNOWN || touches(pixel, 1));
      for (const pixel of open) {
        const isStart = kinds[pixel] === UNKNOWN;
        if (isStart && belongs(pixel, pixel)) kinds[pixel] = kind;
        if (kinds[pixel] === UNKNOWN) continue;
        eachAround(pixel, 1, near => {
          if (kinds[near] !== UNKNOWN || !belongs(near, pixel)) return;
          kinds[near] = kind;
          open.push(near);
        });
      }
    };

    /** Compressed photos have spots around dark things. */
    const spots = (cell: number) => 3 + noise * 2 + Number(contrasts[cell]) * 0.1;
    spread(PAPER, pixel => difference(pixel, cellOf(pixel)) <= spots(cellOf(pixel)));
    // Just beside a dark product, its shadow gets darker so fast that only single pixels tell it from the product.
    const mostStep = 8 + noise * 2;
    spread(SHADOW, (pixel, from) => {
      const cell = cellOf(pixel);
      if (Number(contrasts[cell]) < DARK) return false;
      const step = darkness(pixel, cell, 1) - darkness(from, cell, 1);
      const isGrey =
        Math.abs(darkness(pixel, cell, 0) - darkness(pixel, cell, 1)) < 20 &&
        Math.abs(darkness(pixel, cell, 2) - darkness(pixel, cell, 1)) < 20;
      return isGrey && Math.abs(step) <= mostStep && difference(pixel, cell) < Number(contrasts[cell]) / 2;
    });

    const mixed = edge.flatMap(pixel => {
      if (kinds[pixel] !== UNKNOWN || !touches(pixel, 2)) return [];
      const cell = cellOf(pixel);
      let most = 0;
      eachAround(pixel, 3, near => {
        most = Math.max(most, difference(near, cell));
      });
      return most < LEAST_CONTRAST ? [] : { pixel, cell, share: difference(pixel, cell) / most };
    });
    for (const { pixel, cell, share } of mixed) {
      for (const channel of [0, 1, 2])
        data[pixel * 4 + channel] =
          Number(colors[cell * 3 + channel]) - darkness(pixel, cell, channel) / share;
      data[pixel * 4 + 3] = share * 255;
    }
    for (const pixel of edge) {
      if (kinds[pixel] !== SHADOW) continue;
      const cell = cellOf(pixel);
      const share = (darkness(pixel, cell, 1) - spots(cell)) / Number(colors[cell * 3 + 1]);
      data.set([0, 0, 0, share * 255], pixel * 4);
    }
    for (let pixel = 0; pixel < kinds.length; pixel += 1) if (kinds[pixel] === PAPER) data[pixel * 4 + 3] = 0;
  }

  function drawShadow(
    pen: CanvasRenderingContext2D,
    { columns, rows, size }: Cells,
    { distance, colors, white }: Paper,
  ): void {
    const shadow = newCanvas(columns, rows);
    const pixels = shadow.pen.createImageData(columns, rows);
    for (let cell = 0; cell < distance.length; cell += 1) {
      if (distance[cell] === 255) continue;
      const light = Math.min(
        Number(colors[cell * 3]),
        Number(colors[cell * 3 + 1]),
        Number(colors[cell * 3 + 2]),
      );
      const darkness = 1 - light / Number(white[cell]);
      pixels.data[cell * 4 + 3] = (255 * (darkness - FAINTEST_SHADOW)) / (1 - FAINTEST_SHADOW);
    }
    shadow.pen.putImageData(pixels, 0, 0);
    pen.drawImage(shadow.canvas, 0, 0, columns * size, rows * size);
  }

  return { subjectOf };
}
