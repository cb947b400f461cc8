import type { PlanMaterial } from '../../../contract/images/plan-draft.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import {
  hasMainPhoto,
  listedPhotoOfSku,
  photoOfSku,
  photosOf,
  showsProduct,
} from '../../../contract/products/photos.ts';
import { imageSource } from '../image-source.ts';
import type { PlannedJob } from '../open-product/index.ts';

export type Product = Pick<PlannedJob, 'form' | 'preparation' | 'external_request_id'>;

/** The SKUs that can't get an image. None, when the seller adds the listing's images by hand. */
export function skusWithoutPhoto(product: Product): DraftSku[] {
  if (imageSource(product) === 'added') return [];
  const photoOf = photosOfSkus(product);
  return product.form.skus?.filter(({ id }) => !photoOf(id)) ?? [];
}

/** A made image shows only its SKU, so it needs a photo of that. In a listing of photos, the main one can stand for it. */
function photosOfSkus(product: Product): ReturnType<typeof photoOfSku> {
  return imageSource(product) === 'photos' ? listedPhotoOfSku(product) : photoOfSku(product);
}

/** The SKUs that get the main photo although others have their own. They may look different. */
export function skusWithMainPhoto(product: Product): DraftSku[] {
  const others = skusWithoutOwnPhoto(product);
  const isPartly = others.length < (product.form.skus?.length ?? 0);
  return imageSource(product) === 'photos' && isPartly ? others : [];
}

export function skusWithoutOwnPhoto(product: Product): DraftSku[] {
  const own = new Set(photosOf(product).flatMap(photo => (showsProduct(photo) && photo.sku_ids) || []));
  return product.form.skus?.filter(({ id }) => !own.has(id)) ?? [];
}

/** What the seller has to say about the photos before each SKU can have its image. */
export function photoStep(product: Product): string | undefined {
  const lacking = skusWithoutPhoto(product).length;
  return lacking > 0 ? `${lacking} 个SKU缺照片，请先选择照片` : mainPhotoStep(product);
}

/** Without a main photo, a listing can have no images at all. Those of single SKUs can come later. */
export function mainPhotoStep(product: Product): string | undefined {
  return imageSource(product) === 'added' || hasMainPhoto(product) ? undefined : '还没有主照片，请先选一张';
}

/** The photos of the SKUs, by the SKU's id. Null when its picture was not read yet. A SKU that lacks one isn't there. */
export function picturesOfSkus(product: Product, pictures: PlanMaterial[]): Map<string, PlanMaterial | null> {
  const photoOf = photosOfSkus(product);
  const lacking = skusWithoutPhoto(product);
  const others = product.form.skus?.filter(sku => !lacking.includes(sku)) ?? [];
  return new Map(
    others.map(({ id }) => [id, pictures.find(picture => picture.id === photoOf(id)?.id) ?? null]),
  );
}
