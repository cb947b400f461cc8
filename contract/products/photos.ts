import { asText } from '../payload.ts';
import type { Attachment } from './attachments.ts';
import type { PreparationRecord } from './preparation.ts';

/** What the photos of a product show. Pages and host answer it in the same way. */

type Product = { preparation: Pick<PreparationRecord<unknown>, 'attachments' | 'operation_plan'> };

/** Certificates may be published, but no image is made from them. Older records have the words of templates. */
const QUALIFICATION_WORDS: unknown[] = ['qualification', '资质图', '资质'];

/** Whether a photo shows a certificate. Rows of the template can say so, too. */
export function isQualification(described: { role?: string; kind?: string }[]): boolean {
  return described.some(({ role, kind }) => [role, kind].some(word => QUALIFICATION_WORDS.includes(word)));
}

/** The photos of a product. Certificates aren't among them. */
export function photosOf({ preparation }: Product): Attachment[] {
  return preparation.attachments?.filter(photo => photo.dimensions && !isQualification([photo])) ?? [];
}

export function photoId({ asset_id, id }: Attachment): string {
  return asset_id || id;
}

/** Whether a photo shows the product itself, and not only a style. */
export function showsProduct({ role }: Pick<Attachment, 'role'>): boolean {
  return asText(role).startsWith('product_');
}

export function isMainPhoto({ role }: Pick<Attachment, 'role'>): boolean {
  return role === 'product_primary';
}

/** Whether one of the photos shows the whole product. Without it, no image can be planned. */
export function hasMainPhoto(product: Product): boolean {
  const selection = product.preparation.operation_plan?.image_draft?.material_selection;
  return selection ? selection.primary_asset_id !== null : photosOf(product).some(isMainPhoto);
}

/** The photo from which the image of a SKU is made. The planned images tell, as long as there are any. */
export function photoOfSku(product: Product): (sku: string) => Attachment | undefined {
  const photos = photosOf(product);
  const bound = product.preparation.operation_plan?.image_draft?.material_selection?.sku_bindings;
  if (bound) return sku => photos.find(photo => photoId(photo) === bound[sku]);
  const main = photos.find(isMainPhoto);
  return sku => photos.find(photo => showsProduct(photo) && photo.sku_ids?.includes(sku)) ?? main;
}

/** The photo that a listing shows for a SKU. One without a photo of its own gets the main photo. */
export function listedPhotoOfSku(product: Product): (sku: string) => Attachment | undefined {
  const photos = photosOf(product);
  const photoOf = photoOfSku(product);
  const selection = product.preparation.operation_plan?.image_draft?.material_selection;
  const main =
    photos.find(photo => photoId(photo) === selection?.primary_asset_id) ?? photos.find(isMainPhoto);
  return sku => photoOf(sku) ?? main;
}

/** Where a listing shows the photos of its product. */
export interface PhotoUses {
  /** What buyers see first comes first. */
  main: Attachment[];
  detail: Attachment[];
  /** Each photo with the SKUs that it is the image of. */
  skus: { photo: Attachment; ids: string[] }[];
}

/** Without a photo that shows details, buyers see the main images there, too. */
export function photoUses(product: Product, skus: readonly { id: string }[] = []): PhotoUses {
  const photos = photosOf(product).filter(showsProduct);
  const details = photos.filter(({ role }) => role === 'product_detail');
  const others = photos.filter(photo => !details.includes(photo));
  const main = (others.length > 0 ? others : photos).toSorted(
    (a, b) => Number(isMainPhoto(b)) - Number(isMainPhoto(a)),
  );
  const photoOf = listedPhotoOfSku(product);
  const shown = Map.groupBy(skus, ({ id }) => photoOf(id));
  return {
    main,
    detail: details.length > 0 ? details : main,
    skus: [...shown].flatMap(([photo, rows]) => (photo ? { photo, ids: rows.map(({ id }) => id) } : [])),
  };
}
