import type { DraftForm } from '../listings/drafts.ts';
import type { PreparationRecord } from '../products/preparation.ts';
import { hasOwnPrices } from './skus-from-tables.ts';
import { values } from './sop-sku-limits.ts';
import type { OriginalValues, SkuValues } from './texts.ts';

/** What is known about the texts of a product's SKUs beside its draft. */
type CopiedTexts = Pick<PreparationRecord<unknown>, 'sku_copy' | 'matrix' | 'pricing'>;

/** The texts of a draft's SKUs without the words that were added to them. */
export function originalValues(preparation: CopiedTexts, form: DraftForm): OriginalValues {
  const { originals } = preparation.sku_copy ?? {};
  const table = tableValues(preparation, form);
  return Object.fromEntries(
    values(form).map(row => [row.id, table.get(row.id) ?? entryOf(originals, row.id) ?? row]),
  );
}

/** The same before the seller replaced anything in them. */
export function firstValues(preparation: CopiedTexts, form: DraftForm): OriginalValues {
  const { replaced } = preparation.sku_copy ?? {};
  const originals = Object.values(originalValues(preparation, form));
  return Object.fromEntries(originals.map(row => [row.id, { ...row, ...entryOf(replaced, row.id) }]));
}

/**
 * The texts that a source table has for SKUs of the draft, by the SKU's id. With the seller's own prices, nothing depends on
 * them, so the SKU's text is what the seller has typed.
 */
export function tableValues(preparation: CopiedTexts, form: DraftForm): Map<string, SkuValues> {
  if (hasOwnPrices(preparation)) return new Map();
  const { matrix } = preparation;
  const rows = new Map(matrix?.applied_rows?.map(row => [row.source_sku_code, row]));
  const found = (form.skus ?? []).flatMap(({ id, source_sku_code: code }) => {
    const row = code ? rows.get(code) : undefined;
    return row ? [[id, { ...skuValues(row), id }] as const] : [];
  });
  return new Map(found);
}

/** Whether texts are those of exactly the draft's SKUs. */
export function areOfSkus(texts: readonly Pick<SkuValues, 'id'>[], { skus = [] }: DraftForm): boolean {
  const ids = new Set(texts.map(({ id }) => id));
  return texts.length === skus.length && skus.every(({ id }) => ids.has(id));
}

export function skuValues({ id, value1, value2 }: SkuValues): SkuValues {
  return { id, value1, value2 };
}

/** An id from outside can be any text, also the name of something that every object has. */
export function entryOf<T>(record: Record<string, T> | undefined, id: string): T | undefined {
  return record && Object.hasOwn(record, id) ? record[id] : undefined;
}
