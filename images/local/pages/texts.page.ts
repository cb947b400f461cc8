import type { Rect } from '../../../contract/store-styles.ts';

/** What drawing pages do with texts. */
export type TextTools = ReturnType<typeof textTools>;

/** Where a text has to fit, in pixels. */
export interface TextPlace {
  width: number;
  height: number;
  /** The largest and the smallest size of the letters. */
  sizes: readonly [largest: number, smallest: number];
  weight?: number;
  /** The distance of two lines, as a share of the size. */
  leading?: number;
}

/** A text as it fits. */
export interface FittedText {
  lines: string[];
  size: number;
  weight: number;
  /** The distance of two lines, and the height of all. */
  step: number;
  height: number;
}

export default function textTools() {
  /** Windows has the first one. */
  const FONTS = '"Microsoft YaHei", "Noto Sans CJK SC", sans-serif';
  const USUAL_LEADING = 1.4;
  /** These never begin a line, and the others never end one. */
  const CLOSING = /^[\p{Pe}\p{Pf}，。、；：！？,.;:!?%℃°×·…—-]/u;
  const OPENING = /[\p{Ps}\p{Pi}×]$/u;

  const words = new Intl.Segmenter('zh', { granularity: 'word' });

  function font(size: number, weight = 400): string {
    return `${weight} ${size}px ${FONTS}`;
  }

  /** The largest letters with which a text fits into its place. Undefined when not even the smallest do. */
  function fitText(pen: CanvasRenderingContext2D, text: string, place: TextPlace): FittedText | undefined {
    const { width, height, sizes, weight = 400, leading = USUAL_LEADING } = place;
    const [largest, smallest] = sizes;
    for (let size = largest; size >= smallest; size -= 2) {
      pen.font = font(size, weight);
      const lines = text.split('\n').flatMap(paragraph => evenLines(pen, paragraph.trim(), width));
      const step = Math.round(size * leading);
      const needed = step * (lines.length - 1) + size;
      const isWide = lines.some(line => pen.measureText(line).width > width);
      if (!isWide && needed <= height) return { lines, size, weight, step, height: needed };
    }
    return undefined;
  }

  /**
   * Writes a text that was fitted, from its upper edge on. `x` is its left edge, its middle or its right edge. Returns the
   * place that the text takes.
   */
  function writeText(
    pen: CanvasRenderingContext2D,
    { lines, size, weight, step, height }: FittedText,
    {
      x,
      y,
      color,
      align = 'left',
    }: { x: number; y: number; color: string; align?: 'left' | 'center' | 'right' },
  ): Rect {
    Object.assign(pen, {
      font: font(size, weight),
      fillStyle: color,
      textAlign: align,
      textBaseline: 'middle',
    });
    for (const [place, line] of lines.entries()) pen.fillText(line, x, y + size / 2 + place * step);
    const width = Math.max(...lines.map(line => pen.measureText(line).width));
    const before = { left: 0, center: width / 2, right: width }[align];
    return { x: x - before, y, width, height };
  }

  /** As few lines as possible, and none much shorter than the others. */
  function evenLines(pen: CanvasRenderingContext2D, text: string, width: number): string[] {
    const lines = breakLines(pen, text, width);
    let [least, most] = [0, width];
    while (lines.length > 1 && most - least > 2) {
      const middle = (least + most) / 2;
      const narrower = breakLines(pen, text, middle);
      const fits =
        narrower.length === lines.length && narrower.every(line => pen.measureText(line).width <= middle);
      if (fits) most = middle;
      else least = middle;
    }
    return breakLines(pen, text, most);
  }

  function breakLines(pen: CanvasRenderingContext2D, text: string, width: number): string[] {
    const lines: string[] = [];
    let line = '';
    for (const part of partsOf(text)) {
      const isFull = line !== '' && pen.measureText((line + part).trimEnd()).width > width;
      if (isFull) lines.push(line.trimEnd());
      line = isFull ? part.trimStart() : line + part;
    }
    return [...lines, line.trimEnd()];
  }

  /** The pieces between which a line may end: whole words, with the marks that belong to them. */
  function partsOf(text: string): string[] {
    const parts: string[] = [];
    for (const { segment } of words.segment(text)) {
      const last = parts.at(-1);
      if (last !== undefined && (CLOSING.test(segment) || OPENING.test(last) || isOne(last, segment)))
        parts[parts.length - 1] = last + segment;
      else parts.push(segment);
    }
    return parts;
  }

  /** A number stays with its unit, as in "45 cm" or "3个". */
  function isOne(last: string, next: string): boolean {
    return /\d\s*$/.test(last) && /^(\s+$|[a-z㎡]+|[^\s\d]$)/iu.test(next);
  }

  return { font, fitText, writeText };
}
