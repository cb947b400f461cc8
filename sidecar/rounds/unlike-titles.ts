import { TITLE_LENGTH } from '../../contract/limits.ts';
import { categoryNames, type DraftForm } from '../../contract/listings/drafts.ts';
import { factPieces } from '../../contract/products/fact-pieces.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import type { TitleAnalysis, TitleVersion } from '../../contract/rounds/state.ts';
import type { CategoryBundle } from '../categories.ts';
import { endOfProduct } from '../drafts/likeliest-categories.ts';
import { plainName } from '../drafts/titles.ts';
import {
  AGAINST,
  factsForAll,
  isRepeated,
  type ProductWord,
  type Topic,
  wordsOf,
} from '../drafts/words-from-facts.ts';
import { fillings, ordinaryWords } from '../drafts/words-in-titles.ts';
import { CLAIMS } from '../drafts/words-never-written.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { findRound, linksOf, readRounds, readTexts, type StoredLink } from './records.ts';

/** What the titles of a product's links are made of. */
export interface LinkTitleMaterial {
  /** What the thing is. It stays together. */
  product: string;
  /** What else is true of every SKU. */
  told: string[];
  /** For the rest of the title. */
  ordinary: string[];
}

/** A longer name has words enough of its own: its product stays together, and the others change their places. */
const LONGEST_WHOLE_NAME = 12;
const LONGEST_PRODUCT = 8;
const WORDS = new Intl.Segmenter('zh', { granularity: 'word' });
/** The dictionary doesn't know "透气". Two single characters between words mostly are one. */
const UNKNOWN_WORD = /(?<=^|\p{Script=Han}{2}\|)(\p{Script=Han})\|(\p{Script=Han})(?=$|\|[^|]{2})/gu;
/** Without "不含", "酒精湿巾" would say the opposite. Without "适用", a "小米数据线" would be of that brand. */
const STAYS_IN_FRONT = /适用|适配|兼容|不(?![锈粘])|无(?![线刷叶绳])|[没非未勿禁]|零添加/;
/** Others belong to a neighbour, as in "316|不锈钢" and "学生|专用". */
const BETWEEN_WORDS = new RegExp(
  `(?<=(?:^|\\|)\\p{Script=Han}{2,})(?<!(?:${STAYS_IN_FRONT.source}|${AGAINST.source}).*)\\|(?!专用|通用|用品|配件|套装)(?=\\p{Script=Han}{2,}(?:\\||$))`,
  'u',
);
/** Without its unit, such as "℃" or "㎡", a number says nothing, and "24V/36V" would be "24V36V". */
const PUNCTUATION = /(?:[^\p{L}\p{N} .%+*×℃℉°㎀-㏟/-]|(?<!\w)\/|\/(?!\w))+/u;
/** What sellers promise in front of a name, such as "【第二件半价】". */
const PROMISES = /【[^】]*】|\[[^\]]*\]/g;

/** Ordinary words that can't stand before the product. */
const NEVER_FIRST = /可选|用品|配件|[送礼客享]/;
/** How often the same word can begin a title. */
const MOST_RUNS = 20;

/**
 * A title unlike all others. It begins with another word, and has the rest in another order: stores show several links of one
 * product side by side, and hide those that say the same. Empty when the product leaves no room.
 */
export function unlikeTitle({ product, told, ordinary }: LinkTitleMaterial, others: string[]): string {
  const own = told.filter(
    (word, index, all) =>
      !isRepeated(word, product) && !all.slice(0, index).some(earlier => isRepeated(word, earlier)),
  );
  const beginnings = [
    ...own,
    ...ordinary.filter(word => !NEVER_FIRST.test(word) && !isRepeated(word, product)),
  ];
  for (let run = 0; run < MOST_RUNS; run += 1)
    for (const [place, first] of beginnings.entries()) {
      // Steps of 7 and 5 go through all ordinary words, and neighbours have few of them in common.
      const behind = [...fromPlace(place + run, own), ...fromPlace(7 * place + 5 * run, ordinary)]
        .filter(word => !isRepeated(word, first + product) && word[0] !== product.at(-1))
        .map(text => ({ text }));
      const [added] = fillings(TITLE_LENGTH - [...first, ...product].length, behind);
      const title = [first, product, ...(added ?? []).map(({ text }) => text)].join('');
      if (added && !others.includes(title)) return title;
    }
  return '';
}

function fromPlace(place: number, words: string[]): string[] {
  const start = place % Math.max(1, words.length);
  return [...words.slice(start), ...words.slice(0, start)];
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

/** Half a word is worse than two that stay together. */
function wordsOfName(name: string): string[] {
  const parts = name.split(PUNCTUATION).flatMap(part => {
    const segments = Array.from(WORDS.segment(part), ({ segment }) => segment).join('|');
    return segments.replace(UNKNOWN_WORD, '$1$2').split(BETWEEN_WORDS);
  });
  return parts.map(part => part.replaceAll('|', '')).filter(Boolean);
}

/** A title that no other link of the product has or had. */
export function writeTitle(link: StoredLink, sidecar: Sidecar): Omit<TitleVersion, 'version_id'> {
  const { records, categories } = sidecar;
  const { form, preparation } = readTexts(records, link);
  const { title = '', skus = [], category1 } = form;
  const facts = factsForAll(preparation.facts ?? [], skus);
  const { prepared } = findRound(records, link).source;
  const names = prepared?.names ?? [title];
  const name = productName(names[(link.display_index - 1) % names.length] ?? title);
  const words = wordsOf(facts, skus);
  const ordinary = ordinaryWords(name, skus, categories, category1);
  const others = [name, title, ...usedTitles(link, sidecar)];
  const parts = partsOf(name, categories);
  // What a confirmed fact calls the product stays whole as long as there is room for it.
  for (const { product, words: named } of prepared ? [{ product: name, words: [] }, parts] : [parts]) {
    const told = [...named, ...words.map(({ text }) => text)];
    const text = unlikeTitle({ product, told, ordinary }, others);
    if (text) return { text, analysis: analysisOf(form, facts, parts.product, words) };
  }
  throw refuse('没有写出新的标题', 'no_title');
}

function usedTitles({ plan_id }: StoredLink, { records }: Sidecar): string[] {
  const rounds = readRounds(records);
  const product = rounds.find(round => round.plan_id === plan_id)?.parent_record_id;
  return rounds
    .filter(({ parent_record_id }) => parent_record_id === product)
    .flatMap(round => linksOf(records, round))
    .flatMap(({ title }) => title.versions.map(({ text }) => text));
}

export function analysisOf(
  form: DraftForm,
  facts: ProductFact[],
  product_type: string,
  words: ProductWord[],
): TitleAnalysis {
  const about = (...topics: Topic[]) =>
    words.filter(({ topic }) => topics.includes(topic)).map(({ text }) => text);
  return {
    product_type,
    brand: form.brand ?? '',
    category: categoryNames(form).filter(Boolean).join(' → '),
    attributes: facts.map(({ field, value }) => `${field}：${factPieces(value).join('；')}`),
    core_keywords: about('feature', 'material'),
    audiences: about('buyer'),
    uses: about('use'),
  };
}
