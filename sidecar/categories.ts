/*
 * Provides the category tree and plays through a sync of it in steps. No timer drives the sync:
 * starting it stores the number of steps and the time, and each status request works out how many
 * steps are due since then. The tree itself stays the same; a finished sync only raises the number
 * at the end of the version.
 */
import type { CategoryStatus } from '../contract/settings.ts';
import { DamagedFileError, readJson } from '../platform/files.ts';
import { stepsSince } from './clock.ts';
import type { Kind } from './database.ts';
import { SAMPLE_CATEGORIES } from './sample-categories.ts';
import type { Answers, Sidecar } from './sidecar.ts';

export const categoryCommands = {
  'category.status': categoryStatus,
  'category.sync': syncCategories,
} satisfies Answers;

/** The marketplace's categories: three levels of names. The third level is a list. */
export interface CategoryBundle {
  version: string;
  tree: Record<string, Record<string, string[]>>;
}

interface CategorySync {
  /** How many syncs have ended. Each one makes a new version. */
  finished: number;
  steps_left: number;
  /** In Unix milliseconds. */
  last_step: number;
}

const SYNCS: Kind<CategorySync> = { name: 'category_syncs' };
const LATEST = 'latest';

const STEPS = ['正在读取平台类目', '正在比对本地类目', '正在保存类目数据'];

const LARGEST_BUNDLE = 64 * 1024 * 1024;

/** The categories in the file that the host names. Without it, a small built-in set. */
export async function readCategories(file: string | undefined): Promise<CategoryBundle> {
  if (!file) return SAMPLE_CATEGORIES;
  try {
    // The cast checks nothing, so a file with valid JSON of another shape passes through here.
    const bundle = (await readJson(file, { limit: LARGEST_BUNDLE })) as CategoryBundle | undefined;
    if (bundle) return bundle;
    console.error(`${file} is missing; only a few categories are known.`);
  } catch (error) {
    // Only a damaged file falls back to the built-in set. Other errors, such as one for a missing
    // permission, go on to the caller.
    if (!(error instanceof DamagedFileError)) throw error;
    console.error(`${file} is damaged; only a few categories are known.`);
  }
  return SAMPLE_CATEGORIES;
}

function syncCategories(_: object, sidecar: Sidecar): CategoryStatus {
  const sync = currentSync(sidecar);
  // A second request during a sync gets the present state and doesn't start over.
  if (sync.steps_left > 0) return statusOf(sync, sidecar);
  return save({ ...sync, steps_left: STEPS.length, last_step: Date.now() }, sidecar);
}

function categoryStatus(_: object, sidecar: Sidecar): CategoryStatus {
  const sync = currentSync(sidecar);
  // With 3 steps left, a `step_ms` of 1000 and 2500 ms passed, two steps are due and one remains.
  // The minimum keeps the count from going below zero after a long pause.
  const steps = Math.min(sync.steps_left, stepsSince(sync.last_step, sidecar));
  // Nothing is written when no step is due or no sync is running. Moving `last_step` on every
  // request would keep frequent requests from ever reaching the next step.
  if (steps === 0) return statusOf(sync, sidecar);
  const steps_left = sync.steps_left - steps;
  // Counted only on the step that brings `steps_left` to zero, so each sync counts once.
  const finished = steps_left === 0 ? sync.finished + 1 : sync.finished;
  return save({ finished, steps_left, last_step: Date.now() }, sidecar);
}

function currentSync({ records }: Sidecar): CategorySync {
  return records.read(SYNCS, LATEST) ?? { finished: 0, steps_left: 0, last_step: 0 };
}

function save(sync: CategorySync, sidecar: Sidecar): CategoryStatus {
  sidecar.records.write(SYNCS, LATEST, sync);
  return statusOf(sync, sidecar);
}

function statusOf({ finished, steps_left }: CategorySync, { categories }: Sidecar): CategoryStatus {
  // After two syncs, a version “5” is shown as “5.2”.
  const version = finished ? `${categories.version}.${finished}` : categories.version;
  // Counts the names on the third level only. A name that stands in two lists counts twice.
  const count = Object.values(categories.tree).flatMap(Object.values).flat().length;
  const data = { version, count, names: [] };
  // Counts from the end of the list: 3 steps left gives the first text, 1 gives the last.
  if (steps_left > 0) return { phase: 'running', message: `${STEPS.at(-steps_left)}…`, running: true, data };
  if (finished > 0) return { phase: 'completed', message: '类目已是最新版本', running: false, data };
  return { phase: 'idle', message: '', running: false, data };
}
