import { SPECS_KEPT } from '../contract/recognized-messages.ts';
import type { OfferExtract, OfferSku } from '../contract/sourcing/offers.ts';
import type { SourcingRow } from '../contract/sourcing/preview.ts';

const NOTES = /【[^【】]*】/g;
/** What says nothing of the goods, such as “【现货】”, “【2026新款】” or “【48小时发货】”. */
const SELLING_TALK =
  /(?<!\d)(?:20\d\d年?新?款|\d+\s*(?:小时|天)内?发货|[1一]\s*件代发)|现货|发货|包邮|代发|批发|厂家|工厂|直[销供发]|热[卖销]|爆款|新[款品]?|推荐|特价|促销|清仓|高?品质|正品|[\s\p{P}]/gu;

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
  return { specs, notes };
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
 * What else is in a note may be what the buyer gets, such as “【5个装】”, “【加绒】” or “【白茶】”, so it stays. So does a text
 * that is nothing but a note: without it, the texts behind it would move up.
 */
export function withoutNotes(value: string): string {
  const isTalk = (note: string) => note.replace(SELLING_TALK, '') === '';
  return inOneLine(value.replace(NOTES, note => (isTalk(note) ? '' : note))) || value;
}
