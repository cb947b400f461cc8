import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import { testPhoto } from '../../workbench/preparation/files/test-photos.ts';
import { replaceMainImage } from './manual-main-image.ts';

/**
 * Probed from both sides: a file of exactly 20,971,520 bytes is accepted, one byte more is
 * refused.
 */
const LIMIT = 20 * 1024 * 1024;
const PLACE = { plan_id: 'plan-1', link_id: 'link_2', slot_id: 's3' };
const [PNG, JPEG, WEBP] = (await Promise.all(
  ['1.png', '1.jpg', '1.webp'].map(async name => Buffer.from((await testPhoto(name)).data, 'base64')),
)) as [Buffer, Buffer, Buffer];

/**
 * Every call gets its own root, so the copies of one case never count in another. With a failure
 * given, the payload is still recorded before the call rejects.
 */
async function replacing(t: { after(end: () => Promise<void>): void }, failure?: Error) {
  const root = await mkdtemp(join(tmpdir(), 'main-image-'));
  t.after(() => rm(root, { recursive: true }));
  const chosen = join(root, 'chosen');
  const sent: Payload[] = [];
  const host = {
    root,
    desktop: {
      chooseFiles: async () => [chosen],
      chooseFolder: async () => null,
      chooseSaveTarget: async () => null,
    },
    async invokeSidecar(_: string, payload: Payload) {
      sent.push(payload);
      if (failure) throw failure;
      return 'stored';
    },
  };
  const replace = async (image: Buffer, place: Payload = PLACE) => {
    await writeFile(chosen, image);
    // The caller's own asset must not get through: the payload checks expect the one that the host
    // works out.
    return replaceMainImage({ action: 'v2_image_manual_replace', ...place, asset: 'forged' }, host);
  };
  const copies = () => readdir(join(root, 'runtime/multi-link/manual/plan-1/link_2/s3'));
  return { root, replace, sent, copies };
}

test('the image is copied below the project root, and the sidecar gets its path, digest and type', async t => {
  const { root, replace, sent } = await replacing(t);
  // Padded with zeros to the limit. The JPEG at the front still has to be recognised and read.
  const largest = Buffer.concat([JPEG], LIMIT);
  const cases: [image: Buffer, mime: string, extension: string][] = [
    [PNG, 'image/png', 'png'],
    [WEBP, 'image/webp', 'webp'],
    [largest, 'image/jpeg', 'jpg'],
  ];
  for (const [image, mime, extension] of cases) {
    assert.equal(await replace(image), 'stored');
    const { asset, ...rest } = sent.pop() as { asset: { path: string; sha256: string; mime: string } };
    assert.deepEqual(rest, { action: 'v2_image_manual_replace', ...PLACE });
    assert.equal(asset.mime, mime);
    assert.match(
      relative(root, asset.path).replaceAll('\\', '/'),
      new RegExp(`^runtime/multi-link/manual/plan-1/link_2/s3/[a-f0-9-]{36}\\.${extension}$`),
    );
    const stored = await readFile(asset.path);
    assert.ok(stored.equals(image));
    assert.equal(asset.sha256, createHash('sha256').update(stored).digest('hex'));
  }
});

test('a file that is no image or too large and a wrong place are refused', async t => {
  const { replace, sent } = await replacing(t);
  // Half a JPEG still starts like one, so it passes the format check and fails only when the photo
  // is read. Eleven bytes of a PNG don't get that far.
  const cases: [image: Buffer, place: Payload, message: string][] = [
    [Buffer.alloc(0), PLACE, '图片为空或超过20MB'],
    [Buffer.alloc(LIMIT + 1), PLACE, '图片为空或超过20MB'],
    [PNG.subarray(0, 11), PLACE, '仅支持真实JPEG、PNG、WebP图片'],
    [Buffer.from('<svg xmlns="">'), PLACE, '仅支持真实JPEG、PNG、WebP图片'],
    [JPEG.subarray(0, JPEG.length / 2), PLACE, '图片不完整或已损坏，请重新保存后再添加'],
    [PNG, { ...PLACE, link_id: '../..' }, '没有找到这张主图，请重新打开链接，再试一次'],
    [PNG, { ...PLACE, slot_id: 3 }, '没有找到这张主图，请重新打开链接，再试一次'],
  ];
  for (const [image, place, message] of cases) await assert.rejects(replace(image, place), { message });
  // The list is shared by all the cases, so being empty here means that none of them reached the
  // sidecar.
  assert.deepEqual(sent, []);
});

test('the copy is removed when the sidecar refuses it, but not when its answer was lost', async t => {
  const refused = await replacing(t, new Error('方案已锁定'));
  await assert.rejects(refused.replace(PNG), { message: '方案已锁定' });
  // An empty list rather than a missing folder: only the file is removed.
  assert.deepEqual(await refused.copies(), []);

  const ended = await replacing(t, new Error('助手服务退出(代码 1)'));
  await assert.rejects(ended.replace(PNG), /服务退出/);
  assert.equal((await ended.copies()).length, 1);
});
