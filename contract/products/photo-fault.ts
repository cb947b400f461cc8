import { beginsWith, imageFormat, otherPicture } from '../images/formats.ts';
import { LARGEST_IMAGE, LARGEST_IMAGE_MB } from '../limits.ts';

/** The fault of a file that was moved or removed before it was read. */
export const UNREADABLE = '无法读取，请确认文件仍在原处';

const NO_PICTURE = '不是图片，或者已损坏，请换一张';
const PACKED = '是压缩包或文档，请取出里面的图片再添加';

/** What sellers also take for photos, by how it begins. A Word or Excel file is a packed folder. */
const OTHER_FILES: readonly [start: string, fault: string][] = [
  ['PK\x03\x04', PACKED],
  ['Rar!', PACKED],
  ["7z\xbc\xaf'", PACKED],
  ['%PDF', PACKED],
  ['????ftyp', '是视频，请换成图片'],
];

/**
 * Why a file can't be used as a photo, as it follows the file's name in a sentence. Empty when its first bytes are those of
 * a photo. Whether the rest is whole, only decoding shows.
 */
export function photoFault(size: number, start: Uint8Array): string {
  const fault = sizeFault(size);
  if (fault || imageFormat(start)) return fault;
  const other = otherPicture(start);
  if (other) return `是 ${other} 图片，请另存为 JPG 后再添加`;
  return OTHER_FILES.find(([beginning]) => beginsWith(start, beginning))?.[1] ?? NO_PICTURE;
}

/** The same for the size alone, in bytes. */
export function sizeFault(size: number): string {
  if (size === 0) return '是空文件或文件夹，请选择有内容的文件';
  return size > LARGEST_IMAGE ? `超过 ${LARGEST_IMAGE_MB} MB，请把图片缩小后再添加` : '';
}

/** A file of the seller that can't be used. */
export interface FaultyFile {
  name: string;
  /** What is wrong and what helps, as it follows the name in a sentence. */
  fault: string;
}

/** More names don't help: the seller finds the others in the same folder. */
const MOST_NAMES = 10;

/** One sentence for all files that have the same fault. */
export function faultSentences(files: readonly FaultyFile[]): string[] {
  const alike = Map.groupBy(files, ({ fault }) => fault);
  return [...alike].map(([fault, files]) => quotedNames(files.map(({ name }) => name)) + fault);
}

/** Such as “1.jpg”、“2.jpg”. Of many files, it names the first ones. */
export function quotedNames(names: readonly string[], unit = '文件', most = MOST_NAMES): string {
  const first = names.slice(0, most).map(name => `“${name}”`);
  return first.join('、') + (names.length > most ? `等 ${names.length} 个${unit}` : '');
}

/** In pixels, of the shorter side. */
const SMALL_PHOTO = 400;

/** Whether images for a listing turn out poor when they are made from this photo. */
export function isSmallPhoto({ width, height }: { width: number; height: number }): boolean {
  return Math.min(width, height) < SMALL_PHOTO;
}
