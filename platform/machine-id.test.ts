/*
 * Runs the Windows branch on other systems: the tests pass a made-up system whose `SystemRoot`
 * holds a shell script named `reg.exe`, and so decide what the tool prints and how it exits. The
 * last test reads the id of the real computer. All scripts lie in one temporary folder, which is
 * removed at the end.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { readMachineId } from './machine-id.ts';

const folder = mkdtempSync(join(tmpdir(), 'machine-'));
after(() => rmSync(folder, { recursive: true }));

const ID = '8c1b2f0a-3d4e-4f5a-9b6c-7d8e9f0a1b2c';
const UNREADABLE = { message: '无法读取Windows机器标识' };

function windowsWith(name: string, reg: string) {
  mkdirSync(join(folder, name, 'System32'), { recursive: true });
  writeFileSync(join(folder, name, 'System32', 'reg.exe'), `#!/bin/sh\n${reg}\n`, { mode: 0o755 });
  return { platform: 'win32' as const, env: { SystemRoot: join(folder, name) } };
}

const notOnWindows = { skip: process.platform === 'win32' && 'Windows starts no script in place of reg.exe' };

test('on Windows, the id comes from the registry, or the read fails', notOnWindows, async () => {
  // Prints the id only when the first, second and fourth arguments match; the third, `/v`, isn't
  // compared. Otherwise the script exits with an error.
  const found = `[ "$1 $2 $4" = 'query HKLM\\SOFTWARE\\Microsoft\\Cryptography MachineGuid' ] &&
    printf '\\r\\nHKEY_LOCAL_MACHINE\\\\SOFTWARE\\r\\n    MachineGuid    REG_SZ    ${ID}\\r\\n\\r\\n'`;
  const signal = AbortSignal.timeout(10_000);
  assert.equal(await readMachineId(signal, windowsWith('found', found)), ID);
  await assert.rejects(readMachineId(signal, windowsWith('empty', 'exit 0')), UNREADABLE);
  // The id is printed here, but the exit code 1 rejects the call, so the output doesn't count.
  await assert.rejects(readMachineId(signal, windowsWith('refused', `echo ${ID}; exit 1`)), UNREADABLE);
});

test('a tool that hangs is ended after the time limit', notOnWindows, async () => {
  const pid = join(folder, 'pid');
  // `exec` keeps the process number, so the file names the very `sleep` that has to be ended.
  const hanging = windowsWith('hanging', `echo $$ > '${pid}'; exec sleep 60`);
  await assert.rejects(readMachineId(AbortSignal.timeout(1_000), hanging), UNREADABLE);
  const running = () => existsSync(`/proc/${readFileSync(pid, 'utf8').trim()}/exe`);
  // The kill takes effect a little after the read has failed, so this waits up to 100 × 20 ms.
  for (let wait = 0; running() && wait < 100; wait += 1) await pause(20);
  assert.equal(running(), false);
});

test('every read returns the same id', async () => {
  const id = await readMachineId(AbortSignal.timeout(10_000));
  assert.match(id, /^[\da-f-]{32,36}$/);
  assert.equal(await readMachineId(AbortSignal.timeout(10_000)), id);
});
