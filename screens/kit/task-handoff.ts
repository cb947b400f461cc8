import { type Draft, targetStores } from '../../contract/drafts.ts';
import { parseStored } from './storage.ts';

/** Under these keys the listing builder stores what the publish tasks open with. */
export const SELECTED_DRAFT = 'builder.selected';
export const SELECTED_PRODUCTS = 'selected-task-keys';
export const TASK_DATE = 'builder.taskdate';
export const TASK_STORES = 'builder.targets';
/** A hand-off is stored here until its start was sent, and under the second key from then on. */
const TASK_HANDOFF = 'publish.handoff';
const SENT_HANDOFF = 'publish.handoff.last';

/** A product that was just prepared, and that the publish tasks are to start without further clicks. */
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
  /** Given when the publish tasks take it over; everything that is sent for it carries this id. */
  request_id?: string;
  progress?: HandoffProgress;
}

export type TakenHandoff = TaskHandoff & { request_id: string };

export type HandoffState =
  | 'prepared'
  /** The publish tasks work on it. */
  | 'consumed'
  /** The start is being sent. */
  | 'starting'
  | 'started'
  /** Another day's product: it is only selected. */
  | 'selection_only'
  | 'already_published'
  /** The check wants an approval. */
  | 'needs_confirmation'
  | 'cancelled'
  | 'blocked'
  /** The start was answered without a word that the tasks run. */
  | 'unconfirmed'
  /** Nobody knows whether the start has arrived. */
  | 'uncertain';

export interface HandoffProgress {
  synced?: boolean;
  validated?: boolean;
  /** Why it went no further. */
  reason?: string;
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

/** Hands an authorised draft to the publish tasks. Whatever is refused leaves the storage as it was. */
export function writeTaskHandoff(draft: Draft, storage: Storage = sessionStorage): TaskHandoff {
  if (draft.state !== 'ready') throw new Error('商品还没有完成上架授权，无法交接');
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

/** Whether a hand-off still waits for its start. */
export function isHandedOver(handoff: TaskHandoff | null): handoff is TaskHandoff {
  return handoff?.state === 'prepared' && handoff.auto_start;
}

/** Whether the publish tasks have taken a hand-off over. */
export function isTaken(handoff: TaskHandoff | null): handoff is TakenHandoff {
  return Boolean(handoff?.request_id);
}

/** Takes over the product that was handed over. That succeeds once. */
export function consumeTaskHandoff(storage: Storage = sessionStorage): TakenHandoff | null {
  const handoff = readTaskHandoff(storage);
  if (!isHandedOver(handoff)) return null;
  const consumed: TakenHandoff = { ...handoff, state: 'consumed', request_id: crypto.randomUUID() };
  write(TASK_HANDOFF, consumed, storage);
  return consumed;
}

/**
 * Stores how far a hand-off has come. False when a later one has taken its place, which is never changed.
 */
export function updateTaskHandoff(
  { request_id }: TakenHandoff,
  state: HandoffState,
  progress: HandoffProgress = {},
  storage: Storage = sessionStorage,
): boolean {
  for (const key of [TASK_HANDOFF, SENT_HANDOFF]) {
    const stored = read(key, storage);
    if (!stored || stored.request_id !== request_id) continue;
    // Its tasks were seen running. A page that was left before may not know that yet.
    if (stored.state === 'started') return true;
    const auto_start = state === 'consumed';
    write(key, { ...stored, state, auto_start, progress: { ...stored.progress, ...progress } }, storage);
    return true;
  }
  return false;
}

/** Puts a hand-off aside whose start was sent. */
export function archiveTaskHandoff({ request_id }: TakenHandoff, storage: Storage = sessionStorage): void {
  const handoff = readTaskHandoff(storage);
  if (!handoff || handoff.request_id !== request_id) return;
  write(SENT_HANDOFF, { ...handoff, auto_start: false }, storage);
  storage.removeItem(TASK_HANDOFF);
}

function read(key: string, storage: Storage): TaskHandoff | null {
  const value = parseStored(storage.getItem(key));
  return isTaskHandoff(value) ? value : null;
}

function write(key: string, handoff: TaskHandoff, storage: Storage): void {
  storage.setItem(key, JSON.stringify(handoff));
}

function isFilled(value: unknown): boolean {
  return typeof value === 'string' && value !== '';
}
