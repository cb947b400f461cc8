import { open, readdir, readFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { LARGEST_IMAGE, LARGEST_IMAGE_MB } from '../../../contract/limits.ts';
import type { HandedPhoto, PhotoPart } from '../../../contract/products/plan-start.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import {
  insideFolder,
  removeIfPresent,
  removeOld,
  renameSafely,
  replaceFile,
  whenFree,
} from '../../../platform/files.ts';
import { readPhoto } from '../../../platform/photo.ts';
import { refuse } from '../../../platform/refusal.ts';
import { thumbnailOf } from '../../../platform/thumbnails.ts';
import { uploadedBytes } from './photo-formats.ts';

/** Below the project root. Each new product has a folder in it, named by the request that starts it. */
const ENTRIES = 'runtime/sop-api/entries';
/** A product that was created has its own copies. */
const KEPT_MS = 7 * 24 * 60 * 60_000;

const cleared = new Set<string>();

/** Takes a photo of a product that doesn't exist yet. Only what can be drawn is kept. */
export async function takePhotoPart(root: string, part: PhotoPart): Promise<HandedPhoto | null> {
  const { request_id, ref_key, offset, isLast } = part;
  const folder = entryFolder(root, request_id);
  const bytes = uploadedBytes(part.data);
  if (!isKey(ref_key) || !bytes || !(offset >= 0)) throw refuse('图片没有传完整，请重新添加', 400);
  if (offset + bytes.length > LARGEST_IMAGE) throw refuse(`图片超过 ${LARGEST_IMAGE_MB} MB，请换一张`, 400);
  if (!cleared.has(root)) {
    cleared.add(root);
    await removeOld(join(root, ENTRIES), KEPT_MS);
  }

  const unfinished = insideFolder(folder, `${ref_key}.part`);
  if (offset === 0) await replaceFile(unfinished, bytes);
  else await addTo(unfinished, bytes, offset);
  if (!isLast) return null;
  try {
    return await keep(unfinished, folder);
  } catch (error) {
    await removeIfPresent(unfinished);
    throw error;
  }
}

async function addTo(path: string, bytes: Buffer, offset: number): Promise<void> {
  await using file = await whenFree(path, () => open(path, 'r+'));
  await file.write(bytes, 0, bytes.length, offset);
}

async function keep(unfinished: string, folder: string): Promise<HandedPhoto> {
  const { bytes, format, dimensions, small } = await readPhoto(await readFile(unfinished));
  const sha256 = bytesDigest(bytes);
  // Photos from the web are often named like another format. What they hold counts.
  const path = insideFolder(folder, `${sha256}.${format.extensions[0]}`);
  await renameSafely(unfinished, path);
  return { sha256, dimensions, preview: await thumbnailOf(small), path };
}

/** Where a photo is that was handed over before. */
export async function handedPhotoPath(root: string, request_id: string, sha256: string): Promise<string> {
  const folder = entryFolder(root, request_id);
  const names = await readdir(folder).catch(() => []);
  const name = names.find(name => parse(name).name === sha256);
  if (!name) throw refuse('这张照片已经不在软件里，请删除它，再添加一次', 400);
  return insideFolder(folder, name);
}

/** The folder for the photos of a new product. */
export function entryFolder(root: string, request_id: unknown): string {
  if (!isKey(request_id)) throw refuse('本次商品请求标识无效，请重新打开表单', 400);
  return insideFolder(root, ENTRIES, request_id);
}

function isKey(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{1,80}$/.test(value);
}
