import { type Draft, type DraftForm, targetStores } from '../../contract/listings/drafts.ts';
import { taskKey } from '../../contract/tasks.ts';
import { parseStored, writeStored } from './storage.ts';

/** Under these keys, the listing builder stores what the page of publish tasks selects when it opens. */
export const SELECTED_DRAFT = 'builder.selected';
export const SELECTED_PRODUCTS = 'selected-task-keys';
export const TASK_DATE = 'builder.taskdate';
export const TASK_STORES = 'builder.targets';
/** A hand-off is stored under the first key until its start is sent, and then under the second one. */
const TASK_HANDOFF = 'publish.handoff';
const SENT_HANDOFF = 'publish.handoff.last';

/** A product that was just prepared. The page of publish tasks starts it without further clicks. */
export interface TaskHandoff {
  version: 1;
  /** Of the draft. */
  item_id: string;
  product_record_id: string;
  /** YYYY-MM-DD */
  publish_date: string;
  store_ids: string[];
  auto_start: boolean;
  state: HandoffState;
  /** Milliseconds since the epoch. */
  created_at: number;
  /**
   * Set when the page of publish tasks takes the product over. Everything that it sends for the product has this id.
   */
  request_id?: string;
  progress?: HandoffProgress;
}

export type TakenHandoff = TaskHandoff & { request_id: string };

export type HandoffState =
  | 'prepared'
  /** The page of publish tasks is working on it. */
  | 'consumed'
  /** The start is being sent. */
  | 'starting'
  | 'started'
  /** The product is for another day. It is only selected. */
  | 'selection_only'
  | 'already_published'
  /** The seller has to approve something that the check has found. */
  | 'needs_confirmation'
  | 'cancelled'
  | 'blocked'
  /** The answer to the start doesn't say that the tasks are running. */
  | 'unconfirmed'
  /** Nobody knows whether the start has arrived. */
  | 'uncertain';

export interface HandoffProgress {
  synced?: boolean;
  validated?: boolean;
  /** Why it has stopped. */
  reason?: string;
}

/** Selects a product on the page of publish tasks, before that page is opened. */
export function selectTasks(form: DraftForm, record_id: string | undefined): void {
  sessionStorage.setItem(TASK_DATE, form.publish_date ?? '');
  sessionStorage.setItem(TASK_STORES, JSON.stringify(targetStores(form)));
  writeStored(SELECTED_PRODUCTS, JSON.stringify([record_id]));
}

function isTaskHandoff(value: unknown): value is TaskHandoff {
  const { version, item_id, product_record_id, publish_date, store_ids, auto_start, created_at } = (value ??
    {}) as Record<string, unknown>;
  return (
    version === 1 &&
    isFilled(item_id) &&
    isFilled(product_record_id) &&
    typeof publish_date === 'string' &&
    /^\d{4}-\d{2}-\d{2}$/.test(publish_date) &&
    Array.isArray(store_ids) &&
    store_ids.length > 0 &&
    store_ids.every(isFilled) &&
    new Set(store_ids).size === store_ids.length &&
    typeof auto_start === 'boolean' &&
    Number.isFinite(created_at)
  );
}

/** Hands an authorised draft over to the page of publish tasks. When it is refused, nothing is stored. */
export function writeTaskHandoff(draft: Draft, storage: Storage = sessionStorage): TaskHandoff {
  if (draft.state !== 'ready') throw new Error('商品还没有加入上架列表，不能开始上架');
  const handoff = {
    version: 1,
    item_id: draft.id,
    product_record_id: draft.steps?.product?.id,
    publish_date: draft.form.publish_date,
    store_ids: [...targetStores(draft.form)],
    auto_start: true,
    state: 'prepared',
    created_at: Date.now(),
  };
  if (!isTaskHandoff(handoff)) throw new Error('方案执行范围不完整，无法交接');
  write(TASK_HANDOFF, handoff, storage);
  return handoff;
}

/** The product that was handed over last, as long as its start was not sent. */
export function readTaskHandoff(storage: Storage = sessionStorage): TaskHandoff | null {
  return read(TASK_HANDOFF, storage);
}

/** The same, or else the last one whose start was sent. */
export function readLatestTaskHandoff(storage: Storage = sessionStorage): TaskHandoff | null {
  return read(TASK_HANDOFF, storage) ?? read(SENT_HANDOFF, storage);
}

/** The tasks of the product, one for each of its stores. */
export function handoffTaskKeys({ product_record_id, store_ids }: TaskHandoff): string[] {
  return store_ids.map(store => taskKey(product_record_id, store));
}

/** Whether a hand-off still waits for its start. */
export function isHandedOver(handoff: TaskHandoff | null): handoff is TaskHandoff {
  return handoff?.state === 'prepared' && handoff.auto_start;
}

/** Whether the page of publish tasks has taken over a hand-off. */
export function isTaken(handoff: TaskHandoff | null): handoff is TakenHandoff {
  return Boolean(handoff?.request_id);
}

/** Takes over the product. This works only once. */
export function consumeTaskHandoff(storage: Storage = sessionStorage): TakenHandoff | null {
  const handoff = readTaskHandoff(storage);
  if (!isHandedOver(handoff)) return null;
  const consumed: TakenHandoff = { ...handoff, state: 'consumed', request_id: crypto.randomUUID() };
  write(TASK_HANDOFF, consumed, storage);
  return consumed;
}

/** Stores the progress of a hand-off. When a later one has replaced it, nothing is stored and the answer is false. */
export function updateTaskHandoff(
  { request_id }: TakenHandoff,
  state: HandoffState,
  progress: HandoffProgress = {},
  storage: Storage = sessionStorage,
): boolean {
  for (const key of [TASK_HANDOFF, SENT_HANDOFF]) {
    const stored = read(key, storage);
    if (!stored || stored.request_id !== request_id) continue;
    // Its tasks are running. The caller may not know that yet.
    if (stored.state === 'started') return true;
    const auto_start = state === 'consumed';
    write(key, { ...stored, state, auto_start, progress: { ...stored.progress, ...progress } }, storage);
    return true;
  }
  return false;
}

/** Moves a hand-off to the second key, because its start was sent. */
export function archiveTaskHandoff({ request_id }: TakenHandoff, storage: Storage = sessionStorage): void {
  const handoff = readTaskHandoff(storage);
  if (!handoff || handoff.request_id !== request_id) return;
  write(SENT_HANDOFF, { ...handoff, auto_start: false }, storage);
  storage.removeItem(TASK_HANDOFF);
}

/** The seller doesn't want to see these products any more. */
export function forgetTaskHandoffs(recordIds: readonly string[], storage: Storage = sessionStorage): void {
  for (const key of [TASK_HANDOFF, SENT_HANDOFF]) {
    if (recordIds.includes(read(key, storage)?.product_record_id ?? '')) storage.removeItem(key);
  }
}

function read(key: string, storage: Storage): TaskHandoff | null {
  const value = parseStored(storage.getItem(key));
  if (!isTaskHandoff(value)) return null;
  if (value.created_at <= Date.now()) return value;
  // The clock was set back. All that the stores have done today counts, or else their answers would seem too old.
  const handoff = { ...value, created_at: new Date().setHours(0, 0, 0, 0) };
  write(key, handoff, storage);
  return handoff;
}

function write(key: string, handoff: TaskHandoff, storage: Storage): void {
  storage.setItem(key, JSON.stringify(handoff));
}

function isFilled(value: unknown): boolean {
  return typeof value === 'string' && value !== '';
}
