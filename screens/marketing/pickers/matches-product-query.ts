import type { MarketingProduct } from '../../../contract/marketing.ts';

/** Finds several products at once: by whole ids, or by parts of their names. An empty query finds all. */
export function matchesProductQuery(
  { product_id, name }: Pick<MarketingProduct, 'product_id' | 'name'>,
  query: string,
): boolean {
  const words = query
    .toLowerCase()
    .split(/[\s,，]+/)
    .filter(Boolean);
  const shownName = (name ?? '').toLowerCase();
  // Hundreds of ids contain a short number.
  return words.length === 0 || words.some(word => word === String(product_id) || shownName.includes(word));
}
