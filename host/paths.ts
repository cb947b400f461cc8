import { appendFileSync, copyFileSync, existsSync, mkdirSync, realpathSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { DRAFT_IMAGES } from '../contract/listings/drafts.ts';
import { renameSafely } from '../platform/files.ts';

export interface Paths {
  /** The project root. All files that the program writes are below it. */
  root: string;
  /** The folder of the program's code. In development, it is the project root. */
  program: string;
  /** The folder of the files that come with the program. */
  resources: string;
  packaged: boolean;
}

const LOCAL_FOLDERS = [
  'runtime/app-data/session',
  'runtime/logs',
  'runtime/downloads',
  DRAFT_IMAGES,
  'runtime/sop-api',
  '店铺Chromium快捷方式浏览器',
];

const SEEDED_SETTINGS = ['settings.json', 'model-settings.json'];

/**
 * A packaged program is in `resources/app` beside its executable. Everywhere else, it is a developer's checkout.
 *
 * Windows has many names for one folder, such as `c:\` and `C:\`. So all paths begin with the true one, and can be
 * compared.
 */
export function findPaths(): Paths {
  const program = truePath(dirname(dirname(fileURLToPath(import.meta.url))));
  const installed = truePath(dirname(process.execPath));
  if (program === join(installed, 'resources', 'app')) {
    return { root: installed, program, resources: join(installed, 'resources'), packaged: true };
  }
  return { root: program, program, resources: join(program, 'resources'), packaged: false };
}

function truePath(folder: string): string {
  try {
    return realpathSync.native(folder);
  } catch {
    // Some RAM disks can't tell it.
    return folder;
  }
}

/** A test version for one store's marketing. It has a title of its own and installs no updates. */
export function isMarketingTest(root: string): boolean {
  return existsSync(join(root, 'marketing-test-mode.json'));
}

/** No image is really made. The marker of the test mode must be there, too. */
export function isImageSimulation(): boolean {
  return process.argv.includes('--image-simulation');
}

/** Creates the folders that the program needs. */
export function ensureLocalPaths({ root }: Paths): void {
  for (const folder of LOCAL_FOLDERS) mkdirSync(join(root, folder), { recursive: true });
  // The folders may be there already, made by an administrator. Then only writing shows that the user can't write.
  appendFileSync(join(root, 'runtime', 'instance.lock'), '');
}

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
