/*
 * Runs the publishing gate over real files in a temporary folder and changes single bytes between
 * the calls. The added photo and every image of the draft hold the same text, `photo`, so one
 * digest fits all of them. The test keeps working on one product: each step builds on what the
 * step before left on disk, so their order matters.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { DRAFT_IMAGES } from '../../contract/listings/drafts.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { jobFolder } from './files/job-files.ts';
import { requirePublishable } from './publishable.ts';
import { acceptResult, readyProduct } from './test-product.ts';
import type { Services } from './work.ts';

/** A product that can be published, with an added photo and the images of its draft. */
function readyWithFiles(t: TestContext) {
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), 'vendara-')));
  t.after(() => rmSync(root, { recursive: true }));
  const sha256 = bytesDigest(Buffer.from('photo'));
  const dimensions = { width: 1, height: 1 };
  const attachments = [
    { id: 'p1', name: '正面.png', relative: 'inputs/p1.png', sha256, dimensions },
    // Nothing is made from the next two, so nobody misses their files.
    { id: 'p2', name: '背面.png', relative: 'inputs/p2.png', sha256, dimensions, role: 'unused' },
    { id: 'p3', name: '参数.json', relative: 'inputs/p3.json', sha256 },
  ];
  const { job, draft } = readyProduct({ attachments });
  draft.assets = draft.assets.map(asset => ({ ...asset, sha256 }));
  // Comes after the digests are replaced, so that the result is accepted for the images as they
  // are now.
  acceptResult(job, draft, 'images');
  job.materials_directory = join(jobFolder(root, job.id), 'delivered/r1');
  const put = (path: string, content = 'photo') => {
    const file = join(root, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
  };
  const photo = `runtime/sop-api/jobs/${job.id}/inputs/p1.png`;
  put(photo);
  for (const { file } of draft.assets) put(join(DRAFT_IMAGES, draft.id, file));
  const services = { root, invoke: async () => draft } as unknown as Services;
  return { job, draft, photo, put, gate: () => requirePublishable(services, job) };
}

test('a listing is published only with the files that were added and accepted, byte for byte', async t => {
  const { job, draft, photo, put, gate } = readyWithFiles(t);
  await gate();
  const copy = join(job.materials_directory ?? '', '主图/a1.png');
  // `Photo` is as long as `photo`, so comparing sizes wouldn't show the change.
  writeFileSync(copy, 'Photo');
  await gate();
  assert.equal(readFileSync(copy, 'utf8'), 'photo');
  writeFileSync(copy, 'Photo');
  // With the draft's own image changed as well, there is nothing left to restore the copy from.
  put(join(DRAFT_IMAGES, draft.id, 'a1.png'), 'Photo');
  await assert.rejects(gate(), { message: '商品图片被改动或删除了，请在商品填写页重新添加：“主图/a1.png”' });
  put(photo, 'Photo');
  // An empty direction is an issue too, but the error names only the attachment, because the gate
  // reads the attachments first.
  job.preparation.direction = '';
  await assert.rejects(gate(), { message: /^原始附件已变化：“正面.png”/ });
  put(photo);
  await assert.rejects(gate(), { message: /^direction：.+；images：/ });
});
