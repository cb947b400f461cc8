/*
 * Runs the diagnostics on a small file that stands in for the program, with output and exit codes
 * passed in by hand, so no process is started. The size and hash are read from that file, and the
 * logged records are collected in an array.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { bytesDigest } from '../../platform/digest.ts';
import { createDiagnostics } from './sidecar-diagnostics.ts';

test('the exit record names the program, its exit code and its last output', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'vendara-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'vendara-sidecar.exe');
  writeFileSync(path, 'program');
  const records: object[] = [];
  const diagnostics = createDiagnostics({
    path,
    cwd: folder,
    resourcesPath: folder,
    log: record => records.push(record),
  });
  diagnostics.recordStderr(9_000, 'x'.repeat(9_000));
  diagnostics.recordStderr(4, 'end\n');

  // Node may report the same exit code as an unsigned or as a signed number.
  for (const code of [0xc0000135, 0xc0000135 | 0]) {
    // Both forms must give 3221225781, because the code is made unsigned before it is recorded or
    // compared.
    const exit = await diagnostics.exit(code, null);
    assert.equal(exit.exit_code_decimal, 3221225781);
    assert.equal(exit.exit_code_hex, '0xc0000135');
    assert.equal(exit.message, '软件没有完全启动，可能被安全软件拦截。请在安全软件中允许它，再重新打开软件');
    assert.deepEqual([exit.size, exit.hash], [7, bytesDigest(Buffer.from('program'))]);
    // The first text leaves 8192 bytes in the tail. Four more make 8196, so the oldest four are
    // dropped and 8188 remain before the end.
    assert.equal(exit.stderr, `${'x'.repeat(8_188)}end\n`);
    assert.equal(exit.stderr_bytes, 9_004);
  }
  // Both exits wait for the same description of the program, so its start is logged once and
  // first.
  assert.deepEqual(
    records.map(record => 'type' in record && record.type),
    ['start', 'exit', 'exit'],
  );
});
