import type { ImageFact, ImageRole } from '../../../contract/images/planned-image.ts';
import {
  factPieces,
  factRows,
  fitsLine,
  LONGEST_LINE,
  listMembers,
  roomFor,
} from '../../../contract/products/fact-pieces.ts';
import { forbiddenWordIn } from '../../../contract/products/forbidden-words.ts';
import { isForBuyers } from '../../../contract/products/private-facts.ts';
import { isForbidden, isOwnNote, SHOWN_SINGLY, THING, TOLD_WHOLE, topicOf } from './fact-topics.ts';
import { LONGEST_ROW, labelled, rowOf } from './table-rows.ts';

/** In characters, like the longest line. */
const MOST_TEXT = 60;

/** Whether an image has room for so much text. */
export function fitsImage(text: string): boolean {
  return roomFor(text) <= MOST_TEXT;
}

export function isReadable(role: ImageRole, line: string): boolean {
  return fitsLine(line, longestFor(role)) && !isBare(line) && !forbiddenWordIn(line);
}

/** What a fact says in lines for images, or why it can't stand there. Some facts mislead when a line of them is left out. */
export function readableLines(role: ImageRole, fact: ImageFact): { lines: string[]; reason?: string } {
  const all = factLines(role, fact);
  const lines = all.filter(line => isReadable(role, line));
  const isLeftOut = (line: string) => !fitsLine(line, longestFor(role)) || forbiddenWordIn(line);
  const unread = (TOLD_WHOLE.includes(role) && all.find(isLeftOut)) || (lines.length === 0 && all[0]);
  return unread ? { lines: [], reason: whyUnreadable(role, `商品事实“${fact.field}”`, unread) } : { lines };
}

/** Every line of a fact that images can be planned with. */
export function plannedLines(fact: ImageFact): string[] {
  if (isOwnNote(fact)) return [];
  const lines = factLines(topicOf(fact) ?? 'benefit', fact);
  return fact.structured ? [...lines, ...factLines('detail', fact)] : lines;
}

function factLines(role: ImageRole, fact: ImageFact): string[] {
  return allLines(role, fact).filter(isForBuyers);
}

function allLines(role: ImageRole, fact: ImageFact): string[] {
  if (role === 'steps')
    return factPieces(fact.value).map((step, index) => (index === 0 ? labelled(fact, step) : step));
  const texts = TOLD_WHOLE.includes(role) ? tableRows(role, fact) : factPieces(fact.value);
  if (!SHOWN_SINGLY.includes(role)) return texts;
  const members = texts.flatMap(listMembers);
  if (role === 'usage') return members;
  // "充电宝1个" is clear in every list.
  const thing = (text: string) =>
    role === 'package' && THING.test(text) && text.replace(`${fact.field}：`, '');
  return members.map(text => thing(text) || labelled(fact, text));
}

function tableRows(role: ImageRole, fact: ImageFact): string[] {
  const { field, value } = fact;
  const label = labelled(fact, '');
  const row = label && rowOf(fact);
  if (row) return [row];
  const rows = factRows(value, LONGEST_ROW - roomFor(label));
  // Warnings are clear by themselves, unless the field is what forbids.
  return role === 'notice' && !isForbidden(field) ? rows : rows.map(text => labelled(fact, text));
}

/** Why an image can't show the lines. */
export function flaw(role: ImageRole, lines: string[]): string | undefined {
  const unread = lines.find(line => !isReadable(role, line));
  if (unread) return whyUnreadable(role, '文案', unread);
  return fitsImage(lines.join('')) ? undefined : `图上的文字超过 ${MOST_TEXT} 字，买家看不清，请减少几行`;
}

export function whyUnreadable(role: ImageRole, source: string, text: string): string {
  if (isBare(text)) return `${source}只写了“${text}”，买家看不懂，请写完整，例如“保质期18个月”`;
  const word = forbiddenWordIn(text);
  if (word) return `${source}里有“${word}”，广告法不允许写在图上，请换一种说法`;
  const start = [...text].slice(0, 10).join('');
  return `${source}“${start}…”太长，图上看不清，请拆成 ${longestFor(role)} 字以内的短句`;
}

function longestFor(role: ImageRole): number {
  return TOLD_WHOLE.includes(role) ? LONGEST_ROW : LONGEST_LINE;
}

/** Numbers, times and answers to a question that the image doesn't show. One character alone is never a text. */
function isBare(line: string): boolean {
  return /^(?:[\d\s\p{P}\p{Sm}]*(?:个月|[天年]|小时|分钟)?|.|暂无|没有|其[他它])$/u.test(line);
}
