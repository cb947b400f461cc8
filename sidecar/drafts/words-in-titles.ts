import { TITLE_LENGTH } from '../../contract/limits.ts';
import type { CategoryBundle } from '../categories.ts';
import { likeliestCategories } from './likeliest-categories.ts';
import {
  AGAINST,
  inTurn,
  isRepeated,
  type NamedSku,
  type ProductWord,
  TOPICS,
  type Topic,
} from './words-from-facts.ts';

/** What can stand in the titles of a product. */
export interface TitleMaterial {
  name: string;
  words: ProductWord[];
  /** For the rest of the title. */
  ordinary: string[];
}

/** Each title begins with another topic, for buyers who search for that. */
const LEADING: Topic[] = ['feature', 'material', 'use'];

/** They are true of everything that one uses, even of nappies and cat litter, and fill what the facts leave open. */
const ORDINARY =
  '日常实用 好用 方便 经典款 省心 顺手 自用送人 实用 贴心 舒心 常备 省事 安心 日常款 放心 家中常备';
/** The same for the products of a shelf. */
const ORDINARY_OF_SHELVES: Record<string, string> = {
  家居日用: `居家日用 ${ORDINARY}`,
  厨房用品: `厨房用品 家用 ${ORDINARY}`,
  卫浴用品: `浴室用品 家用 ${ORDINARY}`,
  宠物用品: `宠物用品 养宠家庭 ${ORDINARY}`,
  文具用品: `文具用品 学习办公 ${ORDINARY}`,
  户外用品: `运动户外 出行 ${ORDINARY}`,
  服饰配件:
    '日常百搭 休闲 时尚 简约大方 好搭 耐看 经典款 百搭 出门穿搭 舒心 日常款 自用送人 通勤 基础款 大方 简约款',
  个人护理: `居家护理 ${ORDINARY}`,
  玩具: `亲子陪伴 礼物 ${ORDINARY}`,
  数码配件: `数码配件 好手感 ${ORDINARY}`,
  汽车用品: `汽车用品 车内用品 ${ORDINARY}`,
  食品: '美味 可口 家中常备 送礼 好味道 自用送人 日常囤货 待客 分享 经典款 送亲友 居家 省心 伴手礼 贴心 日常款',
};

/** What a product is for begins with one of these, such as "擦头发". */
const ACTIONS = '擦切喂晒盛煮炒煎蒸泡喝吃穿戴剪削送';

/** A name can't end with these: they begin a word, such as "铝合金" or "大容量". */
const BEGINNINGS = new Set(`铝大小高低超防不无免可多双单纯全新带加耐抗易速轻${ACTIONS}`);

/** "不包含" would deny whatever follows, whereas "不掉毛" and "无叶扇" are complete. */
const DENIAL =
  /(?:[没无不非未]|没有|[不无未](?:包?含|[带易会怕用伤占沾粘线]|需要?|添加|使用|产生|释放|容易|任何))$/u;

const WORDS = new Intl.Segmenter('zh', { granularity: 'word' });

/**
 * Words for what the facts leave open: those of the product's shelf first. Its name tells the shelf until the seller has chosen
 * one.
 */
export function ordinaryWords(
  name: string,
  skus: NamedSku[],
  categories: CategoryBundle,
  chosen = '',
): string[] {
  const [first = '', , leaf = ''] = likeliestCategories(name, categories)[0] ?? [];
  const shelf = chosen || (leaf && name.includes(leaf) ? first : '');
  const known = Object.hasOwn(ORDINARY_OF_SHELVES, shelf) ? ORDINARY_OF_SHELVES[shelf] : ORDINARY;
  return [...(skus.length > 1 ? ['多款可选'] : []), ...(known ?? '').split(' ')];
}

/** Three titles. Those of a later run are different from all earlier ones. */
export function titlesFor({ name, words, ordinary }: TitleMaterial, others: string[], run = 0): string[] {
  const known = new Set(others);
  const titles: string[] = [];
  for (let first = 0; first <= run; first += 1) {
    for (const topic of LEADING) {
      const title = compose(name, { topic, words: topicsInTurn(words, first), ordinary }, known);
      known.add(title);
      titles.push(title);
    }
  }
  return titles.slice(-LEADING.length);
}

/** One word of each topic in turn. Each run begins with other ones. */
function topicsInTurn(words: ProductWord[], run: number): ProductWord[] {
  const lists = TOPICS.map(topic => {
    const own = words.filter(word => word.topic === topic);
    const start = own.length > 0 ? run % own.length : 0;
    return [...own.slice(start), ...own.slice(0, start)];
  });
  return inTurn(lists);
}

interface Choice {
  /** Of the word that stands before the product. */
  topic: Topic;
  words: ProductWord[];
  ordinary: string[];
}

/** Fills the title to its exact length. Only a name that leaves no room for a word loses its last ones. */
function compose(name: string, choice: Choice, known: Set<string>): string {
  for (const product of shortened(name)) {
    for (const title of titlesWith(product, choice)) if (!known.has(title)) return title;
  }
  return '';
}

/** The best ones first: those that begin with their topic, and have no ordinary words. */
function* titlesWith(product: string, { topic, words, ordinary }: Choice): Generator<string> {
  const open = TITLE_LENGTH - [...product].length;
  const fitting = words.filter(({ text }) => !isRepeated(text, product));
  const first = fitting.find(word => word.topic === topic && word.text.at(-1) !== product[0]);
  for (const leading of first ? [first.text, ''] : ['']) {
    const left = open - [...leading].length;
    const others = fitting.filter(({ text }) => !isRepeated(text, leading) && text[0] !== product.at(-1));
    const rest = ordinary
      .filter(text => !isRepeated(text, product + leading))
      .map((text): AddedWord => ({ text }));
    for (const usable of [others, [...others, ...rest]]) {
      for (const added of fillings(left, usable)) yield leading + product + inOrder(added);
    }
  }
}

interface AddedWord {
  text: string;
  /** An ordinary word has none. */
  topic?: Topic;
}

/** What the product is like before where it is used, and ordinary words last. */
function inOrder(words: AddedWord[]): string {
  const rank = ({ topic }: AddedWord) => (topic ? TOPICS.indexOf(topic) : TOPICS.length);
  return words
    .toSorted((one, other) => rank(one) - rank(other))
    .map(({ text }) => text)
    .join('');
}

/** Words that together have exactly this length, and no word twice. Earlier ones are preferred. */
export function* fillings(length: number, words: AddedWord[]): Generator<AddedWord[]> {
  if (length === 0) yield [];
  const [word, ...others] = words;
  if (length <= 0 || !word || !canReach(length, words)) return;
  const left = length - [...word.text].length;
  if (left >= 0) {
    const different = others.filter(({ text }) => !isRepeated(text, word.text));
    for (const rest of fillings(left, different)) yield [word, ...rest];
  }
  yield* fillings(length, others);
}

/** Whether some of the words have this length together. Each bit of `sums` is a length that can be reached. */
function canReach(length: number, words: AddedWord[]): boolean {
  const sums = words.reduce((sums, { text }) => sums | (sums << [...text].length), 1);
  return (sums & (1 << length)) !== 0;
}

/** The name, and what is left of it without its last words. */
function* shortened(name: string): Generator<string> {
  yield name;
  const words = [...WORDS.segment(name)];
  for (const [index, { segment, index: end }] of [...words.entries()].toReversed()) {
    const before = words[index - 1]?.segment ?? '';
    // Single characters belong to a word with their neighbours: "便|携", "铝|合金", "折叠|椅". Only denials and actions begin
    // one: "毛巾|不|掉|毛", "大号|擦|头发".
    const isWord = [...segment].length > 1 || `没无不${ACTIONS}`.includes(segment);
    const isEnd = before !== '' && isWord && !BEGINNINGS.has(before);
    const left = name.slice(0, end).trim();
    if (isEnd && !DENIAL.test(left) && !AGAINST.test(before)) yield left;
  }
  // A single endless word can't be shortened.
  yield '';
}
