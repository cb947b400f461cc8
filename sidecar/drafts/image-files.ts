import { readdir, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { DRAFT_IMAGES } from '../../contract/drafts.ts';
import { IMAGE_EXTENSIONS, imageFormat } from '../../contract/image-formats.ts';
import { readIfPresent } from '../../platform/files.ts';
import { refuse } from '../refusal.ts';

/** 2.jpg comes before 10.jpg. */
const ORDER = new Intl.Collator('zh-CN', { numeric: true });

export function imageFolder(root: string, draftId: string): string {
  return join(root, DRAFT_IMAGES, draftId);
}

/** The images directly in a folder, or undefined when there is no such folder. */
export async function imagesIn(folder: string): Promise<string[] | undefined> {
  if (!(await isFolder(folder))) return undefined;
  const entries = await readdir(folder, { withFileTypes: true });
  return entries
    .filter(entry => entry.isFile() && isImageName(entry.name))
    .map(({ name }) => name)
    .sort(ORDER.compare)
    .map(name => join(folder, name));
}

export async function readStoredImage(path: string, name = basename(path)): Promise<Buffer> {
  const image = await readIfPresent(path);
  if (!image) throw refuse(`图片“${name}”的文件已不在本机，请替换或停用它`, 'not_found');
  return image;
}

export function dataUrl(bytes: Buffer): string {
  return `data:${imageFormat(bytes)?.mime};base64,${bytes.toString('base64')}`;
}

/** Hidden files don't count: some systems add a "._1.jpg" to each "1.jpg". */
function isImageName(name: string): boolean {
  if (name.startsWith('.')) return false;
  return IMAGE_EXTENSIONS.includes(extname(name).slice(1).toLowerCase());
}

async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    found => found.isDirectory(),
    () => false,
  );
}
