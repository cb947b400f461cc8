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
  completion_store_ids: string[];
  manual_state: ManualState | null;
  execution_key: string;
  sku_error: string;
  replacing: boolean;
  [key: string]: unknown;
}

export interface ManualState {
  status: string;
  note: string;
  at: string;
}

/** What a person may say about a task, whatever its execution says. */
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

export function taskKey(recordId: string, storeId: string): string {
  return `${recordId}:${storeId}`;
}
