import { spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { type System, windowsTool } from './system.ts';

export interface ScriptOptions {
  system?: System;
  /** What the user reads when there is no answer. */
  failure?: string;
}

/**
 * What a script finds: the bytes that were sent in `$sent`, and `Answer` for the bytes that come back. PowerShell may
 * have read standard input for itself before the script runs; it then hands it on in `$input`.
 */
const BYTES = `
$ErrorActionPreference = 'Stop'
$sent = [Convert]::FromBase64String((@($input) -join '') + [Console]::In.ReadToEnd())
function Answer([byte[]]$bytes) { [Console]::Out.Write([Convert]::ToBase64String($bytes)) }
`;

/** The same for a script that gets a record in `$data` and answers with a text. */
const RECORD = `
$data = [Text.Encoding]::UTF8.GetString($sent) | ConvertFrom-Json
function AnswerText([string]$text) { Answer ([Text.Encoding]::UTF8.GetBytes($text)) }
`;

/**
 * What a script with a dialog begins with. A program without a window of its own has to lend the dialog one to stand in
 * front of. The system hides the very first window of a hidden process: this one, which nobody needs to see.
 */
export const DIALOG_OWNER = `
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.Application]::EnableVisualStyles()
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.StartPosition = 'CenterScreen'
$owner.Show()
$owner.Activate()
`;

/** Runs a script in the PowerShell that comes with Windows. What is sent is never read as a command. */
export async function runWindowsScript(
  script: string,
  sent: Uint8Array,
  { system = process, failure = '系统操作失败' }: ScriptOptions = {},
): Promise<Buffer> {
  const powershell = windowsTool(system, 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  if (!powershell) throw new Error(failure);
  const child = spawn(powershell, ['-NoProfile', '-NonInteractive', '-Command', BYTES + script], {
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
  });
  const ended = new Promise<number | null>((resolve, reject) => {
    child.on('error', reject);
    child.on('close', resolve);
  });
  // A script that ends early doesn't read all of it; its exit code tells the failure.
  child.stdin.on('error', () => {});
  child.stdin.end(Buffer.from(sent).toString('base64'));
  const [answer, code] = await Promise.all([text(child.stdout), ended]);
  if (code !== 0) throw new Error(failure);
  return Buffer.from(answer.trim(), 'base64');
}

/** The same for a script that reads a record from `$data` and answers with `AnswerText`. */
export async function askWindows(script: string, data: object, options?: ScriptOptions): Promise<string> {
  const answer = await runWindowsScript(RECORD + script, Buffer.from(JSON.stringify(data)), options);
  return answer.toString();
}
