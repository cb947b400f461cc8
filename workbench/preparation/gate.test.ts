/*
 * Runs the check before publishing on a product whose files lie on disk, and spoils them in turn
 * to see what is refused first. readyWithFiles gives back put, which writes into the job's folder,
 * and gate, which checks the same job again. Changes add up from step to step, so the steps can't
 * be reordered.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { AcceptedReceipt, DeliveredAsset } from '../../contract/preparation.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { jobFolder } from './files.ts';
import { requirePublishable } from './gate.ts';
import { readyProduct } from './test-product.ts';
import type { Services } from './work.ts';

/** A product that can be published, with an added photo and a delivered image. */
function readyWithFiles(t: TestContext) {
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), 'vendara-')));
  t.after(() => rmSync(root, { recursive: true }));
  const sha256 = bytesDigest(Buffer.from('photo'));
  const attachments = [{ id: 'p1', name: '正面.png', relative: 'inputs/p1.png', sha256 }];
  const { job, draft } = readyProduct({ attachments });
  // The default content matches sha256, so a call without content restores a spoiled file.
  const put = (path: string, content = 'photo') => {
    const file = join(jobFolder(root, job.id), path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
  };
  const asset = { path: 'main/1.png', sha256 } as DeliveredAsset;
  const receipt: AcceptedReceipt = {
    fingerprint: '',
    request_id: 'order-images',
    assets: [asset],
    evidence: '',
    at: '',
  };
  // No file is ever written for 'replaced', and the first gate() passes all the same: the files of
  // an order for other images aren't required.
  job.preparation.receipts = { r1: receipt, r0: { ...receipt, request_id: 'replaced' } };
  const order = job.preparation.requests['order-images'];
  if (order) job.preparation.requests.replaced = { ...order, outcome: 'of other images' };
  put('inputs/p1.png');
  put('requests/order-images/main/1.png');
  const services = { root, invoke: async () => draft } as unknown as Services;
  return { job, draft, put, gate: () => requirePublishable(services, job) };
}

test('a listing is published only with the files that were added and accepted, byte for byte', async t => {
  const { job, put, gate } = readyWithFiles(t);
  await gate();
  // As long as 'photo', so the size alone wouldn't show the change.
  put('requests/order-images/main/1.png', 'Photo');
  await assert.rejects(gate(), { message: '已交付文件发生变化：main/1.png' });
  put('inputs/p1.png', 'Photo');
  job.preparation.direction = '';
  // The delivered image is still spoiled and the direction is empty, yet the attachment is
  // reported first.
  await assert.rejects(gate(), { message: '原始附件已变化：正面.png' });
  put('inputs/p1.png');
  // The delivered image is still spoiled here too, but the listing's own problems are reported,
  // joined in one message.
  await assert.rejects(gate(), { message: /^direction：.+；images：/ });
});
