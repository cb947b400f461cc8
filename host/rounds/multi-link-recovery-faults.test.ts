/*
 * These tests arm the recovery faults in a temporary project folder and check what is claimed and
 * what is left on disk. The file written for a claim is the only memory of it, so the tests look
 * at files, delete them and create the faults anew.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { create } from './multi-link-recovery-faults.ts';

const MARKER = '{"scope":"k418-mock-transmit-errors","by":"tester"}';

/**
 * Without a marker the folder exists but holds no armed.json. An empty string writes an empty
 * file, which is a different case.
 */
function project(t: TestContext, marker?: string) {
  const root = mkdtempSync(join(tmpdir(), 'vendara-'));
  t.after(() => rmSync(root, { recursive: true }));
  const folder = join(root, 'runtime', 'recovery-faults');
  mkdirSync(folder, { recursive: true });
  if (marker !== undefined) writeFileSync(join(folder, 'armed.json'), marker);
  return { root, folder };
}

test('each fault happens once, also after a restart, until its file is removed', t => {
  const { root, folder } = project(t, MARKER);
  const faults = create(root, true);
  assert.equal(faults.enabled, true);
  const data = { request_id: 'r1', candidate_request_id: 'c1' };
  // The third claim comes from a new object on the same root, as after a restart, and is refused
  // because of the file alone.
  const claims = [faults, faults, create(root, true)].map(({ claim }) => claim('sku-apply', data));
  assert.deepEqual(claims, [true, false, false]);
  const { at, ...claim } = JSON.parse(readFileSync(join(folder, 'sku-apply.json'), 'utf8'));
  assert.deepEqual(claim, { kind: 'sku-apply', ...data });
  assert.equal(new Date(at).toISOString(), at);

  assert.equal(faults.claim('image-result', {}), true);
  rmSync(join(folder, 'image-result.json'));
  assert.equal(faults.claim('image-result', {}), true);

  // Were this name accepted, the claim would point at the marker file itself.
  assert.throws(() => faults.claim('armed' as never, {}), { message: '未知恢复验收故障' });
  // Only a file that exists already means "has happened". Any other failure to write is thrown.
  rmSync(folder, { recursive: true });
  assert.throws(() => faults.claim('sku-apply', data), { code: 'ENOENT' });
});

test('without the switch nothing happens, and the switch alone is refused', t => {
  const { root, folder } = project(t, MARKER);
  const faults = create(root);
  assert.equal(faults.enabled, false);
  assert.equal(faults.claim('sku-apply', {}), false);
  assert.equal(faults.claim('unknown' as never, {}), false);
  assert.deepEqual(readdirSync(folder), ['armed.json']);

  // No file, no JSON, JSON that is no record, and a record with another scope.
  for (const marker of [undefined, '', 'null', MARKER.replace('k418', 'k419')])
    assert.throws(() => create(project(t, marker).root, true), /armed\.json/, marker);
});
