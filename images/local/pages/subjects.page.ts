import type { Rect } from '../../../contract/store-styles.ts';
import type pictureTools from './pictures.page.ts';

/** Tells a product from its background. */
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

/** A photo in cells of several pixels: noise has no say there, and a photo of any size takes the same time. */
interface Cells {
  columns: number;
  rows: number;
  /** Of a cell, in pixels. */
  size: number;
  /** The mean colour of each cell: red, green, blue. */
  colors: Float32Array;
  /** The darkest channel of the mean colour, and of the darkest pixel. */
  light: Float32Array;
  darkest: Float32Array;
  /** How much a cell differs from those around it. */
  relief: Float32Array;
}

/** The white paper behind a product. */
interface Paper {
  /** How far each cell is from the paper: 0 on it, 255 where it isn't near. */
  distance: Uint8Array;
  /** The colour of the paper in each cell, with the shadows on it, also under the product's edge. */
  colors: Float32Array;
  /** How light the paper is in each cell without any shadow. */
  white: Float32Array;
  /** How much the paper's colour changes by itself. */
  noise: number;
}

export default function subjectTools({ newCanvas }: Pick<ReturnType<typeof pictureTools>, 'newCanvas'>) {
  /** A pixel with less than this can't be seen. */
  const VISIBLE_ALPHA = 8;
  /** As a share of the photo. Round corners of a screenshot have less. */
  const LEAST_TRANSPARENT = 0.01;

  /** Cells on the longer side of a photo. */
  const MOST_CELLS = 512;
  /** White paper that a phone has photographed is this light, and has no more colour. */
  const PAPER = { light: 175, color: 26 };
  /** The share of the photo's edge that has to be paper. The product may touch it. */
  const PAPER_AT_EDGE = 0.75;
  /** In pixels: compressed photos have spots around the product, and unsharp ones wide edges. */
  const EDGE_WIDTH = 10;
  /** A product that differs less from the paper has no edge through which paper could shine. */
  const LEAST_CONTRAST = 24;
  /** Fewer cells than these are dust. */
  const DUST_CELLS = 20;
  /** The darkness of paper that isn't a shadow yet. */
  const FAINTEST_SHADOW = 0.04;
  /** A line around a photo isn't wider, as a share of its size. */
  const WIDEST_FRAME = 0.015;

  const NEAR = [-1, 0, 1].flatMap(y => [-1, 0, 1].map(x => ({ x, y })));

  function subjectOf(photo: HTMLImageElement): Subject {
    const { naturalWidth: width, naturalHeight: height } = photo;
    const { canvas, pen } = newCanvas(width, height);
    pen.drawImage(photo, 0, 0);
    const pixels = pen.getImageData(0, 0, width, height);
    if (isTransparent(pixels)) return visibleOf(canvas, 'alpha_visible');
    const frame = withoutFrame(pixels);
    const cells = cellsOf(pixels, frame);
    const paper = findPaper(cells);
    if (!paper) {
      const source_rect = { x: 0, y: 0, width, height };
      return { picture: canvas, bounds_kind: 'conservative_full_frame', source_rect };
    }
    clearPaper(pixels, frame, cells, paper);
    pen.putImageData(pixels, 0, 0);
    const cut = newCanvas(width, height);
    drawShadow(cut.pen, frame, cells, paper);
    cut.pen.drawImage(canvas, 0, 0);
    return visibleOf(cut.canvas, 'exact_white_nonbackground');
  }

  function isTransparent({ data, width, height }: ImageData): boolean {
    let transparent = 0;
    for (let place = 3; place < data.length; place += 4)
      if (Number(data[place]) < VISIBLE_ALPHA) transparent += 1;
    return transparent > width * height * LEAST_TRANSPARENT;
  }

  function visibleOf(canvas: HTMLCanvasElement, bounds_kind: Subject['bounds_kind']): Subject {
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
    const source_rect = { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
    const { canvas: picture, pen } = newCanvas(source_rect.width, source_rect.height);
    pen.drawImage(canvas, -left, -top);
    return { picture, bounds_kind, source_rect };
  }

  /** The photo without a line around it, such as those of screenshots. */
  function withoutFrame({ data, width, height }: ImageData): Rect {
    const widest = Math.ceil(Math.max(width, height) * WIDEST_FRAME);
    /** The lightness of a line of pixels, if it is the same everywhere. */
    const lineLight = (first: number, step: number, length: number): number | undefined => {
      const lights: number[] = [];
      for (let place = 0; place < length; place += 1)
        lights.push(Number(data[(first + place * step) * 4 + 1]));
      const middle = lights.toSorted((a, b) => a - b)[length >> 1] ?? 0;
      const same = lights.filter(light => Math.abs(light - middle) < 8).length;
      return same > length * 0.95 ? middle : undefined;
    };
    const frameWidth = (line: (depth: number) => number | undefined): number => {
      const inside = line(widest) ?? 255;
      for (let depth = widest - 1; depth >= 0; depth -= 1) {
        const light = line(depth);
        if (light !== undefined && Math.abs(light - inside) > 4) return depth + 1;
      }
      return 0;
    };
    const left = frameWidth(depth => lineLight(depth, width, height));
    const right = frameWidth(depth => lineLight(width - 1 - depth, width, height));
    const top = frameWidth(depth => lineLight(depth * width, 1, width));
    const bottom = frameWidth(depth => lineLight((height - 1 - depth) * width, 1, width));
    return { x: left, y: top, width: width - left - right, height: height - top - bottom };
  }

  function cellsOf({ data, width }: ImageData, frame: Rect): Cells {
    const size = Math.max(2, Math.ceil(Math.max(frame.width, frame.height) / MOST_CELLS));
    const columns = Math.ceil(frame.width / size);
    const rows = Math.ceil(frame.height / size);
    const count = columns * rows;
    const colors = new Float32Array(count * 3);
    const light = new Float32Array(count);
    const darkest = new Float32Array(count).fill(255);
    for (let cell = 0; cell < count; cell += 1) {
      const left = (cell % columns) * size;
      const top = Math.floor(cell / columns) * size;
      const right = Math.min(left + size, frame.width);
      const bottom = Math.min(top + size, frame.height);
      let [red, green, blue] = [0, 0, 0];
      for (let y = top; y < bottom; y += 1)
        for (let x = left; x < right; x += 1) {
          const place = ((y + frame.y) * width + x + frame.x) * 4;
          const r = Number(data[place]);
          const g = Number(data[place + 1]);
          const b = Number(data[place + 2]);
          red += r;
          green += g;
          blue += b;
          const least = r < g ? (r < b ? r : b) : g < b ? g : b;
          if (least < Number(darkest[cell])) darkest[cell] = least;
        }
      const pixels = (right - left) * (bottom - top);
      colors.set([red / pixels, green / pixels, blue / pixels], cell * 3);
      light[cell] = Math.min(red, green, blue) / pixels;
    }
    const cells = { columns, rows, size, colors, light, darkest, relief: new Float32Array(count) };
    for (let cell = 0; cell < count; cell += 1) {
      let [least, most] = [255, 0];
      for (const near of cellsNear(cells, cell)) {
        least = Math.min(least, Number(light[near]));
        most = Math.max(most, Number(light[near]));
      }
      cells.relief[cell] = most - least;
    }
    return cells;
  }

  /** A cell and those around it. */
  function cellsNear({ columns, rows }: Pick<Cells, 'columns' | 'rows'>, cell: number): number[] {
    const x = cell % columns;
    const y = (cell - x) / columns;
    const near: number[] = [];
    for (const step of NEAR) {
      const isInside = x + step.x >= 0 && x + step.x < columns && y + step.y >= 0 && y + step.y < rows;
      if (isInside) near.push(cell + step.y * columns + step.x);
    }
    return near;
  }

  /** Paper is white at the edge of the photo, and everything that goes on from there without a step, such as soft shadows. */
  function findPaper(cells: Cells): Paper | undefined {
    const { columns, rows, light, colors, relief } = cells;
    const size = { columns, rows };
    const color = (cell: number) => {
      const [red = 0, green = 0, blue = 0] = colors.subarray(cell * 3, cell * 3 + 3);
      return Math.max(red, green, blue) - Math.min(red, green, blue);
    };
    const edge = Array.from(light.keys()).filter(cell => {
      const x = cell % columns;
      return x === 0 || x === columns - 1 || cell < columns || cell >= columns * (rows - 1);
    });
    const white = edge.filter(cell => Number(light[cell]) >= PAPER.light && color(cell) <= PAPER.color);
    if (white.length < edge.length * PAPER_AT_EDGE) return undefined;
    const noise = Number(white.map(cell => Number(relief[cell])).sort((a, b) => a - b)[white.length >> 1]);
    const usualColor = Number(white.map(color).sort((a, b) => a - b)[white.length >> 1]);
    const whiteness = lightWithoutShadows(cells, white);

    const distance = new Uint8Array(light.length).fill(255);
    const steadiness = 2 + noise * 2;
    const darkness = (cell: number) => Number(whiteness[cell]) - Number(light[cell]);
    const isPaper = (cell: number) =>
      Number(relief[cell]) <= steadiness + Math.max(0, darkness(cell)) &&
      color(cell) <= usualColor + 12 &&
      darkness(cell) > -steadiness - 6;
    // A shadow only gets darker on the way to the product. What gets lighter again is the product itself.
    const open: number[][] = Array.from({ length: 256 }, () => []);
    for (const cell of white) if (isPaper(cell)) open[Math.max(0, Math.round(darkness(cell)))]?.push(cell);
    for (const [shade, cells] of open.entries())
      for (const cell of cells) {
        if (distance[cell] === 0) continue;
        distance[cell] = 0;
        for (const near of cellsNear(size, cell))
          if (distance[near] !== 0 && isPaper(near) && darkness(near) > shade - steadiness)
            open[Math.max(shade, Math.round(darkness(near)))]?.push(near);
      }
    if (
      edge.filter(cell => cellsNear(cells, cell).some(near => distance[near] === 0)).length <
      edge.length * PAPER_AT_EDGE
    )
      return undefined;
    removeDust(cells, distance);
    return { distance, white: whiteness, noise, colors: extendPaper(cells, distance) };
  }

  /** From the paper at the edge of the photo: the nearer, the more it counts. */
  function lightWithoutShadows({ columns, rows, light }: Cells, edge: number[]): Float32Array {
    const SAMPLES = 48;
    const samples = Array.from({ length: SAMPLES }, (_, place) => {
      const part = edge.slice((place * edge.length) / SAMPLES, ((place + 1) * edge.length) / SAMPLES + 1);
      const cell = part[part.length >> 1] ?? 0;
      const lights = part.map(one => Number(light[one])).sort((a, b) => a - b);
      return { x: cell % columns, y: Math.floor(cell / columns), light: Number(lights[lights.length >> 1]) };
    });
    const white = new Float32Array(columns * rows);
    for (let cell = 0; cell < white.length; cell += 1) {
      const x = cell % columns;
      const y = (cell - x) / columns;
      let [sum, weights] = [0, 0];
      for (const sample of samples) {
        const weight = 1 / ((x - sample.x) ** 2 + (y - sample.y) ** 2 + columns);
        sum += sample.light * weight;
        weights += weight;
      }
      white[cell] = sum / weights;
    }
    return white;
  }

  function removeDust(cells: Cells, distance: Uint8Array): void {
    const seen = new Uint8Array(distance.length);
    for (let first = 0; first < distance.length; first += 1) {
      if (seen[first] || distance[first] === 0) continue;
      const island = [first];
      seen[first] = 1;
      for (const cell of island)
        for (const near of cellsNear(cells, cell)) {
          if (seen[near] || distance[near] === 0) continue;
          seen[near] = 1;
          island.push(near);
        }
      if (island.length >= DUST_CELLS) continue;
      const paper = cells.colors.slice((first - 1) * 3, first * 3);
      for (const cell of island) {
        distance[cell] = 0;
        cells.colors.set(paper, cell * 3);
      }
    }
  }

  /** Goes on with the paper under the edge of the product, and notes there how far it is away. */
  function extendPaper(cells: Cells, distance: Uint8Array): Float32Array {
    const colors = cells.colors.slice();
    let front = Array.from(distance.keys()).filter(cell => distance[cell] === 0);
    for (let step = 1; step <= Math.ceil(EDGE_WIDTH / cells.size); step += 1) {
      const next = new Set(
        front.flatMap(cell => cellsNear(cells, cell)).filter(cell => distance[cell] === 255),
      );
      for (const cell of next) {
        const known = cellsNear(cells, cell).filter(near => Number(distance[near]) < step);
        for (const channel of [0, 1, 2]) {
          const sum = known.reduce((total, near) => total + Number(colors[near * 3 + channel]), 0);
          colors[cell * 3 + channel] = sum / known.length;
        }
      }
      for (const cell of next) distance[cell] = step;
      front = [...next];
    }
    return colors;
  }

  /** Makes the paper transparent, and the edge of the product as transparent as paper shines through it. */
  function clearPaper({ data, width }: ImageData, frame: Rect, cells: Cells, paper: Paper): void {
    const { columns, size } = cells;
    const tolerance = tolerances(cells, paper);
    const right = frame.x + frame.width;
    const bottom = frame.y + frame.height;
    const cellAt = (x: number, y: number) =>
      Math.floor((y - frame.y) / size) * columns + Math.floor((x - frame.x) / size);
    const isInside = (x: number, y: number) => x >= frame.x && x < right && y >= frame.y && y < bottom;
    /** How much a pixel differs from the paper of a cell. */
    const difference = (pixel: number, cell: number) =>
      Math.max(
        Math.abs(Number(data[pixel * 4]) - Number(paper.colors[cell * 3])),
        Math.abs(Number(data[pixel * 4 + 1]) - Number(paper.colors[cell * 3 + 1])),
        Math.abs(Number(data[pixel * 4 + 2]) - Number(paper.colors[cell * 3 + 2])),
      );

    const clear = new Uint8Array(data.length / 4);
    const edge: { x: number; y: number; cell: number }[] = [];
    for (let y = 0; y < data.length / 4 / width; y += 1)
      for (let x = 0; x < width; x += 1) {
        const cell = isInside(x, y) ? cellAt(x, y) : -1;
        const distance = cell < 0 ? 0 : Number(paper.distance[cell]);
        if (distance === 0) clear[y * width + x] = 1;
        else if (distance < 255) edge.push({ x, y, cell });
      }

    /** Paper goes on between the cells, up to the product. */
    const open = edge.filter(({ x, y }) => touches(clear, width, x, y, 1));
    for (let next = open.pop(); next; next = open.pop()) {
      const { x, y, cell } = next;
      const pixel = y * width + x;
      if (clear[pixel] || difference(pixel, cell) > Number(tolerance[cell])) continue;
      clear[pixel] = 1;
      for (const step of NEAR) {
        if (!isInside(x + step.x, y + step.y) || clear[pixel + step.y * width + step.x]) continue;
        const near = cellAt(x + step.x, y + step.y);
        if (Number(paper.distance[near]) < 255) open.push({ x: x + step.x, y: y + step.y, cell: near });
      }
    }

    const mixed = edge.flatMap(({ x, y, cell }) => {
      const pixel = y * width + x;
      if (clear[pixel] || !touches(clear, width, x, y, 2)) return [];
      let most = 0;
      for (let row = Math.max(frame.y, y - 3); row <= Math.min(bottom - 1, y + 3); row += 1)
        for (let column = Math.max(frame.x, x - 3); column <= Math.min(right - 1, x + 3); column += 1)
          most = Math.max(most, difference(row * width + column, cell));
      return most < LEAST_CONTRAST ? [] : { pixel, cell, share: difference(pixel, cell) / most };
    });
    for (const { pixel, cell, share } of mixed) {
      for (const channel of [0, 1, 2]) {
        const white = Number(paper.colors[cell * 3 + channel]);
        data[pixel * 4 + channel] = white + (Number(data[pixel * 4 + channel]) - white) / share;
      }
      data[pixel * 4 + 3] = share * 255;
    }
    for (const [pixel, isClear] of clear.entries()) if (isClear) data[pixel * 4 + 3] = 0;
  }

  /** How much paper may differ from itself: compressed photos have spots around dark things. */
  function tolerances(cells: Cells, paper: Paper): Float32Array {
    return paper.white.map((white, cell) => {
      if (paper.distance[cell] === 0 || paper.distance[cell] === 255) return 0;
      const contrast = white - Math.min(...cellsNear(cells, cell).map(near => Number(cells.darkest[near])));
      return 3 + paper.noise * 2 + contrast * 0.07;
    });
  }

  /** Whether one of the pixels around a place is clear. */
  function touches(clear: Uint8Array, width: number, x: number, y: number, reach: number): boolean {
    const bottom = Math.min(clear.length / width - 1, y + reach);
    const right = Math.min(width - 1, x + reach);
    for (let row = Math.max(0, y - reach); row <= bottom; row += 1)
      for (let column = Math.max(0, x - reach); column <= right; column += 1)
        if (clear[row * width + column]) return true;
    return false;
  }

  function drawShadow(pen: CanvasRenderingContext2D, frame: Rect, cells: Cells, paper: Paper): void {
    const { columns, rows, size } = cells;
    const shadow = newCanvas(columns, rows);
    const pixels = shadow.pen.createImageData(columns, rows);
    for (const [cell, distance] of paper.distance.entries()) {
      if (distance === 255) continue;
      const light = Math.min(...paper.colors.subarray(cell * 3, cell * 3 + 3));
      const darkness = 1 - light / Number(paper.white[cell]);
      pixels.data[cell * 4 + 3] = (255 * (darkness - FAINTEST_SHADOW)) / (1 - FAINTEST_SHADOW);
    }
    shadow.pen.putImageData(pixels, 0, 0);
    pen.drawImage(shadow.canvas, frame.x, frame.y, columns * size, rows * size);
  }

  return { subjectOf };
}
