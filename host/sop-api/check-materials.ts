import { lstat, readdir, realpath } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { IMAGE_EXTENSIONS } from '../../contract/images/formats.ts';
import { LARGEST_IMAGE, LARGEST_IMAGE_MB, MOST_IMAGES } from '../../contract/limits.ts';
import { MATERIAL_FOLDERS } from '../../contract/listings/drafts.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import { currentDigest, type KnownDigests, writtenDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { materialsFolder, materialsRoot } from './materials-folder.ts';
import type { Service } from './service.ts';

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

/** The same for a product. Its certificates don't count, because the seller can change them in the draft at any time. */
export function productDigest(materials: readonly Material[]): string {
  return materialsDigest(materials.filter(({ path }) => !path.startsWith('资质/')));
}

/** Reads all images of a job's materials. Fails when the folder has any other file. */
export async function readMaterials(
  root: string,
  job: ListingJob,
  known?: KnownDigests,
): Promise<Material[]> {
  const folder = job.materials_directory ?? materialsFolder(root, job.code ?? '');
  const base = job.preparation ? root : materialsRoot(root);
  if (!folder.startsWith(join(base, sep))) throw refuse('商品目录不在项目的素材目录中');
  for (const place of [base, folder]) {
    const real = await realpath(place).catch(() => {
      throw refuse(`商品目录不存在：“${place}”`);
    });
    if (real !== place) throw refuse('商品目录不能为目录联接');
  }

  const paths = await listImages(folder);
  if (paths.length === 0) throw refuse(`资料目录需包含1至${MOST_IMAGES}张图片`, 400);
  const materials = await Promise.all(
    paths.map(async path => {
      const sha256 = await currentDigest(join(folder, path), known);
      if (!sha256) throw refuse(`图片在读取时发生变化，请重试：“${path}”`);
      return { path, sha256 };
    }),
  );
  return materials.toSorted((a, b) => ORDER.compare(a.path, b.path));
}

/** Fails at the first wrong file, so that a very large folder isn't read to its end. */
async function listImages(folder: string): Promise<string[]> {
  const found: string[] = [];
  const places = [''];
  for (const place of places) {
    for (const entry of await readdir(join(folder, place), { withFileTypes: true })) {
      const path = place + entry.name;
      if (entry.isSymbolicLink()) throw refuse(`资料目录不能包含链接：“${path}”`);
      if (entry.isDirectory()) {
        places.push(`${path}/`);
        continue;
      }
      if (!entry.isFile() || !IMAGE_PLACE.test(path))
        throw refuse(`资料目录中有不支持的文件：“${path}”`, 400);
      const { size } = await lstat(join(folder, path));
      if (size > LARGEST_IMAGE) throw refuse(`单张图片超过${LARGEST_IMAGE_MB}MB`, 400);
      found.push(path);
      if (found.length > MOST_IMAGES) throw refuse(`资料目录需包含1至${MOST_IMAGES}张图片`, 400);
    }
  }
  return found;
}

/** Fails when the materials have changed since their import. */
export async function requireMaterials(
  { root }: Service,
  job: ListingJob,
  known?: KnownDigests,
): Promise<void> {
  const digestOf = job.preparation ? productDigest : materialsDigest;
  const current = digestOf(await readMaterials(root, job, known));
  if (job.source_digest !== current) throw refuse('资料文件夹里的文件有变化，请重新导入资料');
}
