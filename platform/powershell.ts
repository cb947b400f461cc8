import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { type System, windowsTool } from './system.ts';

export interface ScriptOptions {
  system?: System;
  /** The error message for the user when the script fails. */
  failure?: string;
  launch?: typeof spawn;
}

/**
 * The start of every script. `$sent` has the sent bytes, and `Answer` returns bytes. PowerShell may have read the
 * standard input before the script runs. Then its content is in `$input`.
 */
const BYTES = `
$ErrorActionPreference = 'Stop'
$sent = [Convert]::FromBase64String((@($input) -join '') + [Console]::In.ReadToEnd())
function Answer([byte[]]$bytes) { [Console]::Out.Write([Convert]::ToBase64String($bytes)) }
`;

/** The end of every script. Without this mark, PowerShell didn't run the script, and its empty answer is none. */
const END_MARK = '.';
const END = `
[Console]::Out.Write('${END_MARK}')
`;

/** The same for a script that gets an object in `$data` and returns a text with `AnswerText`. */
const RECORD = `
$data = [Text.Encoding]::UTF8.GetString($sent) | ConvertFrom-Json
function AnswerText([string]$text) { Answer ([Text.Encoding]::UTF8.GetBytes($text)) }
`;

/**
 * The start of a script with a dialog. The dialog needs an owner window, and the script has none. So it creates an
 * invisible one. It must be the first window, because Windows hides the first window of a hidden process.
 */
export const DIALOG_OWNER = `
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.Application]::EnableVisualStyles()
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.StartPosition = 'CenterScreen'
$owner.Show()
$owner.Activate()
`;

/** Runs a script in the PowerShell that comes with Windows. The sent bytes are data, and never run as a command. */
export async function runPowerShell(
  script: string,
  sent: Uint8Array,
  { system = process, failure = '系统操作失败', launch = spawn }: ScriptOptions = {},
): Promise<Buffer> {
  const powershell = findPowerShell(system);
  if (!powershell) throw new Error(failure);
  try {
    const child = launch(powershell, ['-NoProfile', '-NonInteractive', '-Command', BYTES + script + END], {
      stdio: ['pipe', 'pipe', 'ignore'],
      windowsHide: true,
      // A newer PowerShell gives the programs that it starts the path of its own modules. This one can't load them.
      env: { ...process.env, PSModulePath: undefined },
    });
    // Writing fails when the script ends before it has read everything. Then its exit code shows the failure.
    child.stdin.on('error', () => {});
    child.stdin.end(Buffer.from(sent).toString('base64'));
    const [output, [code]] = await Promise.all([text(child.stdout), once(child, 'close')]);
    const answer = output.trim();
    if (code !== 0 || !answer.endsWith(END_MARK)) throw new Error(`PowerShell ended with code ${code}`);
    return Buffer.from(answer.slice(0, -END_MARK.length), 'base64');
  } catch (cause) {
    throw new Error(failure, { cause });
  }
}

/** The path of the PowerShell that comes with Windows. */
export function findPowerShell(system: System): string | undefined {
  return windowsTool(system, 'WindowsPowerShell', 'v1.0', 'powershell.exe');
}

/** The same for a script that gets an object in `$data` and returns a text with `AnswerText`. */
export async function askPowerShell(script: string, data: object, options?: ScriptOptions): Promise<string> {
  const answer = await runPowerShell(RECORD + script, Buffer.from(JSON.stringify(data)), options);
  return answer.toString();
}
