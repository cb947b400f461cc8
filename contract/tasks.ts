/** A product in a store, as the day's table of publish tasks lists it. */
export interface ListingTaskRow {
  /** Of the product record. */
  record_id: string;
  store_record_id: string;
  /** The product record's id, ":" and the store's. */
  task_key: string;
  status: string;
  任务状态: string;
  任务编号: string;
  商品编码: string;
  商品标题: string;
  product_code: string;
  product_name: string;
  /** The store's own number for the published product; empty before. */
  product_id: string;
  店铺编号: string;
  店铺后台名称: string;
  store_name: string;
  /** The stores that the product is for, where that is known. */
  completion_store_ids?: string[];
  manual_state: ManualState | null;
  execution_key: string;
  sku_error: string;
  replacing: boolean;
  /** Only a task that publishes several links of one product. */
  multi_link?: { items?: LinkOfTask[] };
  [key: string]: unknown;
}

/** One link of a task that publishes several. */
export interface LinkOfTask {
  /** The round in which it was made. */
  plan_id: string;
  /** What the seller knows it by, from 1. */
  display_index: number;
  title: string;
  /** Its path, below the project root. */
  first_image: { path: string; name: string };
  /** What the seller reads, such as "已发布". */
  display_status: string;
  status: string;
  /** The store has taken it, and the task table doesn't know yet. */
  sync_pending: boolean;
  /** The store's own number; empty until it is published. */
  product_id: string;
  execution_key: string;
}

export interface ManualState {
  status: string;
  note: string;
  at: string;
}

/** The status of a task that nobody has started yet. */
export const TASK_WAITING = '待上架';

/** The stage and the status of a task whose product was sent to the store, without a clear answer. */
export const TASK_SUBMITTED = '已提交上架';
export const TASK_UNCONFIRMED = '发布待确认';

/** How a person can mark a task, whatever its execution shows. */
export const MARKED_CANCELLED = '已取消';
export const MARKED_DONE = '已完成（人工标记）';

export interface ManualStatusRequest {
  task_keys: string[];
  status: typeof MARKED_CANCELLED | typeof MARKED_DONE;
  note: string;
}

/** How the execution of a task goes, or how its last one ended. */
export interface TaskExecutionStatus {
  task_key: string;
  state: TaskState;
  stage: string;
  /** The result in a word, such as "已发布". */
  status: string;
  /** True for every entry of a batch until the whole batch has ended. */
  execution_live: boolean;
  /** The same value as `execution_live`. */
  is_live: boolean;
  queued: boolean;
  paused: boolean;
  store: string;
  manual_state: ManualState | null;
  start_request_id: string;
  run_started: boolean;
  publish_date: string;
  batch_id: string;
  batch_label: string;
  batch: { batch_id: string; result: string } | null;
  batch_finished_at: string;
  finished_at: string;
  last_run: { finished_at: string; result: string } | null;
  display_state: string;
  display_status: string;
  error: string;
}

export type TaskState = '等待' | '运行中' | '已暂停' | '已完成' | '失败' | '待确认' | '已取消' | '已计划';

/** Names the tasks of one day that a check or a run is about. */
export interface TaskSelection {
  task_keys: string[];
  store_ids: string[];
  publish_date: string;
  product_code?: string;
  start_request_id?: string;
}

export interface TaskApprovals {
  approve_duplicates?: boolean;
  approve_low_prices?: boolean;
  /** Warnings count as approved only while the checked listing has not changed. */
  approval_fingerprints?: Record<string, string>;
  duplicate_approval?: string;
}

export interface PrecheckResult {
  task_key: string;
  /** The listing itself is in order. A product that the store already has is asked about all the same. */
  ok: boolean;
  error: string;
  warnings: string[];
  warnings_approved: boolean;
  requires_confirmation: boolean;
  fingerprint: string;
  blocked: boolean;
  duplicate_pending: boolean;
  店铺后台名称: string;
  store_label: string;
  product_label: string;
  checked_at: string;
  corrections: { field: string; before: string; after: string; reason: string }[];
}

export interface ValidationReply {
  ok: boolean;
  /** The keys of the tasks that passed. */
  validated: string[];
  results: PrecheckResult[];
  warnings: string[];
  blocked: boolean;
  duplicate_pending: boolean;
  duplicate_token: string;
  error: string;
  message: string;
}

export interface RunRequest extends TaskSelection {
  restart_confirmed?: boolean;
  duplicate_approval?: string;
}

export interface RunReply {
  start_request_id: string;
  run_started: boolean;
  /** How many tasks were started. */
  started: number;
  results: TaskResult[];
  error: string;
  message: string;
  duplicate_pending: boolean;
  duplicate_token: string;
  confirmation_required: boolean;
  confirmation_kind: 'restart' | '';
}

export interface TaskResult {
  task_key: string;
  run_id: string;
  ok: boolean;
  status: string;
  product_code: string;
  product_id: string;
  error: string;
}

export interface ThumbnailRequest {
  record_id: string;
  task_key: string;
  publish_date: string;
  plan_id?: string;
}

export interface ThumbnailReply {
  state: 'ready' | 'failed';
  /** Where the image lies on this machine; only in the ready state. */
  path?: string;
}

/** Tasks that are to be started at a time. */
export interface TaskSchedule {
  id: string;
  /** Local time: YYYY-MM-DDTHH:mm */
  run_at: string;
  task_keys: string[];
  product_codes: string[];
  /** Their codes, or else their names. */
  stores: string[];
  count: number;
  state: ScheduleState;
  error: string;
  /** How many tasks were started. */
  started: number;
  /** Approves that products are published a second time; empty unless the schedule waits for that. */
  duplicate_token: string;
}

export type ScheduleState =
  | '已计划'
  /** Its tasks are being published. */
  | '执行中'
  | '已执行'
  | '失败'
  | '已错过'
  | '重复待确认'
  | '已取消'
  /** Its tasks were stopped while they ran. */
  | '已停止';

export interface ScheduleRequest {
  task_keys: string[];
  store_ids: string[];
  run_at: string;
}

export interface ScheduleCancelReply {
  /** One for each schedule that was named. */
  results: { ok: boolean; error: string }[];
  schedules: { id: string; state: ScheduleState }[];
}

/** What a product sells, as its tasks have it. */
export interface TaskSkuDetails {
  title: string;
  skus: TaskSku[];
  /** The same list. */
  rows: TaskSku[];
}

export interface TaskSku {
  id: string;
  code: string;
  /** The spec values as the source has them. */
  source_text: string;
  /** The same as this task publishes them. */
  wording: string;
  price: number | null;
  stock: number | null;
  /** No store has a price or stock of its own. */
  shared: boolean;
  /** The prices that differ, each with its store. Another sidecar may not name them. */
  store_prices?: { store: string; price: number }[];
}

export function taskKey(recordId: string, storeId: string): string {
  return `${recordId}:${storeId}`;
}
