import type { Matrix3x3, Sharp } from 'sharp';
import { IMAGE_FORMATS, imageFormat } from '../contract/images/formats.ts';
import type { ImageSize } from '../contract/images/sizes.ts';
import { UNPACK_AGAIN } from '../contract/recognized-messages.ts';
import { bitmapSize, decodeBitmap, type RawPicture } from './bitmap.ts';
import { readLimited } from './files.ts';
import { refuse } from './refusal.ts';
import { drawWatermark } from './watermark.ts';

/** Measures and decodes PNG, JPEG, WebP and BMP pictures. Photos that were taken sideways are turned upright. */
export interface ImageCodec {
  /** Reads only the header. It works for any size, but the rest of the file may be damaged. */
  size(source: ImageSource): Promise<ImageSize>;
  /**
   * Decodes all pixels, and refuses an incomplete picture. One that is wanted within a size gets smaller while it is
   * decoded. That needs little memory, so the photos of all phones can be read.
   */
  decode(source: ImageSource, within?: Partial<ImageSize>): Promise<Picture>;
}

/** A file's path, or its bytes. */
export type ImageSource = string | Uint8Array;

export interface Picture extends ImageSize {
  /** Changes the size. Without a height, the proportions stay. */
  resize(size: { width: number; height?: number }): Promise<Picture>;
  /** Fills a size. What doesn't fit is cut off, the same on both sides. */
  cover(size: ImageSize): Promise<Picture>;
  /** The same without cutting anything off: what stays free at the sides is white. */
  contain(size: ImageSize): Promise<Picture>;
  /** With a plain text in the lower right corner. */
  watermark(text: string): Promise<Picture>;
  png(): Promise<Buffer>;
  /** The quality is 1 to 100. Transparent parts become white. */
  jpeg(quality: number): Promise<Buffer>;
  /** As a PNG. */
  dataUrl(): Promise<string>;
  /** Row by row from the top. Each pixel has four bytes: blue, green, red, alpha. */
  pixels(): Promise<Buffer>;
}

const REFUSALS = {
  'no-file': '图片文件无法读取',
  damaged: '图片损坏或格式不支持',
  'too-large': '图片尺寸超出处理范围',
};

/** A picture can't be used. The message is for the user. Callers that show another message use the reason. */
export class ImageError extends Error {
  readonly reason: keyof typeof REFUSALS;

  constructor(reason: keyof typeof REFUSALS, cause?: unknown) {
    super(REFUSALS[reason], { cause });
    this.reason = reason;
  }
}

const MOST_PIXELS = { whole: 50_000_000, smaller: 200_000_000 };
const MOST_BYTES = 256 * 1024 * 1024;

const SWAP_RED_AND_BLUE: Matrix3x3 = [
  [0, 0, 1],
  [0, 1, 0],
  [1, 0, 0],
];

export const nativeImage: ImageCodec = {
  async size(source) {
    const bytes = await readImage(source);
    const sharp = await loadSharp();
    return orDamaged(() => measure(sharp, bytes));
  },

  async decode(source, within) {
    const bytes = await readImage(source);
    const sharp = await loadSharp();
    const { width, height } = await orDamaged(() => measure(sharp, bytes));
    if (width * height > MOST_PIXELS[within ? 'smaller' : 'whole']) throw new ImageError('too-large');
    return picture(sharp, await orDamaged(() => decodePixels(sharp, bytes, within)));
  },
};

type SharpLibrary = typeof import('sharp').default;

/** The library is loaded with the first picture, because it would make every start slower. */
async function loadSharp(): Promise<SharpLibrary> {
  try {
    return (await import('sharp')).default;
  } catch (cause) {
    console.error(cause);
    throw refuse(`图片组件无法加载，可能被安全软件删除。${UNPACK_AGAIN}`);
  }
}

async function readImage(source: ImageSource): Promise<Buffer> {
  const bytes = typeof source === 'string' ? await readFile(source) : viewOf(source);
  // The image library would open documents and drawings, too.
  if (!imageFormat(bytes)) throw new ImageError('damaged');
  return bytes;
}

/** The same bytes: a copy of a large photo would hold up everything else. */
function viewOf({ buffer, byteOffset, byteLength }: Uint8Array): Buffer {
  return Buffer.from(buffer, byteOffset, byteLength);
}

async function readFile(path: string): Promise<Buffer> {
  try {
    return await readLimited(path, MOST_BYTES);
  } catch (cause) {
    throw new ImageError('no-file', cause);
  }
}

async function orDamaged<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (cause) {
    throw new ImageError('damaged', cause);
  }
}

async function measure(sharp: SharpLibrary, bytes: Buffer): Promise<ImageSize> {
  if (isBitmap(bytes)) return bitmapSize(bytes);
  return (await sharp(bytes, { limitInputPixels: false }).metadata()).autoOrient;
}

async function decodePixels(
  sharp: SharpLibrary,
  bytes: Buffer,
  within?: Partial<ImageSize>,
): Promise<RawPicture> {
  // Many cameras write JPEGs that cause a warning, but are complete. So only errors count.
  const options = { failOn: 'error', autoOrient: true, limitInputPixels: MOST_PIXELS.smaller } as const;
  const bitmap = isBitmap(bytes) ? decodeBitmap(bytes) : undefined;
  if (bitmap && !within) return bitmap;
  const image = bitmap ? sharp(bitmap.data, { raw: bitmap }) : sharp(bytes, options);
  return rawPicture(within ? image.resize({ ...within, fit: 'inside', withoutEnlargement: true }) : image);
}

function isBitmap(bytes: Buffer): boolean {
  return imageFormat(bytes) === IMAGE_FORMATS.bmp;
}

async function rawPicture(image: Sharp): Promise<RawPicture> {
  const { data, info } = await image.toColourspace('srgb').raw().toBuffer({ resolveWithObject: true });
  return { width: info.width, height: info.height, channels: info.channels === 4 ? 4 : 3, data };
}

function picture(sharp: SharpLibrary, { data, ...raw }: RawPicture): Picture {
  const { width, height } = raw;
  const image = () => sharp(data, { raw });
  const png = () => image().png().toBuffer();
  return {
    width,
    height,
    async resize(size) {
      const scaledHeight = size.height ?? Math.max(1, Math.round((height * size.width) / width));
      return picture(sharp, await rawPicture(image().resize(size.width, scaledHeight, { fit: 'fill' })));
    },
    async cover(size) {
      return picture(sharp, await rawPicture(image().resize({ ...size, fit: 'cover' })));
    },
    async contain(size) {
      const background = '#ffffff';
      return picture(sharp, await rawPicture(image().resize({ ...size, fit: 'contain', background })));
    },
    async watermark(text) {
      // Copied texts can have signs that nobody sees.
      const isVisible = /[^\s\p{Cc}\p{Cf}]/u.test(text);
      const layers = isVisible ? await drawWatermark(sharp, image, raw, text.trim()) : [];
      return picture(sharp, await rawPicture(image().composite(layers)));
    },
    png,
    jpeg: quality => image().flatten({ background: '#ffffff' }).jpeg({ quality }).toBuffer(),
    dataUrl: async () => `data:image/png;base64,${(await png()).toString('base64')}`,
    pixels: () => image().recomb(SWAP_RED_AND_BLUE).ensureAlpha().raw().toBuffer(),
  };
}

/** Pictures on one white sheet, from left to right and from top to bottom. Each is shown whole, in the middle of its place. */
export async function drawSheet(
  pictures: Uint8Array[],
  { width, columns, cell }: { width: number; columns: number; cell: number },
): Promise<Buffer> {
  const sharp = await loadSharp();
  const rows = Math.max(1, Math.ceil(pictures.length / columns));
  const column = width / columns;
  const placed = pictures.map(async (picture, place) => {
    const size = { width: cell, height: cell, fit: 'contain', background: '#ffffff' } as const;
    return {
      input: await orDamaged(() =>
        sharp(picture).flatten({ background: '#ffffff' }).resize(size).png().toBuffer(),
      ),
      left: Math.round((place % columns) * column + (column - cell) / 2),
      top: Math.floor(place / columns) * cell,
    };
  });
  const sheet = { width, height: rows * cell, channels: 3, background: '#ffffff' } as const;
  return sharp({ create: sheet })
    .composite(await Promise.all(placed))
    .png()
    .toBuffer();
}
