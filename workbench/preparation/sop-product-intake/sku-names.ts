import type { DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import { asText } from '../../../contract/payload.ts';
import { isRefKey } from './request.ts';

/**
 * The id of each SKU by every name that a receipt or the page can have for it. "row-3" is the third row of a template.
 * Only when no SKU is from there, it is the third SKU, if that one has no row.
 */
export function skuIdsByName({ skus = [] }: Pick<DraftForm, 'skus'>): Map<string, string> {
  const positions = skus.flatMap(({ id, source_template_row }, index) =>
    asText(source_template_row) ? [] : [[`row-${index + 1}`, id] as const],
  );
  const names = skus.flatMap((sku, index) => {
    const row = asText(sku.source_template_row);
    const all = [row && `row-${row}`, row, asText(sku.ref_key), skuRefKey(sku, index), sku.id];
    return all.map(name => [name, sku.id] as const);
  });
  // Of equal names, the last one counts.
  return new Map([...positions, ...names].filter(([name]) => name !== ''));
}

/** How the model names a SKU of a product. Ids from elsewhere can have other characters. */
export function skuRefKey({ id }: Pick<DraftSku, 'id'>, index: number): string {
  return isRefKey(id) ? id : `position-${index + 1}`;
}

/** SKUs that were typed have new ids in the form, but the same order. */
export function idByOrder({ skus = [] }: Pick<DraftForm, 'skus'>, index: number): string | undefined {
  const sku = skus[index];
  return sku?.source_template_row ? undefined : sku?.id;
}
