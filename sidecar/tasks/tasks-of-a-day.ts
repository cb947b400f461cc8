import { storeEnabled } from '../../contract/stores.ts';
import { findDraft, listedDrafts } from '../drafts/records.ts';
import type { Sidecar } from '../sidecar.ts';
import { listStores } from '../stores.ts';
import { addTasks, readTasks, saveTask, taskRows } from './task-records.ts';

/** Reads the tasks of a day again. Tasks that the seller has removed from the table come back. */
export function syncTasks(day: { publish_date: string; product_code?: string }, sidecar: Sidecar) {
  const { records } = sidecar;
  const stores = listStores({}, sidecar).filter(storeEnabled);
  for (const { id, state, publish_date } of listedDrafts(records)) {
    if (state === 'ready' && publish_date === day.publish_date) addTasks(findDraft(records, id), sidecar);
  }
  for (const task of readTasks(records)) {
    if (task.dismissed && task.publish_date === day.publish_date)
      saveTask(records, { ...task, dismissed: false });
  }
  const tasks = taskRows(records, day.publish_date);
  return {
    stores,
    store_options: stores,
    tasks: day.product_code ? tasks.filter(task => task.product_code === day.product_code) : tasks,
  };
}

/** Links only stand in the table with their product. When it comes back, all of them do. */
export function dismissTasks({ record_ids }: { record_ids: string[] }, { records }: Sidecar): void {
  for (const task of readTasks(records)) {
    if (record_ids.includes(task.record_id) && !task.link) saveTask(records, { ...task, dismissed: true });
  }
}
