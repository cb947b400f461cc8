/*
 * Keeps the records of runs and answers the commands that list, read and export them. A run enters
 * through openRun or as a sample, and updateRun changes it later under the same id. Listing and
 * exporting share findRuns, so the same filter selects the same runs in the same order; only
 * listing cuts out a page.
 */
import { localDay } from '../contract/days.ts';
import { count, requiredText } from '../contract/payload.ts';
import type { RunFilter, RunRecord } from '../contract/runs.ts';
import { normalizeStoreCode } from '../contract/stores.ts';
import { now, timestamp } from './clock.ts';
import type { Kind, Records } from './database.ts';
import { notFound } from './refusal.ts';
import { writeRunsFile } from './run-export.ts';
import { sampleRuns } from './sample-runs.ts';
import type { Answers, Sidecar } from './sidecar.ts';

/**
 * RUNS is declared further down. That works because the arrow function reads it only when the
 * command is called.
 */
export const runsCommands = {
  'runs.list': listRuns,
  'runs.get': (request, { records }) => records.read(RUNS, requiredText(request, 'id')) ?? null,
  'runs.export': exportRuns,
} satisfies Answers;

const RUNS: Kind<RunRecord> = { name: 'runs' };

/** Adds sample runs to an empty database, so that a new user sees what the page is for. */
export function prepareRuns(sidecar: Sidecar): void {
  const { records } = sidecar;
  // The check and the writes belong to one change. Any stored run, sample or not, prevents the
  // samples.
  records.change(() => {
    if (records.readAll(RUNS).length > 0) return;
    // The samples come oldest first, so ids are handed out in the order of the runs' starts.
    for (const run of sampleRuns(now(sidecar))) {
      const id = records.nextId('r');
      records.write(RUNS, id, { id, ...run });
    }
  });
}

/** Adds the record of a run that begins now, and returns its id. */
export function openRun(
  run: Pick<RunRecord, 'store' | 'product_code' | 'product_title' | 'stage' | 'status'>,
  sidecar: Sidecar,
): string {
  const id = sidecar.records.nextId('r');
  const created_at = timestamp(sidecar);
  sidecar.records.write(RUNS, id, {
    id,
    ...run,
    draft_id: '',
    product_id: '',
    save_clicked: false,
    submit_clicked: false,
    created_at,
    updated_at: created_at,
    error: '',
  });
  return id;
}

/**
 * Merges the change into the stored run and throws notFound for an unknown id. The new updated_at
 * comes last, so it wins over one in the change and moves the run up in the list.
 */
export function updateRun(id: string, change: Partial<RunRecord>, sidecar: Sidecar): void {
  const run = sidecar.records.read(RUNS, id);
  if (!run) throw notFound();
  sidecar.records.write(RUNS, id, { ...run, ...change, updated_at: timestamp(sidecar) });
}

function listRuns(filter: RunFilter, { records }: Sidecar): RunRecord[] {
  // Without numbers in the filter, the page is the first 50 runs. An offset past the end gives an
  // empty list.
  const offset = count(filter, 'offset', 0);
  const limit = count(filter, 'limit', 50);
  return findRuns(filter, records).slice(offset, offset + limit);
}

/**
 * Ignores offset and limit: the file holds all runs that match, and count is their number.
 */
async function exportRuns(filter: RunFilter, sidecar: Sidecar): Promise<{ count: number; path: string }> {
  const runs = findRuns(filter, sidecar.records);
  return { count: runs.length, path: await writeRunsFile(runs, sidecar) };
}

/** Newest first. An empty text in the filter means no filter. */
function findRuns(filter: RunFilter, records: Records): RunRecord[] {
  const { store, product_code, status, date_from, date_to } = filter;
  // Filters by the local day of the last update, not of the start. Both date limits are inclusive
  // and compared as text, which works for days written like 2026-03-02.
  const day = (run: RunRecord) => localDay(new Date(run.updated_at));
  // The sort is stable, so reversing first puts the run that readAll returns later ahead when two
  // have the same updated_at.
  return records
    .readAll(RUNS)
    .filter(
      run =>
        (!store || comparableCode(run.store) === comparableCode(store)) &&
        (!product_code || run.product_code.toUpperCase() === product_code.toUpperCase()) &&
        (!status || run.status === status) &&
        (!date_from || day(run) >= date_from) &&
        (!date_to || day(run) <= date_to),
    )
    .toReversed()
    .toSorted((a, b) => Number(a.updated_at < b.updated_at) - Number(a.updated_at > b.updated_at));
}

/** Sellers write the same store code as STORE01, ST01 or st01. */
function comparableCode(storeCode: string): string {
  return normalizeStoreCode(storeCode).toUpperCase();
}
