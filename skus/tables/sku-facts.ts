import type { DraftSku } from '../../contract/listings/drafts.ts';
import type { PreparationRecord } from '../../contract/products/preparation.ts';

/** The id of the confirmed fact that states a SKU's texts. Without a source, a SKU has no such fact. */
export function skuFactIds(
  { facts = [] }: PreparationRecord,
  { source_sku_code }: Partial<DraftSku>,
): string[] {
  const field = skuFactField(source_sku_code);
  const fact = facts.find(fact => fact.status === 'confirmed' && fact.field === field);
  return fact ? [fact.id] : [];
}

/** What the fact about a SKU of a source table is called. */
export function skuFactField(source_sku_code: string | undefined): string {
  return `SKU组合 ${source_sku_code}`;
}
