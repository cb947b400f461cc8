import type { RunFilter, RunRecord } from '../../contract/runs.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { type Followed, followedState } from '../kit/followed-state.ts';
import { keepEqual } from '../kit/keep-equal.ts';
import { onlyNewest } from '../kit/only-newest.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';

/** The seller's filter. A field that was cleared has an empty text. */
export type RunRecordFilter = Omit<RunFilter, 'limit' | 'offset'>;

/** Something that the seller has asked for in vain. */
interface FailedRequest {
  title: string;
  reason: string;
  retry(): Promise<void>;
  retryText?: string;
}

export interface RunRecordsState {
  /** Null until the first read. */
  rows: readonly RunRecord[] | null;
  /** The rows were read with this filter. Refresh and export use it, too. */
  appliedFilter: RunRecordFilter;
  /** The seller has started a read, and it hasn't ended yet. */
  reading: boolean;
  exporting: boolean;
  hasMore: boolean;
  detail: RunRecord | null;
  /** The last export. Null after the next read that the seller starts. */
  exported: { count: number; path: string } | null;
  /** Why the rows may be out of date; empty when they are not. */
  refreshError: string;
  /** Stays until something that the seller asks for succeeds. */
  failed: FailedRequest | null;
}

/** The run records that a page shows. When the seller's request fails, that is reported, and the records stay. */
export interface RunRecords extends Followed<RunRecordsState> {
  /** Without a filter, reads the same rows again. A newer read takes the place of one that is still open. */
  load(filter?: RunRecordFilter): Promise<void>;
  loadMore(): Promise<void>;
  /** Reads the rows and the detail again, unless a read of the seller is running. */
  refresh(): Promise<void>;
  /** Opens the detail with what the list knows, and reads the record again. */
  openDetail(run: RunRecord): Promise<void>;
  closeDetail(): void;
  exportTable(): Promise<void>;
  /** Answers that come after this change nothing. */
  end(): void;
}

const PAGE_SIZE = 100;

const SEARCH_FAILED = { title: '查询没有成功，仍是之前的记录', retryText: '重新查询' };
const EXPORT_FAILED = { title: '导出没有成功', retryText: '重新导出' };

export function createRunRecords(report: (failure: unknown) => void): RunRecords {
  const shown = followedState<RunRecordsState>({
    rows: null,
    appliedFilter: {},
    reading: false,
    exporting: false,
    hasMore: false,
    detail: null,
    exported: null,
    refreshError: '',
    failed: null,
  });
  const { state, subscribe } = shown;
  const reads = onlyNewest();
  let ended = false;

  function change(part: Partial<RunRecordsState>): void {
    if (!ended) shown.change(part);
  }

  function reportFailure(failure: unknown): void {
    if (!ended) report(failure);
  }

  async function readRows(filter: RunRecordFilter, limit: number, offset: number): Promise<RunRecord[]> {
    return (await invokeInBackground('runs.list', { ...filter, limit, offset }, READ_LIMIT)) ?? [];
  }

  /** Reads rows for the seller. `tell` says on the page why that has failed. */
  async function readForSeller(
    read: () => Promise<Partial<RunRecordsState>>,
    tell: (reason: string) => Partial<RunRecordsState>,
  ): Promise<void> {
    const isNewest = reads.begin();
    change({ reading: true });
    try {
      const news = await read();
      if (isNewest()) change({ ...news, reading: false, exported: null, refreshError: '', failed: null });
    } catch (failure) {
      if (!isNewest()) return;
      change({ reading: false, ...tell(readFailure(failure)) });
      reportFailure(failure);
    }
  }

  function load(filter = state().appliedFilter): Promise<void> {
    const isSearch = filter !== state().appliedFilter;
    return readForSeller(
      async () => {
        const rows = await readRows(filter, PAGE_SIZE, 0);
        return {
          rows: keepRows(state().rows, rows),
          hasMore: rows.length === PAGE_SIZE,
          appliedFilter: filter,
        };
      },
      reason =>
        isSearch
          ? { failed: { ...SEARCH_FAILED, reason, retry: () => load(filter) } }
          : { refreshError: reason },
    );
  }

  async function loadMore(): Promise<void> {
    if (state().reading) return;
    const { rows: before, appliedFilter } = state();
    const shownRows = before ?? [];
    await readForSeller(
      async () => {
        const next = await readRows(appliedFilter, PAGE_SIZE, shownRows.length);
        // When new runs have begun meanwhile, the next page repeats rows that are already here.
        const ids = new Set(shownRows.map(({ id }) => id));
        const rows = [...shownRows, ...next.filter(({ id }) => !ids.has(id))];
        return { rows, hasMore: next.length === PAGE_SIZE };
      },
      reason => ({ failed: { title: '没能读到更多记录', reason, retry: loadMore } }),
    );
  }

  async function exportTable(): Promise<void> {
    if (state().exporting) return;
    change({ exporting: true });
    try {
      const exported = await invokeInBackground('runs.export', state().appliedFilter, READ_LIMIT);
      change({ exporting: false, exported, failed: null });
    } catch (failure) {
      const reason = userErrorText(failure);
      change({ exporting: false, failed: { ...EXPORT_FAILED, reason, retry: exportTable } });
      reportFailure(failure);
    }
  }

  async function refreshRows(isNewest: () => boolean): Promise<void> {
    const { rows: before, appliedFilter } = state();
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
    const run = await invokeInBackground('runs.get', { id }, READ_LIMIT);
    if (!run) throw new Error('运行记录不存在');
    if (state().detail?.id === id) change({ detail: keepEqual(state().detail, run) });
  }

  return {
    state,
    subscribe,
    load,
    loadMore,
    async refresh() {
      if (state().reading) return;
      const isNewest = reads.begin();
      try {
        await refreshRows(isNewest);
        await refreshDetail();
        if (isNewest()) change({ refreshError: '' });
      } catch (failure) {
        if (isNewest()) change({ refreshError: readFailure(failure) });
      }
    },
    async openDetail(detail) {
      change({ detail });
      await refreshDetail().catch(reportFailure);
    },
    closeDetail: () => change({ detail: null }),
    exportTable,
    end() {
      ended = true;
    },
  };
}

function readFailure(failure: unknown): string {
  const { message } = failure as Error;
  return message ? userErrorText(message) : '运行记录读取失败';
}

/** The rows that were read. A row with the same content as before stays the same object. */
function keepRows(before: readonly RunRecord[] | null, next: RunRecord[]): readonly RunRecord[] {
  const known = new Map(before?.map(run => [run.id, run]));
  const rows = next.map(run => keepEqual(known.get(run.id) ?? run, run));
  const same = before?.length === rows.length && rows.every((run, index) => run === before[index]);
  return same ? before : rows;
}
