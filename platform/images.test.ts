import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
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

function noise(width: number, height: number) {
  return sharp(randomBytes(width * height * 3), { raw: { width, height, channels: 3 } });
}

/** The same six pixels as a bitmap with this number of bits per pixel. Its lowest row comes first. */
function bitmap(bits: 4 | 24 | 32): Buffer {
  const palette =
    bits === 4
      ? [0, 0, 255, 0, 0, 255, 0, 0, 255, 0, 0, 0, 0, 0, 0, 0, 255, 255, 255, 0, 128, 128, 128, 0]
      : [];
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
  assert.deepEqual([...(await picture.pixels())], [3, 2, 1, 4]);
});

test('a photo that was taken sideways is turned upright', async () => {
  const photo = await noise(80, 40).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  assert.deepEqual(await nativeImage.size(photo), { width: 40, height: 80 });
  const picture = await nativeImage.decode(photo);
  assert.deepEqual([picture.width, picture.height], [40, 80]);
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
  const clear = sharp({ create: { width: 8, height: 8, channels: 4, background: '#00000000' } });
  const picture = await nativeImage.decode(await clear.png().toBuffer());
  const opaque = await nativeImage.decode(await picture.jpeg(90));
  assert.deepEqual([...(await opaque.pixels()).subarray(0, 4)], [255, 255, 255, 255]);
});

test('incomplete pictures and other formats are refused', async () => {
  const whole = await Promise.all(
    [noise(90, 90).png(), noise(90, 90).jpeg(), noise(90, 90).webp()].map(image => image.toBuffer()),
  );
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
  const small = await nativeImage.decode(huge, { width: 400, height: 400 });
  assert.deepEqual([small.width, small.height], [400, 200]);
});
