import { readFile } from 'node:fs/promises';
import { isSigned } from '../../platform/signature.ts';
import { windowsTool } from '../../platform/system.ts';

export interface ScriptStart {
  executable: string;
  args: string[];
  script_path: string;
}

const POWERSHELL = ['WindowsPowerShell', 'v1.0', 'powershell.exe'];
const DEFAULT_SYSTEM = { platform: process.platform, env: { SystemRoot: 'C:\\Windows' } };

/** The command line that runs a cleanup script. Refuses a script without the publisher's signature. */
export async function signedScript(
  script_path: string,
  publicKey: string,
  parameters: string[],
  switches: string[] = [],
): Promise<ScriptStart> {
  const signature = await readFile(`${script_path}.sig`, 'utf8').catch(() => '');
  if (!isSigned(await readFile(script_path), signature, publicKey))
    throw new Error(`清理脚本没有有效签名，未运行；保留备份：${script_path}`);
  const executable =
    windowsTool(process, ...POWERSHELL) ?? String(windowsTool(DEFAULT_SYSTEM, ...POWERSHELL));
  const args = [
    ...['-NoProfile', '-NonInteractive', ...switches, '-ExecutionPolicy', 'Bypass'],
    ...['-File', script_path, ...parameters],
  ];
  return { executable, args, script_path };
}
