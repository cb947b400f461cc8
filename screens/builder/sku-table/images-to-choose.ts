import type { DraftAsset } from '../../../contract/listings/drafts.ts';

/** The images to choose from for a SKU. Those of the kind “SKU” come first. */
export function skuImages(assets: DraftAsset[]): DraftAsset[] {
  return assets
    .filter(({ category }) => category !== 'unused')
    .toSorted((a, b) => Number(b.category === 'sku') - Number(a.category === 'sku'));
}
