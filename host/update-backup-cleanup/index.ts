import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf, traceOf } from '../../platform/failure.ts';
import { removeIfPresent, replaceFile } from '../../platform/files.ts';
import type { Router } from '../router/index.ts';
import type { Log } from '../startup-log.ts';
import type { Diagnose } from './diagnostics.ts';
import { BackupPointerError, checkHealth, type RunningProgram } from './health.ts';
import { type LauncherResult, runLauncher } from './launcher.ts';
import { signedScript, startIndependently } from './scripts.ts';

export { appPayload } from './app-payload.ts';
export { createCleanupDiagnostics } from './diagnostics.ts';

export interface Cleanup {
  /** To be called when the page is open. Checks that an installed update works, and only then removes its backup. */
  ready(): Promise<void>;
  /** To be called before the program ends. The launcher removes what can't be removed while the program runs. */
  exit(): Promise<LauncherResult | undefined>;
}

export interface CleanupOptions {
  /** The project root. */
  root: string;
  /** The publisher's key, as PEM. Only scripts with the publisher's signature run. */
  publicKey: string;
  packaged: boolean;
  runtime(): RunningProgram;
  invoke: Router['invoke'];
  log: Log;
  diagnose: Diagnose;
  launch?: typeof spawn;
}

type Phase = 'idle' | 'checking' | 'healthy' | 'failed';
type FailureStatus = 'backup_pointer_invalid' | 'health_check_failed' | 'launch_failed';

/** Neither function ever throws. When the cleanup fails, the backup stays and the program continues. */
export function createCleanup(options: CleanupOptions): Cleanup {
  const { root, publicKey, packaged, runtime, invoke, log, diagnose, launch = spawn } = options;
  const folder = join(root, 'runtime', 'update-cleanup');
  const healthFile = join(folder, 'cleanup-health.json');
  let phase: Phase = 'idle';
  let cleaning = false;
  let launched = false;

  return {
    async ready() {
      if (!packaged || !existsSync(join(folder, 'cleanup-pending.json'))) return;
      phase = 'checking';
      try {
        const health = await checkHealth(folder, runtime(), invoke);
        await writeRecord(healthFile, health);
        phase = 'healthy';
        const { app_version, app_path, sidecar_path, generated_at } = health;
        log(
          `update-cleanup-healthy ${JSON.stringify({ app_version, app_path, sidecar_path, generated_at })}`,
        );
      } catch (error) {
        phase = 'failed';
        // The file may be from an earlier start that was healthy. The scripts must not use it.
        await removeIfPresent(healthFile).catch(() => {});
        const pointer = error instanceof BackupPointerError;
        await recordFailure(pointer ? 'backup_pointer_invalid' : 'health_check_failed', messageOf(error));
        log(`update-cleanup-check-failed ${traceOf(error)}`);
        return;
      }
      if (!cleaning) await removeBackup();
    },

    async exit() {
      diagnose('cleanup.exit', { state: phase, packaged, launched });
      if (!packaged || phase !== 'healthy' || launched) return undefined;
      launched = true;
      try {
        const script = await signedScript(join(folder, 'update-cleanup-launcher.ps1'), publicKey, [
          ...['-TargetDir', root],
          ...['-HostProcessId', String(process.pid)],
        ]);
        const result = await runLauncher(script, { logs: join(root, 'runtime', 'logs'), diagnose, launch });
        if (result.status === 'timeout') log(`update-cleanup-launcher-timeout ${result.timeout_ms}ms`);
        if (result.status === 'failed') {
          const { exit_code, signal } = result;
          await recordFailure(
            'launch_failed',
            `cleanup launcher exited with code ${exit_code}, signal ${signal ?? 'none'}`,
          );
        }
        return result;
      } catch (error) {
        diagnose('spawn_error', { spawn_error: messageOf(error) });
        await recordFailure('launch_failed', messageOf(error));
        log(`update-cleanup-launch-failed ${traceOf(error)}`);
        return { status: 'start_failed', error: messageOf(error) };
      }
    },
  };

  /** Starts the script that removes the backup. It runs independently of the program. */
  async function removeBackup(): Promise<void> {
    cleaning = true;
    const script_path = join(folder, 'update-cleanup.ps1');
    try {
      const child_pid = await startIndependently(script_path, { root, publicKey, launch });
      diagnose('health_ready_spawn', { child_pid, script_path, target_dir: root });
      log('update-cleanup-health-ready-scheduled');
    } catch (error) {
      cleaning = false;
      await recordFailure('launch_failed', `health-ready cleanup spawn failed: ${messageOf(error)}`);
      diagnose('health_ready_spawn_error', { script_path, error: messageOf(error) });
      log(`update-cleanup-health-ready-schedule-failed ${traceOf(error)}`);
    }
  }

  /** Writes why the backup is still there, for the support. */
  async function recordFailure(status: FailureStatus, error: string): Promise<void> {
    const { app_path, executable_path, sidecar_path } = runtime();
    const record = {
      backup_path: '',
      cleanup_target: '',
      cleanup_start_time: new Date().toISOString(),
      cleanup_error: error,
      locked_files_if_known: [],
      retry_count: 0,
      final_cleanup_status: status,
      actual_app_structure: `${app_path} (directory)`,
      current_packaging_mode: 'directory',
      cleanup_health_check_target: { app_path, executable_path, sidecar_path },
    };
    await writeRecord(join(folder, 'cleanup-status.json'), record).catch(failure =>
      log(`update-cleanup-status-failed ${traceOf(failure)}`),
    );
  }
}

function writeRecord(file: string, record: object): Promise<void> {
  return replaceFile(file, `${JSON.stringify(record, null, 2)}\n`);
}
