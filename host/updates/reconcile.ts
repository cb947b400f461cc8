import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../contract/payload.ts';
import { readJson, replaceFile } from '../../platform/files.ts';
import type { Router } from '../router/index.ts';

const LARGEST_NOTE = 4096;

/**
 * Tells the sidecar once that another version runs than before, so that a commander task that waits for an update goes
 * on. The version is noted only after the sidecar has taken it: what fails is made good by the next start.
 */
export async function reconcileInstall({
  root,
  version,
  invoke,
}: {
  root: string;
  version: string;
  invoke: Router['invoke'];
}): Promise<void> {
  const file = lastVersionFile(root);
  const noted = await readJson(file, { limit: LARGEST_NOTE }).catch(() => undefined);
  if (isRecord(noted) && noted.version === version) return;
  await invoke('commander.install_reconcile', { version });
  await replaceFile(file, JSON.stringify({ version }));
}

/** A broken-off installation leaves the version as it was. The waiting commander task must learn of that, too. */
export async function forgetLastVersion(root: string): Promise<void> {
  await rm(lastVersionFile(root), { force: true });
}

function lastVersionFile(root: string): string {
  return join(root, 'runtime', 'last-version.json');
}
