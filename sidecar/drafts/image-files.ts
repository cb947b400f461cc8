import { randomUUID } from 'node:crypto';
import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { type DraftAsset, IMAGE_EXTENSIONS } from '../../contract/drafts.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { readLimited, replaceFile } from '../../platform/files.ts';
import { Refusal } from '../refusal.ts';

/** An image in a draft's folder, under a name that no other image ever had. */
export type ImageCopy = Pick<DraftAsset, 'name' | 'file' | 'sha256'>;

/** How a file of each format begins, after so many bytes. */
const FORMATS = [
  { extension: 'png', mime: 'image/png', mark: '\x89PNG\r\n\x1a\n', at: 0 },
  { extension: 'jpg', mime: 'image/jpeg', mark: '\xff\xd8\xff', at: 0 },
  { extension: 'webp', mime: 'image/webp', mark: 'WEBP', at: 8 },
  { extension: 'bmp', mime: 'image/bmp', mark: 'BM', at: 0 },
];

const LARGEST_IMAGE = 256 * 1024 * 1024;

/** As a seller counts: 2.jpg stands before 10.jpg. */
const ORDER = new Intl.Collator('zh-CN', { numeric: true });

export function imageFolder(root: string, draftId: string): string {
  return join(root, 'runtime/task-builder', draftId);
}

/** The images that lie directly in a folder, or nothing when there is no such folder. */
export async function imagesIn(folder: string): Promise<string[] | undefined> {
  if (!(await isFolder(folder))) return undefined;
  const entries = await readdir(folder, { withFileTypes: true });
  return entries
    .filter(entry => entry.isFile() && isImageName(entry.name))
    .map(({ name }) => name)
    .sort(ORDER.compare)
    .map(name => join(folder, name));
}

/**
 * Copies images into a folder and lets `take` enter them. When one of them is no image, or `take` fails, the copies
 * go again. Images that were there before always stay: a draft may still be read at its last revision.
 */
export async function copyImages<R>(
  paths: string[],
  folder: string,
  take: (copies: ImageCopy[]) => R,
): Promise<R> {
  const copies: ImageCopy[] = [];
  try {
    for (const path of paths) copies.push(await copyImage(path, folder));
    return take(copies);
  } catch (error) {
    await Promise.all(copies.map(({ file }) => rm(join(folder, file), { force: true })));
    throw error;
  }
}

export async function imageDataUrl(path: string, name: string): Promise<string> {
  const bytes = await readFile(path).catch(() => {
    throw new Refusal(`图片“${name}”的文件已不在本机`, 'not_found');
  });
  return `data:${formatOf(bytes)?.mime};base64,${bytes.toString('base64')}`;
}

async function copyImage(path: string, folder: string): Promise<ImageCopy> {
  const name = basename(path);
  const bytes = await readLimited(path, LARGEST_IMAGE).catch(() => {
    throw new Refusal(`图片“${name}”无法读取`, 'unreadable_image');
  });
  const format = formatOf(bytes);
  if (!format) throw new Refusal(`“${name}”不是支持的图片，请换一张`, 'no_image');
  const file = `${randomUUID()}.${format.extension}`;
  await replaceFile(join(folder, file), bytes);
  return { name, file, sha256: bytesDigest(bytes) };
}

function formatOf(bytes: Buffer) {
  const start = bytes.toString('latin1', 0, 12);
  return FORMATS.find(({ mark, at }) => start.startsWith(mark, at));
}

function isImageName(name: string): boolean {
  const extension = extname(name).slice(1).toLowerCase();
  return IMAGE_EXTENSIONS.some(known => known === extension);
}

async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    found => found.isDirectory(),
    () => false,
  );
}
