import type { Answers, Sidecar } from '../sidecar.ts';
import { isLive, isPausable, runTasks, setPaused, stopTasks } from './batches.ts';
import { checkTasks, latestChecks } from './checks.ts';
import { detailCommands } from './details.ts';
import { markTasks } from './manual-marks.ts';
import { openDays } from './products.ts';
import { scheduleCommands } from './schedules.ts';
import { taskStatuses } from './status.ts';
import { placeOf, readTasks, taskRows } from './task-records.ts';
import { dismissTasks, syncTasks } from './tasks-of-a-day.ts';

export const tasksCommands = {
  'tasks.sync': syncTasks,
  'tasks.list': ({ publish_date }, { records }) => taskRows(records, publish_date),
  'tasks.open_days': openDays,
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

function pauseTask({ task_key }: { task_key: string }, sidecar: Sidecar) {
  const states = runningBehind(task_key, sidecar).map(key => setPaused(key, true, sidecar).state);
  return { note: states.every(state => state === '已暂停') ? '任务已暂停' : '当前步骤完成后暂停' };
}

function resumeTask({ task_key }: { task_key: string }, sidecar: Sidecar) {
  for (const key of runningBehind(task_key, sidecar)) setPaused(key, false, sidecar);
  return { note: '已继续执行' };
}

/** A product's task also stands for the links that its store gets. */
function runningBehind(task_key: string, { records }: Sidecar): string[] {
  if (isLive(records, task_key)) return [task_key];
  const links = readTasks(records).filter(task => task.link && placeOf(task) === task_key);
  const keys = links.map(({ key }) => key).filter(key => isPausable(records, key));
  return keys.length > 0 ? keys : [task_key];
}
