import type { TaskSelection } from '../../contract/tasks.ts';
import type { Records } from '../database.ts';
import { listedDrafts } from '../drafts/records.ts';
import { refuse } from '../refusal.ts';
import { findTask, type Task } from './task-records.ts';

/** The tasks that a request names. Refuses when their date or stores have changed since the page read them. */
export function selectedTasks(selection: TaskSelection, records: Records): Task[] {
  const { task_keys, store_ids, publish_date, product_code } = selection;
  if (task_keys.length === 0) throw refuse('请先选择任务', 'nothing_selected');
  const tasks = [...new Set(task_keys)].map(key => findTask(records, key));
  const unchanged = tasks.every(
    task =>
      // Links are started with their round.
      !task.link &&
      task.publish_date === publish_date &&
      store_ids.includes(task.store_record_id) &&
      (!product_code || task.product_code === product_code),
  );
  if (!unchanged) throw refuse('任务列表有变化，请点“同步任务”，再选一次', 'selection_changed');
  // Nobody has authorised a product that only has its record. Its tasks show how its links do.
  const unauthorised = new Set(
    listedDrafts(records).flatMap(({ id, state }) => (state === 'ready' ? [] : id)),
  );
  const onlyLinks = tasks.find(({ draft_id }) => unauthorised.has(draft_id));
  if (onlyLinks)
    throw refuse(
      `${onlyLinks.product_code}没有加入上架列表，只能上架它的链接，请到“多链接任务”里启动`,
      'not_authorised',
    );
  return tasks;
}
