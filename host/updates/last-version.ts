import { join } from 'node:path';
import { isRecord } from '../../contract/payload.ts';
import { readJson, removeIfPresent, replaceFile } from '../../platform/files.ts';
import type { Router } from '../router/index.ts';

const LARGEST_FILE = 4096;

/**
 * Tells the sidecar once that a new version is running, so that a commander task that waits for an update continues.
 * The version is saved only after the sidecar has accepted it. If that fails, the next start tries again.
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
  const last = await readJson(file, { limit: LARGEST_FILE }).catch(() => undefined);
  if (isRecord(last) && last.version === version) return;
  await invoke('commander.install_reconcile', { version });
  await replaceFile(file, JSON.stringify({ version }));
}

/**
 * Makes the next start report its version even if it is still the same. A commander task that waits for the
 * installation must also learn that it failed.
 */
export function removeLastVersion(root: string): Promise<void> {
  return removeIfPresent(lastVersionFile(root));
}

function lastVersionFile(root: string): string {
  return join(root, 'runtime', 'last-version.json');
}
