/*
 * Maps the names of task commands to the functions that answer them, and pauses or resumes the
 * links behind a task. Both pauseTask and resumeTask get their keys from openTasks, which leaves
 * out what has been submitted already.
 */
import type { Answers, Sidecar } from '../sidecar.ts';
import { liveTasks, runTasks, setPaused, stopTasks } from './batches.ts';
import { checkTasks, latestChecks } from './check-report.ts';
import { markTasks } from './manual-marks.ts';
import { type Execution, isSubmitted, readExecution } from './publish-steps.ts';
import { scheduleCommands } from './schedules.ts';
import { detailCommands } from './sku-details.ts';
import { taskStatuses } from './status.ts';
import { taskRows } from './task-records.ts';
import { dismissTasks, syncTasks } from './tasks-of-a-day.ts';
import { openDays } from './unfinished-days.ts';

/**
 * Handlers take the request and then the sidecar. The spreads come last, so a name repeated in
 * them would replace one above.
 */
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
  // With two links, one paused at once and one still in a step, the note says that the pause comes
  // after the current step.
  const states = openTasks(task_key, sidecar).map(key => setPaused(key, true, sidecar).state);
  return { note: states.every(state => state === '已暂停') ? '任务已暂停' : '当前步骤完成后暂停' };
}

function resumeTask({ task_key }: { task_key: string }, sidecar: Sidecar) {
  for (const key of openTasks(task_key, sidecar)) setPaused(key, false, sidecar);
  return { note: '已继续执行' };
}

/** Of several links, those that their store doesn't have yet. Where there are none, the refusal says why. */
function openTasks(task_key: string, { records }: Sidecar): string[] {
  const live = liveTasks(records, task_key);
  const open = live.filter(key => !isSubmitted(readExecution(records, key) as Execution));
  // The list is never empty, so setPaused is called at least once and can refuse. Without this,
  // pausing nothing would be reported as paused, since every is true for an empty list.
  return open.length > 0 ? open : [live[0] ?? task_key];
}
