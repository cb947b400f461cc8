/*
 * Checks how data gets into a script and how its answer comes back, with a small Node script in
 * place of PowerShell. That script is written to the `System32` path below a temporary folder,
 * which `system` names as `SystemRoot`. So the setup has to be done before the first `ask`.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { askPowerShell } from './powershell.ts';
import { runProgramsAsScripts } from './test-system.ts';

/**
 * A stand-in for Windows PowerShell. It returns the sent title and the mark of a script that has ended. It fails when
 * the command line contains the title.
 */
const STAND_IN = `
const { text } = require('node:stream/consumers');
text(process.stdin).then(sent => {
  const { title } = JSON.parse(Buffer.from(sent, 'base64'));
  if (title === '') return;
  if (process.argv.at(-1).includes(title)) process.exit(1);
  process.stdout.write(Buffer.from(title.trim()).toString('base64') + '.\\r\\n');
});
`;

const folder = mkdtempSync(join(tmpdir(), 'windows-'));
after(() => rmSync(folder, { recursive: true }));
const tools = join(folder, 'System32', 'WindowsPowerShell', 'v1.0');
mkdirSync(tools, { recursive: true });
writeFileSync(join(tools, 'powershell.exe'), STAND_IN);
runProgramsAsScripts();

const system = { platform: 'win32' as const, env: { SystemRoot: folder } };
const ask = (title: string) => askPowerShell('AnswerText $data.title', { title }, { system });

test('data is sent separately from the script, and the answer may be empty', async () => {
  // The spaces are trimmed to nothing, so the output is the bare end mark, a valid empty answer.
  for (const title of [`导出 '$(calc)' "`, '    ']) assert.equal(await ask(title), title.trim());
});

test('a script that fails, or that PowerShell did not run, gives no answer', async () => {
  // `$data` also occurs in the command line, so the exit code is 1. The empty title gives code 0
  // but no mark.
  for (const title of ['$data', '']) await assert.rejects(ask(title), { message: '系统操作失败' });
});
