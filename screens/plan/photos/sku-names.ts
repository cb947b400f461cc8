import { type DraftSku, skuLabel } from '../../../contract/drafts.ts';

/** The names of SKUs without the words that all of them share: below a small picture, there is no room for them. */
export function distinctNames(
  skus: readonly Pick<DraftSku, 'id' | 'value1' | 'value2'>[],
): Map<string, string> {
  const words = skus.map(sku => skuLabel(sku).split(/\s+(?:\/\s+)?/));
  const isShared = (word: string) => words.length > 1 && words.every(others => others.includes(word));
  return new Map(
    skus.map((sku, index) => {
      const own = words[index]?.filter(word => !isShared(word)).join(' ');
      return [sku.id, own || skuLabel(sku)];
    }),
  );
}
