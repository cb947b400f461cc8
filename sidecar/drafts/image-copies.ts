import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { type DraftAsset, MOST_IMAGES } from '../../contract/drafts.ts';
import { imageFormat } from '../../contract/image-formats.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { isDiskFull } from '../../platform/failure.ts';
import { replaceFile } from '../../platform/files.ts';
import { type Photo, readPhotoFile } from '../../platform/photo.ts';
import { refuse } from '../refusal.ts';
import { readStoredImage } from './image-files.ts';
import { queueImageWork } from './image-queue.ts';
import { previewFile, writePreview } from './previews.ts';

/** An image in a draft's folder. No other image ever gets the same file name. */
export type ImageCopy = Pick<DraftAsset, 'name' | 'file' | 'sha256'>;

/** An image that belongs to a draft already has its preview. */
type FoundImage = Photo | Pick<Photo, 'bytes'>;

/** Copies the seller's images into a draft's folder. `save` then adds them to the draft: all of them, or none. */
export function importImages<R>(
  paths: string[],
  folder: string,
  save: (copies: ImageCopy[]) => R,
): Promise<R> {
  if (paths.length > MOST_IMAGES)
    throw refuse(`一次最多添加${MOST_IMAGES}张图片，现在有${paths.length}张，请分批添加`, 'too_many_images');
  return copyFiles(paths, readPhotoFile, folder, save);
}

/** The same for images that already belong to a draft. */
export function copyImages<R>(paths: string[], folder: string, save: (copies: ImageCopy[]) => R): Promise<R> {
  return copyFiles(paths, async path => ({ bytes: await readStoredImage(path) }), folder, save);
}

/** Removes the copies again when one of the images is refused, or when `save` fails. Earlier images always stay. */
async function copyFiles<R>(
  paths: string[],
  read: (path: string) => Promise<FoundImage>,
  folder: string,
  save: (copies: ImageCopy[]) => R,
): Promise<R> {
  const written: string[] = [];
  let refused = false;
  const copy = async (path: string): Promise<ImageCopy | undefined> => {
    if (refused) return undefined;
    try {
      const image = await read(path);
      const { bytes } = image;
      const file = `${randomUUID()}.${imageFormat(bytes)?.extensions[0]}`;
      const target = join(folder, file);
      written.push(target);
      await replaceFile(target, bytes).catch(unwritable);
      if ('small' in image) await writePreview(target, image).catch(unwritable);
      return { name: basename(path), file, sha256: bytesDigest(bytes) };
    } catch (error) {
      refused = true;
      throw error;
    }
  };
  // When one image is refused, others are still being written. They can be removed only after that.
  const copies = paths.map(path => queueImageWork(() => copy(path)));
  await Promise.allSettled(copies);
  try {
    return save((await Promise.all(copies)).filter(found => found !== undefined));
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
