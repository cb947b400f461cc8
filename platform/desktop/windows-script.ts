import { spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { type System, windowsTool } from '../system.ts';

/** What a script finds in `$data`, and how it answers: `Answer` takes a text. */
const PRELUDE = `
$ErrorActionPreference = 'Stop'
$utf8 = [Text.Encoding]::UTF8
function Answer([string]$text) { [Console]::Out.Write([Convert]::ToBase64String($utf8.GetBytes($text))) }
$sent = (@($input) -join '') + [Console]::In.ReadToEnd()
$data = $utf8.GetString([Convert]::FromBase64String($sent)) | ConvertFrom-Json
`;

/** Runs a script in the PowerShell that comes with Windows. What the data holds is never read as a command. */
export async function runWindowsScript(
  script: string,
  data: unknown,
  system: System = process,
): Promise<string> {
  const powershell = windowsTool(system, 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  if (!powershell) throw new Error('找不到 Windows PowerShell');
  const child = spawn(powershell, ['-NoProfile', '-STA', '-Command', PRELUDE + script], {
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
  });
  const ended = new Promise<number | null>((resolve, reject) => {
    child.on('error', reject);
    child.on('close', resolve);
  });
  // A script that ends early doesn't read all of it; its exit code tells the failure.
  child.stdin.on('error', () => {});
  child.stdin.end(Buffer.from(JSON.stringify(data)).toString('base64'));
  const [answer, code] = await Promise.all([text(child.stdout), ended]);
  if (code !== 0) throw new Error('系统操作失败');
  return Buffer.from(answer, 'base64').toString();
}
