import type { DraftForm, DraftSku } from '../../../contract/drafts.ts';

/** Gives SKUs new values by their ids. Rows that came or changed since the values were chosen stay as they are. */
export function skuValues<Key extends 'price' | 'image'>(key: Key, values: Map<string, DraftSku[Key]>) {
  return ({ skus = [] }: DraftForm): Partial<DraftForm> => ({
    skus: skus.map(sku => (values.has(sku.id) ? { ...sku, [key]: values.get(sku.id) } : sku)),
  });
}
