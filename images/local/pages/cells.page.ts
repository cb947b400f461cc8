/** What drawing pages do with a photo in cells. */
export type CellTools = ReturnType<typeof cellTools>;

/** A photo in cells of several pixels, where noise has no say. */
export interface Cells {
  columns: number;
  rows: number;
  /** Of a cell, in pixels. */
  size: number;
  /** The mean colour of each cell: red, green, blue. */
  colors: Float32Array;
  /** The darkest channel of the mean colour, and of the darkest pixel. */
  light: Float32Array;
  darkest: Float32Array;
}

export default function cellTools() {
  /** On the longer side of a photo. */
  const MOST_CELLS = 400;
  /** No way leads to a cell. */
  const NEVER = 65_535;

  function cellsOf({ data, width, height }: ImageData): Cells {
    const size = Math.max(2, Math.ceil(Math.max(width, height) / MOST_CELLS));
    const columns = Math.ceil(width / size);
    const rows = Math.ceil(height / size);
    const colors = new Float32Array(columns * rows * 3);
    const light = new Float32Array(columns * rows);
    const darkest = new Float32Array(columns * rows);
    for (let cell = 0; cell < light.length; cell += 1) {
      const left = (cell % columns) * size;
      const top = Math.floor(cell / columns) * size;
      const right = Math.min(left + size, width);
      const bottom = Math.min(top + size, height);
      let [red, green, blue, least] = [0, 0, 0, 255];
      for (let y = top; y < bottom; y += 1)
        for (let place = (y * width + left) * 4; place < (y * width + right) * 4; place += 4) {
          const r = Number(data[place]);
          const g = Number(data[place + 1]);
          const b = Number(data[place + 2]);
          red += r;
          green += g;
          blue += b;
          if (r < least) least = r;
          if (g < least) least = g;
          if (b < least) least = b;
        }
      const pixels = (right - left) * (bottom - top);
      colors[cell * 3] = red / pixels;
      colors[cell * 3 + 1] = green / pixels;
      colors[cell * 3 + 2] = blue / pixels;
      light[cell] = Math.min(red, green, blue) / pixels;
      darkest[cell] = least;
    }
    return { columns, rows, size, colors, light, darkest };
  }

  /** Visits the cells up to a distance, and the cell itself. */
  function eachNear(
    { columns, rows }: Pick<Cells, 'columns' | 'rows'>,
    cell: number,
    visit: (near: number) => void,
    reach = 1,
  ): void {
    const column = cell % columns;
    const row = (cell - column) / columns;
    const right = Math.min(columns - 1, column + reach);
    const bottom = Math.min(rows - 1, row + reach);
    for (let y = Math.max(0, row - reach); y <= bottom; y += 1)
      for (let x = Math.max(0, column - reach); x <= right; x += 1) visit(y * columns + x);
  }

  /** Cells that belong together. */
  function areasOf(cells: Cells, isInside: (cell: number) => boolean): number[][] {
    const seen = new Uint8Array(cells.light.length);
    const areas: number[][] = [];
    for (const [first, isSeen] of seen.entries()) {
      if (isSeen || !isInside(first)) continue;
      const area = [first];
      seen[first] = 1;
      for (const cell of area)
        eachNear(cells, cell, near => {
          if (seen[near] || !isInside(near)) return;
          seen[near] = 1;
          area.push(near);
        });
      areas.push(area);
    }
    return areas;
  }

  /** How many steps each cell is away from the first ones, on a way through open cells. */
  function stepsFrom(cells: Cells, start: number[], isOpen: (cell: number) => boolean): Uint16Array {
    const steps = new Uint16Array(cells.light.length).fill(NEVER);
    for (const cell of start) steps[cell] = 0;
    const reached = [...start];
    for (const cell of reached)
      eachNear(cells, cell, near => {
        if (steps[near] !== NEVER || !isOpen(near)) return;
        steps[near] = Number(steps[cell]) + 1;
        reached.push(near);
      });
    return steps;
  }

  return { cellsOf, eachNear, areasOf, stepsFrom, NEVER };
}
