import type { TaskSelection } from '../../contract/tasks.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import type { Records } from '../records.ts';
import { Refusal } from '../refusal.ts';
import { findExecution } from './executions.ts';
import { findTask, type Task } from './rows.ts';

/** The tasks that a request names. Its day and stores must still be theirs: the table may have changed since. */
export function selectedTasks(selection: TaskSelection, records: Records): Task[] {
  const { task_keys, store_ids, publish_date, product_code } = selection;
  if (task_keys.length === 0) throw new Refusal('请先选择任务', 'nothing_selected');
  const tasks = [...new Set(task_keys)].map(key => findTask(records, key));
  const unchanged = tasks.every(
    task =>
      task.publish_date === publish_date &&
      store_ids.includes(task.store_record_id) &&
      (!product_code || task.product_code === product_code),
  );
  if (!unchanged) throw new Refusal('任务列表已变化，请重新加载后再选择', 'selection_changed');
  return tasks;
}

export interface Duplicates {
  duplicate_pending: boolean;
  /** Approves these products as they stand now: after another run it is worth nothing. */
  duplicate_token: string;
  error: string;
  keys: Set<string>;
}

/** The tasks whose store has the product already, or may have it, and that nobody approved a second one for. */
export function unapprovedDuplicates(
  tasks: Task[],
  approval: string | undefined,
  records: Records,
): Duplicates {
  const published = tasks.filter(task => task.product_id !== '' || task.in_doubt);
  const token = canonicalDigest(
    published.map(({ key }) => [key, findExecution(records, key)?.run_id ?? '']).toSorted(),
  );
  if (published.length === 0 || approval === token)
    return { duplicate_pending: false, duplicate_token: '', error: '', keys: new Set() };
  const others = tasks.length - published.length;
  return {
    duplicate_pending: true,
    duplicate_token: token,
    error: [
      `再次上架会产生重复商品${others > 0 ? `。只上架其余 ${others} 条任务，请先把这些标记为已完成` : ''}：`,
      ...productsAlike(published),
    ].join('\n'),
    keys: new Set(published.map(({ key }) => key)),
  };
}

/** One line for all products of which the same is to be said. */
function productsAlike(tasks: Task[]): string[] {
  const alike = Map.groupBy(tasks, duplicateText);
  return [...alike].map(([text, tasks]) => tasks.map(task => task.product_code).join('、') + text);
}

export function duplicateText({ product_id, store }: Task): string {
  const found = product_id ? `已发布（商品ID ${product_id}）` : '可能已发布，请先在店铺后台核对';
  return `在“${store.name}”${found}`;
}
