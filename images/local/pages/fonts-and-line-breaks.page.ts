import type { Rect } from '../../../contract/images/store-styles.ts';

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
  /** Letters may be smaller by this share when that saves a short text a line. */
  const FEWER_LINES = 0.85;
  const SHORT = 3;

  /** No line begins with these. */
  const CLOSING = /^[\p{Pe}\p{Pf}，。、；：！？,.;:!?%‰℃°×·…—～~+/-]/u;
  /** None ends with these, nor with a number whose unit follows. */
  const OPENING = /[\p{Ps}\p{Pi}\p{Sc}×第]\s*$/u;
  const NUMBER = /\d\s*$/;
  /** Of a step in a list, such as "2. " */
  const STEP = /^(\d{1,2}[.、)）]|[①-⑳])\s*$/u;
  const UNIT = /^(\s+$|[\p{L}㎡])/u;
  /** They end a word, as in "经典款" and "家庭装". */
  const SUFFIX = /^[款型式版装色]$/u;
  /** Between Latin letters and digits these are part of a word, as in "Type-C". */
  const INSIDE_WORD = /[\w.][-+/.~～·:]$/;
  /** Here a sentence has a pause, so a line ends well. */
  const PAUSE = /[，。、；：！？,;!?…\s]$/;
  /** No single character of a clause stands on another line than the rest. */
  const SINGLE = /^\p{Script=Han}$/u;
  const SINGLE_AT_PAUSE = /^\p{Script=Han}[，。、；：！？,;!?…]$/u;
  /** How uneven lines may get for that. */
  const NO_PAUSE = 0.2;
  /** Few words in brackets stay together. */
  const OPEN_BRACKET = /[\p{Ps}\p{Pi}][^\p{Pe}\p{Pf}]{0,6}$/u;

  /** Half of the place of these marks is empty. Centred lines look crooked when it counts. */
  const EMPTY_RIGHT = /[，。、；：！？）》】」』]$/;
  const EMPTY_LEFT = /^[（《【「『]/;

  const MANY_WORDS = 28;
  const FIRST_CLAUSE = /^([^，。；！]{2,14}[，。；！])\s*(.+)$/su;

  const words = new Intl.Segmenter('zh', { granularity: 'word' });

  function font(size: number, weight = 400): string {
    return `${weight} ${size}px ${FONTS}`;
  }

  /** The largest letters with which a text fits into its place. Undefined when not even the smallest do. */
  function fitText(pen: CanvasRenderingContext2D, text: string, place: TextPlace): FittedText | undefined {
    const [largest, smallest] = place.sizes;
    let best: FittedText | undefined;
    for (let size = largest; size >= smallest; size = size > smallest ? Math.max(size - 2, smallest) : 0) {
      if (best && (best.lines.length > SHORT || size < best.size * FEWER_LINES)) break;
      const fitted = fitAt(pen, text, place, size);
      if (fitted && (!best || fitted.lines.length < best.lines.length)) best = fitted;
    }
    return best;
  }

  function fitAt(
    pen: CanvasRenderingContext2D,
    text: string,
    { width, height, sizes, weight = 400, leading = USUAL_LEADING }: TextPlace,
    size: number,
  ): FittedText | undefined {
    pen.font = font(size, weight);
    const step = Math.round(size * leading);
    const heightOf = (lines: number) => step * Math.max(lines - 1, 0) + size;
    const paragraphs = text.split('\n').map(paragraph => paragraph.trim());
    const least = paragraphs.map(paragraph => Math.ceil(pen.measureText(paragraph).width / width));
    if (heightOf(least.reduce((sum, lines) => sum + lines, 0)) > height) return undefined;
    const lines: string[] = [];
    for (const paragraph of paragraphs) {
      const parts = partsOf(paragraph);
      // A word is cut only when no letters are small enough for it.
      const broken =
        breakLines(pen, parts, width) ??
        (size === sizes[1] ? breakLines(pen, [...parts.join('')], width) : undefined);
      if (!broken) return undefined;
      lines.push(...broken);
    }
    const needed = heightOf(lines.length);
    return needed <= height ? { lines, size, weight, step, height: needed } : undefined;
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
    for (const [place, line] of lines.entries()) {
      const empty = Number(EMPTY_RIGHT.test(line)) - Number(EMPTY_LEFT.test(line));
      const middle = align === 'center' ? x + (empty * size) / 4 : x;
      pen.fillText(line, middle, y + size / 2 + place * step);
    }
    const width = Math.max(...lines.map(line => pen.measureText(line).width));
    const before = { left: 0, center: width / 2, right: width }[align];
    return { x: x - before, y, width, height };
  }

  /**
   * As few lines as possible. Among these, the ones of the most even lengths that end where the sentence has a pause.
   * Undefined when a part is wider than a line.
   */
  function breakLines(pen: CanvasRenderingContext2D, parts: string[], width: number): string[] | undefined {
    const lineOf = (start: number, end: number) => parts.slice(start, end).join('').trimEnd();
    const whole = pen.measureText(lineOf(0, parts.length)).width;
    const even = whole / Math.ceil(whole / width || 1);
    /** From each part on: how many lines follow, how good they are, and where the first of them ends. */
    const rest: { lines: number; cost: number; end: number }[] = [];
    rest[parts.length] = { lines: 0, cost: 0, end: parts.length };
    for (let start = parts.length - 1; start >= 0; start -= 1)
      for (let end = start + 1; end <= parts.length; end += 1) {
        const measured = pen.measureText(lineOf(start, end)).width;
        if (measured > width) break;
        const next = rest[end];
        if (!next) continue;
        const isGoodEnd = end === parts.length || PAUSE.test(parts[end - 1] ?? '');
        const cost = next.cost + ((measured - even) / width) ** 2 + (isGoodEnd ? 0 : NO_PAUSE);
        const lines = next.lines + 1;
        const best = rest[start];
        if (!best || lines < best.lines || (lines === best.lines && cost < best.cost))
          rest[start] = { lines, cost, end };
      }
    const lines: string[] = [];
    for (let start = 0; start < parts.length; ) {
      const line = rest[start];
      if (!line) return undefined;
      lines.push(lineOf(start, line.end));
      start = line.end;
    }
    return lines;
  }

  /** The pieces between which a line may end: whole words, with the marks that belong to them. */
  function partsOf(text: string): string[] {
    const parts: string[] = [];
    for (const { segment } of words.segment(text)) {
      const last = parts.at(-1);
      if (last !== undefined && isOne(last, segment)) parts[parts.length - 1] = last + segment;
      else parts.push(segment);
    }
    return withoutSingles(parts);
  }

  /** Joins a single character with the rest of its clause. */
  function withoutSingles(parts: string[]): string[] {
    const joined: string[] = [];
    for (const [place, part] of parts.entries()) {
      const last = joined.at(-1);
      const isFirst = last !== undefined && SINGLE.test(last) && PAUSE.test(joined.at(-2) ?? ' ');
      const isEnd = SINGLE_AT_PAUSE.test(part) || (place === parts.length - 1 && SINGLE.test(part));
      if (isFirst || (last && isEnd && !PAUSE.test(last))) joined[joined.length - 1] = last + part;
      else joined.push(part);
    }
    return joined;
  }

  /** Whether no line may end between two pieces. A number stays with its unit, as in "45 cm" or "3个月". */
  function isOne(last: string, next: string): boolean {
    return (
      CLOSING.test(next) ||
      (SUFFIX.test(next) && /\p{Script=Han}$/u.test(last)) ||
      /^\s/.test(next) ||
      OPENING.test(last) ||
      OPEN_BRACKET.test(last) ||
      STEP.test(last) ||
      (NUMBER.test(last) && UNIT.test(next)) ||
      (INSIDE_WORD.test(last) && /^\w/.test(next))
    );
  }

  /** A text with many words begins with a short clause, if there is one. It can be read at a glance, the rest afterwards. */
  function firstClause(text: string): [first: string, rest: string] | undefined {
    const [, first, rest] = (text.length > MANY_WORDS && FIRST_CLAUSE.exec(text)) || [];
    return first && rest ? [first, rest] : undefined;
  }

  return { font, fitText, writeText, firstClause };
}
