import { type Draft, targetStores } from '../../contract/drafts.ts';
import { storeName } from '../../contract/stores.ts';
import { type ListingTaskRow, type ManualState, TASK_WAITING, taskKey } from '../../contract/tasks.ts';
import type { Kind, Records } from '../database.ts';
import { notFound } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { findStore } from '../stores.ts';

/** One product to publish in one store. */
export interface Task {
  key: string;
  /** The id of the product record. */
  record_id: string;
  store_record_id: string;
  draft_id: string;
  publish_date: string;
  /** The number in the task table. */
  number: string;
  product_code: string;
  product_name: string;
  store: { code: string; platform_name: string };
  status: TaskStatus;
  /** The store's number of the product that was published last. */
  product_id: string;
  /** Whether the store may have the product although its number isn't known. */
  in_doubt: boolean;
  manual_state: ManualState | null;
  /** Removed from the table until the next sync. */
  dismissed: boolean;
}

export type TaskStatus = '待上架' | '已发布' | '发布失败' | '发布待确认' | '已取消';

const TASKS: Kind<Task> = { name: 'tasks' };

/** Adds the missing tasks of an authorised draft, one for each of its stores. */
export function addTasks(draft: Draft, { records }: Sidecar): void {
  const record_id = draft.steps?.product?.id;
  if (!record_id) throw notFound();
  for (const store_record_id of targetStores(draft.form)) {
    const key = taskKey(record_id, store_record_id);
    if (records.read(TASKS, key)) continue;
    const store = findStore(records, store_record_id);
    saveTask(records, {
      key,
      record_id,
      store_record_id,
      draft_id: draft.id,
      publish_date: draft.form.publish_date ?? '',
      number: draft.task_record?.任务编号 ?? '',
      product_code: draft.code,
      product_name: draft.form.title ?? '',
      store: { code: String(store.fields.店铺编号 ?? ''), platform_name: storeName(store) },
      status: TASK_WAITING,
      product_id: '',
      in_doubt: false,
      manual_state: null,
      dismissed: false,
    });
  }
}

export function findTask(records: Records, key: string): Task {
  const task = records.read(TASKS, key);
  if (!task) throw notFound();
  return task;
}

/** One of a product's tasks. A page asks for a hundred products at once, so this must not read all tasks each time. */
export function findTaskOfProduct(records: Records, recordId: string): Task {
  const task = records.readByPrefix(TASKS, taskKey(recordId, ''));
  if (!task) throw notFound();
  return task;
}

export function readTasks(records: Records): readonly Task[] {
  return records.readAll(TASKS);
}

export function saveTask(records: Records, task: Task): void {
  records.write(TASKS, task.key, task);
}

/** The rows of a day's task table. */
export function taskRows(records: Records, publishDate: string): ListingTaskRow[] {
  return rowsOf(readTasks(records).filter(task => task.publish_date === publishDate && !task.dismissed));
}

/** The rows of all tasks of some products. */
export function rowsOf(tasks: readonly Task[]): ListingTaskRow[] {
  const stores = Map.groupBy(tasks, task => task.record_id);
  return tasks.map(task => ({
    record_id: task.record_id,
    store_record_id: task.store_record_id,
    task_key: task.key,
    status: task.status,
    任务状态: task.status,
    任务编号: task.number,
    商品编码: task.product_code,
    商品标题: task.product_name,
    product_code: task.product_code,
    product_name: task.product_name,
    product_id: task.product_id,
    店铺编号: task.store.code,
    店铺后台名称: task.store.platform_name,
    store_name: task.store.platform_name,
    completion_store_ids: (stores.get(task.record_id) ?? []).map(({ store_record_id }) => store_record_id),
    manual_state: task.manual_state,
    execution_key: task.key,
    sku_error: '',
    replacing: false,
  }));
}
