import type { spawn } from 'node:child_process';
import { bytesDigest } from '../../platform/digest.ts';
import { readIfPresent } from '../../platform/files.ts';
import { askPowerShell, findPowerShell } from '../../platform/powershell.ts';
import { isSigned } from '../../platform/signature.ts';
import type { System } from '../../platform/system.ts';

export interface ScriptStart {
  executable: string;
  args: string[];
  script_path: string;
}

const DEFAULT_SYSTEM: System = { platform: process.platform, env: { SystemRoot: 'C:\\Windows' } };
const system = findPowerShell(process) ? process : DEFAULT_SYSTEM;

/**
 * Starts a second PowerShell. Its data are environment variables, because no text in them can become a command. Windows
 * starts it as if the user had opened it. Otherwise it could keep the output of the first one open, and the host would
 * wait for the end of the cleanup.
 */
const START_SECOND = `
$env:VENDARA_SCRIPT = $data.script_path
$env:VENDARA_SCRIPT_SHA256 = $data.sha256
$env:VENDARA_ROOT = $data.root
$second = New-Object Diagnostics.ProcessStartInfo (Join-Path $PSHOME 'powershell.exe'), $data.args
$second.UseShellExecute = $true
$second.WindowStyle = 'Hidden'
AnswerText ([Diagnostics.Process]::Start($second).Id)
`;

/**
 * Runs exactly the script that was checked. While the file is open, nobody can change it, and PowerShell reads it only
 * once. After that the script may remove its own file.
 */
const RUN_CHECKED = [
  `$file = [IO.File]::Open($env:VENDARA_SCRIPT, 'Open', 'Read', 'Read')`,
  `$digest = [BitConverter]::ToString([Security.Cryptography.SHA256]::Create().ComputeHash($file)) -replace '-'`,
  'if ($digest -ne $env:VENDARA_SCRIPT_SHA256) { exit 1 }',
  `$script = $ExecutionContext.InvokeCommand.GetCommand($env:VENDARA_SCRIPT, 'ExternalScript')`,
  '[void]$script.ScriptBlock',
  '$file.Close()',
  '& $script -TargetDir $env:VENDARA_ROOT',
].join('; ');

/**
 * Starts a cleanup script that goes on after the program has ended, and returns its process id. It needs two
 * PowerShells. The first one would end together with the program, and a detached one ends before its first line. But the
 * second one, which the first one starts, goes on.
 */
export async function startIndependently(
  script_path: string,
  { root, publicKey, launch }: { root: string; publicKey: string; launch: typeof spawn },
): Promise<number> {
  const sha256 = bytesDigest(await readSigned(script_path, publicKey));
  const args = `-NoProfile -NonInteractive -ExecutionPolicy Bypass -Command "${RUN_CHECKED}"`;
  const sent = { script_path, sha256, root, args };
  return Number(await askPowerShell(START_SECOND, sent, { system, launch, failure: '清理脚本没有启动' }));
}

/** The command line that runs a cleanup script until its end. */
export async function signedScript(
  script_path: string,
  publicKey: string,
  parameters: string[],
): Promise<ScriptStart> {
  await readSigned(script_path, publicKey);
  const args = [
    ...['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass'],
    ...['-File', script_path, ...parameters],
  ];
  return { executable: String(findPowerShell(system)), args, script_path };
}

/** Refuses a script without the publisher's signature. */
async function readSigned(script_path: string, publicKey: string): Promise<Buffer> {
  const [script, signature] = await Promise.all([script_path, `${script_path}.sig`].map(readIfPresent));
  if (!script || !signature || !isSigned(script, signature.toString(), publicKey))
    throw new Error(`清理脚本没有有效签名，未运行；保留备份：${script_path}`);
  return script;
}
