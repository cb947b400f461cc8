import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ListedOneclickImage } from '../../../contract/images/oneclick-adoption.ts';
import { SQUARE } from '../../../contract/images/sizes.ts';
import type { SelectedImage } from '../../../images/oneclick/index.ts';
import { bytesDigest, currentDigest, readUnchanged } from '../../../platform/digest.ts';
import { isBelow, replaceFile } from '../../../platform/files.ts';
import { nativeImage } from '../../../platform/images.ts';
import { refuse } from '../../../platform/refusal.ts';

/** Copies of accepted images on their way into a listing, in a folder for each set. */
const FOLDER = 'runtime/image-oneclick/adopted';

export function copyPath(root: string, set_id: string, { name }: Pick<ListedOneclickImage, 'name'>): string {
  return join(root, FOLDER, set_id, name);
}

/** Copies the images of a set in the size that stores want. `earlier` are the copies of an attempt that was cut off. */
export async function copyForListing(
  root: string,
  set_id: string,
  images: SelectedImage[],
  earlier: ListedOneclickImage[],
): Promise<ListedOneclickImage[]> {
  const copies: ListedOneclickImage[] = [];
  // One after the other, because a decoded picture needs much memory.
  for (const image of images) {
    const known = earlier.find(({ source_sha256 }) => source_sha256 === image.sha256);
    // The listing may have this one already, and a newer version of the program could draw it otherwise.
    const isThere = known && (await currentDigest(copyPath(root, set_id, known))) === known.sha256;
    copies.push(isThere ? known : await copyImage(root, set_id, image));
  }
  return copies;
}

/** The listing has files of its own. */
export async function removeCopies(root: string, set_id: string): Promise<void> {
  await rm(join(root, FOLDER, set_id), { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
}

async function copyImage(
  root: string,
  set_id: string,
  { order, image_path, sha256 }: SelectedImage,
): Promise<ListedOneclickImage> {
  const bytes = (await isBelow(root, image_path)) && (await readUnchanged(image_path, sha256));
  if (!bytes) throw refuse(`第 ${order} 张图片的文件被改动或删除了，请不要这张，或重做这张`);
  const picture = await nativeImage.decode(bytes);
  const { width, height } = picture;
  if (width !== height) throw refuse(`第 ${order} 张图片不是正方形，请重做这张`);
  const copy = await (await picture.resize(SQUARE)).png();
  // A redone image gets a name of its own.
  const name = `一键主图-${String(order).padStart(2, '0')}-${sha256.slice(0, 8)}.png`;
  await replaceFile(copyPath(root, set_id, { name }), copy);
  return { name, sha256: bytesDigest(copy), source_sha256: sha256 };
}
