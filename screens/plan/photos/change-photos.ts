import { skusByImageNames } from '../../../contract/images/sku-images-by-name.ts';
import type { StatedPhoto } from '../../../contract/images/source-images.ts';
import type { Attachment } from '../../../contract/products/attachments.ts';
import { type FaultyFile, faultSentences } from '../../../contract/products/photo-fault.ts';
import type { PhotoRole } from '../../../contract/products/photo-roles.ts';
import { isMainPhoto, photoId, photosOf, showsProduct } from '../../../contract/products/photos.ts';
import { photosNamed } from '../../../contract/products/template.ts';
import { NO_LIMIT } from '../../kit/time-limit.ts';
import type { OpenProduct, PlannedJob } from '../open-product/index.ts';
import { skusWithoutOwnPhoto } from './skus-without-photo.ts';

/** Where the outcome of a change of the photos is shown. */
export const PHOTOS_PLACE = 'photos';

/** Has the images of these SKUs made from a photo. Returns whether that has worked. */
export async function choosePhoto(product: OpenProduct, id: string, skus: string[]): Promise<boolean> {
  return state(product, job => withPhotoOfSkus(job, id, skus));
}

/** The photos that change when one of them becomes that of these SKUs. Without an id, the SKUs have none any more. */
function withPhotoOfSkus(job: PlannedJob, id: string | undefined, skus: string[]): Attachment[] {
  const photos = photosOf(job);
  return photos.flatMap(photo => {
    const { sku_ids = [] } = photo;
    if (photoId(photo) === id) {
      // Without a main photo, no image of the product can be planned.
      const usual = showsProduct(photo) ? photo.role : 'product_front';
      const role = photos.some(isMainPhoto) ? usual : 'product_primary';
      return { ...photo, role, sku_ids: [...sku_ids, ...skus] };
    }
    const isReplaced = showsProduct(photo) && sku_ids.some(sku => skus.includes(sku));
    return isReplaced ? { ...photo, sku_ids: sku_ids.filter(sku => !skus.includes(sku)) } : [];
  });
}

/** Takes its photo from a SKU. Its image can't be made until it has another one. */
export async function removePhotoOfSku(product: OpenProduct, sku: string): Promise<void> {
  await state(product, job => withPhotoOfSkus(job, undefined, [sku]));
}

/** Says what a photo shows. There is one main photo: the earlier one still shows the product's front. */
export function setRole(product: OpenProduct, id: string, role: PhotoRole): Promise<boolean> {
  return setRoles(product, new Map([[id, role]]));
}

/** The same for several photos, by their ids. */
export function setRoles(product: OpenProduct, roles: ReadonlyMap<string, PhotoRole>): Promise<boolean> {
  const hasNewMain = [...roles.values()].includes('product_primary');
  return state(product, job =>
    photosOf(job).flatMap(photo => {
      const role = roles.get(photoId(photo));
      if (role) return { ...photo, role };
      return hasNewMain && isMainPhoto(photo) ? { ...photo, role: 'product_front' } : [];
    }),
  );
}

/**
 * Adds photos that the seller chooses in a dialog. The first one is the main photo when the product has none. Source tables
 * and lists of facts are added as well.
 */
export async function addPhotos(product: OpenProduct): Promise<void> {
  const chosen = await chooseFiles(product);
  if (!chosen) return;
  const { added, not_added } = chosen;
  const photos = added.filter(({ dimensions, role }) => dimensions && !role);
  const isStated =
    photos.length === 0 ||
    (await state(product, job => {
      const hasMain = photosOf(job).some(isMainPhoto);
      const skusOf = skusByName(job, photos);
      return photos.map((photo, index): Attachment => {
        const role = hasMain || index > 0 ? 'product_front' : 'product_primary';
        return { ...photo, role, sku_ids: skusOf(photo) };
      });
    }));
  if (not_added.length > 0) {
    const text = `${countText(added.length, not_added.length)}：${faultSentences(not_added).join('；')}`;
    product.tell(PHOTOS_PLACE, { kind: 'warning', text });
  } else if (added.length === 0)
    product.tell(PHOTOS_PLACE, { kind: 'warning', text: '所选照片已经在商品里' });
  // New photos are in sight.
  else if (isStated && added.length > photos.length)
    product.tell(PHOTOS_PLACE, { kind: 'success', text: `已添加 ${added.length} 个文件` });
}

/** Adds files that the seller chooses in a dialog. Undefined when that has failed, or they have chosen none. */
async function chooseFiles(
  product: OpenProduct,
): Promise<{ added: Attachment[]; not_added: FaultyFile[] } | undefined> {
  const before = product.state().job?.preparation.attachments ?? [];
  // The dialog stays open for as long as the seller wants.
  const options = { place: PHOTOS_PLACE, limit: NO_LIMIT };
  const answer = await product.act('sop.preparation_attach', {}, options);
  if (!answer) return undefined;
  // A lost file has a new time when it was added again.
  const isAdded = (file: Attachment) => !before.some(({ id, at }) => id === file.id && at === file.at);
  return { added: answer.preparation?.attachments?.filter(isAdded) ?? [], not_added: answer.not_added };
}

/**
 * Which SKUs a new photo shows: the template has named its file, or the file has the SKU's name. SKUs with a photo of their
 * own keep it.
 */
function skusByName(job: PlannedJob, photos: Attachment[]): (photo: Attachment) => string[] {
  const namesOf = ({ name }: Attachment) => [name];
  const found = skusByImageNames(skusWithoutOwnPhoto(job), photos, namesOf).map(({ sku, suggested }) => {
    const named = sku.reference_image_name ? photosNamed(sku.reference_image_name, photos, namesOf) : [];
    return { id: sku.id, photo: named.length === 1 ? named[0] : suggested };
  });
  return photo => found.filter(sku => sku.photo === photo).map(({ id }) => id);
}

/** Puts a photo that the seller chooses in a dialog in the place of another one. The old one isn't used any more. */
export function replacePhoto(product: OpenProduct, id: string): Promise<void> {
  return addPhotoAs(product, (job, added) =>
    photosOf(job).flatMap(photo => {
      // A lost photo that was only added again is what it was.
      if (photoId(photo) !== id || photoId(added) === id) return [];
      const { role, sku_ids } = photo;
      return [
        { ...added, role, sku_ids },
        { ...photo, role: 'unused', sku_ids: [] },
      ];
    }),
  );
}

/** Adds a photo that the seller chooses in a dialog, and says what it shows. */
export function addPhotoWithRole(product: OpenProduct, role: PhotoRole): Promise<void> {
  return addPhotoAs(product, (_, added) => [{ ...added, role }]);
}

/** Adds a photo that the seller chooses in a dialog, and has the image of a SKU made from it. */
export function addPhotoOfSku(product: OpenProduct, sku: string): Promise<void> {
  return addPhotoAs(product, (job, added) => withPhotoOfSkus(job, photoId(added), [sku]));
}

async function addPhotoAs(
  product: OpenProduct,
  describe: (job: PlannedJob, added: Attachment) => Attachment[],
): Promise<void> {
  const chosen = await chooseFiles(product);
  if (!chosen) return;
  const photo = chosen.added.find(({ dimensions }) => dimensions);
  if (photo) await state(product, job => describe(job, photo));
  else {
    const text = faultSentences(chosen.not_added).join('；') || '所选照片已经在商品里，请直接选用';
    product.tell(PHOTOS_PLACE, { kind: 'warning', text });
  }
}

function countText(added: number, others: number): string {
  return added > 0 ? `已添加 ${added} 个文件，${others} 个没有添加` : `${others} 个文件没有添加`;
}

/** Sends what is said about photos now. Returns whether that has worked. */
async function state(product: OpenProduct, change: (job: PlannedJob) => Attachment[]): Promise<boolean> {
  const { job } = product.state();
  if (!job) return false;
  const current = new Set(job.form.skus?.map(({ id }) => id));
  const images = change(job).map(
    (photo): StatedPhoto => ({
      attachment_id: photoId(photo),
      role: photo.role as StatedPhoto['role'],
      // Those that were removed since can't be named.
      sku_ids: [...new Set(photo.sku_ids)].filter(id => current.has(id)),
    }),
  );
  if (images.length === 0) return true;
  const options = { place: PHOTOS_PLACE };
  return Boolean(await product.act('sop.preparation_source_images_reclassify', { images }, options));
}
