import { appendFileSync, mkdirSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { DRAFT_IMAGES } from '../contract/listings/drafts.ts';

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

/** Creates the folders that the program needs. */
export function ensureLocalPaths({ root }: Paths): void {
  for (const folder of LOCAL_FOLDERS) mkdirSync(join(root, folder), { recursive: true });
  // The folders may be there already, made by an administrator. Then only writing shows that the user can't write.
  appendFileSync(join(root, 'runtime', 'instance.lock'), '');
}
