/*
 * Checks with a real PNG on disk that a thumbnail is kept by path and digest, that calls at the
 * same time share one drawing, and that a failure isn't kept.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import sharp from 'sharp';
import { bytesDigest } from './digest.ts';
import { nativeImage } from './images.ts';
import { cachedThumbnail } from './thumbnails.ts';

test('a photo is drawn once, and again only when that has failed', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'thumbnails-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'photo.png');
  const photo = await sharp({ create: { width: 600, height: 400, channels: 3, background: 'red' } })
    .png()
    .toBuffer();
  const sha256 = bytesDigest(photo);

  // These bytes have another digest, so the call gives an empty text and its entry is dropped. If
  // it stayed, the next calls would get the empty text too.
  writeFileSync(file, 'another file');
  assert.equal(await cachedThumbnail(file, sha256), '');
  writeFileSync(file, photo);
  const [drawn, same] = await Promise.all([cachedThumbnail(file, sha256), cachedThumbnail(file, sha256)]);
  const [start, data = ''] = drawn.split(',');
  assert.equal(start, 'data:image/jpeg;base64');
  // Scaled from 600 to 240 wide, the height is 400 × 240 / 600 = 160.
  assert.deepEqual(await nativeImage.size(Buffer.from(data, 'base64')), { width: 240, height: 160 });
  assert.equal(same, drawn);
  // Without the file, only the kept result can answer.
  rmSync(file);
  assert.equal(await cachedThumbnail(file, sha256), drawn);
});
