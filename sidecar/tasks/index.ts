import { text } from '../../contract/payload.ts';
import { storeEnabled } from '../../contract/stores.ts';
import { MARKED_CANCELLED, MARKED_DONE, type ManualStatusRequest } from '../../contract/tasks.ts';
import { timestamp } from '../clock.ts';
import { findDraft, listedDrafts } from '../drafts/records.ts';
import { refuse } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { listStores } from '../stores.ts';
import { isLive, resumeIfPaused, runTasks, setPaused, stopTasks } from './batches.ts';
import { checkTasks, latestChecks } from './checks.ts';
import { detailCommands } from './details.ts';
import { scheduleCommands } from './schedules.ts';
import { taskStatuses } from './status.ts';
import { addTasks, findTask, readTasks, saveTask, taskRows } from './task-records.ts';

export const tasksCommands = {
  'tasks.sync': syncTasks,
  'tasks.list': ({ publish_date }, { records }) => taskRows(records, publish_date),
  'tasks.dismiss': dismissTasks,
  'tasks.manual_status': markTasks,
  'tasks.precheck': checkTasks,
  'tasks.validate': checkTasks,
  'tasks.prechecks': latestChecks,
  'tasks.run': runTasks,
  'tasks.restart': runTasks,
  'tasks.status': taskStatuses,
  'tasks.pause': pauseTask,
  'tasks.resume': resumeTask,
  'tasks.stop': stopTasks,
  ...detailCommands,
  ...scheduleCommands,
} satisfies Answers;

/** Reads the tasks of a day again. Tasks that the seller has removed from the table come back. */
function syncTasks(day: { publish_date: string; product_code?: string }, sidecar: Sidecar) {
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

function dismissTasks({ record_ids }: { record_ids: string[] }, { records }: Sidecar): void {
  for (const task of readTasks(records)) {
    if (record_ids.includes(task.record_id)) saveTask(records, { ...task, dismissed: true });
  }
}

/** Saves the seller's mark. After "done", the store may have the product, so a new start needs an approval. */
function markTasks(mark: ManualStatusRequest, sidecar: Sidecar): { running: boolean } {
  const { records } = sidecar;
  const { task_keys, status } = mark;
  if (status !== MARKED_CANCELLED && status !== MARKED_DONE)
    throw refuse('不支持的任务状态', 'invalid_payload');
  const manual_state = { status, note: text(mark, 'note'), at: timestamp(sidecar) };
  for (const key of task_keys) {
    const task = findTask(records, key);
    saveTask(records, { ...task, manual_state, in_doubt: task.in_doubt || status === MARKED_DONE });
    resumeIfPaused(key, sidecar);
  }
  return { running: task_keys.some(key => isLive(records, key)) };
}

function pauseTask({ task_key }: { task_key: string }, sidecar: Sidecar) {
  const { state } = setPaused(task_key, true, sidecar);
  return { note: state === '已暂停' ? '任务已暂停' : '当前步骤完成后暂停' };
}

function resumeTask({ task_key }: { task_key: string }, sidecar: Sidecar) {
  setPaused(task_key, false, sidecar);
  return { note: '已继续执行' };
}
