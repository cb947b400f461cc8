import { copyFileSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { DRAFT_IMAGES } from '../contract/drafts.ts';

export interface Paths {
  /** The project root: everything that the program keeps lives below it. */
  root: string;
  /** Where the program's own code lies; the same folder in development. */
  program: string;
  /** What ships beside the program. */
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

/** A packaged program lies in `resources/app` beside its executable; anything else is a developer's checkout. */
export function findPaths(): Paths {
  const program = dirname(dirname(fileURLToPath(import.meta.url)));
  const installed = dirname(process.execPath);
  if (program === join(installed, 'resources', 'app')) {
    return { root: installed, program, resources: join(installed, 'resources'), packaged: true };
  }
  return { root: program, program, resources: join(program, 'resources'), packaged: false };
}

/** Makes the folders that every start needs, and gives a freshly installed program its shipped settings. */
export function ensureLocalPaths({ root, resources, packaged }: Paths): void {
  for (const folder of LOCAL_FOLDERS) mkdirSync(join(root, folder), { recursive: true });

  const settings = join(root, 'config');
  const shipped = join(resources, 'config');
  if (!packaged || existsSync(settings) || !existsSync(shipped)) return;
  // Under another name until it is whole: a start that broke off in the middle is made good by the next one.
  const unfinished = `${settings}.new`;
  rmSync(unfinished, { recursive: true, force: true });
  mkdirSync(unfinished);
  for (const name of SEEDED_SETTINGS) copyFileSync(join(shipped, name), join(unfinished, name));
  renameSync(unfinished, settings);
}
