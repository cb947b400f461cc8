import type { ToldSku } from './facts-for-designers.ts';

/** No listing has more SKUs to be named, and each part is compared with all of them. */
export const MOST_PARTS = 500;
/** In characters. Longer words name nothing. */
const LONGEST_WORD = 60;

const BETWEEN_WORDS = /[\s，,、；;。：:|｜/()（）“”"_]+|(?<=\p{Script=Han})[+＋](?=\p{Script=Han})|[和与的]/u;

/**
 * Which of these a text means, by what it has in common with their names. The most special word wins: "加大号" isn't the SKU called
 * "大号". What all have in common says nothing.
 */
export function meant<Named>(text: string, all: Named[], nameOf: (one: Named) => string): Named[] {
  const found = all.map(one => ({ one, parts: wordsOf(nameOf(one)), words: new Set<string>() }));
  for (const word of new Set(wordsOf(text).slice(0, MOST_PARTS))) {
    const scores = found.map(({ parts }) => parts.reduce((sum, part) => sum + likeness(word, part), 0));
    const best = Math.max(...scores);
    if (best === 0 || (all.length > 1 && scores.every(score => score === best))) continue;
    for (const [index, { words }] of found.entries()) if (scores[index] === best) words.add(word);
  }
  // "白色 小号" means one SKU, and neither all white nor all small ones.
  const isLess = (words: Set<string>) =>
    found.some(other => other.words.size > words.size && [...words].every(word => other.words.has(word)));
  return found.filter(({ words }) => words.size > 0 && !isLess(words)).map(({ one }) => one);
}

function wordsOf(text: string): string[] {
  return text
    .toLowerCase()
    .split(BETWEEN_WORDS)
    .filter(word => word !== '' && word.length <= LONGEST_WORD);
}

/** A single character says little unless it stands alone. */
function likeness(word: string, part: string): number {
  const longest = sharedPart(word, part);
  const isWhole = longest === word || longest === part;
  const isClear = longest.length > 1 || (isWhole && (/\D/.test(longest) || word === part));
  return isClear ? 1000 * longest.length - (part.length - longest.length) : 0;
}

/** The longest part that both have. "40ml" isn't a part of "640ml". */
export function sharedPart(word: string, part: string): string {
  const [letters, others] = [lettersOf(word), lettersOf(part)];
  let longest = '';
  for (const start of letters.keys())
    for (const from of others.keys()) {
      let shared = '';
      for (let next = 0; letters[start + next] && letters[start + next] === others[from + next]; next += 1)
        shared += letters[start + next];
      if (shared.length > longest.length) longest = shared;
    }
  return longest;
}

function lettersOf(text: string): string[] {
  return text.match(/[a-z\d.]+|./gu) ?? [];
}

/** The SKUs that the seller names: by their codes, or by the values that buyers choose. */
export function skusNamedIn(text: string, skus: ToldSku[]): ToldSku[] {
  const coded = skus.filter(({ code }) => hasCode(text, code));
  return coded.length > 0 ? coded : meant(text, skus, ({ name }) => name);
}

/** "A1" isn't in "A12". */
function hasCode(text: string, code: string): boolean {
  const around = code ? text.toLowerCase().split(code.toLowerCase()) : [];
  return around.slice(1).some((after, index) => !/^\w/.test(after) && !/\w$/.test(around[index] ?? ''));
}

/** "全部，除了蓝色" leaves out, and "A1 至 A9" has more than its two ends. Null when the words are for a person. */
export function wantedSkus(skus: ToldSku[], targets = ''): ToldSku[] | null {
  const parts = targets.split(/[\n，,、；;。和]+/);
  const named = new Set(parts.length <= MOST_PARTS ? parts.flatMap(part => skusInRange(part, skus)) : []);
  if (named.size === 0) return null;
  const isLeftOut = /除|不做/.test(targets);
  const wanted = skus.filter(sku => named.has(sku) !== isLeftOut);
  return wanted.length > 0 ? wanted : null;
}

function skusInRange(text: string, skus: ToldSku[]): ToldSku[] {
  const [first = '', last = '', ...others] = text.split(/至|到|~|～|—+/);
  const [[from, ...fromMore], [to, ...toMore]] = [skusNamedIn(first, skus), skusNamedIn(last, skus)];
  if (!from || !to || others.length + fromMore.length + toMore.length > 0) return skusNamedIn(text, skus);
  return skus.slice(skus.indexOf(from), skus.indexOf(to) + 1);
}
