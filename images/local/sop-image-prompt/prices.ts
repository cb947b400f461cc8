import { MOST_PARTS, skusNamedIn } from './named-skus.ts';
import type { ToldSku } from './told-product.ts';

/** A price that the seller wants on images, and the SKUs that it names. */
export interface ToldPrice {
  text: string;
  skus: ToldSku[];
}

const PRICE = /[¥￥]\s*\d[\d.,]*|\d[\d.,]*\s*(?:元|块)/;
const ALL_PRICES = new RegExp(PRICE, 'g');

/** Empty when there are too many for images. */
export function pricesIn(text: string, skus: ToldSku[]): ToldPrice[] {
  const lines = text.split(/[\n；;。]+/).flatMap(line => {
    const parts = line.split(/[，、\s]+|,(?!\d)/).filter(part => part !== '');
    return parts.every(part => PRICE.test(part)) ? parts : [line.trim()];
  });
  if (lines.length > MOST_PARTS) return [];
  return (
    lines
      .filter(line => line !== '')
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
export function priceAlone({ text }: ToldPrice, { code, name }: ToldSku): string {
  const words = [code, name, ...name.split(/[/\s]+/), '其他', '其余', '全部', '所有'];
  let rest = text;
  for (const word of words) {
    const after = rest.slice(word.length);
    // "15" isn't the beginning of "15.9元".
    const isNamed = word !== '' && rest.startsWith(word) && !(/\w$/.test(word) && /^[\w.]/.test(after));
    const price = after.replace(/^[\s：:｜|/，,-]+/, '');
    if (isNamed && PRICE.test(price)) rest = price;
  }
  return rest;
}
