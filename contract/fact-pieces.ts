import { factText } from './fact-texts.ts';

/**
 * What a value says, piece by piece. A piece can stand on an image alone: words that would say something else without
 * their neighbours stay with them.
 */
export function factPieces(value: unknown): string[] {
  // Copied texts may have line breaks written as two characters.
  const sentences = filled(withoutNumbers(factText(value, '\n')).split(/(?:[；;。\r\n]|\\n)+/));
  const statements = sentences.flatMap(sentence =>
    ENGLISH_LIMIT.test(sentence) ? sentence : cut(sentence, COMMA, isOneStatement),
  );
  const pieces = statements.flatMap(statement =>
    isWhole(statement) ? statement : cut(statement, LIST_COMMA, isOneList),
  );
  const rows = [sentences, statements].find(({ length }) => length > 1) ?? pieces;
  return [...new Set(isTable(pieces) ? rows : pieces)];
}

/** In "110码长44、胸围64；120码长47、胸围68", nobody knows whose "胸围64" is without the rest of its row. */
function isTable(pieces: string[]): boolean {
  const labels = pieces.filter(piece => /\d/.test(piece)).map(piece => piece.replace(/[\d.]+/g, ''));
  return new Set(labels).size < labels.length;
}

/** Neither in brackets nor in 20,000. */
const COMMA = /(?:，|,(?!\d{3}(?!\d))|(?<!\d),)(?![^（(]{0,60}[）)])/g;
const LIST_COMMA = /、(?![^（(]{0,60}[）)])/g;

/** Words for what the product isn't meant for. */
export const FORBIDDING = '[禁慎忌勿]|不适|不宜|不[可能得要]|不支持';

/** English has one comma for both: "not for wood, glass". */
const ENGLISH_LIMIT = /\b(?:no|not|never|without|except|only|unless|but|avoid|if)\b|n['’]t\b/i;

/** "防水，但不可浸泡", "如需水洗，先拆下内胆" and "贴好后，按压30秒". */
function isOneStatement(before: string, after: string): boolean {
  const isTime = (text: string) => /.{2}(?:(?<!小)时|[前后下]|的话)$/.test(text);
  return (
    /^(?:如果|如需|如有|如遇|若|只要|只有|除非|除.*外)[^，,]*$/.test(before) ||
    /^(?:但|不过|否则|才|仅|只[限能可]|除非)|除.*外/.test(after) ||
    (isTime(before) && !isTime(after)) ||
    isOneLabel(before, after)
  );
}

/** The end speaks of the whole list in "孕妇、儿童禁用" and "除墙纸、木板外都能贴". */
function isWhole(statement: string): boolean {
  return statement.search(COMMA) >= 0 || SHARED_LIMIT.test(withoutBrackets(statement));
}
const SHARED_LIMIT = new RegExp(`除.*外|、[^、]+(?:${FORBIDDING}|不含)`);

/** The beginning speaks of what follows in "不适用于墙纸、木板", "含小麦、花生" and "3、5米可选". */
function isOneList(before: string, after: string): boolean {
  const isOwnStatement = /^[不无没未免非勿禁可易]/.test(after);
  const isNumber = /\d$/.test(before) && /^\d/.test(after);
  return (
    isNumber || isOneLabel(before, after) || (BEGINNING.test(withoutBrackets(before)) && !isOwnStatement)
  );
}

const BEGINNING =
  /不(?!锈钢|干胶|织布|同)|无(?!纺布|线)|没|未|免|非(?!常)|勿|禁|避免|远离|[零0]添加|^(?:可能)?含|^[仅只]/;

/** "色温：3000K、4000K" and "M：胸围104，衣长70". */
function isOneLabel(before: string, after: string): boolean {
  return /[：:]/.test(before) && /^[^：:]*\d[^：:]*$/.test(after);
}

function withoutBrackets(text: string): string {
  return text.replace(/[（(].*?[）)]/g, '');
}

/** Cuts a text at its marks, but not between parts that belong together. */
function cut(text: string, marks: RegExp, belong: (before: string, after: string) => boolean): string[] {
  const pieces: string[] = [];
  let start = 0;
  const ends = [...text.matchAll(marks)].map(({ index }) => index);
  for (const [number, end] of ends.entries()) {
    const before = text.slice(start, end);
    const after = text.slice(end + 1, ends[number + 1]);
    if (belong(before.trim(), after.trim())) continue;
    pieces.push(before);
    start = end + 1;
  }
  return filled([...pieces, text.slice(start)]);
}

function filled(texts: string[]): string[] {
  return texts.map(text => text.trim()).filter(text => text !== '');
}

/** The numbers in "1、擦净墙面 2、撕下背膜" are no part of the steps. */
function withoutNumbers(text: string): string {
  if (!/^\s*1[、.．)）](?!\d)/.test(text)) return text;
  let next = 1;
  return text.replace(/(\d+)[、.．)）](?!\d)/g, (mark, number) => {
    if (Number(number) !== next) return mark;
    next += 1;
    return '\n';
  });
}
