import { SIMULATED_IMAGE } from '../../contract/images/single-image.ts';
import type { DraftAsset } from '../../contract/listings/drafts.ts';

/** The file name of an image that was made for a listing. */
const MADE_IMAGE = /^single-([0-9a-f]{4})[0-9a-f]{36}/;

/** What the seller reads in place of an image's file name. Several new images are told apart by their number. */
export function imageName(asset: Pick<DraftAsset, 'name'>): string {
  const [, digits] = MADE_IMAGE.exec(asset.name) ?? [];
  if (!digits) return asset.name;
  return `${isSimulated(asset) ? '模拟图片' : 'AI图片'}-${Number.parseInt(digits, 16) % 1000}`;
}

export function isSimulated({ name }: Pick<DraftAsset, 'name'>): boolean {
  return name.includes(SIMULATED_IMAGE);
}

/** Whether the seller may have paid for the image. */
export function isMadeByAI(asset: Pick<DraftAsset, 'name'>): boolean {
  return MADE_IMAGE.test(asset.name) && !isSimulated(asset);
}
