/*
 * Collects the hints for the seller from the photos, the SKUs and the errors of the recognition,
 * in a fixed order and without repeats.
 */
import { isFilled } from '../../../contract/payload.ts';
import { isSmallPhoto } from '../../../contract/products/photo-fault.ts';
import type { IntakeSku } from '../../../contract/products/photo-recognition.ts';
import type { PhotoRole } from '../../../contract/products/photo-roles.ts';
import type { SeenPhoto } from './choose-main-photo.ts';
import { shows } from './sku-candidates.ts';

/** What the seller should look at before the product begins with these photos. */
export function warningsAbout(
  photos: SeenPhoto[],
  skus: IntakeSku[],
  failed: boolean,
  textError: string | null,
): string[] {
  const images = photos.map(({ image }) => image);
  const has = (role: PhotoRole) => images.some(image => image.role_candidate === role);
  // Asks `shows` and not `matched_image_ref`, which falls back on the primary photo and would hide
  // that a SKU has none of its own.
  const unseen = skus.filter(sku => !images.some(image => shows(image, sku)));
  const warnings = [
    photos.some(({ metadata }) => metadata.is_blurry) && '存在模糊图片，请人工核对',
    !has('product_primary') && '没有认出主照片，请把一张照片设为主照片',
    images.some(({ dimensions }) => isSmallPhoto(dimensions)) && '存在分辨率偏小的图片，请人工核对',
    ...unseen.map(sku => `SKU“${sku.source_specification || sku.ref_key}”没有自己的照片，请核对`),
    new Set(images.map(({ sha256 }) => sha256)).size < images.length && '有重复的照片，请核对',
    has('unused') && '有照片没有用上，请核对用途',
    failed && '部分内容识别失败，请重新识别',
    textError,
  ];
  // Conditions that don't hold have left `false` or `null` in the list. Two unseen SKUs with the
  // same specification give the same sentence, which is kept once.
  return [...new Set(warnings.filter(isFilled))];
}
