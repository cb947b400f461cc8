import type { ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync } from 'node:fs';
import { join } from 'node:path';
import { openLog } from '../../platform/log-file.ts';
import { waitAtMost } from '../../platform/wait.ts';
import type { Diagnose } from './diagnostics.ts';
import type { ScriptStart } from './scripts.ts';

export type LauncherResult =
  | { status: 'completed' | 'failed'; exit_code: number | null; signal: NodeJS.Signals | null }
  | { status: 'timeout'; timeout_ms: number }
  | { status: 'start_failed'; error: string };

interface LauncherOptions {
  /** The folder for the launcher's output. */
  logs: string;
  diagnose: Diagnose;
  launch: typeof spawn;
}

const RUN_LIMIT_MS = 15_000;

/** Runs the launcher, and ends it when it takes too long. Throws when it can't be started. */
export async function runLauncher(script: ScriptStart, options: LauncherOptions): Promise<LauncherResult> {
  const { diagnose } = options;
  const child = start(script, options);
  const closed = once(child, 'close') as Promise<[number | null, NodeJS.Signals | null]>;
  const child_pid = child.pid ?? null;
  diagnose('spawn_result', { script_path: script.script_path, child_pid });
  child.once('exit', (exit_code, signal) => diagnose('child_exit', { child_pid, exit_code, signal }));

  const end = await waitAtMost(RUN_LIMIT_MS, closed);
  if (!end) {
    diagnose('launcher_timeout', { child_pid, timeout_ms: RUN_LIMIT_MS });
    child.kill();
    return { status: 'timeout', timeout_ms: RUN_LIMIT_MS };
  }
  const [exit_code, signal] = end;
  diagnose('child_close', { child_pid, exit_code, signal });
  return { status: exit_code === 0 ? 'completed' : 'failed', exit_code, signal };
}

function start(
  { executable, args, script_path }: ScriptStart,
  { logs, diagnose, launch }: LauncherOptions,
): ChildProcess {
  const stdout = join(logs, 'update-cleanup-child.stdout.log');
  const stderr = join(logs, 'update-cleanup-child.stderr.log');
  const command_line = [executable, ...args].map(part => (/\s/.test(part) ? `"${part}"` : part)).join(' ');
  diagnose('spawn', {
    executable,
    script_path,
    args,
    command_line,
    cwd: process.cwd(),
    detached: false,
    windowsHide: true,
    stdio: { stdin: 'ignore', stdout, stderr },
  });
  const files: number[] = [];
  try {
    for (const file of [stdout, stderr]) files.push(openLog(file));
    return launch(executable, args, { windowsHide: true, stdio: ['ignore', ...files] });
  } finally {
    for (const file of files) closeSync(file);
  }
}
