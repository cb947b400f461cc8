import { type Draft, targetStores } from '../../contract/listings/drafts.ts';
import { storeName } from '../../contract/stores.ts';
import {
  type LinkOfTask,
  type ListingTaskRow,
  type ManualState,
  TASK_WAITING,
  taskKey,
} from '../../contract/tasks.ts';
import type { Kind, Records } from '../database.ts';
import { notFound } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { findStore, type Store } from '../stores.ts';

/** One product to publish in one store, or one of several listings that were made from it. */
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
  /** Only when it publishes a link of a round, and not the product itself. */
  link?: TaskLink;
}

export interface TaskLink {
  plan_id: string;
  link_id: string;
  display_index: number;
  title: string;
  /** The path of its first image. */
  first_image: string;
  /** Since when it waits for a planned start. Empty when it doesn't. */
  planned_since: string;
}

export type TaskStatus = '待上架' | '已发布' | '发布失败' | '发布待确认' | '已取消';

const TASKS: Kind<Task> = { name: 'tasks' };

/** What all tasks of a product have. */
type TaskProduct = Pick<
  Task,
  'record_id' | 'draft_id' | 'publish_date' | 'number' | 'product_code' | 'product_name'
>;

const UNTOUCHED = {
  status: TASK_WAITING,
  product_id: '',
  in_doubt: false,
  manual_state: null,
  dismissed: false,
} as const;

/** What the tasks of a listing say about its product. */
export function productOf(draft: Draft): TaskProduct {
  const record_id = draft.steps?.product?.id;
  if (!record_id) throw notFound();
  return {
    record_id,
    draft_id: draft.id,
    publish_date: draft.form.publish_date ?? '',
    number: draft.task_record?.任务编号 ?? '',
    product_code: draft.code,
    product_name: draft.form.title ?? '',
  };
}

/** Adds the missing tasks of an authorised draft, one for each of its stores. */
export function addTasks(draft: Draft, { records }: Sidecar): void {
  const product = productOf(draft);
  for (const store of targetStores(draft.form)) {
    const key = taskKey(product.record_id, store);
    if (!records.read(TASKS, key)) saveTask(records, newTask(key, product, findStore(records, store)));
  }
}

function newTask(key: string, product: TaskProduct, store: Store): Task {
  const { record_id, draft_id, publish_date, number, product_code, product_name } = product;
  return {
    key,
    record_id,
    draft_id,
    publish_date,
    number,
    product_code,
    product_name,
    store_record_id: store.record_id,
    store: { code: String(store.fields.店铺编号 ?? ''), platform_name: storeName(store) },
    ...UNTOUCHED,
  };
}

/** The task of a link in a store, or a new one that isn't stored yet. */
export function linkTask(
  link: Omit<TaskLink, 'planned_since'>,
  product: TaskProduct,
  store: string,
  records: Records,
): Task {
  const key = `${link.plan_id}:${link.link_id}:${store}`;
  const known = records.read(TASKS, key);
  const task = known ?? newTask(key, product, findStore(records, store));
  return { ...task, link: { ...link, planned_since: known?.link?.planned_since ?? '' } };
}

/** The task of the product itself, which shows the links that its store gets. */
export function readProductTask(records: Records, link: Task): Task | undefined {
  return records.read(TASKS, placeOf(link));
}

/**
 * Shows a link that is being published in the task of its product, also when the seller had removed that from the table. What they
 * have marked there before isn't true of it.
 */
export function showInProduct(records: Records, { link: _, ...task }: Task): void {
  const product = readProductTask(records, task);
  if (!product) saveTask(records, { ...task, ...UNTOUCHED, key: placeOf(task) });
  else if (product.manual_state || product.dismissed)
    saveTask(records, { ...product, manual_state: null, dismissed: false });
}

export function findTask(records: Records, key: string): Task {
  const task = records.read(TASKS, key);
  if (!task) throw notFound();
  return task;
}

/** One of a product's tasks. */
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

export function removeTask(records: Records, key: string): void {
  records.remove(TASKS, key);
}

/** The rows of a day's task table. */
export function taskRows(records: Records, publishDate: string): ListingTaskRow[] {
  return rowsOf(readTasks(records).filter(task => task.publish_date === publishDate && !task.dismissed));
}

/** The rows of all tasks of some products. Those of links stand in the row of their product. */
export function rowsOf(tasks: readonly Task[]): ListingTaskRow[] {
  const products = tasks.filter(({ link }) => !link);
  const stores = Map.groupBy(products, task => task.record_id);
  const links = Map.groupBy(
    tasks.filter(({ link }) => link),
    placeOf,
  );
  return products.map(task => ({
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
    ...(links.has(task.key) && { multi_link: { items: links.get(task.key)?.flatMap(linkRow) } }),
  }));
}

/** A product in a store. */
export function placeOf({ record_id, store_record_id }: Task): string {
  return taskKey(record_id, store_record_id);
}

function linkRow({ key, status, product_id, link }: Task): LinkOfTask[] {
  if (!link) return [];
  const { plan_id, display_index, title, first_image: path } = link;
  return [
    {
      plan_id,
      display_index,
      title,
      status,
      product_id,
      display_status: status,
      first_image: { path, name: `链接 ${display_index}` },
      sync_pending: false,
      execution_key: key,
    },
  ];
}
