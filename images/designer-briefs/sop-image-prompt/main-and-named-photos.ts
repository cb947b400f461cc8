import { parse } from 'node:path';
import { PHOTO_ROLE_NAMES } from '../../../contract/products/photo-roles.ts';
import { MEASURE } from '../../../contract/products/private-facts.ts';
import type { ImagePromptMaterial } from './exported-files.ts';
import { meant } from './named-in-texts.ts';

/** More of them, nobody looks through for each image. */
export const MOST_OPEN = 4;
/** Sellers call the photo of the whole product so. */
const WHOLE = /^(?:正面|整体|整件|全貌|全景|全图|主图)/;
/** Cameras and programs name files so, and not what they show. */
const SAYS_NOTHING = /^(?:\P{Script=Han}|微信|图片|照片|截图|未标题|未命名|副本|商品|产品|主图)*$/u;

/** The photos of the product itself. The first one shows best what it is, whatever its place in the list. */
export function productPhotos(materials: ImagePromptMaterial[]): ImagePromptMaterial[] {
  const photos = materials.filter(({ shows_product }) => shows_product);
  const whole = [...photos.filter(photo => !isLimited(photo)), ...photos.filter(isLimited)];
  const main =
    // That of some SKUs shows the whole product, too. Its back or a detail doesn't.
    whole.find(({ category }) => category === PHOTO_ROLE_NAMES.product_primary) ??
    whole.find(({ name }) => WHOLE.test(name)) ??
    whole[0];
  return main ? [main, ...photos.filter(photo => photo !== main)] : [];
}

/** Those of the product as the main photo shows it. Other ones show SKUs of other colours. */
export function generalPhotos(photos: ImagePromptMaterial[]): ImagePromptMaterial[] {
  const shown = String(photos[0]?.sku_ids);
  return photos.filter(({ sku_ids }) => sku_ids.length === 0 || String(sku_ids) === shown);
}

/** Such as "两片" and "12 支". */
export const COUNT = new RegExp(`[\\d一两二三四五六七八九十几双]{1,9}\\s*${MEASURE}`);

/** Those that the seller has named after what an image says. */
export function photosNamedIn(text: string, photos: ImagePromptMaterial[]): ImagePromptMaterial[] {
  return meant(
    // "三个颜色" doesn't show "三个小卡子".
    text.split(COUNT).join(' '),
    photos.filter(isNamed),
    photo => `${nameOf(photo)}；${photo.note ?? ''}`,
  );
}

/** Of the others, only somebody who looks at them knows what they show. */
export function isNamed(photo: ImagePromptMaterial): boolean {
  return hasName(photo) || Boolean(photo.note);
}

/** Whether its file is named after what it shows. */
export function hasName(photo: ImagePromptMaterial): boolean {
  return !SAYS_NOTHING.test(nameOf(photo));
}

/** Whether the seller wants it for one thing alone, or not at all: "只看颜色", "旧包装，别用". */
export function isLimited({ note = '' }: ImagePromptMaterial): boolean {
  return /只[看供作用取参]|仅|(?<![特区分])别|勿|不[要用看参]/.test(note);
}

/** Those beside the main photo that can show anything. */
export function unnamedPhotos(photos: ImagePromptMaterial[]): ImagePromptMaterial[] {
  return generalPhotos(photos)
    .slice(1)
    .filter(photo => !isNamed(photo))
    .slice(0, MOST_OPEN);
}

export function nameOf({ name }: ImagePromptMaterial): string {
  return parse(name).name;
}

export function isDetail({ category }: ImagePromptMaterial): boolean {
  return category === PHOTO_ROLE_NAMES.product_detail;
}
