import { readFile } from 'node:fs/promises';
import { replaceFile } from '../../platform/files.ts';
import { ImageError, nativeImage, type Picture } from '../../platform/images.ts';
import { Refusal } from '../refusal.ts';
import { inDecodingTurn } from './decoding.ts';
import { dataUrl, readKeptImage } from './image-files.ts';

/** Pixels on the longer side. */
const PREVIEW = 480;
const QUALITY = 80;

/** Where an image has its preview, unless it is small enough itself. By this name it is served to the page. */
export function previewFile(path: string): string {
  return `${path}.preview.jpg`;
}

/** An image small enough for a page that shows a hundred of them, as a data URL. */
export async function imagePreview(path: string, name: string): Promise<string> {
  const preview = await readFile(previewFile(path)).catch(() => undefined);
  if (preview) return dataUrl(preview);
  return inDecodingTurn(async () => {
    const image = await readKeptImage(path, name);
    try {
      if (isSmall(await nativeImage.size(image))) return dataUrl(image);
      const preview = await smallerPicture(await nativeImage.decode(image));
      // Without room for it on the disk, it is made anew the next time.
      await replaceFile(previewFile(path), preview).catch(() => {});
      return dataUrl(preview);
    } catch (error) {
      if (!(error instanceof ImageError)) throw error;
      throw new Refusal(`图片“${name}”无法显示，请替换它`, 'damaged_image');
    }
  });
}

export async function writePreview(path: string, picture: Picture): Promise<void> {
  if (!isSmall(picture)) await replaceFile(previewFile(path), await smallerPicture(picture));
}

/** A JPEG is far smaller than a PNG, but knows no transparency. */
async function smallerPicture(picture: Picture): Promise<Buffer> {
  const { width, height } = picture;
  const scale = PREVIEW / Math.max(width, height);
  const [shownWidth = 1, shownHeight] = [width, height].map(side => Math.max(1, Math.round(side * scale)));
  const preview = await picture.resize({ width: shownWidth, height: shownHeight });
  return (await isTransparent(preview)) ? preview.png() : preview.jpeg(QUALITY);
}

function isSmall({ width, height }: { width: number; height: number }): boolean {
  return Math.max(width, height) <= PREVIEW;
}

async function isTransparent(picture: Picture): Promise<boolean> {
  const pixels = await picture.pixels();
  for (let alpha = 3; alpha < pixels.length; alpha += 4) {
    if (pixels[alpha] !== 255) return true;
  }
  return false;
}
