import { lstat, readdir, realpath } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import { LARGEST_IMAGE, MATERIAL_FOLDERS, MOST_IMAGES } from '../../contract/drafts.ts';
import { IMAGE_EXTENSIONS } from '../../contract/image-formats.ts';
import type { ListingJob } from '../../contract/jobs.ts';
import { fileDigests, writtenDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { materialsFolder, materialsRoot } from './materials-folder.ts';

/** An image in a job's materials folder. */
export interface Material {
  /** The path below the folder, with "/". */
  path: string;
  sha256: string;
}

const IMAGE_PLACE = new RegExp(
  `^(${Object.keys(MATERIAL_FOLDERS).join('|')})/[^/]+\\.(${IMAGE_EXTENSIONS.join('|')})$`,
  'i',
);
/** The same order on every machine: the digest of the list depends on it. */
const ORDER = new Intl.Collator('zh-CN');

export function materialsDigest(materials: readonly Material[]): string {
  const entries = materials.map(({ path, sha256 }) => ({ path, sha256 }));
  return writtenDigest(entries.toSorted((a, b) => ORDER.compare(a.path, b.path)));
}

/** The digests of files that were read before, by path. `file` is the result of `identify` at that time. */
export type KnownDigests = Map<string, { file: string; sha256: string }>;

/** Reads all images of a job's materials. Fails when the folder has any other file. */
export async function readMaterials(
  root: string,
  job: ListingJob,
  known: KnownDigests = new Map(),
): Promise<Material[]> {
  const folder = job.materials_directory ?? materialsFolder(root, job.code ?? '');
  const base = job.preparation ? root : materialsRoot(root);
  if (!folder.startsWith(join(base, sep))) throw refuse('商品目录不在项目的素材目录中');
  for (const place of [base, folder]) {
    const real = await realpath(place).catch(() => {
      throw refuse(`商品目录不存在：${place}`);
    });
    if (real !== place) throw refuse('商品目录不能为目录联接');
  }

  const paths = await listImages(folder);
  if (paths.length === 0) throw refuse('资料目录需包含1至250张图片', 400);
  const digests = await digestImages(
    paths.map(path => join(folder, path)),
    known,
  );
  const materials = paths.map((path, index) => ({ path, sha256: digests[index] ?? '' }));
  return materials.toSorted((a, b) => ORDER.compare(a.path, b.path));
}

/** Fails at the first wrong file, so that a very large folder isn't read to its end. */
async function listImages(folder: string): Promise<string[]> {
  const found: string[] = [];
  const places = [''];
  for (const place of places) {
    for (const entry of await readdir(join(folder, place), { withFileTypes: true })) {
      const path = place + entry.name;
      if (entry.isSymbolicLink()) throw refuse(`资料目录不能包含链接：${path}`);
      if (entry.isDirectory()) {
        places.push(`${path}/`);
        continue;
      }
      if (!entry.isFile() || !IMAGE_PLACE.test(path)) throw refuse(`资料目录中有不支持的文件：${path}`, 400);
      found.push(path);
      if (found.length > MOST_IMAGES) throw refuse('资料目录需包含1至250张图片', 400);
    }
  }
  return found;
}

/** The digests of image files. Fails when a file changes while it is read. */
export async function digestImages(paths: string[], known: KnownDigests = new Map()): Promise<string[]> {
  const found = new Map(await Promise.all(paths.map(async path => [path, await identify(path)] as const)));
  const unread = paths.filter(path => known.get(path)?.file !== found.get(path));
  const digests = unread.length > 0 ? await fileDigests(unread).catch(() => []) : [];
  for (const [index, path] of unread.entries()) {
    const file = await identify(path);
    const sha256 = digests[index];
    if (!sha256 || file !== found.get(path)) throw refuse(`图片在读取时发生变化，请重试：${basename(path)}`);
    known.set(path, { file, sha256 });
  }
  return paths.map(path => known.get(path)?.sha256 ?? '');
}

/** A text that changes when the file changes. */
async function identify(path: string): Promise<string> {
  const file = await lstat(path, { bigint: true }).catch(() => null);
  if (!file?.isFile()) throw refuse(`图片无法读取：${basename(path)}`);
  if (file.size > LARGEST_IMAGE) throw refuse('单张图片超过20MB', 400);
  const { ino, size, mtimeNs, ctimeNs } = file;
  return [ino, size, mtimeNs, ctimeNs].join(':');
}
