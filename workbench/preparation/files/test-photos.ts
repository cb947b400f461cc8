import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';

/** `sharp` reads no BMP and writes none. */
export const BMP_PHOTO = Buffer.from(
  'Qk06AAAAAAAAADYAAAAoAAAAAQAAAAEAAAABABgAAAAAAAQAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA==',
  'base64',
);

/** A photo for tests, as a page uploads it. Photos with other shades are other files. `paper`: white around the product. */
export async function testPhoto(name: string, { shade = 0, width = 800, height = 800, paper = 0 } = {}) {
  const image = sharp({ create: { width, height, channels: 3, background: { r: shade, g: 0, b: 0 } } });
  const border = { top: paper, bottom: paper, left: paper, right: paper, background: '#ffffff' };
  if (paper > 0) image.extend(border);
  const format = /webp|png/.exec(name.toLowerCase())?.[0] ?? 'jpeg';
  const bytes = await image.toFormat(format as 'jpeg').toBuffer();
  return { name, data: bytes.toString('base64') };
}

/** Writes photos that differ from each other into a folder, and answers their paths. */
export function writeTestPhotos(folder: string, names: readonly string[], paper = 0): Promise<string[]> {
  mkdirSync(folder, { recursive: true });
  const written = names.map(async (name, place) => {
    const { data } = await testPhoto(name, { shade: 40 * place, paper });
    const path = join(folder, name);
    writeFileSync(path, Buffer.from(data, 'base64'));
    return path;
  });
  return Promise.all(written);
}
