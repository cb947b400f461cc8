import { isMainPhoto, showsProduct } from '../../../../contract/products/photos.ts';
import type { IntakeSkuRow } from '../new-product-skus.ts';
import { type IntakePhoto, skusOf } from './photo-role-and-skus.ts';

const MOST_NAMED = 3;

/** How far the photos show each SKU. Empty without SKUs. `areMade`: a model will make their images, from photos of their own. */
export function coverageText(
  photos: readonly IntakePhoto[],
  skus: readonly IntakeSkuRow[],
  areMade = false,
): string {
  const lacking = skusWithoutPhoto(photos, skus).length;
  if (skus.length === 0) return '';
  if (lacking === 0) return '每个SKU都有';
  if (lacking < skus.length || !photos.some(isMainPhoto)) return '';
  return areMade ? 'SKU用哪张，创建后再选' : 'SKU都用主照片';
}

/** What the seller has to settle when only some of the SKUs have a photo. The others may look different. */
export function openSkus(photos: readonly IntakePhoto[], skus: readonly IntakeSkuRow[]): string[] {
  const lacking = skusWithoutPhoto(photos, skus);
  if (lacking.length === 0 || coverageText(photos, skus)) return [];
  const names = lacking.slice(0, MOST_NAMED).map(({ label }) => `“${label}”`);
  const all = names.join('、') + (lacking.length > MOST_NAMED ? `等 ${lacking.length} 个SKU` : '');
  const free = photos.flatMap((photo, index) => (isFree(photo) ? index + 1 : []));
  return [
    // Photos in the listing then begin with the main photo. Images that are made wait for the choice.
    `${all}没有自己的照片，创建后可以再选。`,
    ...(free.length > 0 ? [`第 ${free.join('、')} 张照片还没有SKU，点它的用途就能选。`] : []),
  ];
}

function skusWithoutPhoto(photos: readonly IntakePhoto[], skus: readonly IntakeSkuRow[]): IntakeSkuRow[] {
  const covered = new Set(photos.filter(showsProduct).flatMap(skusOf));
  return skus.filter(({ value }) => !covered.has(value));
}

/** It may show a SKU, but nobody knows which one. */
function isFree(photo: IntakePhoto): boolean {
  return photo.role === 'product_front' && skusOf(photo).length === 0;
}
