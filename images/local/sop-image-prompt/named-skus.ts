import type { ToldSku } from './told-product.ts';

/** The SKUs that a text of the seller names best: by their codes, or by the values that buyers choose. */
export function skusNamedIn(text: string, skus: ToldSku[]): ToldSku[] {
  const named = skus.map(sku => ({ sku, score: scoreOf(text, sku) })).filter(({ score }) => score > 0);
  const best = named.reduce((most, { score }) => Math.max(most, score), 0);
  return named.filter(({ score }) => score === best).map(({ sku }) => sku);
}

/** "加大号" names that SKU, and not the one called "大号". */
function scoreOf(text: string, { code, name }: ToldSku): number {
  if (mentions(text, code)) return 1000 + code.length;
  const values = name.split(/[/\s]+/).filter(value => mentions(text, value));
  return values.join('').length;
}

/** "A1" isn't in "A12", and "40ml" isn't in "640ml". */
function mentions(text: string, word: string): boolean {
  if (word === '') return false;
  const around = text.toLowerCase().split(word.toLowerCase());
  return around.slice(1).some((after, index) => {
    const isCut =
      (/\w$/.test(around[index] ?? '') && /^\w/.test(word)) || (/^\w/.test(after) && /\w$/.test(word));
    return !isCut;
  });
}

/** "全部，除了蓝色" leaves out, and "A1 至 A9" has more than its two ends. Null when the words are for a person. */
export function wantedSkus(skus: ToldSku[], targets = ''): ToldSku[] | null {
  const named = new Set(targets.split(/[\n，,、；;。和]+/).flatMap(part => skusInRange(part, skus)));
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

/** A price that may stand on images, and the SKUs that it is for. Without any, it is for all of them. */
export interface ToldPrice {
  text: string;
  skus: ToldSku[];
}

const PRICE = /[¥￥]\s*\d|\d\s*(?:元|块)/;

export function pricesIn(text: string, skus: ToldSku[]): ToldPrice[] {
  const lines = text.split(/[\n；;。]+/).flatMap(line => {
    const parts = line.split(/[，、\s]+|,(?!\d)/).filter(part => part !== '');
    return parts.every(part => PRICE.test(part)) ? parts : [line.trim()];
  });
  return lines.filter(line => line !== '').map(line => ({ text: line, skus: skusNamedIn(line, skus) }));
}

/** The price as it stands on the image of a SKU, which says already which one it is. */
export function priceAlone({ text }: ToldPrice, { code, name }: ToldSku): string {
  const word = [name, code].find(own => own !== '' && text.startsWith(own)) ?? '';
  return text.slice(word.length).replace(/^[\s：:｜|，,-]+/, '') || text;
}
