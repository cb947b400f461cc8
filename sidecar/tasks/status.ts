import { type ManualState, TASK_UNCONFIRMED, type TaskExecutionStatus } from '../../contract/tasks.ts';
import type { Records } from '../database.ts';
import type { Sidecar } from '../sidecar.ts';
import { advanceOnRead, type Batch, readBatches } from './batches.ts';
import { ENDINGS, type Execution, PHASES, readExecutions } from './publish-steps.ts';
import { plannedTasks } from './schedules.ts';
import { placeOf, readTasks, type Task } from './task-records.ts';

/** What the seller reads, where it isn't the state itself. */
const DISPLAY: Partial<Record<Execution['state'], string>> = {
  等待: '等待执行',
  运行中: '上架中',
  已完成: '已发布',
  待确认: TASK_UNCONFIRMED,
};

/** A planned task shows this in place of its last result. */
const PLANNED = {
  state: '已计划',
  stage: '已计划',
  status: '',
  run_started: false,
  display_state: 'planned',
  display_status: '已计划',
  error: '',
} satisfies Partial<TaskExecutionStatus>;

/** The state of every task that was ever started or is planned. */
export function taskStatuses(_: object, sidecar: Sidecar): TaskExecutionStatus[] {
  advanceOnRead(sidecar);
  return presentStatuses(sidecar.records);
}

/** The same for some of the tasks, without moving anything on. */
export function presentStatuses(records: Records, tasks = readTasks(records)): TaskExecutionStatus[] {
  const wanted = new Map(tasks.map(task => [task.key, task]));
  const statuses = new Map(executionStatuses(records, wanted).map(status => [status.task_key, status]));
  const ofLinks = tasks.flatMap((task): [Task, string][] => {
    const since = task.link?.planned_since;
    const mark = markOf(task, wanted);
    // What the seller has marked since isn't started.
    return since && !(mark && mark.at >= since) ? [[task, since]] : [];
  });
  for (const [task, created_at] of [...plannedTasks(records), ...ofLinks]) {
    if (!wanted.has(task.key)) continue;
    const status = statuses.get(task.key) ?? neverStarted(task);
    if (!status.execution_live && status.finished_at <= created_at)
      statuses.set(task.key, { ...status, ...PLANNED });
  }
  return [...statuses.values()];
}

function executionStatuses(records: Records, tasks: ReadonlyMap<string, Task>): TaskExecutionStatus[] {
  // Read all at once: thousands of single reads would make every poll slow.
  const batches = new Map(readBatches(records).map(batch => [batch.id, batch]));
  const executions = readExecutions(records).filter(({ task_key }) => tasks.has(task_key));
  return executions.map(execution => {
    const { task_key, batch_id, state, stage, run_id, paused, finished_at, error } = execution;
    const batch = batches.get(batch_id) as Batch;
    const task = tasks.get(task_key) as Task;
    const live = batch.finished_at === '';
    const status = state in ENDINGS ? ENDINGS[state as keyof typeof ENDINGS].status : '';
    return {
      task_key,
      state,
      stage,
      status,
      execution_live: live,
      is_live: live,
      queued: state === '等待',
      paused,
      store: task.store.platform_name,
      manual_state: markOf(task, tasks),
      start_request_id: batch.start_request_id,
      run_started: run_id !== '',
      publish_date: batch.publish_date,
      batch_id,
      batch_label: `${batch.publish_date} · ${batch.task_keys.length}条任务`,
      batch: live ? null : { batch_id, result: batch.reply?.message ?? '' },
      batch_finished_at: batch.finished_at,
      finished_at,
      last_run: finished_at ? { finished_at, result: status } : null,
      display_state: PHASES[state],
      display_status: paused && state !== '已暂停' ? '暂停中' : (DISPLAY[state] ?? state),
      error,
    };
  });
}

/** The seller marks a product in a store. That is about its links, too. */
function markOf(task: Task, tasks: ReadonlyMap<string, Task>): ManualState | null {
  return tasks.get(placeOf(task))?.manual_state ?? null;
}

function neverStarted({ key, store, manual_state, publish_date }: Task): TaskExecutionStatus {
  return {
    ...PLANNED,
    task_key: key,
    execution_live: false,
    is_live: false,
    queued: false,
    paused: false,
    store: store.platform_name,
    manual_state,
    start_request_id: '',
    publish_date,
    batch_id: '',
    batch_label: '',
    batch: null,
    batch_finished_at: '',
    finished_at: '',
    last_run: null,
  };
}
