/*
 * Checks the registry of image rights through its functions and through the JSON file behind them,
 * with a folder of its own for each test. Refusals are told apart by the reason in their details,
 * so those codes are part of what callers can rely on. After refused saves, the stored list or the
 * file itself is compared too, because a refusal must leave nothing behind.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { imageRights } from './index.ts';

/**
 * Names the model whose rights are kept. Each save spreads it first, so a test states only what
 * differs.
 */
const MODEL = { profile_id: 'ark-1', provider: 'Seedream', service: 'ark', model: 'm', model_version: '5' };
const PHOTO = 'a'.repeat(64);
const EVIDENCE = { source_ref: 'https://example.com', verified_at: '2026-01-02', basis: '条款第3条' };

function openRights(t: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'rights-'));
  t.after(() => rmSync(root, { recursive: true }));
  return { ...imageRights(root), file: join(root, 'runtime/image-rights.json') };
}

test('rights are kept revision by revision, and nobody overwrites what another one has saved', async t => {
  const { save, list, resolve, file } = openRights(t);
  assert.deepEqual(await list(), []);
  // A model without a record counts as revision 0. `rejects` compares `details` as a whole, so a
  // further field in it would fail the test.
  await assert.rejects(save({ ...MODEL, base_revision: 1 }), {
    details: { reason: 'revision_conflict', current_revision: 0, base_revision: 1 },
  });
  const first = await save({ ...MODEL, base_revision: 0 });
  assert.deepEqual([first.revision, first.commercial_use_status], [1, 'unverified']);
  // Two confirmations at once: one of them has to look again.
  const declared = { source_sha256: PHOTO, status: 'declared' };
  // Both start from revision 1 without waiting for each other. Their contents differ, because
  // saving the same content again is no conflict, as shown below.
  const changes = [declared, { ...declared, basis: '自己拍摄' }].map(right =>
    save({ ...MODEL, reference_rights: [right], base_revision: 1 }),
  );
  const outcomes = await Promise.allSettled(changes);
  assert.deepEqual(
    outcomes.map(({ status }) => status),
    ['fulfilled', 'rejected'],
  );
  const written = readFileSync(file, 'utf8');
  // The base is outdated, but the content equals revision 2. So that revision is returned and the
  // file isn't written again.
  const same = await save({ ...MODEL, reference_rights: [declared], base_revision: 0 });
  assert.equal(same.revision, 2);
  assert.equal(readFileSync(file, 'utf8'), written);
  // Another model version is counted on its own and starts at 1.
  assert.equal((await save({ ...MODEL, model_version: '6', base_revision: 0 })).revision, 1);

  // Revision 1 can still be resolved after revision 2 was saved, but only with its own digest.
  assert.deepEqual(await resolve(first), first);
  await assert.rejects(resolve({ ...first, digest: same.digest }), /重新开始做图/);
});

test('rights that are called verified need their evidence', async t => {
  const { save, list } = openRights(t);
  // Lacks only `verified_at`. With that added, the same entry is accepted at the end of this test.
  const photo = { source_sha256: PHOTO, status: 'verified', evidence_ref: '合同1', basis: '授权' };
  const cases: [changes: object, reason: string][] = [
    [{ profile_id: '-a' }, 'profile_id_invalid'],
    [{ model: ' ' }, 'model_invalid'],
    [{ licence: {} }, 'snapshot_unknown_field'],
    [
      { code_license: { status: 'verified', ...EVIDENCE, basis: '' } },
      'code_license_verified_evidence_required',
    ],
    [{ code_license: { text: 'MIT' } }, 'code_license_unknown_field'],
    [
      { commercial_use_status: 'verified', commercial_evidence: EVIDENCE },
      'commercial_verified_evidence_required',
    ],
    [{ commercial_evidence: { verified_at: '明天' } }, 'license_verified_at_invalid'],
    [{ reference_rights: {} }, 'reference_rights_array_required'],
    [{ reference_rights: [{ source_sha256: PHOTO.toUpperCase() }] }, 'reference_source_sha256_invalid'],
    [{ reference_rights: [photo] }, 'reference_verified_evidence_required'],
    [{ base_revision: undefined }, 'base_revision_required'],
  ];
  // `changes` comes last, so the case with an undefined `base_revision` really removes the 0
  // before it.
  for (const [changes, reason] of cases)
    await assert.rejects(save({ ...MODEL, base_revision: 0, ...changes }), { details: { reason } });
  assert.deepEqual(await list(), []);

  const complete = {
    account_basis: '企业账号',
    commercial_use_status: 'verified',
    commercial_evidence: EVIDENCE,
    code_license: { status: 'verified', ...EVIDENCE },
    reference_rights: [
      { ...photo, verified_at: '2026-01-02T08:00:00Z' },
      { source_sha256: PHOTO, status: 'restricted' },
    ],
  };
  // Two entries for the same photo are both kept, although their statuses differ.
  assert.equal((await save({ ...MODEL, ...complete, base_revision: 0 })).reference_rights.length, 2);
});

test('a file that was edited by hand stays as it is, and is used again when it is repaired', async t => {
  const { save, list, file } = openRights(t);
  await save({ ...MODEL, base_revision: 0 });
  await save({ ...MODEL, account_basis: '企业账号', base_revision: 1 });
  const good = readFileSync(file, 'utf8');
  const { records } = JSON.parse(good);
  // The first two edits keep valid JSON but no longer fit the record. The last one drops revision
  // 1, so the list begins with 2.
  const cases: [content: string, reason: string][] = [
    [good.replace('企业账号', '个人账号'), 'snapshot_digest_mismatch'],
    [good.replace('"model"', '"modell"'), 'snapshot_unknown_field'],
    [good.slice(0, -1), 'registry_json_invalid'],
    ['{"version":2,"records":[]}', 'registry_invalid'],
    [JSON.stringify(records.slice(1)), 'revision_sequence_invalid'],
  ];
  for (const [content, reason] of cases) {
    writeFileSync(file, content);
    // Revision 2 is the right base for the intact file, so the refusal comes from the content and
    // not from a conflict.
    await assert.rejects(save({ ...MODEL, base_revision: 2 }), { message: /被改动过/, details: { reason } });
    assert.equal(readFileSync(file, 'utf8'), content);
  }
  // A bare array of records is read as well as the object with `records`. The registry that
  // refused before accepts it without being opened again.
  writeFileSync(file, JSON.stringify(records));
  assert.deepEqual(await list(), records);
});
