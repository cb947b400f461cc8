import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { LARGEST_IMAGE } from '../contract/drafts.ts';
import { type ImageFormat, imageFormat } from '../contract/image-formats.ts';
import { photoFault, sizeFault } from '../contract/photo-fault.ts';
import { readLimited } from './files.ts';
import { ImageError, type ImageSize, nativeImage, type Picture } from './images.ts';
import { refuse } from './refusal.ts';

/** A picture of the seller that can be used: it is whole, and everything here reads its format. */
export interface Photo {
  bytes: Buffer;
  format: ImageFormat;
  dimensions: ImageSize;
  /** Large enough for a preview. */
  small: Picture;
}

/** The longer side of a preview, in pixels. */
export const PREVIEW_SIZE = 480;

const FAULTS: Record<ImageError['reason'], string> = {
  'no-file': '无法读取，请确认文件仍在原处',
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
  if (fault || !format) throw refuse(subject + fault, 400);
  try {
    const dimensions = await nativeImage.size(bytes);
    const small = await nativeImage.decode(bytes, { width: PREVIEW_SIZE, height: PREVIEW_SIZE });
    return { bytes, format, dimensions, small };
  } catch (error) {
    throw error instanceof ImageError ? refuse(subject + FAULTS[error.reason], 400) : error;
  }
}

/** The same for a file that the seller has chosen. */
export async function readPhotoFile(path: string): Promise<Photo> {
  const subject = `“${basename(path)}”`;
  const unreadable = () => {
    throw refuse(subject + FAULTS['no-file'], 400);
  };
  const { size } = await stat(path).catch(unreadable);
  if (sizeFault(size)) throw refuse(subject + sizeFault(size), 400);
  return readPhoto(await readLimited(path, LARGEST_IMAGE).catch(unreadable), subject);
}
