/*
 * Sends generated pictures and the first bytes of other file types through `readPhoto` and
 * `photoForModels`. A large photo must come out upright and reduced, and each unusable file must
 * be refused with the message for its fault.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import sharp from 'sharp';
import { photoForModels, readPhoto } from './photo.ts';

function picture(width: number, height: number) {
  return sharp({ create: { width, height, channels: 3, background: '#c86428' } });
}

test('the photo of a phone with 50 megapixels can be used, turned upright', async () => {
  // 8192 × 6144 are 50,331,648 pixels: too many to decode without a target size, and too many for
  // models. Orientation 6 swaps the sides.
  const photo = await picture(8192, 6144).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  const read = await readPhoto(photo);
  const { dimensions, small, format } = read;
  assert.deepEqual(dimensions, { width: 6144, height: 8192 });
  // The longer side shrinks from 8192 to 480, so the other becomes 6144 × 480 / 8192 = 360.
  assert.deepEqual([small.width, small.height, format.mime], [360, 480, 'image/jpeg']);
  const shown = await photoForModels(read);
  const copy = await readPhoto(shown.bytes);
  assert.deepEqual([copy.dimensions, shown.mime], [{ width: 3072, height: 4096 }, 'image/jpeg']);
  // The copy has only 12,582,912 pixels, so the same buffer comes back without another encoding.
  assert.equal((await photoForModels(copy)).bytes, copy.bytes);
});

test('a file that is no usable photo is refused with the reason and the remedy', async () => {
  const noise = sharp(randomBytes(300 * 300 * 3), { raw: { width: 300, height: 300, channels: 3 } });
  const photo = await noise.jpeg().toBuffer();
  const heic = Buffer.from('\0\0\0\x18ftypheic\0\0\0\0mif1heic', 'latin1');
  // The last picture has 16,000 × 12,501 = 200,016,000 pixels, just over the limit of 200,000,000.
  const cases: [Buffer, RegExp][] = [
    [photo.subarray(0, photo.length / 2), /^“红”不完整或已损坏，请重新保存/],
    [heic, /^“红”是 HEIC 图片，请另存为 JPG/],
    [await picture(9, 9).gif().toBuffer(), /是 GIF 图片/],
    [await picture(9, 9).tiff().toBuffer(), /是 TIFF 图片/],
    [await picture(9, 9).avif().toBuffer(), /是 AVIF 图片/],
    [Buffer.from('%PDF-1.7 and no picture'), /是压缩包或文档/],
    [Buffer.from('\0\0\0\x18ftypmp42\0\0\0\0isom', 'latin1'), /是视频/],
    [Buffer.from('<!doctype html>'), /不是图片/],
    [Buffer.of(), /是空文件/],
    [Buffer.concat([photo, Buffer.alloc(20 * 1024 * 1024)]), /超过 20 MB/],
    [await picture(16_000, 12_501).png().toBuffer(), /超过 2 亿像素/],
  ];
  for (const [bytes, message] of cases) await assert.rejects(readPhoto(bytes, '“红”'), { message });
});
