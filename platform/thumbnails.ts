import { readUnchanged } from './digest.ts';
import { nativeImage, type Picture } from './images.ts';
import { createTurns } from './turns.ts';

/** In pixels. */
const WIDTH = 240;
const QUALITY = 80;

const thumbnails = new Map<string, Promise<string>>();
const inTurn = createTurns();

/**
 * A small version of a picture for lists, as a data URL. Empty when the picture can't be drawn, or when the file doesn't
 * have this digest any more.
 */
export function cachedThumbnail(file: string, sha256: string): Promise<string> {
  const key = `${file}|${sha256}`;
  const made = thumbnails.get(key);
  if (made) return made;
  // One after the other, because a decoded picture needs much memory.
  const thumbnail = inTurn('', () => draw(file, sha256)).catch(() => {
    thumbnails.delete(key);
    return '';
  });
  thumbnails.set(key, thumbnail);
  return thumbnail;
}

async function draw(file: string, sha256: string): Promise<string> {
  const bytes = await readUnchanged(file, sha256);
  if (!bytes) throw new Error('图片指纹已变化');
  return thumbnailOf(await nativeImage.decode(bytes, { width: WIDTH }));
}

/** The same for a picture that was decoded already. */
export async function thumbnailOf(picture: Picture): Promise<string> {
  const smaller = picture.width > WIDTH ? await picture.resize({ width: WIDTH }) : picture;
  return `data:image/jpeg;base64,${(await smaller.jpeg(QUALITY)).toString('base64')}`;
}
