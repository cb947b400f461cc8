import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { askPowerShell } from './powershell.ts';

/** A stand-in for Windows PowerShell. It returns the sent title, and fails when the command line contains the title. */
const STAND_IN = `#!${process.execPath}
const { text } = require('node:stream/consumers');
text(process.stdin).then(sent => {
  const { title } = JSON.parse(Buffer.from(sent, 'base64'));
  if (process.argv.at(-1).includes(title)) process.exit(1);
  process.stdout.write(Buffer.from(title).toString('base64'));
});
`;

const folder = mkdtempSync(join(tmpdir(), 'windows-'));
after(() => rmSync(folder, { recursive: true }));
const tools = join(folder, 'System32', 'WindowsPowerShell', 'v1.0');
mkdirSync(tools, { recursive: true });
writeFileSync(join(tools, 'powershell.exe'), STAND_IN, { mode: 0o755 });

test('data is sent separately from the script, and a failed script gives no answer', async () => {
  const system = { platform: 'win32' as const, env: { SystemRoot: folder } };
  const title = `导出 '$(calc)' "`;
  assert.equal(await askPowerShell('AnswerText $data.title', { title }, { system }), title);
  assert.equal(
    await askPowerShell('', { title: '' }, { system }).catch(error => error.message),
    '系统操作失败',
  );
});
