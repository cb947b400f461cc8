import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { IMAGE_FORMATS, type ImageFormat, imageFormat } from '../contract/images/formats.ts';
import type { ImageSize } from '../contract/images/sizes.ts';
import { LARGEST_IMAGE } from '../contract/limits.ts';
import { photoFault, sizeFault, UNREADABLE } from '../contract/products/photo-fault.ts';
import { readLimited } from './files.ts';
import { ImageError, nativeImage, type Picture } from './images.ts';
import { Refusal } from './refusal.ts';

/** A picture of the seller that can be used: it is whole, and everything here reads its format. */
export interface Photo {
  bytes: Buffer;
  format: ImageFormat;
  dimensions: ImageSize;
  /** Large enough for a preview. */
  small: Picture;
}

/** The fault follows the file's name in a sentence. It is the same for all files with this fault. */
export class UnusableFile extends Refusal {
  readonly fault: string;

  constructor(subject: string, fault: string) {
    super(subject + fault, { status: 400 });
    this.fault = fault;
  }
}

/** Models that look at pictures refuse those with more pixels. */
const MOST_PIXELS_FOR_MODELS = 36_000_000;
const SIZE_FOR_MODELS = { width: 4096, height: 4096 };

/** The longer side of a preview, in pixels. */
export const PREVIEW_SIZE = 480;

const FAULTS: Record<ImageError['reason'], string> = {
  'no-file': UNREADABLE,
  damaged: '不完整或已损坏，请重新保存后再添加',
  'too-large': '超过 2 亿像素，请缩小后再添加',
};

/**
 * Judges a picture by its bytes, whichever way it comes into the program. One that can't be used is refused with the reason
 * and the remedy; the subject is what this sentence calls it.
 */
export async function readPhoto(bytes: Buffer, subject = '图片'): Promise<Photo> {
  const fault = photoFault(bytes.length, bytes);
  const format = imageFormat(bytes);
  if (fault || !format) throw new UnusableFile(subject, fault);
  try {
    const dimensions = await nativeImage.size(bytes);
    const small = await nativeImage.decode(bytes, { width: PREVIEW_SIZE, height: PREVIEW_SIZE });
    return { bytes, format, dimensions, small };
  } catch (error) {
    throw error instanceof ImageError ? new UnusableFile(subject, FAULTS[error.reason]) : error;
  }
}

/** A photo as it is shown to a model: itself, or a JPEG of it when the model couldn't read it. */
export async function photoForModels(photo: Omit<Photo, 'small'>): Promise<{ bytes: Buffer; mime: string }> {
  const { bytes, format, dimensions } = photo;
  const isReadable =
    format !== IMAGE_FORMATS.bmp && dimensions.width * dimensions.height <= MOST_PIXELS_FOR_MODELS;
  if (isReadable) return { bytes, mime: format.mime };
  const copy = await nativeImage.decode(bytes, SIZE_FOR_MODELS);
  return { bytes: await copy.jpeg(95), mime: IMAGE_FORMATS.jpeg.mime };
}

/** The same for a file that the seller has chosen. */
export async function readPhotoFile(path: string): Promise<Photo> {
  const subject = `“${basename(path)}”`;
  return readPhoto(await readChosenFile(path, subject), subject);
}

/** Any file that the seller has chosen. None is larger than a photo may be. */
export async function readChosenFile(path: string, subject: string): Promise<Buffer> {
  const unreadable = () => {
    throw new UnusableFile(subject, UNREADABLE);
  };
  const { size } = await stat(path).then(found => (found.isFile() ? found : unreadable()), unreadable);
  if (sizeFault(size)) throw new UnusableFile(subject, sizeFault(size));
  return readLimited(path, LARGEST_IMAGE).catch(unreadable);
}
