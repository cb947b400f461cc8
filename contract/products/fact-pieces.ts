import { factText } from './confirmed-facts.ts';
import { MEASURE } from './private-facts.ts';

/** In characters; two narrow ones need the room of one Chinese character. */
export const LONGEST_LINE = 20;

/**
 * What a value says, piece by piece. A piece can stand on an image alone. Lists stay whole where they fit in a line, as
 * the end of one can belong to all its members: "红、黄、蓝三色可选".
 */
export function factPieces(value: unknown): string[] {
  const sentences = factSentences(value);
  // Where the seller has separated the sentences, a comma within one is only a comma.
  const isWhole = (sentence: string) => sentences.length > 1 && fitsLine(sentence);
  return linesOf(sentences.flatMap(sentence => (isWhole(sentence) ? sentence : statementsOf(sentence))));
}

/** The same for texts that are read together: only what doesn't fit in a line is cut. */
export function factRows(value: unknown, longest: number): string[] {
  const fits = (sentence: string) => fitsLine(sentence, longest);
  const rows = factSentences(value).flatMap(sentence => (fits(sentence) ? sentence : statementsOf(sentence)));
  return linesOf(rows, longest);
}

/** What the seller has separated. Copied texts may have line breaks written as two characters. */
export function factSentences(value: unknown): string[] {
  return filled(withoutNumbers(factText(value, '\n')).split(/(?:[；;。！!？?→①-⑳●•◆■★✅\r\n]|\\n)+/));
}

/** The members of a list when each can stand alone, else the text as it is. */
export function listMembers(text: string): string[] {
  const members = membersOf(text);
  const isList = cut(text, COMMA).length === 1 && areAlike(members) && members.every(standsAlone);
  return isList || members.every(isCounted) ? members : [text];
}

/** Whether a value says this text: all of it, one of its pieces, or a member of a list that somebody has chosen. */
export function says(value: unknown, text: string): boolean {
  if (text === '') return false;
  const sentences = factSentences(value);
  const statements = sentences.flatMap(statementsOf);
  const whole = [factText(value), factText(value, '、'), sentences.join('；')];
  const isChosen = (member: string, index: number, members: string[]) =>
    member === text && standsAlone(member, index, members);
  return (
    [...whole, ...sentences, ...statements].includes(text) ||
    statements.some(statement => membersOf(statement).some(isChosen))
  );
}

export function fitsLine(text: string, longest = LONGEST_LINE): boolean {
  return roomFor(text) <= longest;
}

export function roomFor(text: string): number {
  return [...text].reduce((sum, letter) => sum + (letter < '\u2e80' ? 0.5 : 1), 0);
}

function linesOf(statements: string[], longest?: number): string[] {
  return [...new Set(statements.flatMap(text => (fitsLine(text, longest) ? text : listMembers(text))))];
}

/** Neither in brackets nor in 20,000. English has one comma for sentences and for lists: "not for wood, glass". */
const COMMA = /(?:，|,(?!\d{3}(?!\d))(?!(?<=[a-z],) ?[a-z]))(?![^（(]{0,60}[）)])/gi;
/** Not in "5、6厘米" either. */
const LIST_COMMA = /、(?!(?<=\d、)\d)(?![^（(]{0,60}[）)])/g;

/** Many sellers type no other mark. */
const BLANK = /(?<=\p{Script=Han})\s+(?=\p{Script=Han})/u;

/** "防水，但不可浸泡", "贴好后，按压30秒" and "换水，吸便，洗沙三合一" are one statement each. */
function statementsOf(sentence: string): string[] {
  const parts = cut(sentence, COMMA, isOneStatement);
  const areWords = parts.slice(0, -1).every(({ length }) => length < 3);
  if (parts.length > 1 && areWords && hasSharedEnd(parts) && !sentence.includes('、')) return [sentence];
  return parts.flatMap(part => (fitsLine(part) ? part : part.split(BLANK)));
}

function membersOf(text: string): string[] {
  return cut(text, COMMA, isOneStatement).flatMap(statement => cut(statement, LIST_COMMA));
}

function isOneStatement(before: string, after: string): boolean {
  return (
    /^(?:如|若|只[要有]|除.*外)[^，,]*$|(?:(?<!小)时|[前后下]|的话)$/.test(before) ||
    /^(?:但|不过|否则|或|只[限能可]|[才仅也就都还会]|除.*外)/.test(after) ||
    /(?:^|[，,]).$/.test(before) ||
    after.length === 1
  );
}

/** The words before the first member of a list can belong to all of them, and so can those after the last one. */
function areAlike(members: string[]): boolean {
  const [first = 0, ...others] = members.map(member => withoutBrackets(member).length);
  return first <= Math.max(...others) && !hasSharedEnd(members);
}

function hasSharedEnd(members: string[]): boolean {
  const lengths = members.map(member => withoutBrackets(member).length);
  return Number(lengths.pop()) > Math.max(...lengths) + 1;
}

/** "主机1台" and "长3米" are complete, whatever stands beside them. */
function isCounted(member: string): boolean {
  return /\p{L}.*[\d一二两三四五六七八九十]\s*\p{L}{1,2}$/u.test(withoutBrackets(member));
}

const NOT = /不(?!锈钢|干胶|织布|同)|无(?!纺布|线|级)|非(?!常)|免(?!费)|[没未勿禁忌]|[零0]添加/;
const NOT_AT_END = /.(?:[禁忌勿]|不(?:[适宜可能得要含行]|支持))/;

/** Not in "不适用于墙纸、木板" and "孕妇、儿童禁用". In "不可漂白、不可烘干", each member speaks for itself. */
function standsAlone(member: string, index: number, members: string[]): boolean {
  const has = (limit: RegExp) => (text: string) => limit.test(withoutBrackets(text));
  const isLimited =
    (!/^[可易]/.test(member) && members.slice(0, index).some(has(NOT))) ||
    members.slice(index + 1).some(has(NOT_AT_END));
  return member.length > 1 && (has(NOT)(member) || !isLimited);
}

export function withoutBrackets(text: string): string {
  return text.replace(/[（(].*?[）)]/g, '');
}

/** Cuts a text at its marks, but not between parts that belong together. */
function cut(text: string, marks: RegExp, belong?: (before: string, after: string) => boolean): string[] {
  const pieces: string[] = [];
  let start = 0;
  const ends = [...text.matchAll(marks)].map(({ index }) => index);
  for (const [number, end] of ends.entries()) {
    const before = text.slice(start, end);
    const after = text.slice(end + 1, ends[number + 1]);
    if (belong?.(before.trim(), after.trim())) continue;
    pieces.push(before);
    start = end + 1;
  }
  return filled([...pieces, text.slice(start)]);
}

function filled(texts: string[]): string[] {
  return texts.map(text => text.trim()).filter(text => text !== '');
}

const MARKED_NUMBER = /[（(]?(\d+)[、.．)）](?!\d)/g;
const BARE_NUMBER = /(?<=^|[\s，,；;。])(\d+)(?=(\p{Script=Han}))/gu;
const UNITS = `${MEASURE}米克斤升寸度天周月年岁号档层次倍滴人`;

/** "1拧开 2倒掉 3装回", but neither "1岁 2岁 3岁" nor "1个壶 2只杯 3包茶". */
function hasBareNumbers(text: string): boolean {
  const found = [...text.matchAll(BARE_NUMBER)];
  const inOrder = found.slice(0, 3).every(([number], index) => Number(number) === index + 1);
  return found.length > 2 && inOrder && !found.every(([, , unit = '']) => UNITS.includes(unit));
}

/** The numbers in "1、擦净墙面 2、撕下背膜" are no part of the steps. */
function withoutNumbers(text: string): string {
  const isMarked = /^\s*[（(]?1[、.．)）](?!\d)/.test(text);
  if (!isMarked && !hasBareNumbers(text)) return text;
  let next = 1;
  return text.replace(isMarked ? MARKED_NUMBER : BARE_NUMBER, (mark, number) => {
    if (Number(number) !== next) return mark;
    next += 1;
    return '\n';
  });
}
