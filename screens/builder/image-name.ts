import type { DraftAsset } from '../../contract/drafts.ts';

/** The file name of an image that was made for a listing. */
const MADE_IMAGE = /^single-([0-9a-f]{4})[0-9a-f]{36}/;

/** What the seller reads in place of an image's file name. Several new images are told apart by their number. */
export function imageName({ name }: Pick<DraftAsset, 'name'>): string {
  const [, digits] = MADE_IMAGE.exec(name) ?? [];
  return digits ? `AI图片-${Number.parseInt(digits, 16) % 1000}` : name;
}
