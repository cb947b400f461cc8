import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { imageFormat } from '../../contract/images/formats.ts';
import { MOST_IMAGES } from '../../contract/limits.ts';
import type { AssetCategory, Draft, DraftAsset, DraftWithImages } from '../../contract/listings/drafts.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { isDiskFull } from '../../platform/failure.ts';
import { readIfPresent, replaceFile } from '../../platform/files.ts';
import { type Photo, readPhotoFile, UnusableFile } from '../../platform/photo.ts';
import { refuse } from '../refusal.ts';
import { faultsOf } from './files-left-out.ts';
import { folderGone, isFolder } from './folder-contents.ts';
import { queueImageWork } from './image-queue.ts';
import { previewFile, writePreview } from './previews.ts';

/** An image in a draft's folder. No other image ever gets the same file name. */
type ImageCopy = Pick<DraftAsset, 'name' | 'file' | 'sha256'>;

/** An image that belongs to a draft already has its preview. */
type FoundImage = Photo | Pick<Photo, 'bytes'>;

/** What the seller, or another part of the program, has chosen for a draft. */
export interface ChosenImages {
  images: { path: string; category: AssetCategory }[];
  /** Leaves out images that can't be used. Otherwise, one of them refuses all. */
  usable_only: boolean | undefined;
  /** What else the seller reads about their files. */
  notes: string[];
  /** Images that aren't copied again, when the seller adds a folder once more after saving one of its images anew. */
  present?: DraftAsset[];
}

/** Copies images into a draft's folder. `save` then adds them to the draft: all that can be used, or none. */
export async function importImages(
  { images, usable_only, notes, present = [] }: ChosenImages,
  folder: string,
  save: (added: Omit<DraftAsset, 'id'>[]) => Draft,
): Promise<DraftWithImages> {
  if (images.length > MOST_IMAGES)
    throw refuse(
      `一次最多添加 ${MOST_IMAGES} 张图片，现在有 ${images.length} 张。请只留下要用的，再选择一次`,
      'too_many_images',
    );
  const paths = images.map(({ path }) => path);
  const faults = new Map<string, string>();
  const read = async (path: string) => {
    try {
      const photo = await readPhotoFile(path);
      const namesakes = present.filter(({ name }) => name === basename(path));
      return namesakes.some(({ sha256 }) => sha256 === bytesDigest(photo.bytes)) ? undefined : photo;
    } catch (error) {
      if (!(error instanceof UnusableFile)) throw error;
      if (!(await isFolder(dirname(path)))) throw folderGone(dirname(path));
      faults.set(path, error.fault);
      return undefined;
    }
  };
  return copyFiles(paths, read, folder, (copies): DraftWithImages => {
    const added = images.flatMap(({ category }, index) => {
      const copy = copies[index];
      return copy ? [{ category, ...copy }] : [];
    });
    const reasons = faultsOf(paths, faults);
    if (added.length === 0 || (reasons.length > 0 && !usable_only))
      throw refuse(reasons.join('；') || '这些图片都已经添加过了', 'no_new_images');
    const draft = save(added);
    return usable_only ? { ...draft, left_out: [...reasons, ...notes] } : draft;
  });
}

/** The same for images that already belong to a draft. Those whose files are missing are left out. */
export function copyImages<R>(
  paths: string[],
  folder: string,
  save: (copies: (ImageCopy | undefined)[]) => R,
): Promise<R> {
  const read = async (path: string) => {
    const bytes = await readIfPresent(path);
    return bytes && { bytes };
  };
  return copyFiles(paths, read, folder, save);
}

/**
 * An image that `read` doesn't give is left out. Removes the copies again when it fails, or when `save` does. Earlier images
 * always stay.
 */
export async function copyFiles<R>(
  paths: string[],
  read: (path: string) => Promise<FoundImage | undefined>,
  folder: string,
  save: (copies: (ImageCopy | undefined)[]) => R,
  queue = queueImageWork,
): Promise<R> {
  const written: string[] = [];
  let failed = false;
  const copy = async (path: string): Promise<ImageCopy | undefined> => {
    if (failed) return undefined;
    try {
      const image = await read(path);
      if (!image) return undefined;
      const { bytes } = image;
      const file = `${randomUUID()}.${imageFormat(bytes)?.extensions[0]}`;
      const target = join(folder, file);
      written.push(target);
      await replaceFile(target, bytes).catch(unwritable);
      if ('small' in image) await writePreview(target, image).catch(unwritable);
      return { name: basename(path), file, sha256: bytesDigest(bytes) };
    } catch (error) {
      failed = true;
      throw error;
    }
  };
  // When one copy fails, others are still being written. They can be removed only after that.
  const copies = paths.map(path => queue(() => copy(path)));
  await Promise.allSettled(copies);
  try {
    return save(await Promise.all(copies));
  } catch (error) {
    const files = written.flatMap(file => [file, previewFile(file)]);
    // A file that another program has open stays. The next start removes it.
    await Promise.all(files.map(file => rm(file, { force: true }).catch(() => {})));
    throw error;
  }
}

function unwritable(error: unknown): never {
  if (isDiskFull(error)) throw error;
  throw refuse('磁盘不能写入，图片没有添加', 'unwritable');
}
