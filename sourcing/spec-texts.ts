import type { OfferExtract, OfferSku } from '../contract/offers.ts';
import { SPECS_KEPT } from '../contract/phrases.ts';
import type { SourcingRow } from '../contract/sourcing-preview.ts';

const NOTES = /【[^【】]*】/g;
/** What a buyer gets, such as “【5个装】”, “【1.8米】” or “【仅灯罩】”. */
const GOODS = /[\d０-９]|[一二两三四五六七八九十单半]\s*[件个只条双对套包片]|仅|不[含带]|配件|样品|定金|差价/;
/** They say nothing of the goods. */
const OTHER_NUMBERS = /(?<!\d)(?:20\d\d年?新?款|\d+\s*(?:小时|天)内?发货|[1一]\s*件代发)/g;

const UNIT = String.raw`[A-Za-z\u4e00-\u9fa5%°μ×*^/]+`;
const NUMBER_WITH_UNIT = new RegExp(String.raw`[\d０-９]+(?:\.[\d０-９]+)?(?:\s*${UNIT})?`, 'g');

export function inOneLine(text: unknown): string {
  return String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim();
}

export function sourceSpecs({ specs }: OfferSku): string[] {
  return specs.map(({ value }) => inOneLine(value)).filter(value => value !== '');
}

/**
 * Takes notes such as “【现货】” out of the spec texts of an offer, unless SKUs differ in nothing else. Each list has one entry
 * for each SKU.
 */
export function normalizeSkuFacts({ skus }: Pick<OfferExtract, 'skus'>) {
  const read = skus.map(sourceSpecs);
  const cleaned = read.map(values => values.map(withoutNotes));
  const areDistinct = new Set(cleaned.map(values => JSON.stringify(values))).size === cleaned.length;
  const specs = areDistinct ? cleaned : read;
  const notes = read.map((values, index) => {
    const isKept = values.some(
      (value, level) => specs[index]?.[level] === value && withoutNotes(value) !== value,
    );
    const found = new Set(values.flatMap(value => value.match(NOTES) ?? []));
    return [...found, ...(isKept ? [SPECS_KEPT] : [])].join('；');
  });
  return { specs, cleaned, notes };
}

/** The two texts that a listing has for a SKU. Those of a pack say how many pieces are in it. */
export function finalValues(
  values: string[],
  isPack = false,
  quantity = 1,
): Pick<SourcingRow, 'value1' | 'value2'> {
  const [value1 = '', ...others] = values.map(inOneLine).filter(value => value !== '');
  const value2 = isPack ? [...others, `${quantity}件装`] : others;
  return { value1, value2: value2.join(' ') };
}

/** All numbers of a text with their units: what a buyer gets for the price. */
export function numericMeaning(text: string): string {
  return (text.match(NUMBER_WITH_UNIT) ?? []).map(found => found.replace(/\s+/g, '')).join('|');
}

/**
 * Notes stay where the price depends on them. So does a text that is nothing but a note: without it, the texts behind it
 * would move up.
 */
function withoutNotes(value: string): string {
  const isOfGoods = (note: string) => GOODS.test(note.replace(OTHER_NUMBERS, ''));
  return inOneLine(value.replace(NOTES, note => (isOfGoods(note) ? note : ''))) || value;
}
