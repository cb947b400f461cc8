/*
 * Tests `nativeImage` with pictures made in memory, by sharp or byte by byte, so that the expected
 * pixels are known exactly. Decoded pixels are compared as four bytes each, in the order blue,
 * green, red, alpha. Watermarks are judged by where and how strongly the pixels differ from a
 * plain ground. The last test needs a process of its own, because it takes the fonts away through
 * an environment variable.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import sharp from 'sharp';
import { nativeImage } from './images.ts';

const DAMAGED = { reason: 'damaged', message: '图片损坏或格式不支持' };

/** Three by two pixels: red, green, blue in the first row, and black, white, grey in the second. */
const COLORS = [255, 0, 0, 0, 255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 128, 128, 128];
const COLORS_BGRA = [
  ...[0, 0, 255, 255, 0, 255, 0, 255, 255, 0, 0, 255],
  ...[0, 0, 0, 255, 255, 255, 255, 255, 128, 128, 128, 255],
];

/**
 * Random pixels hardly compress, so nearly the whole file is picture data, and a piece cut from
 * its end is truly missing.
 */
function noise(width: number, height: number) {
  return sharp(randomBytes(width * height * 3), { raw: { width, height, channels: 3 } });
}

/** The same six pixels as a bitmap with this number of bits per pixel. Its lowest row comes first. */
function bitmap(bits: 4 | 24 | 32): Buffer {
  // Each colour has four bytes: blue, green, red and an unused one. The indexes 0 to 5 follow the
  // order of `COLORS`, so the bytes 0x34 0x50 in the lowest row mean black, white and grey.
  const palette =
    bits === 4
      ? [0, 0, 255, 0, 0, 255, 0, 0, 255, 0, 0, 0, 0, 0, 0, 0, 255, 255, 255, 0, 128, 128, 128, 0]
      : [];
  // A row is filled up to a multiple of four bytes: from 2 to 4 with 4 bits, from 9 to 12 with 24
  // bits. With 32 bits, the fourth byte of a pixel is 0 here, yet the pixel must come out opaque.
  const rows = {
    4: [0x34, 0x50, 0, 0, 0x01, 0x20, 0, 0],
    24: [0, 0, 0, 255, 255, 255, 128, 128, 128, 0, 0, 0, 0, 0, 255, 0, 255, 0, 255, 0, 0, 0, 0, 0],
    32: [0, 0, 0, 0, 255, 255, 255, 0, 128, 128, 128, 0, 0, 0, 255, 0, 0, 255, 0, 0, 255, 0, 0, 0],
  }[bits];
  const header = Buffer.alloc(54);
  header.write('BM');
  header.writeUInt32LE(54 + palette.length, 10);
  header.writeUInt32LE(40, 14);
  header.writeInt32LE(3, 18);
  header.writeInt32LE(2, 22);
  header.writeUInt16LE(bits, 28);
  return Buffer.concat([header, Buffer.from(palette), Buffer.from(rows)]);
}

test('every accepted format decodes to the same pixels', async () => {
  const png = await sharp(Buffer.from(COLORS), { raw: { width: 3, height: 2, channels: 3 } })
    .png()
    .toBuffer();
  // Lossy compression would change the colours, and the exact comparison would fail.
  const webp = await sharp(png).webp({ lossless: true }).toBuffer();
  for (const bytes of [png, webp, bitmap(4), bitmap(24), bitmap(32)]) {
    assert.deepEqual(await nativeImage.size(bytes), { width: 3, height: 2 });
    const picture = await nativeImage.decode(bytes);
    assert.deepEqual([...(await picture.pixels())], COLORS_BGRA);
    assert.deepEqual([...(await (await nativeImage.decode(await picture.png())).pixels())], COLORS_BGRA);
  }
});

test('a bitmap with a mask for each channel keeps its transparency', async () => {
  const header = Buffer.alloc(70);
  header.write('BM');
  // The order counts: the value at 28 is written as four bytes and reaches into the field at 30.
  // Written later, it would erase the 3 there, which announces the masks.
  for (const [offset, value] of [
    [10, 70],
    [14, 56],
    [18, 1],
    [22, 1],
    [28, 32],
    [30, 3],
    [54, 0xff],
    [58, 0xff00],
    [62, 0xff0000],
    [66, 0xff000000],
  ] as const)
    header.writeUInt32LE(value, offset);
  const picture = await nativeImage.decode(Buffer.concat([header, Buffer.of(1, 2, 3, 4)]));
  // The first mask, for red, takes the lowest byte, so the bytes 1, 2, 3, 4 are red, green, blue
  // and alpha. In the order of `pixels`, that is 3, 2, 1, 4.
  assert.deepEqual([...(await picture.pixels())], [3, 2, 1, 4]);
});

test('a photo that was taken sideways is turned upright', async () => {
  const photo = await noise(80, 40).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  assert.deepEqual(await nativeImage.size(photo), { width: 40, height: 80 });
  const picture = await nativeImage.decode(photo);
  assert.deepEqual([picture.width, picture.height], [40, 80]);
  // With the width alone, the height follows from the proportions: 80 × 10 / 40 = 20. With both
  // given, the result has just these sides.
  const sizes = [await picture.resize({ width: 10 }), await picture.resize({ width: 50, height: 50 })];
  assert.deepEqual(
    sizes.map(({ width, height }) => [width, height]),
    [
      [10, 20],
      [50, 50],
    ],
  );
});

test('transparent parts become white in a JPEG', async () => {
  // This is black with no opacity. If the alpha were merely dropped, the JPEG would be black.
  const clear = sharp({ create: { width: 8, height: 8, channels: 4, background: '#00000000' } });
  const picture = await nativeImage.decode(await clear.png().toBuffer());
  const opaque = await nativeImage.decode(await picture.jpeg(90));
  assert.deepEqual([...(await opaque.pixels()).subarray(0, 4)], [255, 255, 255, 255]);
});

test('incomplete pictures and other formats are refused', async () => {
  const whole = await Promise.all(
    [noise(90, 90).png(), noise(90, 90).jpeg(), noise(90, 90).webp()].map(image => image.toBuffer()),
  );
  // `subarray` drops the fraction: of the 78 bytes of the bitmap, 62 remain, which is the header
  // and 8 of its 24 bytes of pixels.
  const cut = [...whole, bitmap(24)].map(bytes => bytes.subarray(0, bytes.length * 0.8));
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>';
  for (const bytes of [...cut, Buffer.from(drawing), Buffer.of(), Buffer.from('BM'), Buffer.from('RIFF')])
    await assert.rejects(nativeImage.decode(bytes), DAMAGED);
  await assert.rejects(nativeImage.decode('/missing/图.png'), { reason: 'no-file' });
});

test('a picture that is too large is measured but not decoded', async () => {
  const huge = await sharp({ create: { width: 10_000, height: 5_001, channels: 3, background: 'red' } })
    .png()
    .toBuffer();
  assert.deepEqual(await nativeImage.size(huge), { width: 10_000, height: 5_001 });
  await assert.rejects(nativeImage.decode(huge), { reason: 'too-large', message: '图片尺寸超出处理范围' });
  // The longer side sets the scale: 400 / 10,000 = 0.04, and 5,001 × 0.04 gives 200 rows.
  const small = await nativeImage.decode(huge, { width: 400, height: 400 });
  assert.deepEqual([small.width, small.height], [400, 200]);
});

/** Whether a pixel of a grey picture differs clearly from its ground. */
const INKED = 60;

/** The part of a square picture that its watermark covers, and the shades in it. */
async function markOf(ground: number, text: string, side = 400) {
  const background = { r: ground, g: ground, b: ground };
  const plain = sharp({ create: { width: side, height: side, channels: 3, background } });
  const picture = await nativeImage.decode(await plain.png().toBuffer());
  const pixels = await (await picture.watermark(text)).pixels();
  const shades = Array.from({ length: side * side }, (_, pixel) => pixels[pixel * 4] ?? 0);
  // The numbers of the pixels rise row by row, so the first one lies in the top row of the mark.
  // In a picture 400 wide, pixel 810 is in row 2, column 10.
  const inked = shades.flatMap((shade, pixel) => (Math.abs(shade - ground) > INKED ? pixel : []));
  const columns = inked.map(pixel => pixel % side);
  // Without any ink, `left` is the whole side and `top` is 0. The shades go through a set because
  // 160,000 separate arguments could be too many for one call.
  return {
    left: columns.reduce((least, column) => Math.min(least, column), side),
    top: Math.floor((inked[0] ?? 0) / side),
    inked: inked.length,
    darkest: Math.min(...new Set(shades)),
    lightest: Math.max(...new Set(shades)),
  };
}

test('a watermark is plain text in the lower right corner, and stands out from any ground', async () => {
  for (const ground of [255, 128, 0]) {
    const mark = await markOf(ground, 'A&B <家居>');
    assert.ok(mark.left > 250 && mark.top > 350, `it is at ${mark.left}, ${mark.top}`);
    assert.ok(mark.inked > 300, `${mark.inked} pixels`);
    // On the middle grey, one shade alone can differ by 128 at most. More than 200 needs both
    // light and dark parts in the mark.
    assert.ok(mark.lightest - mark.darkest > 200);
  }
  // What looks like markup is drawn as well.
  const [plain, marked] = [await markOf(255, '家居'), await markOf(255, '<b>家居</b>')];
  // If the tags were taken as markup, both marks would be about equally wide. Drawn as text, they
  // push the left edge outwards.
  assert.ok(marked.left < plain.left - 40);

  const long = await markOf(255, '暖屿家居旗舰店'.repeat(8), 200);
  assert.ok(long.left > 0 && long.top >= 130);
  assert.equal((await markOf(255, ' \u200b')).inked, 0);
});

test('a Chinese watermark is refused where no font has its signs', async t => {
  const script = `
    import { nativeImage } from ${JSON.stringify(new URL('images.ts', import.meta.url))};
    const picture = await nativeImage.decode(Buffer.from(process.argv[1], 'base64'));
    console.log(await picture.watermark('家居').catch(({ message }) => message));`;
  const folder = mkdtempSync(join(tmpdir(), 'vendara-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const fonts = join(folder, 'fonts.conf');
  // This configuration names no folder with fonts, so none is found.
  writeFileSync(fonts, '<fontconfig/>');
  const white = await sharp({ create: { width: 90, height: 90, channels: 3, background: 'white' } })
    .png()
    .toBuffer();
  // With `--eval`, the first argument after the script is `process.argv[1]`, which is where the
  // script looks for the picture.
  const { stdout } = spawnSync(
    process.execPath,
    ['--input-type=module', '--eval', script, white.toString('base64')],
    { encoding: 'utf8', env: { ...process.env, FONTCONFIG_FILE: fonts } },
  );
  assert.match(stdout, /没有中文字体/);
});
