import { TITLE_LENGTH } from '../../contract/listing-text-limits.ts';
import type { CategoryBundle } from '../categories.ts';
import { BEGINNINGS, fillings, titlesFor } from '../drafts/composed-titles.ts';
import { endOfProduct } from '../drafts/likeliest-categories.ts';
import { CLAIMS, isRepeated } from '../drafts/product-words.ts';
import { plainName } from '../drafts/titles.ts';

/** What the titles of a product's links are made of. */
export interface LinkTitleMaterial {
  /** What the seller calls it, whole. */
  name: string;
  /** What is true of every SKU. */
  told: string[];
  /** For the rest of the title. */
  ordinary: string[];
}

/** A longer name has words enough of its own: its product stays together, and the others change their places. */
const LONGEST_WHOLE_NAME = 12;
const LONGEST_PRODUCT = 8;
const WORDS = new Intl.Segmenter('zh', { granularity: 'word' });
/** A character that is no word of its own. */
const SINGLE = /^\p{Script=Han}$/u;
/** They belong to the next word: "316|不锈钢", "适用|iPhone", "USB|充电". */
const BEFORE_WORD = /^(?:[\dA-Za-z.]+|[^\p{L}\p{N}]|适用|兼容)$/u;
/** And these to the one before: "学生|专用", "猫咪|用品", "可定制|logo". */
const AFTER_WORD =
  /^(?:[专通两]用|用品|配件|神器|包装|套[装餐]|全套|必备|定制|批发|\d*[A-Za-z]+|[^\p{L}\p{N}])$/u;
/** Spaces hold only foreign words together. */
const BETWEEN_WORDS = /(?<![A-Za-z\d]) | (?![A-Za-z\d])|[^\p{L}\p{N} .%+*×-]+/u;
/** What sellers promise in front of a name, such as "【第二件半价】". */
const PROMISES = /【[^】]*】|\[[^\]]*\]/g;

/** Ordinary words that can't stand before the product. */
const NEVER_FIRST = /可选|用品|[送礼客享]/;
const MOST_LEFT_OUT = 2;
const MOST_RUNS = 10;

/** How much worse a title is that says less about the product. */
const FILLED_WEIGHT = 2;
/** The first characters are all that narrow lists show. */
const BEGINNING = 4;
const SAME_BEGINNING_WEIGHT = 0.3;

/**
 * A title that resembles those of the other links as little as possible: stores show several links of one product side by side, and
 * hide those that say the same. Empty when all are taken.
 */
export function unlikeTitle(
  { name, told, ordinary }: LinkTitleMaterial,
  others: string[],
  categories: CategoryBundle,
): string {
  const { product, words } = partsOf(name, categories);
  const known = new Set(others);
  const parts = others.map(partsOfTitle);
  const usable = [...words, ...told].filter(
    (word, index, all) =>
      !isRepeated(word, product) && !all.slice(0, index).some(earlier => isRepeated(word, earlier)),
  );
  const fillers = ordinary.filter(word => !isRepeated(word, product));
  let best = { title: '', fault: Number.POSITIVE_INFINITY };
  for (const { title, filled } of titlesAround(product, usable, fillers)) {
    if (known.has(title)) continue;
    const own = partsOfTitle(title);
    const likeness = parts.map(other => likenessOf(own, other));
    const beginsAlike = others.some(other => other.startsWith(title.slice(0, BEGINNING)));
    const fault =
      Math.max(0, ...likeness) +
      (FILLED_WEIGHT * filled) / TITLE_LENGTH +
      (beginsAlike ? SAME_BEGINNING_WEIGHT : 0);
    if (fault < best.fault) best = { title, fault };
  }
  if (best.title) return best.title;
  // One long word, or a name that leaves no room for others. Cut, "iPhone 15 Case" would be another product.
  const material = {
    name: product,
    words: told.map(text => ({ text, topic: 'feature' as const })),
    ordinary,
  };
  return titlesFor(material, others, MOST_RUNS).find(title => title.includes(product)) ?? '';
}

interface Candidate {
  title: string;
  /** How many characters say nothing about the product. */
  filled: number;
}

/** Each begins with other words, and leaves out others. */
function* titlesAround(product: string, told: string[], ordinary: string[]): Generator<Candidate> {
  const isOrdinary = new Set(ordinary);
  for (const [place, first] of beginnings(told, ordinary).entries()) {
    const open = TITLE_LENGTH - [...first.join(''), ...product].length;
    const others = fromPlace(place, told).filter(word => !first.includes(word));
    for (let leftOut = 0; leftOut <= MOST_LEFT_OUT; leftOut += 1) {
      const behind = [
        ...others.slice(0, Math.max(0, others.length - leftOut)),
        ...fromPlace(3 * place + 5 * leftOut, ordinary),
      ];
      const usable = behind.filter(text => !isRepeated(text, first.join(''))).map(text => ({ text }));
      const [added = []] = fillings(open, usable);
      const words = [...first, product, ...added.map(({ text }) => text)];
      const title = words.join('');
      const isDoubled = words.some((word, index) => word.at(-1) === words[index + 1]?.[0]);
      if (isDoubled || [...title].length !== TITLE_LENGTH) continue;
      yield { title, filled: words.filter(word => isOrdinary.has(word)).join('').length };
    }
  }
}

/** What can stand before the product: nothing, one of its words or two, and what one says of any product. */
function beginnings(told: string[], ordinary: string[]): string[][] {
  const pairs =
    told.length > 1 ? told.map((word, index) => [word, told[(index + 1) % told.length] ?? '']) : [];
  const plain = ordinary.filter(word => !NEVER_FIRST.test(word));
  return [[], ...[...told, ...plain].map(word => [word]), ...pairs];
}

function fromPlace(place: number, words: string[]): string[] {
  const start = place % Math.max(1, words.length);
  return [...words.slice(start), ...words.slice(0, start)];
}

/** Three characters at a time: they tell the words, and what stands beside them. */
function partsOfTitle(title: string): Set<string> {
  const characters = [...title];
  return new Set(characters.slice(2).map((_, index) => characters.slice(index, index + 3).join('')));
}

function likenessOf(one: Set<string>, other: Set<string>): number {
  const common = [...one].filter(part => other.has(part)).length;
  return common / (one.size + other.size - common);
}

/** What the seller calls the product, without what they promise. */
export function productName(title: string): string {
  const name = plainName(title);
  return name.replace(PROMISES, '').trim() || name;
}

/** What the thing is, and what else its name says. */
export function partsOf(name: string, categories: CategoryBundle): { product: string; words: string[] } {
  if ([...name].length <= LONGEST_WHOLE_NAME) return { product: name, words: [] };
  const end = endOfProduct(name, categories);
  const before = wordsOfName(name.slice(0, end));
  let first = before.length - 1;
  while (first > 0 && before.slice(first - 1).join('').length <= LONGEST_PRODUCT) first -= 1;
  const others = [...before.slice(0, first), ...wordsOfName(name.slice(end))];
  return { product: before.slice(first).join(''), words: others.filter(word => !CLAIMS.test(word)) };
}

/** Cuts a name only where a word surely ends: half a word is worse than two that stay together. */
function wordsOfName(name: string): string[] {
  const parts = name.split(BETWEEN_WORDS).filter(Boolean);
  return parts.flatMap(part => {
    const words: string[] = [];
    let isOpen = false;
    for (const { text, joinsBefore, joinsAfter } of piecesOf(part)) {
      const begun = isOpen || joinsBefore ? (words.pop() ?? '') : '';
      words.push(begun + text);
      isOpen = joinsAfter;
    }
    return words;
  });
}

interface Piece {
  text: string;
  joinsBefore: boolean;
  joinsAfter: boolean;
}

function* piecesOf(name: string): Generator<Piece> {
  let singles = '';
  for (const segment of [...Array.from(WORDS.segment(name), ({ segment }) => segment), '']) {
    if (SINGLE.test(segment)) {
      singles += segment;
      continue;
    }
    if (singles) yield pieceOfSingles(singles);
    singles = '';
    if (segment)
      yield { text: segment, joinsBefore: AFTER_WORD.test(segment), joinsAfter: BEFORE_WORD.test(segment) };
  }
}

/** The dictionary doesn't know "透气". Two characters are mostly a word, others belong to a neighbour, and nobody knows which. */
function pieceOfSingles(text: string): Piece {
  const isBegun = BEGINNINGS.has(text.at(-1) ?? '');
  const isWord = text.length === 2 && !isBegun;
  // "可冲|厕所"
  const joinsAfter = !isWord || text[0] === '可';
  return { text, joinsBefore: !isWord && !(isBegun && text.length === 1), joinsAfter };
}
