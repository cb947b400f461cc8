import { type Draft, targetStores } from '../../contract/drafts.ts';

/** Where the listing builder leaves what the publish tasks open with. */
export const SELECTED_DRAFT = 'builder.selected';
export const SELECTED_PRODUCTS = 'selected-task-keys';
export const TASK_DATE = 'builder.taskdate';
export const TASK_STORES = 'builder.targets';
const TASK_HANDOFF = 'publish.handoff';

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
  state: 'prepared';
  /** Milliseconds since the epoch. */
  created_at: number;
}

export function isTaskHandoff(value: unknown): value is TaskHandoff {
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
  storage.setItem(TASK_HANDOFF, JSON.stringify(handoff));
  return handoff;
}

function isFilled(value: unknown): boolean {
  return typeof value === 'string' && value !== '';
}
