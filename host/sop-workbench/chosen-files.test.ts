/*
 * Tests the two wrappers that put the seller's chosen files into a payload before a command is
 * answered. The fake desktop picks the same temporary file each time, and the command echoes its
 * payload, so the assertions see exactly what it was given.
 */
import assert from 'node:assert/strict';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import type { Host } from '../collaborators.ts';
import { withChosenFiles, withConfirmationRecord } from './chosen-files.ts';

test('a command gets the files that the seller chose, and never those that the page names', async t => {
  const folder = await mkdtemp(join(tmpdir(), 'workbench-'));
  t.after(() => rm(folder, { recursive: true }));
  const file = join(folder, 'record.json');
  // The leading byte order mark has to be removed, as `JSON.parse` rejects it.
  await writeFile(file, '\uFEFF{"claims":[1]}');
  const severalAllowed: boolean[] = [];
  const desktop: Partial<Host['desktop']> = {
    async chooseFiles({ multiple = false }) {
      severalAllowed.push(multiple);
      return [file];
    },
  };
  const host = { desktop } as Host;
  const answer = (payload: Payload) => payload;

  const added = { id: 'job', files: ['forged'] };
  assert.deepEqual(await withChosenFiles(answer)(added, host), { id: 'job', files: [file] });
  const bound = { id: 'job', target: { kind: 'detail' } };
  assert.deepEqual(await withChosenFiles(answer)(bound, host), { ...bound, files: [file] });
  // Several files may be chosen for a product, but only one for a `target`.
  assert.deepEqual(severalAllowed, [true, false]);

  const claims = { action: 'claims', record: 'forged' };
  // Only `claims` needs the record, so `get` below must pass through with nothing added.
  const confirmed = withConfirmationRecord(answer, ({ action }) => action === 'claims');
  assert.deepEqual(await confirmed(claims, host), { ...claims, record: { claims: [1] } });
  assert.deepEqual(await confirmed({ action: 'get' }, host), { action: 'get' });
});
