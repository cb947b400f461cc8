import { LARGEST_PHOTOS, LARGEST_PHOTOS_MB, MOST_PHOTOS } from '../../../../contract/limits.ts';
import { photoFault, UNREADABLE } from '../../../../contract/products/photo-fault.ts';
import type { HandedPhoto } from '../../../../contract/products/plan-start.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { readBase64 } from '../read-file.ts';

/** An image that the seller has chosen. */
export interface ChosenImage {
  name: string;
  /** In bytes. */
  size: number;
  /** A part of it, in Base64. */
  read(from: number, to: number): Promise<string>;
}

/** In bytes. Base64 has four characters for three of them. Larger parts would hold up what the seller does meanwhile. */
const PART = 3 * 150_000;

const FOLDER = '是文件夹，请打开它，再选择里面的照片';
const NOT_ADDED = '刚才选的没有添加。请少选几张，其余的可以在创建后添加';

export function fromFile(file: File): ChosenImage {
  const { name, size } = file;
  return { name, size, read: (from, to) => readBase64(file.slice(from, to), name) };
}

/** An image that came with the product, in Base64. */
export function fromText(name: string, data: string): ChosenImage {
  const size = (data.length * 3) / 4 - (/=*$/.exec(data)?.[0].length ?? 0);
  return { name, size, read: async (from, to) => data.slice((from / 3) * 4, Math.ceil(to / 3) * 4) };
}

/** Why a file can't be taken, as it follows the file's name. Empty when it can. */
export async function faultOf({ name, size, read }: ChosenImage): Promise<string> {
  const start = await read(0, 12)
    .then(atob)
    .catch(() => null);
  // A folder that was dropped looks like a file that has gone.
  if (start === null) return /\.[a-z]{3,4}$/i.test(name) ? UNREADABLE : FOLDER;
  return photoFault(
    size,
    Uint8Array.from(start, character => character.charCodeAt(0)),
  );
}

/** Why the photos can't all be taken. Empty when they can. */
export function refusalOfAll(photos: readonly { size: number }[]): string {
  if (photos.length > MOST_PHOTOS) return `本次最多${MOST_PHOTOS}张参考图片，${NOT_ADDED}`;
  const size = photos.reduce((sum, photo) => sum + photo.size, 0);
  return size > LARGEST_PHOTOS ? `全部照片合计不能超过 ${LARGEST_PHOTOS_MB} MB，${NOT_ADDED}` : '';
}

/** Gives an image to the host, part by part. Null when it isn't wanted any more. */
export async function handOver(
  { size, read }: ChosenImage,
  product: { request_id: string; ref_key: string },
  isWanted: () => boolean,
): Promise<HandedPhoto | null> {
  for (let offset = 0; ; offset += PART) {
    const end = offset + PART;
    const data = await read(offset, end);
    if (!isWanted()) return null;
    const part = { ...product, offset, data, isLast: end >= size };
    const handed = await invokeInBackground('sop.product_photo', part);
    if (part.isLast) return handed;
  }
}
