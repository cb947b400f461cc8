/*
 * Runs `encrypt` and `decrypt` through both of their branches: the Windows one with Node.js
 * scripts in PowerShell's place, the other one with a real key file. The tests share one temporary
 * folder, which holds the scripts, their call log and the key. Their order matters, because the
 * second test expects that no key folder exists yet, and the third one creates it.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { decrypt, encrypt } from './secrets.ts';
import { runProgramsAsScripts } from './test-system.ts';

const FAILED = { message: 'Windows当前用户凭据加解密失败' };
const TEXT = '密钥 "k" $x\n';

const folder = mkdtempSync(join(tmpdir(), 'secrets-'));
const configHome = process.env.XDG_CONFIG_HOME;
process.env.XDG_CONFIG_HOME = folder;
const ownFolder = join(folder, 'vendara');
const callLog = join(folder, 'calls');
process.env.CALLS = callLog;
after(() => {
  // Assigning `undefined` would store the text "undefined", so a variable that wasn't set before
  // has to be deleted.
  if (configHome === undefined) delete process.env.XDG_CONFIG_HOME;
  else process.env.XDG_CONFIG_HOME = configHome;
  rmSync(folder, { recursive: true });
});

/**
 * A stand-in for Windows PowerShell. It "encrypts" by inverting every byte and adding a mark. It counts its calls, and
 * fails like the real one for a value that was never encrypted.
 */
const STAND_IN = String.raw`
const { appendFileSync } = require('node:fs');
const { text } = require('node:stream/consumers');
appendFileSync(process.env.CALLS, '.');
const [profile, interactive, flag, command] = process.argv.slice(2);
const [, operation] = /ProtectedData\]::(\w+)\(\$sent, /.exec(command);
if (profile !== '-NoProfile' || interactive !== '-NonInteractive' || flag !== '-Command') process.exit(1);
text(process.stdin).then(input => {
  const bytes = Buffer.from(input, 'base64');
  if (operation === 'Unprotect' && bytes.at(-1) !== 0) process.exit(1);
  const mark = operation === 'Protect' ? [0] : [];
  const plain = operation === 'Protect' ? bytes : bytes.subarray(0, -1);
  process.stdout.write(Buffer.of(...plain.map(byte => ~byte), ...mark).toString('base64') + '.\r\n');
});
`;

/** A system folder whose PowerShell is the given script. */
function systemFolder(name: string, script: string): string {
  const tools = join(folder, name, 'System32', 'WindowsPowerShell', 'v1.0');
  mkdirSync(tools, { recursive: true });
  writeFileSync(join(tools, 'powershell.exe'), script);
  return join(folder, name);
}

// Imports of `spawn` that are already bound see the replacement too, because the call syncs the
// exports of built-in modules.
runProgramsAsScripts();

function windows(env: NodeJS.ProcessEnv) {
  return { platform: 'win32' as const, env };
}

test('on Windows, PowerShell encrypts a text, with one call for each value', async () => {
  const system = windows({ SYSTEMROOT: systemFolder('Windows', STAND_IN) });
  // The long text wouldn't fit into a Windows command line, which ends at 32,767 characters.
  const texts = [TEXT, '', 'x'.repeat(100_000)];
  const values = await Promise.all(texts.map(text => encrypt(text, system)));
  assert.deepEqual(await Promise.all(values.map(value => decrypt(value, system))), texts);

  // Each call has added one character, so the length of the log is the number of calls.
  const calls = readFileSync(callLog).length;
  await assert.rejects(decrypt(values[0]?.subarray(0, -1) ?? Buffer.of(), system), FAILED);
  assert.equal(readFileSync(callLog).length, calls + 1);
});

test('on Windows, encryption fails when PowerShell is missing or fails, and no other way is tried', async () => {
  await assert.rejects(encrypt(TEXT, windows({})), FAILED);
  await assert.rejects(encrypt(TEXT, windows({ SystemRoot: folder })), FAILED);
  const refusing = systemFolder('refusing', 'process.exit(1)');
  // The script ends without reading, while much of this long input is still unsent.
  await assert.rejects(encrypt('x'.repeat(1_000_000), windows({ SystemRoot: refusing })), FAILED);
  const idle = systemFolder('idle', '');
  // An empty script exits with 0 but answers nothing, which has to count as a failure too.
  await assert.rejects(encrypt(TEXT, windows({ SystemRoot: idle })), FAILED);
  assert.equal(existsSync(ownFolder), false);
});

test('on other systems, a text is encrypted with a key that only the user can read', {
  skip: process.platform === 'win32' && 'Windows encrypts with its own data protection',
}, async () => {
  // No key exists yet, so these three calls compete to create it. They must all end up with the
  // same one.
  const values = await Promise.all([TEXT, TEXT, ''].map(text => encrypt(text)));
  assert.deepEqual(await Promise.all(values.map(value => decrypt(value))), [TEXT, TEXT, '']);
  assert.deepEqual(readdirSync(ownFolder), ['secrets.key']);

  const value = values[0] ?? Buffer.of();
  const changed = Buffer.from(value);
  // Byte 20 lies in the tag, which fills bytes 12 to 27.
  changed[20] = ~(changed[20] ?? 0);
  for (const damaged of [Buffer.of(), value.subarray(0, 20), value.subarray(0, -1), changed])
    await assert.rejects(decrypt(damaged), FAILED);

  for (const [path, open, closed] of [
    [join(ownFolder, 'secrets.key'), 0o640, 0o600],
    [ownFolder, 0o755, 0o700],
  ] as const) {
    // One path at a time is opened and closed again, so that each refusal comes from that path
    // alone.
    chmodSync(path, open);
    await assert.rejects(encrypt(TEXT), /可被其他用户访问/);
    chmodSync(path, closed);
  }
  assert.equal(await decrypt(value), TEXT);
});
