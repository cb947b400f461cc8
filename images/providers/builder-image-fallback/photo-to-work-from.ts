/*
 * Picks the listing's first main image as the reference for a new one, and refuses when there is
 * none or its path is invalid.
 */
import { join } from 'node:path';
import { NO_MAIN_IMAGE } from '../../../contract/images/single-image.ts';
import { DRAFT_IMAGES, type Draft } from '../../../contract/listings/drafts.ts';
import { insideFolder } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { Reference } from '../multi-link-image-provider/order-types.ts';

export function mainPhoto(root: string, { id, assets }: Draft): Reference {
  const photo = assets.find(({ category }) => category === 'main');
  if (!photo) throw refuse(NO_MAIN_IMAGE);
  try {
    // Checked in two steps: the draft's folder must lie inside the images folder, and the photo
    // inside that draft's folder.
    const folder = insideFolder(join(root, DRAFT_IMAGES), id);
    return { asset_id: photo.id, path: insideFolder(folder, photo.file), sha256: photo.sha256 };
  } catch (cause) {
    throw Object.assign(refuse('商品图片路径无效'), { cause });
  }
}
