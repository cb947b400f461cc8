import type { StoreRecord } from '../../../contract/stores.ts';
import type { LiveStatus, OpenDay, ProductTaskRow, TaskPhase } from '../../../contract/task-phases.ts';
import type {
  ListingTaskRow,
  PrecheckResult,
  TaskExecutionStatus,
  TaskSchedule,
} from '../../../contract/tasks.ts';
import type { Question } from '../../kit/actions/index.ts';
import type { TaskHandoff } from '../../kit/task-handoff.ts';
import type { PendingStart } from '../start/steps-to-running.ts';

export interface TaskFilters {
  taskQuery: string;
  /** A store, or empty for all. */
  storeFilter: string;
  phaseFilter: TaskPhase | '';
}

/** The last batch that ended on a day. */
export interface LastRunRecord {
  batch_id: string;
  finished_at: string;
  result: string;
}

/** Products are published as they are, or with several links. */
export type TaskTab = 'single' | 'multi';

/** The facts that the board knows. Everything else on the page is computed from them. */
export interface BoardFacts extends TaskFilters {
  tab: TaskTab;
  /** YYYY-MM-DD */
  taskDate: string;
  /** Null until the day's tasks were read. */
  taskRows: readonly ListingTaskRow[] | null;
  liveStatus: LiveStatus;
  /** False until the executions were read. Before that, nobody knows which tasks are running. */
  liveStatusRead: boolean;
  /** The stores with their latest login checks; null until a task has failed because of a login. */
  storeLogins: readonly StoreRecord[] | null;
  /** The latest check of each task, by task key. */
  precheckResults: Readonly<Record<string, PrecheckResult>>;
  /** The days before today on which products are open, the latest first. Empty while nobody has told them. */
  openDays: readonly OpenDay[];
  /** Null until they were read. */
  taskSchedules: readonly TaskSchedule[] | null;
  /** Why the last read of the tasks, the executions and the schedules has failed. Empty when it hasn't. */
  taskReadFailure: string;
  liveReadFailure: string;
  scheduleReadFailure: string;
  lastRun: LastRunRecord | null;
  /** The tasks can't be read before the seller has connected their tables. */
  setupRequired: boolean;

  selectedRecordIds: readonly string[];
  /** The stores that the seller has chosen, including those that already have all selected products. */
  chosenStoreIds: readonly string[];
  currentPage: number;
  pageSize: number;

  syncing: boolean;
  prechecking: boolean;

  /** The tasks in the open start dialog. */
  pendingStart: PendingStart | null;
  startError: string;
  /** A start was sent, and there is no answer yet. */
  startInFlight: boolean;
  /** A start was sent, and nothing shows yet that its tasks are running. */
  startUnclear: boolean;
  /** A product was handed over, and is not started yet. */
  autoStartPending: boolean;
  handoffNotice: string;
  latestHandoff: TaskHandoff | null;

  /** The product with the open details. Empty for none. */
  detailsRecordId: string;
  /** The product with the open list of SKUs. Empty for none. */
  skuRecordId: string;
  /** The product from which several links are made. Empty for none. */
  linksRecordId: string;
  /** The round to which the seller is led in its tab. Empty for none. */
  roundToPublish: string;
  /** The products that the seller marks by hand. */
  statusRows: readonly ProductTaskRow[] | null;
  /** The product that is being copied; empty for none. */
  copyingRecordId: string;
  scheduleDialogOpen: boolean;
  /** Said there when a store would have two listings with the same title. */
  scheduleTwins?: Question;
}

/** A product with everything that its row shows. It is the same object until something in it changes. */
export interface Product {
  row: ProductTaskRow;
  phase: TaskPhase;
  /** Of its own tasks and their links only. */
  liveStatus: LiveStatus;
  /** In the order of its tasks, without those that have no check. */
  precheckResults: readonly PrecheckResult[];
}

/** What the page shows. Unchanged parts are the same objects as before. */
export interface BoardState extends BoardFacts {
  /** The page may stay open past midnight. */
  today: string;
  /** Products by record id. */
  products: Readonly<Record<string, Product>>;
  /** The last hand-off, when its product is for the shown day. Its card says how far each store is. */
  shownHandoff: TaskHandoff | null;
  /** Record ids of the products that pass the filters. */
  visibleRows: readonly string[];
  /** The part of them that is on the current page. */
  pageRows: readonly string[];
  /** Nothing is left to do on the day. False when a filter has hidden its products: then nobody knows. */
  dayDone: boolean;
  /** The stores of the day's tasks. */
  storeOptions: readonly StoreRecord[];
  /** The stores that have every selected product already. */
  publishedStoreIds: readonly string[];
  /** The chosen stores, except those that have every selected product. */
  targetStoreIds: readonly string[];
  /** The tasks of the selected products in the target stores, without those that are published. */
  startTaskKeys: readonly string[];
  /** The selected products that can be removed from the list. */
  dismissibleIds: readonly string[];
  /** The tasks that failed because the store wasn't logged in, except for stores with a login since then. */
  tasksWithoutLogin: readonly string[];
  /** Those of the other stores. Their reason is gone, and they only have to be started again. */
  tasksWithNewLogin: readonly string[];
  /** A sync is running, or a start whose tasks aren't seen running yet. */
  taskListBusy: boolean;
  anyExecutionLive: boolean;
  /** The tasks of the batches that run for this day. */
  activeBatchStates: readonly TaskExecutionStatus[];
  /** Why nothing can be started now; empty when it can. */
  startBlockedReason: string;
}
