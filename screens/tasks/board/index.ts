import type { Ask } from '../../kit/actions/index.ts';
import type { Followed } from '../../kit/followed-state.ts';
import type { Navigate } from '../../kit/navigate.ts';
import { writeStored } from '../../kit/storage.ts';
import { SELECTED_DRAFT, SELECTED_PRODUCTS } from '../../kit/task-handoff.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { createStarts } from '../start/index.ts';
import { createFactStore } from './facts.ts';
import { followLastRun, readLastRun } from './last-run.ts';
import { CHOSEN_STORES, LAST_TASK_DATE, openingFacts } from './opening-day-and-selection.ts';
import { pollBoard } from './polling.ts';
import { createReads } from './reads.ts';
import type { BoardFacts, BoardState, TaskFilters } from './state.ts';

export { type BatchCounts, batchCounts } from './batch-counts.ts';
export { dismissLastRun } from './last-run.ts';
export type { BoardFacts, BoardState, LastRunRecord, Product, TaskTab } from './state.ts';

export interface BoardServices {
  /** True when the seller agrees. */
  ask: Ask;
  navigate: Navigate;
}

/** Holds the publish tasks of a day while their page is open: reads them, follows their runs, starts them. */
export interface TaskBoard extends BoardServices, Followed<BoardState> {
  /**
   * Takes over new facts. Parts with the same content stay the same objects, and listeners are called only for real
   * changes.
   */
  change(changes: Partial<BoardFacts>): void;

  /** Begins to follow the tasks, and starts a product that was handed over. Returns the function that ends both. */
  open(): () => void;
  /** False after the page was closed. Work that is still running then changes nothing on screen. */
  shown(): boolean;

  changeTaskDate(date: string): void;
  /** Opens the first page, with nothing selected. */
  applyTaskFilter(filter: Partial<TaskFilters>): void;

  /** Reads the task table again. */
  syncTaskList(): Promise<void>;
  /**
   * Reads tasks, executions and checks again after an action. When one of these reads fails, it fails and changes
   * nothing.
   */
  reloadTasks(): Promise<void>;
  /** Reads them again after a failure. The board then shows whatever can be read, and why the rest can't. */
  retryReads(): Promise<unknown>;
  /** Reads the executions again after an action, even when the last read has just ended. */
  reloadLiveStatus(): Promise<void>;
  /** After a failure, the schedules stay as they were. */
  refreshSchedules(): Promise<void>;

  /** Opens a listing in its own page. */
  openDraft(id: string): Promise<void>;

  openStartDialog(): Promise<void>;
  /** Starts the tasks that the dialog shows. */
  startTasks(): Promise<void>;
}

export function createTaskBoard(services: BoardServices): TaskBoard {
  const store = createFactStore(openingFacts());
  const { state, change, subscribe } = store;
  /** Only while the page is on show. */
  let endPolling: (() => void) | undefined;
  const shown = () => endPolling !== undefined;
  const reads = createReads(store, shown);
  const { syncTaskList, reloadTasks, retryReads, reloadLiveStatus, refreshSchedules } = reads;
  const starts = createStarts({ ...services, ...reads, state, change, subscribe, shown, openDraft });

  async function openDraft(id: string): Promise<void> {
    writeStored(SELECTED_DRAFT, id);
    await services.navigate('builder');
  }

  function open(): () => void {
    writeStored(LAST_TASK_DATE, state().taskDate);
    endPolling = pollBoard({ state, ...reads });
    // Until the start of a hand-off is sent, the polling reads no checks.
    if (state().autoStartPending) reads.readEarlierChecks().catch(failure => shown() && tellFailure(failure));
    const endings = [followLastRun(store), followSelection(), followTab(), starts.end];
    void starts.autoStartHandoff();
    return () => {
      endPolling?.();
      endPolling = undefined;
      for (const end of endings) end();
    };
  }

  /** What the seller has done in one tab is seen in the other at once: each polling begins with a read. */
  function followTab(): () => void {
    let { tab } = state();
    return subscribe(() => {
      if (state().tab === tab) return;
      tab = state().tab;
      pollAnew();
    });
  }

  function pollAnew(): void {
    endPolling?.();
    if (shown()) endPolling = pollBoard({ state, ...reads });
  }

  /** The next visit opens with the same products and stores. */
  function followSelection(): () => void {
    let [products, stores] = [state().selectedRecordIds, state().chosenStoreIds];
    writeStored(CHOSEN_STORES, JSON.stringify(stores));
    return subscribe(() => {
      const { selectedRecordIds, chosenStoreIds } = state();
      if (chosenStoreIds !== stores) writeStored(CHOSEN_STORES, JSON.stringify(chosenStoreIds));
      if (selectedRecordIds !== products) writeStored(SELECTED_PRODUCTS, JSON.stringify(selectedRecordIds));
      [products, stores] = [selectedRecordIds, chosenStoreIds];
    });
  }

  return {
    ...services,
    state,
    subscribe,
    change,
    open,
    shown,

    changeTaskDate(taskDate) {
      if (!taskDate || taskDate === state().taskDate || state().taskListBusy) return;
      reads.dropTaskReads();
      writeStored(LAST_TASK_DATE, taskDate);
      const lastRun = readLastRun(taskDate);
      change({
        taskDate,
        lastRun,
        taskRows: null,
        taskReadFailure: '',
        selectedRecordIds: [],
        chosenStoreIds: [],
      });
      pollAnew();
    },
    applyTaskFilter: filter => change({ ...filter, currentPage: 1, selectedRecordIds: [] }),

    syncTaskList,
    reloadTasks,
    retryReads,
    reloadLiveStatus,
    refreshSchedules,

    openDraft,
    openStartDialog: starts.openStartDialog,
    startTasks: starts.startTasks,
  };
}
