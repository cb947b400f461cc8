/*
 * Builds the two hooks that finish an update once the new version runs. The settings are read
 * once, at creation, and the cleanup is built from them, so both hooks share one cleanup and wait
 * for it. The first hook also reports the running version to the sidecar, while the second writes
 * the cleanup's result to the diagnostics.
 */
import { join } from 'node:path';
import { messageOf } from '../../platform/failure.ts';
import type { Paths } from '../paths.ts';
import type { Router } from '../router/index.ts';
import type { SidecarCommand } from '../sidecar/executable.ts';
import type { Log } from '../startup-log.ts';
import { createCleanup, createCleanupDiagnostics } from '../update-backup-cleanup/index.ts';
import { readUpdateSettings, reconcileInstall } from './index.ts';

interface Program {
  paths: Paths;
  version: string;
  sidecar: SidecarCommand;
  invoke: Router['invoke'];
  log: Log;
}

/** The work after an update: commander tasks that waited for it continue, and the old version's backup is removed. */
export function createPostUpdate({ paths, version, sidecar, invoke, log }: Program) {
  const { root, resources, program, packaged } = paths;
  const diagnose = createCleanupDiagnostics(join(root, 'runtime', 'logs'));
  const settings = readUpdateSettings(paths).catch(error => {
    log(`update-settings-unreadable ${messageOf(error)}`);
    // Without a key, no cleanup script runs.
    return { publicKey: '' };
  });
  const cleanup = settings.then(({ publicKey }) =>
    createCleanup({
      root,
      packaged,
      publicKey,
      runtime: () => ({
        app_version: version,
        executable_path: process.execPath,
        resources_path: resources,
        app_path: program,
        sidecar_path: sidecar.command,
      }),
      invoke,
      log,
      diagnose,
    }),
  );

  let reconciled = false;
  return {
    /** To be called after every load of the page. */
    async ready(): Promise<void> {
      if (!reconciled) {
        // Set before the report is sent, so a page reload in the meantime doesn't send it twice.
        // It stays set after a failure, so this run doesn't try again.
        reconciled = true;
        reconcileInstall({ root, version, invoke }).catch(error =>
          log(`install-reconcile-failed ${messageOf(error)}`),
        );
      }
      // Doesn't wait for the report above, so a slow answer to it can't delay this call.
      await (await cleanup).ready();
    },
    async exit(): Promise<void> {
      diagnose('cleanup_finished', { result: await (await cleanup).exit() });
    },
  };
}
