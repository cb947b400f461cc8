/*
 * Checks the file modes that the log functions leave behind. Two logs that exist with mode 644
 * must end up with 600, and one whose folder doesn't exist yet must be created with 600.
 */
import assert from 'node:assert/strict';
import { closeSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { logWriter, openLog } from './log-file.ts';

test('only its owner can read a log, also one that all could read before', {
  skip: process.platform === 'win32' && 'Windows files have no such mode',
}, t => {
  const folder = mkdtempSync(join(tmpdir(), 'logs-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const made = join(folder, 'new', 'made.log');
  const opened = join(folder, 'opened.log');
  const written = join(folder, 'written.log');
  for (const old of [opened, written]) writeFileSync(old, 'old ', { mode: 0o644 });

  closeSync(openLog(opened));
  logWriter(made)('entry');
  // Making the writer already changes the mode of the old log, so the loop checks both files
  // before anything is added.
  const write = logWriter(written);
  for (const file of [opened, written]) assert.equal(statSync(file).mode & 0o777, 0o600, file);
  write('entry');
  assert.equal(readFileSync(written, 'utf8'), 'old entry');
  assert.equal(statSync(made).mode & 0o777, 0o600);
});
