import type { RunFilter, RunRecord } from '../../contract/runs.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { type Followed, followedState } from '../kit/followed-state.ts';
import { keepEqual } from '../kit/keep-equal.ts';
import { onlyNewest } from '../kit/only-newest.ts';

/** The seller's filter. A field that was cleared has an empty text. */
export type RunRecordFilter = Omit<RunFilter, 'limit' | 'offset'>;

export interface RunRecordsState {
  /** Null until the first read. */
  rows: readonly RunRecord[] | null;
  /** The rows were read with this filter. Refresh and export use it, too. */
  appliedFilter: RunRecordFilter;
  /** The seller has started a read or an export, and it hasn't ended yet. */
  busy: boolean;
  hasMore: boolean;
  detail: RunRecord | null;
  /** The last export. Null after the next read that the seller starts. */
  exported: { count: number; path: string } | null;
  /** Why the rows may be out of date; empty when they are not. */
  refreshError: string;
}

/** The run records that a page shows. When the seller's request fails, that is reported, and the records stay. */
export interface RunRecords extends Followed<RunRecordsState> {
  load(filter: RunRecordFilter): Promise<void>;
  loadMore(): Promise<void>;
  /** Reads the rows and the detail again, unless a read of the seller is running. */
  refresh(): Promise<void>;
  openDetail(id: string): Promise<void>;
  closeDetail(): void;
  exportTable(): Promise<void>;
  /** Answers that come after this change nothing. */
  end(): void;
}

const PAGE_SIZE = 100;

export function createRunRecords(report: (failure: unknown) => void): RunRecords {
  const shown = followedState<RunRecordsState>({
    rows: null,
    appliedFilter: {},
    busy: false,
    hasMore: false,
    detail: null,
    exported: null,
    refreshError: '',
  });
  const { state, subscribe } = shown;
  const refreshes = onlyNewest();
  const detailReads = onlyNewest();
  let ended = false;

  function change(part: Partial<RunRecordsState>): void {
    if (!ended) shown.change(part);
  }

  async function work(task: () => Promise<void>): Promise<void> {
    if (state().busy) return;
    // A refresh that is still running would overwrite the new rows.
    refreshes.dropOpen();
    change({ busy: true });
    await task().catch(reportFailure);
    change({ busy: false });
  }

  function reportFailure(failure: unknown): void {
    if (!ended) report(failure);
  }

  async function readRows(filter: RunRecordFilter, limit: number, offset: number): Promise<RunRecord[]> {
    return (await invokeInBackground('runs.list', { ...filter, limit, offset })) ?? [];
  }

  async function readDetail(id: string): Promise<RunRecord> {
    const run = await invokeInBackground('runs.get', { id });
    if (!run) throw new Error('运行记录不存在');
    return run;
  }

  function load(appliedFilter: RunRecordFilter): Promise<void> {
    return work(async () => {
      const rows = await readRows(appliedFilter, PAGE_SIZE, 0).catch(failure => {
        showFailure(failure);
        throw failure;
      });
      showRows({ rows: keepRows(state().rows, rows), hasMore: rows.length === PAGE_SIZE, appliedFilter });
    });
  }

  /** The page then says that the rows are old, or why there are none. */
  function showFailure(failure: unknown): void {
    const { message } = failure as Error;
    change({ refreshError: message ? userErrorText(message) : '运行记录读取失败' });
  }

  function loadMore(): Promise<void> {
    return work(async () => {
      const before = state().rows ?? [];
      const next = await readRows(state().appliedFilter, PAGE_SIZE, before.length);
      // When new runs have begun meanwhile, the next page repeats rows that are already here.
      const ids = new Set(before.map(({ id }) => id));
      const rows = [...before, ...next.filter(({ id }) => !ids.has(id))];
      showRows({ rows, hasMore: next.length === PAGE_SIZE });
    });
  }

  function showRows(part: Partial<RunRecordsState>): void {
    change({ ...part, exported: null, refreshError: '' });
  }

  async function refreshRows(): Promise<void> {
    const { rows: before, appliedFilter } = state();
    const isNewest = refreshes.begin();
    const limit = Math.max(PAGE_SIZE, before?.length ?? 0);
    const rows = await readRows(appliedFilter, limit, 0);
    if (!isNewest()) return;
    // New runs may have pushed the last rows off the list. The next page brings them back.
    const last = before?.at(-1)?.id;
    const pushedOff = rows.length === limit && !rows.some(({ id }) => id === last);
    change({ rows: keepRows(before, rows), hasMore: state().hasMore || pushedOff });
  }

  async function refreshDetail(): Promise<void> {
    const id = state().detail?.id;
    if (!id) return;
    const run = await readDetail(id);
    if (state().detail?.id === id) change({ detail: keepEqual(state().detail, run) });
  }

  return {
    state,
    subscribe,
    load,
    loadMore,
    async refresh() {
      if (state().busy) return;
      try {
        await refreshRows();
        await refreshDetail();
        change({ refreshError: '' });
      } catch (failure) {
        showFailure(failure);
      }
    },
    async openDetail(id) {
      const isNewest = detailReads.begin();
      try {
        const detail = await readDetail(id);
        if (isNewest()) change({ detail });
      } catch (failure) {
        reportFailure(failure);
      }
    },
    closeDetail() {
      detailReads.dropOpen();
      change({ detail: null });
    },
    exportTable: () =>
      work(async () => {
        change({ exported: await invokeInBackground('runs.export', state().appliedFilter) });
      }),
    end() {
      ended = true;
    },
  };
}

/** The rows that were read. A row with the same content as before stays the same object. */
function keepRows(before: readonly RunRecord[] | null, next: RunRecord[]): readonly RunRecord[] {
  const known = new Map(before?.map(run => [run.id, run]));
  const rows = next.map(run => keepEqual(known.get(run.id) ?? run, run));
  const same = before?.length === rows.length && rows.every((run, index) => run === before[index]);
  return same ? before : rows;
}
