import type { OverlayOptions, Sharp } from 'sharp';
import { refuse } from './refusal.ts';

type SharpLibrary = typeof import('sharp').default;

/** One channel: how much of each pixel is covered. */
interface Mask {
  data: Buffer;
  info: { width: number; height: number };
}

/** Windows has the first one. Named, because another one may draw Chinese signs as they are written in Japan. */
const FONTS = 'Microsoft YaHei,Noto Sans CJK SC,sans Bold';
/** How high the letters are, as a part of the picture's shorter side. */
const LETTERS = 0.045;
/** In pixels. Chinese can't be read in smaller letters. */
const SMALLEST_LETTERS = 14;
/** So much of the height may be covered by a long text. */
const MOST_HEIGHT = 1 / 3;

const DARK = '#262626';
const LIGHT = '#ffffff';

/**
 * Puts a text into the lower right corner. It is dark on a light ground and light on a dark one. Its edge has the other
 * colour, so that it can also be read where the ground changes. Pictures of a few pixels get none.
 */
export async function drawWatermark(
  sharp: SharpLibrary,
  picture: () => Sharp,
  { width, height }: Mask['info'],
  text: string,
): Promise<OverlayOptions[]> {
  const side = Math.min(width, height);
  if (side < SMALLEST_LETTERS) return [];
  const size = Math.max(SMALLEST_LETTERS, Math.round(side * LETTERS));
  const margin = Math.round(size / 2);
  const edge = Math.round(size / 8);
  const space = {
    width: Math.max(1, width - 2 * margin),
    height: Math.max(1, Math.round((height - 2 * margin) * MOST_HEIGHT)),
  };
  const letters = await drawLetters(sharp, text, size, space, edge);
  const around = await maskOf(
    openMask(sharp, letters)
      .blur(edge / 2)
      .linear(4, 0),
  );

  const { info } = letters;
  const place = { left: width - margin + edge - info.width, top: height - margin + edge - info.height };
  const isDark = await isLight(picture().extract({ ...place, width: info.width, height: info.height }));
  return [
    { input: await inColour(sharp, isDark ? LIGHT : DARK, around), ...place },
    { input: await inColour(sharp, isDark ? DARK : LIGHT, letters), ...place },
  ];
}

/** In several lines when the text is long, and smaller when even these don't fit. Around them is space for an edge. */
async function drawLetters(
  sharp: SharpLibrary,
  text: string,
  size: number,
  space: Mask['info'],
  edge: number,
): Promise<Mask> {
  const font = `${FONTS} ${size}`;
  const draw = (markup: string) =>
    sharp({ text: { text: markup, font, dpi: 72, width: space.width, align: 'right', wrap: 'word-char' } });
  if (/\p{Script=Han}/u.test(text)) {
    // Signs that no font has are drawn as boxes. This one is a single flat stroke.
    const stroke = await draw('一').metadata();
    if (stroke.height * 2 > stroke.width)
      throw refuse('这台电脑没有中文字体，不能加中文水印。请安装“微软雅黑”，或清空水印');
  }

  const letters = await maskOf(
    draw(asMarkup(text)).resize({ ...space, fit: 'inside', withoutEnlargement: true }),
  );
  const around = { top: edge, bottom: edge, left: edge, right: edge, background: '#000000' };
  return maskOf(openMask(sharp, letters).extend(around));
}

function asMarkup(text: string): string {
  const plain = text.toWellFormed().replaceAll(/\p{Cc}+/gu, ' ');
  // A hyphen where a long address is broken would belong to the address.
  return `<span insert_hyphens="false">${plain.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</span>`;
}

function openMask(sharp: SharpLibrary, { data, info: { width, height } }: Mask): Sharp {
  return sharp(data, { raw: { width, height, channels: 1 } });
}

function maskOf(image: Sharp): Promise<Mask> {
  return image.toColourspace('b-w').raw().toBuffer({ resolveWithObject: true });
}

function inColour(
  sharp: SharpLibrary,
  background: string,
  { data, info: { width, height } }: Mask,
): Promise<Buffer> {
  return sharp({ create: { width, height, channels: 3, background } })
    .joinChannel(data, { raw: { width, height, channels: 1 } })
    .png()
    .toBuffer();
}

async function isLight(ground: Sharp): Promise<boolean> {
  const [lightness = 255] = await ground
    .flatten({ background: LIGHT })
    .resize(1, 1, { fit: 'fill' })
    .greyscale()
    .raw()
    .toBuffer();
  return lightness > 127;
}
