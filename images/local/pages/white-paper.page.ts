import type { Cells, CellTools } from './cells.page.ts';

/** Tells a product from the white paper behind it. */
export type PaperTools = ReturnType<typeof paperTools>;

export interface Paper {
  /** How many cells each cell is away from the paper: 0 on it, `FAR` where the product is for certain. */
  distance: Uint8Array;
  /** The colour of the paper in each cell, with the shadows on it. It goes on under the edge of the product. */
  colors: Float32Array;
  /** How light the paper is in each cell without any shadow. */
  white: Float32Array;
  /** How much the paper differs from itself. */
  noise: number;
  /** The photo looks best when it fades into the canvas, without any edge that could be wrong. */
  canFade: boolean;
}

/** What the paper of a photo is like wherever nothing lies on it. */
interface Plain {
  noise: number;
  /** What differs by more than this is something else. */
  steadiness: number;
  /** How much redder and how much bluer than green it is. */
  tint: number[];
  white: Float32Array;
}

export default function paperTools({ eachNear, areasOf }: CellTools) {
  const FAR = 255;
  /** In pixels: compressed photos have spots around the product, and unsharp ones wide edges. */
  const EDGE_WIDTH = 16;
  /** White paper that a phone has photographed is at least this light, and no more tinted. */
  const PAPER = { light: 175, tint: 20 };
  /** The share of the photo's edge that has to be paper. The product may touch it. */
  const PAPER_AT_EDGE = 0.75;
  const PAPER_AT_SIDE = 0.2;
  /** Less than this share of the photo is noise. */
  const SHADOWS = 0.003;
  /** A change of the background within this many cells is a step. */
  const STEP_CELLS = 7;
  /** Paper that is darker can be told from what is white on the product. */
  const PURE_WHITE = 246;
  /** A surface with more structure is no paper: no cut along it would look clean. */
  const MOST_NOISE = 6;
  /** A smaller hole in a product can't be told from a white spot on it. As a share of the product. */
  const SMALLEST_HOLE = 0.006;
  /** Fewer cells than these are dust. */
  const DUST_CELLS = 20;
  /** What isn't darker is no product, as a share of the light on the paper. */
  const FAINT = 0.85;

  /**
   * Paper is white at the edge of the photo, and everything that goes on from there without a step, such as soft shadows. With
   * `isOnColor`, the product will stand on a coloured ground, where one would see each mistake.
   */
  function findPaper(cells: Cells, isOnColor: boolean): Paper | undefined {
    const { light } = cells;
    const sides = sidesOf(cells);
    const isWhiteCell = (cell: number) =>
      Number(light[cell]) >= PAPER.light && !isTinted(cells, cell, [0, 0], PAPER.tint);
    const edge = sides.flat();
    const start = edge.filter(isWhiteCell);
    if (start.length < edge.length * PAPER_AT_EDGE) return undefined;
    // Below a white wall there may be a floor.
    if (sides.some(side => side.filter(isWhiteCell).length < side.length * PAPER_AT_SIDE)) return undefined;
    const relief = reliefOf(cells);
    if (hasStep(cells, relief, start)) return undefined;
    const noise = usualOf(
      start.map(cell => Number(relief[cell])),
      0.8,
    );
    if (noise > MOST_NOISE) return undefined;
    const plain: Plain = {
      noise,
      steadiness: 2 + noise * 2,
      tint: [0, 1].map(part => usualOf(start.map(cell => Number(tintOf(cells, cell)[part])))),
      white: lightWithoutShadows(cells, start),
    };
    const isDim = usualOf(start.map(cell => Number(light[cell]))) < PURE_WHITE;
    let distance = spreadPaper(cells, relief, start, plain);
    if (isDim) {
      // The light in the middle is known better once most of the paper has been found.
      const found = [...distance.keys()].filter(cell => distance[cell] === 0);
      plain.white = lightWithoutShadows(cells, [...start, ...found]);
      distance = spreadPaper(cells, relief, start, plain);
    }
    const hasWhiteProduct = isWhite(cells, distance, plain);
    // Nobody can tell a white product from grey paper everywhere, nor from its own shadow.
    const isVague = hasWhiteProduct && hasShadows(cells, distance, plain);
    if (hasWhiteProduct && (isDim || (isOnColor && isVague))) return undefined;
    if (isDim || !(isOnColor || hasWhiteProduct)) {
      const holes = holesIn(cells, relief, distance, plain);
      // A shadow can fall into a hole, too, as under a ring.
      if (holes.length > 0) {
        const found = spreadPaper(cells, relief, [...start, ...holes], plain);
        for (const [cell, steps] of found.entries()) if (steps === 0) distance[cell] = 0;
        for (const cell of holes) distance[cell] = 0;
      }
    }
    const reached = edge.filter(cell => touchesPaper(cells, distance, cell));
    if (reached.length < edge.length * PAPER_AT_EDGE) return undefined;
    const { white } = plain;
    const canFade = !isDim && !isOnColor && (isVague || !hasWhiteProduct);
    return { distance, white, noise, canFade, colors: extendPaper(cells, distance) };
  }

  /** The cells along each edge of the photo. */
  function sidesOf({ columns, rows }: Cells): number[][] {
    const row = (y: number) => Array.from({ length: columns }, (_, x) => y * columns + x);
    const column = (x: number) => Array.from({ length: rows }, (_, y) => y * columns + x);
    return [row(0), row(rows - 1), column(0), column(columns - 1)];
  }

  function hasShadows({ light }: Cells, distance: Uint8Array, { steadiness, white }: Plain): boolean {
    const isShadow = (steps: number, cell: number) =>
      steps === 0 && Number(light[cell]) < Number(white[cell]) - steadiness;
    return distance.filter(isShadow).length > distance.length * SHADOWS;
  }

  /** Whether the background changes at once along the photo's edge, as from a wall to the floor. */
  function hasStep(cells: Cells, relief: Float32Array, start: number[]): boolean {
    const { columns, rows, light } = cells;
    const steadiness = 2 + usualOf(start.map(cell => Number(relief[cell]))) * 2;
    const isFlat = new Set(start.filter(cell => Number(relief[cell]) <= steadiness));
    return [...isFlat].some(cell => {
      const x = cell % columns;
      const isAtSide = x === 0 || x === columns - 1;
      const next = cell + (isAtSide ? columns : 1) * STEP_CELLS;
      const isInLine = isAtSide ? next < columns * rows : x + STEP_CELLS < columns;
      return (
        isInLine && isFlat.has(next) && Math.abs(Number(light[cell]) - Number(light[next])) > steadiness + 8
      );
    });
  }

  /** The value that a share of all values doesn't exceed. */
  function usualOf(values: number[], share = 0.5): number {
    return Number(values.toSorted((a, b) => a - b)[Math.floor(values.length * share)]);
  }

  function touchesPaper(cells: Cells, distance: Uint8Array, cell: number): boolean {
    let touches = false;
    eachNear(cells, cell, near => {
      touches ||= distance[near] === 0;
    });
    return touches;
  }

  function tintOf({ colors }: Cells, cell: number): [red: number, blue: number] {
    const green = Number(colors[cell * 3 + 1]);
    return [Number(colors[cell * 3]) - green, Number(colors[cell * 3 + 2]) - green];
  }

  function isTinted(cells: Cells, cell: number, [red = 0, blue = 0]: number[], most: number): boolean {
    const tint = tintOf(cells, cell);
    return Math.abs(tint[0] - red) > most || Math.abs(tint[1] - blue) > most;
  }

  /** How much each cell differs from those around it. */
  function reliefOf(cells: Cells): Float32Array {
    const { light } = cells;
    return light.map((_, cell) => {
      let [least, most] = [255, 0];
      eachNear(cells, cell, near => {
        const value = Number(light[near]);
        if (value < least) least = value;
        if (value > most) most = value;
      });
      return most - least;
    });
  }

  /**
   * The light on the paper, as if no product lay on it. It changes like a surface with a slight curve, because phones darken the
   * corners. The surface is fitted to some paper, and then once more without what differs from it, such as shadows.
   */
  function lightWithoutShadows({ columns, rows, light }: Cells, paper: number[]): Float32Array {
    const measures = (cell: number) => {
      const x = ((cell % columns) / columns) * 2 - 1;
      const y = (Math.floor(cell / columns) / rows) * 2 - 1;
      return [1, x, y, x * y, x * x, y * y];
    };
    const every = Math.ceil(paper.length / 2000);
    let samples = paper
      .filter((_, place) => place % every === 0)
      .map(cell => ({ measures: measures(cell), value: Number(light[cell]) }));
    const heightOf = (shares: number[], measured: number[]) =>
      measured.reduce((sum, measure, place) => sum + measure * Number(shares[place]), 0);
    const first = solve(samples);
    const errors = samples.map(({ measures, value }) => Math.abs(value - heightOf(first, measures)));
    const mostUsual = usualOf(errors) * 3 + 1;
    samples = samples.filter((_, place) => Number(errors[place]) <= mostUsual);
    const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0] = solve(samples);
    return light.map((_, cell) => {
      const x = ((cell % columns) / columns) * 2 - 1;
      const y = (Math.floor(cell / columns) / rows) * 2 - 1;
      return Math.min(255, a + b * x + c * y + d * x * y + e * x * x + f * y * y);
    });
  }

  /** The shares of the measures that come closest to all values. */
  function solve(samples: { measures: number[]; value: number }[]): number[] {
    const size = samples[0]?.measures.length ?? 0;
    const table = Array.from({ length: size }, (_, row) =>
      Array.from({ length: size + 1 }, (_, column) =>
        samples.reduce(
          (sum, { measures, value }) => sum + Number(measures[row]) * (measures[column] ?? value),
          row === column ? 1e-6 : 0,
        ),
      ),
    );
    for (const [place, row] of table.entries()) {
      const first = Number(row[place]);
      for (const column of row.keys()) row[column] = Number(row[column]) / first;
      for (const other of table) {
        if (other === row) continue;
        const times = Number(other[place]);
        for (const column of row.keys()) other[column] = Number(other[column]) - times * Number(row[column]);
      }
    }
    return table.map(row => Number(row[size]));
  }

  /** Marks the paper with 0, and everything else as far from it. */
  function spreadPaper(cells: Cells, relief: Float32Array, start: number[], plain: Plain): Uint8Array {
    const { steadiness, tint, white } = plain;
    const darkness = cells.light.map((light, cell) => Number(white[cell]) - light);
    const isSteady = new Uint8Array(darkness.length);
    for (const [cell, dark] of darkness.entries())
      isSteady[cell] = Number(
        Number(relief[cell]) <= steadiness + Math.min(30, Math.max(0, dark)) &&
          dark > -steadiness - 12 &&
          !isTinted(cells, cell, tint, 7 + Math.min(4, Math.max(0, dark) * 0.2)),
      );
    /** Where a shadow is as light as the product, a narrow way leads from one to the other. */
    const isPaper = (cell: number) => {
      let isWide = isSteady[cell] === 1;
      if (isWide && Number(darkness[cell]) > steadiness)
        eachNear(cells, cell, near => {
          isWide &&= isSteady[near] === 1;
        });
      return isWide;
    };

    /** How much lighter a shadow may get on the way to the product. */
    const spread = (mostLighter: number) => {
      const distance = new Uint8Array(darkness.length).fill(FAR);
      const found: number[][] = Array.from({ length: 256 }, () => []);
      const add = (cell: number, shade: number) => {
        distance[cell] = 0;
        found[Math.max(shade, Math.round(Number(darkness[cell])))]?.push(cell);
      };
      for (const cell of start) if (isPaper(cell)) add(cell, 0);
      for (const [shade, ofShade] of found.entries())
        for (const cell of ofShade)
          eachNear(cells, cell, near => {
            if (distance[near] !== 0 && Number(darkness[near]) > shade - mostLighter && isPaper(near))
              add(near, shade);
          });
      removeDust(cells, distance, white);
      return distance;
    };
    // What gets lighter again behind a shadow is a white product, or the paper between the legs of a dark one.
    const distance = spread(steadiness);
    return isWhite(cells, distance, plain) ? distance : spread(255);
  }

  /** Whether much of the product is nearly as light as the paper. What is just as light may be paper itself. */
  function isWhite({ light }: Cells, distance: Uint8Array, { steadiness, white }: Plain): boolean {
    let [nearly, all] = [0, 0];
    for (const [cell, steps] of distance.entries()) {
      const lightest = Number(white[cell]);
      if (steps === 0 || Number(light[cell]) >= lightest - steadiness) continue;
      all += 1;
      if (Number(light[cell]) > lightest * FAINT) nearly += 1;
    }
    return nearly > all * 0.3;
  }

  /**
   * Paper can also be seen through the product, as in the handle of a mug. It is as light as the rest, and empty: a label has a
   * print on it.
   */
  function holesIn(
    cells: Cells,
    relief: Float32Array,
    distance: Uint8Array,
    { steadiness, tint, white }: Plain,
  ): number[] {
    const isLikePaper = (cell: number) =>
      Math.abs(Number(white[cell]) - Number(cells.light[cell])) <= steadiness + 3 &&
      !isTinted(cells, cell, tint, 4);
    const product = distance.reduce((count, steps) => count + Number(steps !== 0), 0);
    const flat = areasOf(cells, cell => distance[cell] !== 0 && Number(relief[cell]) <= steadiness);
    return flat
      .filter(
        area =>
          area.length > product * SMALLEST_HOLE &&
          area.filter(isLikePaper).length > area.length * 0.9 &&
          isEmpty(cells, area),
      )
      .flat();
  }

  /** Whether nothing else lies within an area. */
  function isEmpty(cells: Cells, area: number[]): boolean {
    const inside = new Set(area);
    const around = areasOf(cells, cell => !inside.has(cell));
    return around.filter(({ length }) => length >= DUST_CELLS).length === 1;
  }

  /** Removes small things beside the product, what compression has left of a shadow, and dark corners of the photo. */
  function removeDust(cells: Cells, distance: Uint8Array, white: Float32Array): void {
    const islands = areasOf(cells, cell => distance[cell] !== 0);
    const largest = islands.reduce((most, { length }) => Math.max(most, length), 0);
    const isFaint = (cell: number) => Number(cells.darkest[cell]) > Number(white[cell]) * FAINT;
    for (const island of islands) {
      const isSmall = island.length < largest / 20;
      const isShadow = isSmall && island.every(isFaint);
      const isDust = island.length < DUST_CELLS || (isSmall && island.some(cell => isAtEdge(cells, cell)));
      if (!isShadow && !isDust) continue;
      for (const cell of island) {
        distance[cell] = 0;
        if (!isShadow) cells.colors.fill(Number(white[cell]), cell * 3, cell * 3 + 3);
      }
    }
  }

  /** Whether a cell lies at the edge of the photo. */
  function isAtEdge({ columns, rows }: Cells, cell: number): boolean {
    const x = cell % columns;
    return x === 0 || x === columns - 1 || cell < columns || cell >= columns * (rows - 1);
  }

  /** Goes on with the paper under the edge of the product, and notes there how far it is away. */
  function extendPaper(cells: Cells, distance: Uint8Array): Float32Array {
    const colors = cells.colors.slice();
    let front = [...distance.keys()].filter(
      cell => distance[cell] === FAR && touchesPaper(cells, distance, cell),
    );
    for (let step = 1; step <= Math.ceil(EDGE_WIDTH / cells.size); step += 1) {
      for (const cell of front) {
        const sum = [0, 0, 0, 0];
        eachNear(cells, cell, near => {
          if (Number(distance[near]) >= step) return;
          for (const channel of [0, 1, 2])
            sum[channel] = Number(sum[channel]) + Number(colors[near * 3 + channel]);
          sum[3] = Number(sum[3]) + 1;
        });
        for (const channel of [0, 1, 2]) colors[cell * 3 + channel] = Number(sum[channel]) / Number(sum[3]);
      }
      const next = new Set<number>();
      for (const cell of front) distance[cell] = step;
      for (const cell of front)
        eachNear(cells, cell, near => {
          if (distance[near] === FAR) next.add(near);
        });
      front = [...next];
    }
    return colors;
  }

  /** How much darker than paper something near each cell is. */
  function contrastsOf(cells: Cells, { distance, white }: Paper): Float32Array {
    const reach = Math.ceil(EDGE_WIDTH / cells.size);
    return white.map((light, cell) => {
      if (distance[cell] === 0 || distance[cell] === FAR) return 0;
      let least = light;
      const compare = (near: number) => {
        least = Math.min(least, Number(cells.darkest[near]));
      };
      eachNear(cells, cell, compare, reach);
      return light - least;
    });
  }

  return { FAR, DUST_CELLS, findPaper, contrastsOf };
}
