/*
 * Opens a real database in a temporary folder and checks which writes outlast a throw, with and
 * without an outer change around it.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Kind, openRecords } from './records.ts';

const NOTES: Kind<string> = { name: 'notes' };

test('a failed change stores nothing, and inside another change only its own writes are undone', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'vendara-records-'));
  const records = await openRecords(join(folder, 'app.db'));
  t.after(() => {
    records.close();
    rmSync(folder, { recursive: true });
  });
  const note = (text: string) => records.write(NOTES, text, text);
  const failing = (text: string) => () => {
    note(text);
    throw new Error(text);
  };

  records.change(() => {
    note('before');
    // The throw is caught within the outer work, so that change goes on to commit 'before' and
    // 'after'.
    assert.throws(() => records.change(failing('part')));
    records.change(() => note('after'));
  });
  assert.throws(() => records.change(failing('whole')));
  // 'whole' was written before its throw, yet its own rollback took it back.
  assert.deepEqual(records.readAll(NOTES), ['before', 'after']);
});
