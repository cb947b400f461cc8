import type { SellingPoint } from '../../contract/images/planned-image.ts';
import { factText } from '../../contract/products/confirmed-facts.ts';
import {
  factPieces,
  factSentences,
  fitsLine,
  listMembers,
  says,
} from '../../contract/products/fact-pieces.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import { FEATURE_NAME, isForBuyers } from '../../contract/products/private-facts.ts';
import {
  factsForAll,
  INGREDIENTS,
  inTurn,
  isRepeated,
  isTold,
  type NamedSku,
  PLAIN,
  skuNames,
  TOPICS,
  type Topic,
  topicOf,
} from './words-from-facts.ts';
import { CLAIMS, FOR_NO_BUYER } from './words-never-written.ts';

/** What the texts of a plan are written from. */
export interface ToldProduct {
  name: string;
  facts: ProductFact[];
  skus: NamedSku[];
  /** What the seller wants to read in them. */
  wanted: string[];
}

const MOST_SELLING_POINTS = 6;
export const MOST_NAMED_USES = 3;

const NAME_FIELD = '商品名称';
/** What the seller has written freely. */
const WHOLE_TEXT_FIELD = '商品资料';
/** The values of these are clear without the name of the field. */
export const FEATURE_FIELD = new RegExp(`^商品资料$|${FEATURE_NAME.source}`);
/** Limits speak for no product, and neither does "见规格". */
export const NO_POINT = /^[见详按只仅]|规格|不含|[禁慎忌勿]|不[可能要宜]|请/;
const FIGURE = /^约?[\dA-Z]/;
/** What no selling point says. */
const UNFIT = [NO_POINT, FOR_NO_BUYER, CLAIMS];

/** What speaks for the product. Each point is a whole statement from one fact, and clear by itself. */
export function sellingPoints({ facts, skus, wanted }: ToldProduct): SellingPoint[] {
  const general = toldFacts(facts, skus);
  const { isThere } = skuNames(skus);
  const statementsOf = (chosen: ProductFact[], unfit = [PLAIN, ...UNFIT]) =>
    inTurn(chosen.map(fact => pointsOf(fact, isThere, unfit))).slice(0, MOST_SELLING_POINTS);
  const isAsked = (fact: ProductFact) => wanted.some(word => isRepeated(word, fact.field + fact.value));
  const rank = (fact: ProductFact) => {
    if (isAsked(fact)) return -2;
    if (FEATURE_FIELD.test(fact.field)) return -1;
    const topic = topicOf(fact);
    return topic === 'feature' && /\d/.test(fact.value) ? TOPICS.length : TOPICS.indexOf(topic as Topic);
  };
  const telling = general.filter(
    fact => TOPICS.includes(topicOf(fact) as Topic) || fact.field === WHOLE_TEXT_FIELD,
  );
  const points = statementsOf(telling.toSorted((one, other) => rank(one) - rank(other)));
  if (points.length > 0) return points;
  // "材质：塑料" and the name are selling points only when nothing else is known.
  const rest = general.filter(fact => topicOf(fact) === 'other' && fact.field !== NAME_FIELD);
  const others = [statementsOf(rest), statementsOf(telling, UNFIT)].find(({ length }) => length > 0) ?? [];
  const [named] = general.filter(({ field }) => field === NAME_FIELD);
  return others.length > 0 || !named ? others : [{ text: named.value, fact_ids: [named.id] }];
}

function pointsOf(fact: ProductFact, isThere: (part: string) => boolean, unfit: RegExp[]): SellingPoint[] {
  const isPoint = (text: string) => fitsLine(text) && isThere(text) && !unfit.some(words => words.test(text));
  const whole = written(fact.value);
  const pieces = factPieces(fact.value).map(written);
  // "榉木手柄、玻璃盖" is only true without the lid when a SKU has none.
  const parts = pieces.map(piece => listMembers(piece).filter(isPoint).join('、')).filter(Boolean);
  const isFree = fact.field === WHOLE_TEXT_FIELD;
  // A part of such a list would pass for the whole.
  const isOnlyWhole = !isFree && (FIGURE.test(whole) || INGREDIENTS.test(fact.field));
  const texts = isPoint(whole) && !isFree ? [whole] : isOnlyWhole ? [] : parts;
  return texts.map((said, index) => {
    const text = clearAlone(fact, said);
    const point = { text, fact_ids: [fact.id] };
    // Images take over other words than those of the fact only from a point that can be told apart.
    return says(fact.value, text) ? point : { id: `${fact.id}-${index + 1}`, ...point };
  });
}

function clearAlone(fact: ProductFact, text: string): string {
  const topic = topicOf(fact);
  if (topic === 'use' && text.includes('、') && !/[，；]|^适/.test(text)) return `${text}都合适`;
  if (topic === 'use' || topic === 'buyer') return `适合${text.replace(/^适合/, '')}`;
  return saysEnough(fact, text) ? text : `${fact.field}：${text}`;
}

/** "ABS", "2.5L", "宽松" and "只有大号有" need the name of their fact. */
export function saysEnough({ field }: ProductFact, text: string): boolean {
  if (/^[只仅有没]/.test(text)) return false;
  const isWord = (part: string) => [...part].length > 4 && !/[\da-z]/i.test(part);
  return FEATURE_FIELD.test(field) || text.includes('：') || text.split(/[、，]/).some(isWord);
}

export function toldFacts(facts: ProductFact[], skus: NamedSku[]): ProductFact[] {
  return factsForAll(facts, skus)
    .filter(isTold)
    .map(fact => (isForBuyers(factText(fact.value)) ? fact : { ...fact, value: openPart(fact.value) }))
    .filter(({ value }) => factText(value) !== '');
}

function openPart(value: unknown): string {
  return factSentences(value).filter(isForBuyers).join('；');
}

/** The text with Chinese marks, and none at its end. */
export function written(value: unknown): string {
  return factText(value)
    .replace(/,(?!\d{3}(?!\d))\s*/g, '，')
    .replace(/;\s*/g, '；')
    .replace(/(?<=\p{Script=Han}):/gu, '：')
    .replace(/!+/g, '！')
    .replace(/[。！\s]*\n\s*/g, '；')
    .replace(/[。；，！.\s]+$/, '');
}
