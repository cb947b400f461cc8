import { readFile } from 'node:fs/promises';
import { replaceFile } from '../../platform/files.ts';
import { type Photo, PREVIEW_SIZE, readPhoto } from '../../platform/photo.ts';
import { dataUrl, readStoredImage } from './image-files.ts';
import { queueImageWork } from './image-queue.ts';

const QUALITY = 80;

/** The file of an image's preview. Small images have none. The host serves previews to the page by this name. */
export function previewFile(path: string): string {
  return `${path}.preview.jpg`;
}

/** A small version of an image as a data URL, for pages that show a hundred images. */
export async function imagePreview(path: string, name: string): Promise<string> {
  const preview = await readFile(previewFile(path)).catch(() => undefined);
  if (preview) return dataUrl(preview);
  return queueImageWork(async () => {
    const image = await readStoredImage(path, name);
    const preview = await previewOf(await readPhoto(image, `图片“${name}”`));
    // When the disk is full, the preview is made again the next time.
    if (preview) await replaceFile(previewFile(path), preview).catch(() => {});
    return dataUrl(preview ?? image);
  });
}

export async function writePreview(path: string, photo: Photo): Promise<void> {
  const preview = await previewOf(photo);
  if (preview) await replaceFile(previewFile(path), preview);
}

/** Undefined for a small image. A JPEG is much smaller than a PNG, but it can't be transparent. */
async function previewOf({ dimensions, small }: Photo): Promise<Buffer | undefined> {
  if (Math.max(dimensions.width, dimensions.height) <= PREVIEW_SIZE) return undefined;
  return (await isTransparent(small)) ? small.png() : small.jpeg(QUALITY);
}

async function isTransparent(picture: Photo['small']): Promise<boolean> {
  const pixels = await picture.pixels();
  for (let alpha = 3; alpha < pixels.length; alpha += 4) {
    if (pixels[alpha] !== 255) return true;
  }
  return false;
}
