/*
 * Checks what reaches the startup log and which page reports are accepted, reading the written
 * file back from a temporary folder.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createStartupLog } from './startup-log.ts';
import { formatUIError } from './ui-error-log.ts';

test('every entry is one line without secrets, and a log that cannot be written throws no error', t => {
  const folder = mkdtempSync(join(tmpdir(), 'vendara-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const log = createStartupLog(join(folder, 'logs'));
  // The line break together with the indentation after it becomes one ` | `, and the break at the
  // end is dropped.
  log('Error: no answer, token=abc\r\n    at send (main.ts:1)\n');
  // The unknown field `extra` is left out and missing fields become empty strings. The line break
  // inside the message survives as an escaped `\n`, because JSON has already encoded it.
  log(formatUIError({ region: '首页', message: 'Cookie: a=1; b=2\nnext line', extra: 1 }));
  const entries = readFileSync(join(folder, 'logs', 'startup.log'), 'utf8').split('\n');
  assert.match(
    entries[0] ?? '',
    /^\d{4}-\d\d-\d\dT[\d:.]+Z Error: no answer, token=\[已隐藏\] \| at send \(main\.ts:1\)$/,
  );
  assert.equal(
    entries[1]?.slice(entries[1].indexOf(' ') + 1),
    'ui-error {"region":"首页","message":"Cookie: [已隐藏]\\nnext line","stack":"","componentStack":""}',
  );

  // A file stands where the log folder should be, so writing must fail without an error reaching
  // the caller.
  writeFileSync(join(folder, 'file'), '');
  createStartupLog(join(folder, 'file'))('nowhere to go');
});

test('a report of the page is refused when one of its fields is wrong', () => {
  // A region of 161 characters is one too long, and 160 is accepted below.
  for (const record of [undefined, [], { region: 'x'.repeat(161) }, { stack: 5 }]) {
    assert.throws(() => formatUIError(record), /界面错误记录/);
  }
  assert.ok(formatUIError({ region: 'x'.repeat(160) }));
});
