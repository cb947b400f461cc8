import type { ToldSku } from './facts-for-designers.ts';
import { MOST_PARTS, sharedPart, skusNamedIn } from './named-in-texts.ts';
import { DICTATED } from './sort-typed-wishes.ts';

/** A price that the seller wants on images, and the SKUs that it names. */
export interface ToldPrice {
  text: string;
  skus: ToldSku[];
}

const PRICE = /[¥￥]\s*\d[\d.,]*|\d[\d.,]*\s*(?:元|块)/;
const ALL_PRICES = new RegExp(PRICE, 'g');
/** In "黑的59，白的65", nothing else can be meant. */
const BARE_PRICE = /\d(?=[\s，,、；;。]|$)/g;
const OTHERS = /^(?:其[他它余]|全部|所有)/;

export function pricesIn(typed: string, skus: ToldSku[]): ToldPrice[] {
  const text = PRICE.test(typed) ? typed : typed.replace(BARE_PRICE, '$&元');
  const lines = text.split(/[\n；;。]+/).flatMap(line => {
    const parts = line.split(/[，、\s]+|,(?!\d)/).filter(part => part !== '');
    return parts.every(part => PRICE.test(part)) ? parts : [line.trim()];
  });
  return (
    lines
      .filter(line => line !== '')
      .slice(0, MOST_PARTS)
      // "29元" doesn't name the size 29.
      .map(line => ({ text: line, skus: skusNamedIn(line.replaceAll(ALL_PRICES, ' '), skus) }))
  );
}

/** Its own price. A price that names no SKU is for all that have none. */
export function pricesOf(sku: ToldSku, prices: ToldPrice[]): ToldPrice[] {
  const own = prices.filter(({ skus }) => skus.includes(sku));
  return own.length > 0 ? own : prices.filter(({ skus }) => skus.length === 0);
}

/** The price as it stands on the image of a SKU, which says already which one it is. */
export function priceAlone({ text, skus }: ToldPrice): string {
  return skus.length > 0 || OTHERS.test(text) ? text.slice(Math.max(0, text.search(PRICE))) : text;
}

/** The price on an image of several SKUs, with their names as buyers know them. */
export function priceWithNames(price: ToldPrice): string {
  const names = price.skus.map(({ text }) => text).join('、');
  return names ? `${names} ${priceAlone(price)}` : price.text;
}

/** What "写上几岁玩：12片3岁，20片4岁" says of each SKU. */
export function textsIn(wish: string, skus: ToldSku[]): ToldPrice[] {
  const [, said = ''] = DICTATED.exec(wish) ?? [];
  const parts = said.split(/[，,、\s]+/).slice(0, MOST_PARTS);
  return parts.flatMap(part => {
    const named = skusNamedIn(part, skus);
    const text = part.replace(sharedPart(part, named[0]?.name ?? ''), '').replace(/^[的是写]+/, '');
    return named.length === 1 && text ? { text, skus: named } : [];
  });
}
