import type { Draft, TitleOrder, TitleSuggestions, TitleVerdict } from '../../contract/drafts.ts';
import { EMOJI } from '../../contract/listing-text-limits.ts';
import { asList, asText, isRecord, requiredText, text } from '../../contract/payload.ts';
import { trimmed } from '../../contract/readiness/draft-parts.ts';
import type { CategoryBundle } from '../categories.ts';
import type { Kind } from '../database.ts';
import { MODEL_NAME, modelProposal } from '../model-answers.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { likeliest } from './category-proposals.ts';
import {
  isRepeated,
  type NamedSku,
  type ProductWord,
  TOPICS,
  type Topic,
  wordsOf,
  wordsOfSentences,
} from './product-words.ts';
import { findRevision } from './records.ts';

/** Stores show this many characters of a title. A shorter title is found less often. */
const LENGTH = 30;

/** Words that the marketplace forbids in titles. */
const BANNED = /全网最低价?/g;

/** How often titles were made for a draft. */
const TITLE_RUNS: Kind<number> = { name: 'title_runs' };
/** After these, the titles begin again with the first ones. */
const MOST_RUNS = 12;

/** Each title begins with another topic, for buyers who search for that. */
const LEADING: Topic[] = ['feature', 'material', 'use'];

/** They are true of every product, and fill what the facts leave open. */
const ORDINARY = '日常实用 简约大方 方便好用 送礼自用 省心 耐看 百搭 经典款 贴心 舒心 顺手 常备'.split(' ');
/** The same for the products of a shelf. */
const ORDINARY_OF_SHELVES: Record<string, string> = {
  家居日用: '居家日用 家用',
  厨房用品: '厨房用品 家用',
  卫浴用品: '浴室用品 家用',
  宠物用品: '宠物用品 养宠家庭',
  文具用品: '文具用品 学习办公',
  户外用品: '运动户外 出行',
  服饰配件: '日常百搭 休闲 时尚',
  个人护理: '居家护理 家用',
  玩具: '亲子陪伴 礼物',
  数码配件: '数码配件 好手感',
  汽车用品: '汽车用品 车内用品',
  食品: '家庭装 送礼',
};

/** A name can't end with these: they begin a word, such as "铝合金" or "大容量". */
const BEGINNINGS = new Set('铝大小高低超防不无免可多双单纯全新带加耐抗易速轻');

const WORDS = new Intl.Segmenter('zh', { granularity: 'word' });

export async function suggestTitles(
  request: { id: string; revision: number },
  sidecar: Sidecar,
): Promise<TitleSuggestions> {
  const draft = findRevision(sidecar.records, requiredText(request, 'id'), request.revision);
  const name = plainName(trimmed(draft.form.title));
  if (!name) throw refuse('请先填写商品标题，再生成标题建议', 'no_title');
  const titles = await nextTitles(draft, name, [], sidecar);
  return { id: draft.id, titles, recommended: titles[0] ?? '', notice: '使用前请核对是否与商品相符' };
}

export async function orderTitles(
  order: TitleOrder,
  sidecar: Sidecar,
): Promise<{ titles: string[]; model: string }> {
  const draft = findRevision(sidecar.records, requiredText(order, 'id'), order.revision);
  const name = plainName(text(order, 'source_title'));
  if (!name) throw refuse('请先填写商品名称，再生成标题', 'no_title');
  const { adopted_selling_points } = isRecord(order.context) ? order.context : {};
  const points = asList(adopted_selling_points).map(asText);
  return { titles: await nextTitles(draft, name, points, sidecar), model: MODEL_NAME };
}

export function validateTitle(
  request: { id: string; revision: number; title: string },
  { records }: Sidecar,
): TitleVerdict {
  findRevision(records, requiredText(request, 'id'), request.revision);
  const title = text(request, 'title').trim();
  const length = [...title].length;
  const reasons = [
    ...(length === LENGTH ? [] : [`标题需要正好${LENGTH}个字，现在有 ${length} 个`]),
    ...[...new Set(title.match(BANNED))].map(word => `标题不能包含“${word}”`),
    ...(EMOJI.test(title) ? ['标题不能包含表情符号'] : []),
  ];
  return { valid: reasons.length === 0, title, reasons };
}

/** The title of a proposed plan. It is another one than the title that there is. */
export function plannedTitle(material: TitleMaterial, present = ''): string {
  const name = plainName(material.name);
  if (!name) throw refuse('请先填写商品名称，再生成方案', 'no_title');
  return titlesFor({ ...material, name }, present).find(title => title !== present) ?? '';
}

/** Removes extra spaces and repeated words. Only whole words count: a name may repeat a syllable. */
export function tidyTitle(title: string): string {
  const words = title.split(/\s+/).filter(Boolean);
  return words.filter((word, index) => word !== words[index - 1]).join(' ');
}

/** A seller who isn't content can ask again, and gets other titles. */
async function nextTitles(draft: Draft, name: string, points: string[], sidecar: Sidecar): Promise<string[]> {
  const { records } = sidecar;
  const run = records.read(TITLE_RUNS, draft.id) ?? 0;
  const { title, description = '', attributes = [], skus = [] } = draft.form;
  const facts = [
    ...attributes.map(({ name, value }) => ({ field: name, value: trimmed(value) })),
    ...points.map(value => ({ field: '卖点', value })),
  ];
  const words = [...wordsOf(facts, skus), ...wordsOfSentences(description, skus)];
  const ordinary = ordinaryWords(name, skus, sidecar.categories);
  const titles = await modelProposal(titlesFor({ name, words, ordinary }, title, run), sidecar);
  records.write(TITLE_RUNS, draft.id, (run + 1) % MOST_RUNS);
  return titles;
}

/** A product's name without what no title may contain. */
function plainName(name: string): string {
  const allowed = name.split(EMOJI).join('').replace(BANNED, '');
  return tidyTitle(allowed).replace(/(?<=\p{Script=Han}) | (?=\p{Script=Han})/gu, '');
}

/** What can stand in the titles of a product. */
export interface TitleMaterial {
  name: string;
  words: ProductWord[];
  /** For the rest of the title. */
  ordinary: string[];
}

/** Three titles. Those of a later run are different from all earlier ones. */
function titlesFor({ name, words, ordinary }: TitleMaterial, present?: string, run = 0): string[] {
  const known = new Set([name, present]);
  const titles: string[] = [];
  for (let first = 0; first <= run; first += 1) {
    for (const topic of LEADING) {
      const title = compose(name, { topic, words: inTurn(words, first), ordinary }, known);
      known.add(title);
      titles.push(title);
    }
  }
  return titles.slice(-LEADING.length);
}

/** One word of each topic in turn. Each run begins with other ones. */
function inTurn(words: ProductWord[], run: number): ProductWord[] {
  const lists = TOPICS.map(topic => {
    const own = words.filter(word => word.topic === topic);
    const start = own.length > 0 ? run % own.length : 0;
    return [...own.slice(start), ...own.slice(0, start)];
  });
  const longest = Math.max(...lists.map(({ length }) => length));
  return Array.from({ length: longest }, (_, turn) => lists.flatMap(list => list[turn] ?? [])).flat();
}

interface Choice {
  /** Of the word that stands before the product. */
  topic: Topic;
  words: ProductWord[];
  ordinary: string[];
}

/** Fills the title to its exact length. Only a name that leaves no room for a word loses its last ones. */
function compose(name: string, choice: Choice, known: Set<string | undefined>): string {
  for (const product of shortened(name)) {
    for (const title of titlesWith(product, choice)) if (!known.has(title)) return title;
  }
  return '';
}

/** The best ones first: those that begin with their topic, and have no ordinary words. */
function* titlesWith(product: string, { topic, words, ordinary }: Choice): Generator<string> {
  const open = LENGTH - [...product].length;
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
function* fillings(length: number, words: AddedWord[]): Generator<AddedWord[]> {
  if (length === 0) yield [];
  const [word, ...others] = words;
  if (length < 2 || !word || words.reduce((sum, { text }) => sum + text.length, 0) < length) return;
  const left = length - [...word.text].length;
  if (left >= 0) {
    const different = others.filter(({ text }) => !isRepeated(text, word.text));
    for (const rest of fillings(left, different)) yield [word, ...rest];
  }
  yield* fillings(length, others);
}

/** The name, and what is left of it without its last words. */
function* shortened(name: string): Generator<string> {
  yield name;
  const words = [...WORDS.segment(name)];
  for (const [index, { segment, index: end }] of [...words.entries()].toReversed()) {
    const before = words[index - 1]?.segment ?? '';
    // Single characters belong to a word with their neighbours: "便|携", "铝|合金", "折叠|椅".
    const isEnd = before !== '' && [...segment].length > 1 && !BEGINNINGS.has(before);
    if (isEnd) yield name.slice(0, end).trim();
  }
}

/** Words for what the facts leave open: those of the product's shelf first. */
export function ordinaryWords(name: string, skus: NamedSku[], categories: CategoryBundle): string[] {
  const [first, , leaf] = likeliest(name, categories)[0] ?? [];
  const known = first && leaf && name.includes(leaf) ? (ORDINARY_OF_SHELVES[first] ?? '') : '';
  return [...(skus.length > 1 ? ['多款可选'] : []), ...known.split(' ').filter(Boolean), ...ORDINARY];
}
