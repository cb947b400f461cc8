import type { ToldSku } from './told-product.ts';

/** No listing has more SKUs to be named, and each part is compared with all of them. */
export const MOST_PARTS = 500;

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

/** "A1" isn't in "A12", "40ml" not in "640ml", and "15" not in "15.9". */
function mentions(text: string, word: string): boolean {
  if (word === '') return false;
  const around = text.toLowerCase().split(word.toLowerCase());
  return around.slice(1).some((after, index) => {
    const before = around[index] ?? '';
    const isCutBefore = /(?:\w|\d\.)$/.test(before) && /^\w/.test(word);
    return !isCutBefore && !(/\w$/.test(word) && /^(?:\w|\.\d)/.test(after));
  });
}

/** "全部，除了蓝色" leaves out, and "A1 至 A9" has more than its two ends. Null when the words are for a person. */
export function wantedSkus(skus: ToldSku[], targets = ''): ToldSku[] | null {
  const parts = targets.split(/[\n，,、；;。和]+/);
  const named = new Set(parts.length <= MOST_PARTS ? parts.flatMap(part => skusInRange(part, skus)) : []);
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
