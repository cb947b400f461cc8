/*
 * Checks which attachments count as photos, that a photo is read only while its bytes are
 * unchanged, and which photos freezeImages selects for a plan. Each test gets a job with a
 * temporary root of its own, removed afterwards. Only the first writes a photo there; the second
 * changes one job step by step, so its assertions depend on their order.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Attachment } from '../../../contract/products/attachments.ts';
import { freezeSources } from '../../../images/design/photos/sop-source-images.ts';
import { buildDraft } from '../../../images/plans/sop-image-workbench/index.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { attachmentPath, type JobFiles, jobFolder } from './job-files.ts';
import { freezeImages, photosOf, readAttachedPhoto } from './photos-for-images.ts';
import { testPhoto } from './test-photos.ts';

const PNG = Buffer.from((await testPhoto('正面.png')).data, 'base64');

/**
 * The table has no dimensions and is in each job, so the expected lists also show that it is left
 * out.
 */
function product(t: TestContext, photos: Attachment[]) {
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), 'vendara-')));
  t.after(() => rmSync(root, { recursive: true }));
  const { dimensions, ...table } = photo('报价.xlsx');
  const job: JobFiles = { id: 'a'.repeat(64), preparation: { attachments: [table, ...photos] } };
  return { root, job };
}

/**
 * There is no asset_id, so the name also serves as the asset's id in the results. All photos share
 * the digest of PNG.
 */
function photo(name: string) {
  const dimensions = { width: 1, height: 1 };
  return { id: name, name, relative: `inputs/${name}`, sha256: bytesDigest(PNG), dimensions };
}

test('certificates are no photos of the product, and no file is read whose bytes have changed', async t => {
  const front = { ...photo('正面.png'), asset_id: 'front', role: 'product_front' };
  const { root, job } = product(t, [front, { ...photo('证书.png'), kind: '资质图' }]);
  const file = attachmentPath(jobFolder(root, job.id), front);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, PNG);

  assert.deepEqual(photosOf(job.preparation), [front]);
  assert.deepEqual((await readAttachedPhoto(root, job.id, front)).bytes, PNG);
  // First the file has other bytes, then it is gone. Both must end in the same refusal.
  for (const spoil of [() => writeFileSync(file, 'x'), () => rmSync(file)]) {
    spoil();
    await assert.rejects(readAttachedPhoto(root, job.id, front), { message: /^原始附件已变化：“正面.png”/ });
  }
});

test('a plan gets the photos that were selected for it, and knows its main one', t => {
  const photos = ['正面.png', '背面.png', '细节.png'].map(photo);
  const certificate = photo('证书.png');
  const { root, job } = product(t, [...photos, certificate]);
  job.preparation.material_template = {
    reference_bindings: [{ attachment_id: certificate.id, kind: '资质图' }],
  };
  const frozen = () =>
    freezeImages(root, job).map(({ id, planning_primary }) => [id, planning_primary] as const);
  // Without a selection planning_primary stays unset, unlike the false of a selected photo that
  // isn't the main one.
  const all = photos.map(({ id }) => [id, undefined]);
  assert.deepEqual(frozen(), all);

  const { preparation } = job;
  const planned = {
    ...job,
    preparation,
    form: {},
    builder_revision: 1,
    item_code: 'SP-1',
    sources: freezeSources(photos),
  };
  const draft = buildDraft(planned, { images: [] });
  Object.assign(draft.material_selection, {
    primary_asset_id: '背面.png',
    auxiliary_asset_ids: ['正面.png'],
  });
  // The version goes on a copy, so that draft itself can later stand for other work than 'v1'.
  const image_draft = { ...draft, version_id: 'v1' };
  job.preparation.operation_plan = { proposed: { image_draft_version_id: 'v1' }, image_draft };
  const selected = [
    ['正面.png', false],
    ['背面.png', true],
  ];
  assert.deepEqual(frozen(), selected);
  // A photo that the plan doesn't use.
  Object.assign(photos[2] ?? {}, { role: 'unused' });
  assert.deepEqual(frozen(), selected);
  // The seller goes on with other images.
  job.preparation.operation_plan.image_draft = draft;
  // The plan still names 'v1' but the open draft doesn't, so the selection is unknown and all
  // three come back, even the one marked unused.
  assert.deepEqual(frozen(), all);
  // A plan under review is adopted with them.
  Object.assign(job.preparation.operation_plan, { state: '待审核方案' });
  draft.image_plan_id = 'other';
  // The state alone makes freezeImages turn to the open draft, though the versions still differ.
  assert.deepEqual(frozen(), selected);
});
