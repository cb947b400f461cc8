import sharp from 'sharp';

/** A photo for tests, as a page uploads it. Photos with other shades are other files. */
export async function testPhoto(name: string, { shade = 0, width = 800, height = 800 } = {}) {
  const image = sharp({ create: { width, height, channels: 3, background: { r: shade, g: 0, b: 0 } } });
  const format = name.endsWith('.webp') ? image.webp() : name.endsWith('.png') ? image.png() : image.jpeg();
  return { name, data: (await format.toBuffer()).toString('base64') };
}
