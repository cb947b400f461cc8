import { copyFileSync, existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { renameSafely } from '../platform/files.ts';
import type { Paths } from './paths.ts';

const SEEDED_SETTINGS = ['settings.json', 'model-settings.json'];

/** Gives a newly installed program its first settings. Only one process may do this at a time. */
export async function ensureSettings({ root, resources, packaged }: Paths): Promise<void> {
  const settings = join(root, 'config');
  const shipped = join(resources, 'config');
  if (!packaged || existsSync(settings) || !existsSync(shipped)) return;
  // The folder gets its name when it is complete. If the program ends before that, the next start begins again.
  const unfinished = `${settings}.new`;
  rmSync(unfinished, { recursive: true, force: true });
  mkdirSync(unfinished);
  for (const name of SEEDED_SETTINGS) copyFileSync(join(shipped, name), join(unfinished, name));
  await renameSafely(unfinished, settings);
}
