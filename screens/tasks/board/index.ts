import type { Ask } from '../../kit/actions/index.ts';
import type { invokeCommand } from '../../kit/command.ts';
import type { Navigate } from '../../kit/shell/use-navigation.ts';
import type { BoardFacts, BoardState, TaskFilters } from './state.ts';

export type { BoardFacts, BoardState, LastRunRecord, Product, TaskFilters } from './state.ts';

export interface BoardServices {
  invoke: typeof invokeCommand;
  /** True when the seller agrees. */
  ask: Ask;
  navigate: Navigate;
}

/** Keeps the publish tasks of a day while their page is on show: reads them, follows their runs, starts them. */
export interface TaskBoard extends BoardServices {
  state(): BoardState;
  /** Returns the function that stops listening. */
  subscribe(listener: () => void): () => void;
  /** Takes over new facts. Parts of them that equal the old ones stay the same objects; nobody hears of no change. */
  change(changes: Partial<BoardFacts>): void;

  /** Begins to follow the tasks and takes up a product that was handed over. Returns the function that ends both. */
  open(): () => void;
  /** False once the page was left: whatever still runs then changes nothing on screen. */
  shown(): boolean;

  changeTaskDate(date: string): void;
  setSelectedRecordIds(recordIds: readonly string[]): void;
  /** Begins at the first page, with nothing selected. */
  applyTaskFilter(filter: Partial<TaskFilters>): void;

  /** Has the task table read anew. */
  syncTaskList(): Promise<void>;
  /** Reads tasks, executions and checks anew after an action. Fails, and replaces nothing, when one of them fails. */
  reloadTasks(): Promise<void>;
  /** Reads the executions anew after an action, however fresh the last read is. */
  reloadLiveStatus(): Promise<void>;
  /** A failure leaves the schedules as they were. */
  refreshSchedules(): Promise<void>;

  openStartDialog(): void;
  /** Starts what the dialog is open with. */
  startTasks(): Promise<void>;
}
