import { skusByImageNames } from '../../../../contract/images/sku-images-by-name.ts';
import { showsProduct } from '../../../../contract/products/photos.ts';
import type { IntakeSkuRow } from '../new-product-skus.ts';
import { type IntakePhoto, statedSkus } from './photo-role-and-skus.ts';

/**
 * Finds the SKUs of photos by the names of their files. Only those photos and SKUs count about which neither the seller nor
 * the template nor a model has said anything.
 */
export function withSkusByName(photos: readonly IntakePhoto[], skus: readonly IntakeSkuRow[]): IntakePhoto[] {
  const open = photos.filter(
    photo => !photo.sku_manual_override && statedSkus(photo).length === 0 && mayShowProduct(photo),
  );
  const covered = new Set(photos.filter(showsProduct).flatMap(statedSkus));
  const found = new Map<string, IntakePhoto>();
  const readings = Math.max(0, ...skus.map(({ readings }) => readings.length));
  for (let reading = 0; reading < readings; reading++) {
    const named = skus.map(({ value, readings }) => ({ value, ...(readings[reading] ?? NAMELESS) }));
    for (const { sku, suggested } of skusByImageNames(named, open, namesOf))
      if (suggested && !covered.has(sku.value) && !found.has(sku.value)) found.set(sku.value, suggested);
  }
  return photos.map(photo => {
    const named_skus = skus.map(({ value }) => value).filter(value => found.get(value) === photo);
    return named_skus.join() === photo.named_skus.join() ? photo : { ...photo, named_skus };
  });
}

const NAMELESS = { value1: '', value2: '' };

function namesOf({ name, otherNames }: IntakePhoto): string[] {
  return [name, ...otherNames];
}

/** A photo without a role is one that wasn't recognised yet. */
function mayShowProduct(photo: IntakePhoto): boolean {
  return showsProduct(photo) || (photo.role === 'unused' && !photo.manual_override);
}
