/*
 * Checks the files of a job on disk and the choice of photos that a plan is made from. Each test
 * gets its own temporary product from `product`, whose files contain just their own names, so that
 * the digests in `attachment` fit them. The tests then spoil a file or change the preparation and
 * look at the result. `freezeImages` is called again after each change to the same job, so the
 * steps of the last test build on one another.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Attachment } from '../../../contract/attachments.ts';
import { buildDraft } from '../../../images/plans/sop-image-workbench/index.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { noLinks } from '../../../platform/test-system.ts';
import { freezeSources } from '../../sources/sop-source-images.ts';
import {
  assertAttachmentsUnchanged,
  attachmentPath,
  freezeImages,
  type JobFiles,
  jobFolder,
  photosOf,
  readAttachedPhoto,
} from './index.ts';
import { testPhoto } from './test-photos.ts';

const PNG = Buffer.from((await testPhoto('正面.png')).data, 'base64');

/** A product with two attachments. Each file contains its own name. */
function product(t: TestContext) {
  // The system's temporary folder can itself be reached through a link, as on macOS. Resolving it
  // first leaves only those links that a test makes.
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), 'vendara-')));
  t.after(() => rmSync(root, { recursive: true }));
  const job: JobFiles = {
    id: 'a'.repeat(64),
    preparation: { attachments: ['报价.xlsx', '正面.png'].map(attachment) },
  };
  const folder = jobFolder(root, job.id);
  const files = job.preparation.attachments.map(added => attachmentPath(folder, added));
  for (const [index, file] of files.entries()) {
    mkdirSync(dirname(file), { recursive: true });
    writeAtSameTime(file, job.preparation.attachments[index]?.name ?? '');
  }
  return { root, job, photo: files[1] ?? '' };
}

/** Programs that copy or unpack files can also give them an older time. */
function writeAtSameTime(file: string, text: string): void {
  writeFileSync(file, text);
  // Gives each file the same time. 正面.pnG is also as long as 正面.png, so neither size nor time
  // tells them apart, only the content.
  utimesSync(file, 1, 1);
}

function attachment(name: string): Attachment {
  return { id: name, name, relative: `inputs/${name}`, sha256: bytesDigest(Buffer.from(name)) };
}

test('an attachment that is not the file that was added is refused by its name', async t => {
  const cases: [name: string, spoil: (photo: string) => void, needsLinks?: boolean][] = [
    ['another byte', photo => writeAtSameTime(photo, '正面.pnG')],
    ['no file', photo => rmSync(photo)],
    [
      'a link to the same bytes',
      photo => {
        // The bytes behind the link still have the right digest, so the refusal has to come from
        // the link itself.
        renameSync(photo, `${photo}.moved`);
        symlinkSync(`${photo}.moved`, photo);
      },
      true,
    ],
  ];
  for (const [name, spoil, needsLinks] of cases) {
    if (needsLinks && noLinks) continue;
    // Each case spoils its photo, so the next one needs a new product.
    const { root, job, photo } = product(t);
    await assertAttachmentsUnchanged(root, job.id, job.preparation.attachments);
    spoil(photo);
    await assert.rejects(
      assertAttachmentsUnchanged(root, job.id, job.preparation.attachments),
      { message: /^原始附件已变化：“正面.png”/ },
      name,
    );
  }
});

test('an attachment never leads out of the folder of its job', t => {
  const { root, job } = product(t);
  const folder = jobFolder(root, job.id);
  const at = (relative: string) => () => attachmentPath(folder, { ...attachment('a.png'), relative });
  assert.equal(at('inputs/../a.png')(), join(folder, 'a.png'));
  // An empty path would mean the folder itself, the second leads to a sibling, and the third is
  // absolute, even though it lies under `root`. The path above passes because its `..` stays
  // inside the folder.
  for (const outside of ['', '../other/a.png', join(root, 'a.png')]) assert.throws(at(outside), outside);
});

test('certificates are no photos of the product, and no file is read whose bytes have changed', async t => {
  const { root, job, photo } = product(t);
  const dimensions = { width: 1, height: 1 };
  const [, front] = job.preparation.attachments;
  assert.ok(front);
  Object.assign(front, { dimensions, asset_id: 'front', role: 'product_front' });
  job.preparation.attachments.push({ ...attachment('证书.png'), dimensions, kind: '资质图' });
  writeFileSync(photo, PNG);
  // `front` is the object in the job's own list, so the new digest makes the PNG the file that was
  // added. Without it, the first read would be refused.
  front.sha256 = bytesDigest(PNG);

  assert.deepEqual(photosOf(job.preparation), [front]);
  assert.deepEqual((await readAttachedPhoto(root, job.id, front)).bytes, PNG);
  for (const spoil of [() => writeFileSync(photo, 'x'), () => rmSync(photo)]) {
    spoil();
    await assert.rejects(readAttachedPhoto(root, job.id, front), { message: /^原始附件已变化：“正面.png”/ });
  }
});

test('a plan gets the photos that were selected for it, and knows its main one', t => {
  const { root, job } = product(t);
  const dimensions = { width: 1, height: 1 };
  const photos = ['正面.png', '背面.png', '细节.png'].map(name => ({ ...attachment(name), dimensions }));
  const certificate = { ...attachment('证书.png'), dimensions };
  // The two attachments from `product` have no dimensions and so aren't among the photos expected
  // below. The certificate has them but no `kind` of its own; only the binding in
  // `material_template` marks it.
  job.preparation.attachments.push(...photos, certificate);
  job.preparation.material_template = {
    reference_bindings: [{ attachment_id: certificate.id, kind: '资质图' }],
  };
  const frozen = () =>
    freezeImages(root, job).map(({ id, planning_primary }) => [id, planning_primary] as const);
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
  // 细节.png is in neither field. The expected list below follows the order of the attachments, so
  // the main photo comes second.
  Object.assign(draft.material_selection, {
    primary_asset_id: '背面.png',
    auxiliary_asset_ids: ['正面.png'],
  });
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
  // `draft` has no `version_id`, so it isn't the `v1` that the plan proposed, and its selection no
  // longer counts. All three photos return, even the one whose role is now `unused`.
  assert.deepEqual(frozen(), all);
  // A plan under review is adopted with them.
  Object.assign(job.preparation.operation_plan, { state: '待审核方案' });
  // While the plan has this state, the selection in its image draft counts again, even with a
  // different `image_plan_id`.
  draft.image_plan_id = 'other';
  assert.deepEqual(frozen(), selected);
});
