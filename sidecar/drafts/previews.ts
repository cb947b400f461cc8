import { readFile } from 'node:fs/promises';
import { replaceFile } from '../../platform/files.ts';
import { ImageError, nativeImage, type Picture } from '../../platform/images.ts';
import { refuse } from '../refusal.ts';
import { dataUrl, readStoredImage } from './image-files.ts';
import { queueImageWork } from './image-queue.ts';

/** The longer side of a preview, in pixels. */
const PREVIEW_SIZE = 480;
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
    try {
      if (isSmall(await nativeImage.size(image))) return dataUrl(image);
      const preview = await smallerPicture(await nativeImage.decode(image));
      // When the disk is full, the preview is made again the next time.
      await replaceFile(previewFile(path), preview).catch(() => {});
      return dataUrl(preview);
    } catch (error) {
      if (!(error instanceof ImageError)) throw error;
      throw refuse(`图片“${name}”无法显示，请替换它`, 'damaged_image');
    }
  });
}

export async function writePreview(path: string, picture: Picture): Promise<void> {
  if (!isSmall(picture)) await replaceFile(previewFile(path), await smallerPicture(picture));
}

/** A JPEG is much smaller than a PNG, but it can't be transparent. */
async function smallerPicture(picture: Picture): Promise<Buffer> {
  const { width, height } = picture;
  const scale = PREVIEW_SIZE / Math.max(width, height);
  const [shownWidth = 1, shownHeight] = [width, height].map(side => Math.max(1, Math.round(side * scale)));
  const preview = await picture.resize({ width: shownWidth, height: shownHeight });
  return (await isTransparent(preview)) ? preview.png() : preview.jpeg(QUALITY);
}

function isSmall({ width, height }: { width: number; height: number }): boolean {
  return Math.max(width, height) <= PREVIEW_SIZE;
}

async function isTransparent(picture: Picture): Promise<boolean> {
  const pixels = await picture.pixels();
  for (let alpha = 3; alpha < pixels.length; alpha += 4) {
    if (pixels[alpha] !== 255) return true;
  }
  return false;
}
