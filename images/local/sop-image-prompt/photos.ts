import { extname } from 'node:path';
import { PHOTO_ROLE_NAMES } from '../../../contract/attachments.ts';
import type { ImagePromptMaterial } from './materials.ts';
import type { ToldSku } from './told-product.ts';

/** Pictures that hold texts, such as a photographed table. Nobody can draw a product from them. */
const WRITTEN = /表|说明|截图|参数|资料|尺寸|清单|证书|报告/;
/** Sellers call the photo of the whole product so. */
const WHOLE = /正面|整体|整件|全貌|全景|全图|主图/;
/** How something was photographed, and not what. */
const VIEW = /的?(?:细节|特写|近景|局部)(?:图|照片?)?$/;
/** Cameras and programs name files so. */
const SAYS_NOTHING = /^(?:img|image|dsc|photo|pic|微信图片|照片|图片|商品|产品|主图|素材|副本|未标题)$/i;

/** The photos of the product itself. The first one shows best what it is, whatever its place in the list. */
export function productPhotos(materials: ImagePromptMaterial[]): ImagePromptMaterial[] {
  const photos = materials.filter(({ shows_product }) => shows_product);
  const drawable = photos.filter(({ name }) => !WRITTEN.test(name));
  const shown = drawable.length > 0 ? drawable : photos;
  const general = shown.filter(({ sku_ids }) => sku_ids.length === 0);
  const isMain = ({ category }: ImagePromptMaterial) => category === PHOTO_ROLE_NAMES.product_primary;
  const main =
    general.find(isMain) ??
    // Without a photo of them all, that of some SKUs still shows the whole product. Its back or a detail doesn't.
    shown.find(isMain) ??
    general.find(({ name }) => WHOLE.test(name)) ??
    general[0] ??
    shown[0];
  return main ? [main, ...shown.filter(photo => photo !== main)] : [];
}

/** Those of the product as the main photo shows it. Other ones show SKUs of other colours. */
export function generalPhotos(photos: ImagePromptMaterial[]): ImagePromptMaterial[] {
  const shown = String(photos[0]?.sku_ids);
  return photos.filter(({ sku_ids }) => sku_ids.length === 0 || String(sku_ids) === shown);
}

/** Those that the seller has named after what an image says. */
export function photosNamedIn(text: string, photos: ImagePromptMaterial[]): ImagePromptMaterial[] {
  return generalPhotos(photos).filter(photo => isNamedIn(text, photo));
}

export function isDetail({ category }: ImagePromptMaterial): boolean {
  return category === PHOTO_ROLE_NAMES.product_detail;
}

/** Those that show this SKU, and not the product in general. */
export function ownPhotos({ id, code, name }: ToldSku, photos: ImagePromptMaterial[]): ImagePromptMaterial[] {
  const shown = photos.filter(({ sku_ids }) => sku_ids.includes(id));
  return shown.length > 0 ? shown : photos.filter(photo => isNamedIn(`${code} ${name}`, photo));
}

/** "提手.jpg" and "提手和底板细节.jpg" in "提手可折叠". */
function isNamedIn(text: string, { name }: ImagePromptMaterial): boolean {
  return name
    .slice(0, name.length - extname(name).length)
    .split(/[^\p{L}\p{N}]+|[和与]/u)
    .map(word => word.replace(VIEW, ''))
    .some(word => word.length > 1 && !/^\d+$/.test(word) && !SAYS_NOTHING.test(word) && text.includes(word));
}
