import { open, readdir, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { imageFormat, otherPicture, PICTURE_EXTENSIONS } from '../../contract/images/formats.ts';
import { isSystemFile } from '../../contract/system-files.ts';
import { whenFree } from '../../platform/files.ts';
import type { Refusal } from '../../platform/refusal.ts';
import { refuse } from '../refusal.ts';

/** 2.jpg comes before 10.jpg. */
const NUMBERED = new Intl.Collator('zh-CN', { numeric: true });

export const CHINESE = /^\p{Script=Han}/u;

/** No product has as many files or folders. Somebody has chosen a whole disk, which would take minutes to read. */
const MOST_FILES = 5000;

/** Enough to know a picture. */
const START_BYTES = 12;

/** What lies directly in a folder, in the order of the names. */
export interface FolderContent {
  folder: string;
  /** Whether they can be used, only reading them shows. */
  images: string[];
  folders: string[];
  others: string[];
}

/** Undefined when there is no such folder. */
export async function readFolder(folder: string): Promise<FolderContent | undefined> {
  if (!(await isFolder(folder))) return undefined;
  const entries = await whenFree(folder, () => readdir(folder, { withFileTypes: true }));
  const content: FolderContent = { folder, images: [], folders: [], others: [] };
  for (const entry of entries.toSorted((a, b) => byName(a.name, b.name))) {
    if (isSystemFile(entry.name)) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) content.folders.push(path);
    else if (await isImage(path)) content.images.push(path);
    else content.others.push(path);
  }
  return content;
}

/** The same with all folders below it, outer ones first. */
export async function readFolders(folder: string): Promise<FolderContent[]> {
  const found: FolderContent[] = [];
  const places = [folder];
  let files = 0;
  for (const place of places) {
    const content = await readFolder(place);
    if (!content) continue;
    found.push(content);
    places.push(...content.folders);
    files += content.images.length + content.others.length;
    if (files > MOST_FILES || places.length > MOST_FILES)
      throw refuse('所选文件夹里的文件太多，请只选择一个商品的文件夹', 'too_many_files');
  }
  return found;
}

/** Chinese names come last, as in the window in which the seller looks at the folder. */
export function byName(one: string, other: string): number {
  return Number(CHINESE.test(one)) - Number(CHINESE.test(other)) || NUMBERED.compare(one, other);
}

export async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    found => found.isDirectory(),
    () => false,
  );
}

export function folderGone(folder: string): Refusal {
  return refuse(`文件夹“${basename(folder)}”已不在原处，请重新选择`, 'not_found');
}

/** Files get lost names on their way, so their first bytes count as well. A damaged picture is known by its name. */
export async function isImage(path: string): Promise<boolean> {
  if (PICTURE_EXTENSIONS.includes(extname(path).slice(1).toLowerCase())) return true;
  try {
    await using file = await open(path);
    const { buffer } = await file.read(Buffer.alloc(START_BYTES));
    return Boolean(imageFormat(buffer) ?? otherPicture(buffer));
  } catch {
    return false;
  }
}
