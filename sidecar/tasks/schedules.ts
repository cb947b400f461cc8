import { requiredText, text } from '../../contract/payload.ts';
import type {
  RunReply,
  ScheduleCancelReply,
  ScheduleRequest,
  ScheduleState,
  TaskSchedule,
} from '../../contract/tasks.ts';
import { Refusal } from '../../platform/refusal.ts';
import { now, timestamp } from '../clock.ts';
import type { Kind, Records } from '../database.ts';
import { notFound, refuse } from '../refusal.ts';
import { startDueWork } from '../scheduled-starts.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { executionsOf, findBatch, isCancelled, isLive, runTasks, stopBatch } from './batches.ts';
import { unapprovedDuplicates } from './duplicates.ts';
import { readExecution } from './publish-steps.ts';
import { selectedTasks } from './selection.ts';
import { findTask, type Task, type TaskStatus } from './task-records.ts';

export const scheduleCommands = {
  'tasks.schedule.list': listSchedules,
  'tasks.schedule.create': createSchedule,
  'tasks.schedule.cancel': cancelSchedules,
  'tasks.schedule.confirm': confirmSchedule,
} satisfies Answers;

interface Schedule extends TaskSchedule {
  created_at: string;
}

/** A schedule's batch has the same id as the schedule. So a schedule never starts two batches. */
const SCHEDULES: Kind<Schedule> = { name: 'task_schedules' };

/** The states in which a schedule can still be cancelled. */
const OPEN: ScheduleState[] = ['已计划', '执行中', '重复待确认'];

export function prepareSchedules(sidecar: Sidecar): void {
  startDueWork(
    {
      waiting: plannedSchedules,
      start: startPlanned,
      miss: (schedule, { records }) => saveSchedule(records, { ...schedule, state: '已错过' }),
    },
    sidecar,
  );
}

/** The tasks that wait for a schedule, each with the time at which the schedule was made. */
export function plannedTasks(records: Records): [task: Task, created_at: string][] {
  return plannedSchedules(records).flatMap(schedule =>
    tasksToStart(schedule, records).map((task): [Task, string] => [task, schedule.created_at]),
  );
}

/** First the open schedules, the next one at the top. Then the ended ones, the latest at the top. */
function listSchedules(_: object, { records }: Sidecar): TaskSchedule[] {
  const byTime = readSchedules(records).toSorted((one, other) => one.run_at.localeCompare(other.run_at));
  const { open = [], ended = [] } = Object.groupBy(byTime, ({ state }) =>
    OPEN.includes(state) ? 'open' : 'ended',
  );
  return [...open, ...ended.toReversed()];
}

function createSchedule(request: ScheduleRequest, sidecar: Sidecar): TaskSchedule {
  const { records } = sidecar;
  const run_at = requiredText(request, 'run_at');
  if (!(new Date(run_at) > now(sidecar))) throw refuse('请选择将来的时间', 'time_passed');
  const tasks = selectedTasks({ ...request, publish_date: dayOf(run_at) }, records);
  if (tasks.every(isCancelled)) throw allCancelled();
  // A task can't be in two schedules: the second one would find the product published, or still being published.
  const planned = new Set(plannedTasks(records).map(([{ key }]) => key));
  const repeated = tasks.find(({ key }) => planned.has(key));
  if (repeated)
    throw refuse(
      `${repeated.product_code}在“${repeated.store.platform_name}”已有定时计划，请先取消原计划`,
      'already_planned',
    );
  return saveSchedule(records, {
    id: records.nextId('schedule'),
    run_at,
    task_keys: tasks.map(({ key }) => key),
    product_codes: [...new Set(tasks.map(({ product_code }) => product_code))],
    stores: [...new Set(tasks.map(({ store }) => store.code || store.platform_name))],
    count: tasks.length,
    state: '已计划',
    error: '',
    started: 0,
    duplicate_token: '',
    created_at: timestamp(sidecar),
  });
}

function cancelSchedules(request: { schedule_ids: string[] }, sidecar: Sidecar): ScheduleCancelReply {
  const { schedule_ids } = request;
  const results = schedule_ids.map(id => cancelSchedule(id, sidecar));
  const schedules = readSchedules(sidecar.records).filter(({ id }) => schedule_ids.includes(id));
  return { results, schedules: schedules.map(({ id, state }) => ({ id, state })) };
}

function cancelSchedule(id: string, sidecar: Sidecar): ScheduleCancelReply['results'][number] {
  const { records } = sidecar;
  const kept = records.read(SCHEDULES, id);
  if (!kept) return { ok: false, error: notFound().message };
  const schedule = currentState(kept, records);
  const { state, run_at } = schedule;
  // The same request may come again, after a double click or when its first answer was lost.
  if (state === '已取消' || state === '已停止') return { ok: true, error: '' };
  if (!OPEN.includes(state))
    return { ok: false, error: `${run_at.replace('T', ' ')} 的计划已结束，不能取消` };
  if (state === '执行中') {
    stopBatch(id, sidecar);
    saveSchedule(records, { ...currentState(schedule, records), state: '已停止' });
  } else saveSchedule(records, { ...schedule, state: '已取消', error: '', duplicate_token: '' });
  return { ok: true, error: '' };
}

function confirmSchedule(request: { schedule_id: string; token: string }, sidecar: Sidecar): void {
  const schedule = sidecar.records.read(SCHEDULES, requiredText(request, 'schedule_id'));
  if (!schedule) throw notFound();
  if (schedule.state !== '重复待确认') throw refuse('计划刚才有变化，现在不用确认', 'state_conflict');
  const { state } = start(schedule, sidecar, text(request, 'token'));
  if (state === '重复待确认') throw refuse('商品的发布情况刚才有变化，请再确认一次', 'approval_outdated');
}

function startPlanned(schedule: Schedule, sidecar: Sidecar): void {
  try {
    start(schedule, sidecar);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    saveSchedule(sidecar.records, { ...schedule, state: '失败', error: error.message });
  }
}

/** Starts the tasks of a schedule that are still open. When a store may already have the product, it asks first. */
function start(schedule: Schedule, sidecar: Sidecar, duplicate_approval = ''): Schedule {
  const { records } = sidecar;
  const tasks = tasksToStart(schedule, records);
  if (tasks.length === 0) {
    if (schedule.task_keys.every(key => isCancelled(findTask(records, key)))) throw allCancelled();
    const isPaused = (key: string) => readExecution(records, key)?.paused;
    const state = schedule.task_keys.some(isPaused) ? '失败' : '已执行';
    return saveSchedule(records, { ...schedule, state, error: notStartedText(schedule, 0, records) });
  }
  const reply = runTasks(
    {
      task_keys: tasks.map(({ key }) => key),
      store_ids: tasks.map(({ store_record_id }) => store_record_id),
      publish_date: dayOf(schedule.run_at),
      start_request_id: schedule.id,
      duplicate_approval,
    },
    sidecar,
  );
  return saveSchedule(records, {
    ...schedule,
    state: reply instanceof Promise ? '执行中' : '重复待确认',
  });
}

function plannedSchedules(records: Records): Schedule[] {
  return records.readAll(SCHEDULES).filter(({ state }) => state === '已计划');
}

function readSchedules(records: Records): Schedule[] {
  return records.readAll(SCHEDULES).map(schedule => currentState(schedule, records));
}

/** A schedule with its present state. When its batch has ended, the result is saved with the schedule. */
function currentState(schedule: Schedule, records: Records): Schedule {
  switch (schedule.state) {
    case '已计划':
      return {
        ...schedule,
        error: notStartedText(schedule, tasksToStart(schedule, records).length, records),
      };
    case '重复待确认': {
      const tasks = tasksToStart(schedule, records);
      const { error, duplicate_token } = unapprovedDuplicates(tasks, undefined, records);
      // The seller may have dealt with the duplicates since, and must see what is left to confirm.
      const remark = error || `已没有重复商品，确认后上架 ${tasks.length} 条任务`;
      return { ...schedule, error: remark, duplicate_token };
    }
    case '执行中': {
      const batch = findBatch(records, schedule.id);
      if (batch.reply)
        return saveSchedule(records, { ...schedule, ...outcome(schedule, batch.reply, records) });
      const started = executionsOf(batch, records).filter(({ run_id }) => run_id !== '').length;
      return { ...schedule, started };
    }
    default:
      return schedule;
  }
}

function outcome(
  schedule: Schedule,
  { results, started, message }: RunReply,
  records: Records,
): Pick<Schedule, 'state' | 'started' | 'error'> {
  const ended = (status: TaskStatus) => results.filter(result => result.status === status).length;
  const reasons = new Set(results.map(({ error }) => error));
  const remarks = [message, notStartedText(schedule, results.length, records), ...reasons].filter(Boolean);
  return {
    state: ended('已取消') > 0 ? '已停止' : ended('发布失败') === results.length ? '失败' : '已执行',
    started,
    error: ended('已发布') === schedule.count ? '' : remarks.join('；'),
  };
}

/** Names the tasks that the schedule doesn't start, with the reasons. Empty when it starts all of them. */
function notStartedText({ count, task_keys }: Schedule, toStart: number, records: Records): string {
  const live = task_keys.filter(key => isLive(records, key));
  const paused = live.filter(key => readExecution(records, key)?.paused).length;
  const running = live.length - paused;
  const settled = count - toStart - live.length;
  const remarks = [
    paused > 0 && `${paused} 条任务已暂停，到点不会自动继续，请在“详情”中继续`,
    running > 0 && `${running} 条任务正在执行，不会重复启动`,
    settled > 0 && `${settled} 条任务已在计划时间前处理，不再启动`,
  ];
  return remarks.filter(Boolean).join('；');
}

/** The schedule's tasks, without those that were published or cancelled since. A failed one is tried again. */
function tasksToStart({ task_keys, created_at }: Schedule, records: Records): Task[] {
  return task_keys
    .map(key => findTask(records, key))
    .filter(task => {
      const { finished_at = '' } = readExecution(records, task.key) ?? {};
      const since = finished_at >= created_at || (task.manual_state?.at ?? '') >= created_at;
      const settled = since && (task.in_doubt || task.status === '已发布');
      return !isCancelled(task) && !isLive(records, task.key) && !settled;
    });
}

function allCancelled(): Refusal {
  return refuse('这些任务之前已取消，要重新发布请用“启动”', 'all_cancelled');
}

function saveSchedule(records: Records, schedule: Schedule): Schedule {
  records.write(SCHEDULES, schedule.id, schedule);
  return schedule;
}

function dayOf(localTime: string): string {
  return localTime.slice(0, 10);
}
