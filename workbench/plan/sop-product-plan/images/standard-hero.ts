/*
 * Checks that an image of the type 'standard_hero' is a non-marketing main image without text,
 * with the fixed scene, a plain background and the product's primary photo as its one reference.
 * The checks run from the image itself to its photo, and the first one that fails throws a
 * refusal. The return value is true whenever it returns.
 */
import type { ImageSlot, PlanningSource } from '../../../../contract/images/planned-image.ts';
import { isRecord } from '../../../../contract/payload.ts';
import { STANDARD_BACKGROUNDS, STANDARD_SCENE } from '../../../../images/design/standard-backgrounds.ts';
import { refuse } from '../../../../platform/refusal.ts';

const RECIPE_FIELDS = ['version', 'background'];

/** Refuses a standard image that shows anything but the product's own photo on a plain background. */
export function validateStandardHero(image: ImageSlot, sources: PlanningSource[]): true {
  const { image_type, kind, purpose, copy, scene, recipe, reference_ids, sku_ids } = image;
  if (image_type !== 'standard_hero') throw refuse('图片配方类型无效');
  if (kind !== 'main' || purpose === 'marketing') throw refuse('标准主图配方只能用于非营销主图');
  if (copy !== '') throw refuse('标准主图不添加文字，请清空这张图的文案');
  if (scene !== STANDARD_SCENE) throw refuse('标准主图画面说明不符合受控文案');
  if (!isPlain(recipe)) throw refuse('标准主图只能用白底或浅灰底，请换一种背景');
  // A value that isn't a list is treated as having no reference, so it is refused below and
  // doesn't throw a type error.
  const [photo, ...others] = Array.isArray(reference_ids) ? reference_ids : [];
  if (!photo || others.length > 0) throw refuse('标准主图必须绑定唯一真实产品主图');
  const source = sources.find(({ id }) => id === photo);
  // Covers an id that matches no source too, because the role is then undefined.
  if (source?.role !== 'product_primary') throw refuse('标准主图引用必须是当前确认的产品主图');
  // An image that names no SKU passes. One that does is refused if the photo lists no SKUs.
  if (!sku_ids.every(id => source.sku_ids?.includes(id)))
    throw refuse('标准主图的照片不是这个SKU的，请换成这个SKU的照片');
  return true;
}

/**
 * Besides the right version and background, the recipe may hold no further key: one extra setting
 * makes it fail.
 */
function isPlain(recipe: ImageSlot['recipe']): boolean {
  return (
    isRecord(recipe) &&
    Object.keys(recipe).every(key => RECIPE_FIELDS.includes(key)) &&
    recipe.version === 1 &&
    STANDARD_BACKGROUNDS.some(background => background === recipe.background)
  );
}
