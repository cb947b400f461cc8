/*
 * Declares the commands that load, check, run, pause and schedule publish tasks, each tied to the
 * types of its request and its answer. An entry names who may send it, the page alone or `both`,
 * and who receives it. Everything goes to the sidecar except `tasks.multi_link`, which can go to
 * both receivers and states no types here. Depending on the command, work is addressed by
 * `record_id`, `task_key` or `schedule_id`.
 */
import type { StoreRecord } from '../stores.ts';
import type { OpenDay } from '../task-phases.ts';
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

/**
 * The request of `tasks.sync`; `tasks.list` takes the day alone and can't be narrowed to a
 * product.
 */
interface DayOfTasks {
  publish_date: string;
  /** Only this product's tasks. */
  product_code?: string;
  /**
   * Either true or left out: `false` doesn't type-check, so a caller holding a boolean has to drop
   * the field.
   */
  select_stores?: true;
}

/**
 * The answer of `tasks.sync`. Both store lists are required, so whoever builds it must fill both.
 */
interface TaskTable {
  /** The stores that can be published to. */
  stores: StoreRecord[];
  /** The same list. */
  store_options: StoreRecord[];
  /**
   * `tasks.list` answers with the same rows, but without the stores.
   */
  tasks: ListingTaskRow[];
}

/** Publish tasks, their schedules, and the multi-link rounds. */
export const tasksCommands = {
  'tasks.sync': both.toSidecar<DayOfTasks, TaskTable>(),
  'tasks.list': both.toSidecar<{ publish_date: string }, ListingTaskRow[]>(),
  /** The newest day comes first. Another sidecar may not know this command. */
  'tasks.open_days': page.toSidecar<{ before: string }, OpenDay[]>(),
  'tasks.status': both.toSidecar<Nothing, TaskExecutionStatus[]>(),
  'tasks.prechecks': page.toSidecar<Nothing, Record<string, PrecheckResult>>(),
  'tasks.precheck': page.toSidecar<TaskSelection, ValidationReply>(),
  'tasks.validate': both.toSidecar<TaskSelection & TaskApprovals, ValidationReply>(),
  'tasks.run': both.toSidecar<RunRequest, RunReply>(),
  'tasks.restart': page.toSidecar<RunRequest, RunReply>(),
  'tasks.dismiss': page.toSidecar<{ record_ids: string[] }, unknown>(),
  'tasks.pause': page.toSidecar<{ task_key: string }, { note: string }>(),
  'tasks.resume': page.toSidecar<{ task_key: string }, { note: string }>(),
  'tasks.stop': page.toSidecar<Nothing, unknown>(),
  'tasks.manual_status': page.toSidecar<ManualStatusRequest, { running: boolean }>(),
  'tasks.sku_details': both.toSidecar<{ record_id: string }, TaskSkuDetails>(),
  'tasks.thumbnail': page.toSidecar<ThumbnailRequest, ThumbnailReply>(),
  'tasks.schedule.list': page.toSidecar<Nothing, TaskSchedule[]>(),
  'tasks.schedule.create': page.toSidecar<ScheduleRequest, unknown>(),
  'tasks.schedule.cancel': page.toSidecar<{ schedule_ids: string[] }, ScheduleCancelReply>(),
  'tasks.schedule.confirm': page.toSidecar<{ schedule_id: string; token: string }, unknown>(),
  'tasks.multi_link': both.toBoth(),
};
