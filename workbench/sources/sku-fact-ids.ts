import type { DraftSku } from '../../contract/drafts.ts';
import type { PreparationRecord } from '../../contract/preparation.ts';

/** The id of the confirmed fact that states a SKU's texts. Without a source, a SKU has no such fact. */
export function skuFactIds(
  { facts = [] }: PreparationRecord,
  { source_sku_code }: Partial<DraftSku>,
): string[] {
  const field = `SKU组合 ${source_sku_code}`;
  const fact = facts.find(fact => fact.status === 'confirmed' && fact.field === field);
  return fact ? [fact.id] : [];
}
