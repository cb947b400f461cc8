import type { RunFilter, RunRecord } from '../runs.ts';
import type { StoreRecord } from '../stores.ts';
import type {
  ListingTaskRow,
  ManualStatusRequest,
  PrecheckResult,
  RunReply,
  RunRequest,
  ScheduleCancelReply,
  ScheduleRequest,
  TaskApprovals,
  TaskExecutionStatus,
  TaskSchedule,
  TaskSelection,
  TaskSkuDetails,
  ThumbnailReply,
  ThumbnailRequest,
  ValidationReply,
} from '../tasks.ts';
import { both, type Nothing, page } from './declare.ts';

interface DayOfTasks {
  publish_date: string;
  /** Only this product's tasks. */
  product_code?: string;
  select_stores?: true;
}

interface TaskTable {
  /** The stores that can be published to. */
  stores: StoreRecord[];
  /** The same list. */
  store_options: StoreRecord[];
  tasks: ListingTaskRow[];
}

/** Publish tasks, their schedules, and the records of past runs. */
export const tasksCommands = {
  'tasks.sync': both<DayOfTasks, TaskTable>('sidecar'),
  'tasks.list': both<{ publish_date: string }, ListingTaskRow[]>('sidecar'),
  'tasks.status': both<Nothing, TaskExecutionStatus[]>('sidecar'),
  'tasks.prechecks': page<Nothing, Record<string, PrecheckResult>>('sidecar'),
  'tasks.precheck': page<TaskSelection, ValidationReply>('sidecar'),
  'tasks.validate': both<TaskSelection & TaskApprovals, ValidationReply>('sidecar'),
  'tasks.run': both<RunRequest, RunReply>('sidecar'),
  'tasks.restart': page<RunRequest, RunReply>('sidecar'),
  'tasks.dismiss': page<{ record_ids: string[] }, unknown>('sidecar'),
  'tasks.pause': page<{ task_key: string }, { note: string }>('sidecar'),
  'tasks.resume': page<{ task_key: string }, { note: string }>('sidecar'),
  'tasks.stop': page<Nothing, unknown>('sidecar'),
  'tasks.manual_status': page<ManualStatusRequest, { running: boolean }>('sidecar'),
  'tasks.sku_details': both<{ record_id: string }, TaskSkuDetails>('sidecar'),
  'tasks.thumbnail': page<ThumbnailRequest, ThumbnailReply>('sidecar'),
  'tasks.schedule.list': page<Nothing, TaskSchedule[]>('sidecar'),
  'tasks.schedule.create': page<ScheduleRequest, unknown>('sidecar'),
  'tasks.schedule.cancel': page<{ schedule_ids: string[] }, ScheduleCancelReply>('sidecar'),
  'tasks.schedule.confirm': page<{ schedule_id: string; token: string }, unknown>('sidecar'),
  'tasks.multi_link': both('host'),
  'runs.list': page<RunFilter, RunRecord[]>('sidecar'),
  'runs.get': both<{ id: string }, RunRecord | null>('sidecar'),
  'runs.export': page<Omit<RunFilter, 'limit' | 'offset'>, { count: number; path: string }>('sidecar'),
};
