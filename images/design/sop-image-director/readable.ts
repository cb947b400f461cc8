import { factPieces } from '../../../contract/fact-pieces.ts';
import type { ImageFact } from '../../../contract/image-suite.ts';

/** In characters; two narrow ones need the room of one Chinese character. */
const LONGEST_LINE = 20;
const MOST_TEXT = 60;

/** Whether an image has room for so much text. */
export function fitsImage(text: string): boolean {
  return room(text) <= MOST_TEXT;
}

export function isReadable(line: string): boolean {
  return !isTooLong(line) && !isBare(line);
}

/** What a fact says in lines for images, or why it can't stand there. Some facts mislead when a line of them is left out. */
export function readableLines(
  { field, value }: ImageFact,
  isWhole: boolean,
): { lines: string[]; reason?: string } {
  const pieces = factPieces(value);
  const lines = pieces.filter(isReadable);
  const unread = (isWhole && pieces.find(isTooLong)) || (lines.length === 0 && pieces[0]);
  return unread ? { lines: [], reason: whyUnreadable(`商品事实“${field}”`, unread) } : { lines };
}

/** Why an image can't show the lines. */
export function flaw(lines: string[]): string | undefined {
  const unread = lines.find(line => !isReadable(line));
  if (unread) return whyUnreadable('文案', unread);
  return fitsImage(lines.join('')) ? undefined : `图上文字共超过${MOST_TEXT}字，买家看不清，请减少几行`;
}

export function whyUnreadable(source: string, text: string): string {
  if (isBare(text)) return `${source}只写了“${text}”，买家看不懂，请写完整，例如“保质期18个月”`;
  const start = [...text].slice(0, 10).join('');
  return `${source}“${start}…”太长，图上看不清，请拆成${LONGEST_LINE}字以内的短句`;
}

function isTooLong(line: string): boolean {
  return room(line) > LONGEST_LINE;
}

/** Numbers, times and answers to a question that the image doesn't show. */
function isBare(line: string): boolean {
  return /^(?:[\d\s\p{P}\p{Sm}]*(?:个月|[天年]|小时|分钟)?|[是否有无]|暂无|没有|其[他它])$/u.test(line);
}

function room(text: string): number {
  return [...text].reduce((sum, letter) => sum + (letter < '\u2e80' ? 0.5 : 1), 0);
}
