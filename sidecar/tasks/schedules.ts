import { requiredText, text } from '../../contract/payload.ts';
import type {
  RunReply,
  ScheduleCancelReply,
  ScheduleRequest,
  ScheduleState,
  TaskSchedule,
} from '../../contract/tasks.ts';
import { now, timestamp } from '../clock.ts';
import type { Kind, Records } from '../records.ts';
import { notFound, Refusal } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { keepTimetable } from '../timetable.ts';
import { executionsOf, findBatch, isCancelled, isLive, runTasks, stopBatch } from './batches.ts';
import { findExecution } from './executions.ts';
import { findTask, type Task, type TaskStatus } from './rows.ts';
import { selectedTasks, unapprovedDuplicates } from './selection.ts';

export const scheduleCommands = {
  'tasks.schedule.list': listSchedules,
  'tasks.schedule.create': createSchedule,
  'tasks.schedule.cancel': cancelSchedules,
  'tasks.schedule.confirm': confirmSchedule,
} satisfies Answers;

interface Schedule extends TaskSchedule {
  created_at: string;
}

/** The batch that a schedule starts has the schedule's id, so there is never a second one. */
const SCHEDULES: Kind<Schedule> = { name: 'task_schedules' };

/** From here on a schedule can still be cancelled. */
const OPEN: ScheduleState[] = ['已计划', '执行中', '重复待确认'];

export function beginSchedules(sidecar: Sidecar): void {
  keepTimetable(
    {
      waiting: plannedSchedules,
      start: startPlanned,
      miss: (schedule, { records }) => keepSchedule(records, { ...schedule, state: '已错过' }),
    },
    sidecar,
  );
}

/** The tasks that wait for the time of a schedule, each with the time at which it was planned. */
export function plannedTasks(records: Records): [task: Task, created_at: string][] {
  return plannedSchedules(records).flatMap(schedule =>
    tasksToStart(schedule, records).map((task): [Task, string] => [task, schedule.created_at]),
  );
}

/** Those first that are still to be done, the next one at the top; then the others, the latest at the top. */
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
  if (!(new Date(run_at) > now(sidecar))) throw new Refusal('请选择将来的时间', 'time_passed');
  const tasks = selectedTasks({ ...request, publish_date: dayOf(run_at) }, records);
  if (tasks.every(isCancelled)) throw allCancelled();
  // One of two plans would find its product published, or still being published, and hold the others up.
  const planned = new Set(plannedTasks(records).map(([{ key }]) => key));
  const repeated = tasks.find(({ key }) => planned.has(key));
  if (repeated)
    throw new Refusal(
      `${repeated.product_code}在“${repeated.store.name}”已有定时计划，请先取消原计划`,
      'already_planned',
    );
  return keepSchedule(records, {
    id: records.nextId('schedule'),
    run_at,
    task_keys: tasks.map(({ key }) => key),
    product_codes: [...new Set(tasks.map(({ product_code }) => product_code))],
    stores: [...new Set(tasks.map(({ store }) => store.name))],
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
  const schedule = asItStands(kept, records);
  const { state, run_at } = schedule;
  // Asked a second time, by a double click or because the first answer got lost.
  if (state === '已取消' || state === '已停止') return { ok: true, error: '' };
  if (!OPEN.includes(state))
    return { ok: false, error: `${run_at.replace('T', ' ')} 的计划已结束，不能取消` };
  if (state === '执行中') {
    stopBatch(id, sidecar);
    keepSchedule(records, { ...asItStands(schedule, records), state: '已停止' });
  } else keepSchedule(records, { ...schedule, state: '已取消', error: '', duplicate_token: '' });
  return { ok: true, error: '' };
}

function confirmSchedule(request: { schedule_id: string; token: string }, sidecar: Sidecar): void {
  const schedule = sidecar.records.read(SCHEDULES, requiredText(request, 'schedule_id'));
  if (!schedule) throw notFound();
  if (schedule.state !== '重复待确认') throw new Refusal('计划状态已变化，请刷新后查看', 'state_conflict');
  const { state } = start(schedule, sidecar, text(request, 'token'));
  if (state === '重复待确认')
    throw new Refusal('商品的发布情况已变化，请刷新后重新确认', 'approval_outdated');
}

function startPlanned(schedule: Schedule, sidecar: Sidecar): void {
  try {
    start(schedule, sidecar);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    keepSchedule(sidecar.records, { ...schedule, state: '失败', error: error.message });
  }
}

/** Starts the tasks of a schedule that are still to be done, unless a store may have the product already. */
function start(schedule: Schedule, sidecar: Sidecar, duplicate_approval = ''): Schedule {
  const { records } = sidecar;
  const tasks = tasksToStart(schedule, records);
  if (tasks.length === 0) {
    if (schedule.task_keys.every(key => isCancelled(findTask(records, key)))) throw allCancelled();
    const isPaused = (key: string) => findExecution(records, key)?.paused;
    const state = schedule.task_keys.some(isPaused) ? '失败' : '已执行';
    return keepSchedule(records, { ...schedule, state, error: leftOut(schedule, 0, records) });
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
  return keepSchedule(records, {
    ...schedule,
    state: reply instanceof Promise ? '执行中' : '重复待确认',
  });
}

function plannedSchedules(records: Records): Schedule[] {
  return records.readAll(SCHEDULES).filter(({ state }) => state === '已计划');
}

function readSchedules(records: Records): Schedule[] {
  return records.readAll(SCHEDULES).map(schedule => asItStands(schedule, records));
}

/** What came of a schedule since it was kept. The outcome of its batch is kept with it. */
function asItStands(schedule: Schedule, records: Records): Schedule {
  switch (schedule.state) {
    case '已计划':
      return { ...schedule, error: leftOut(schedule, tasksToStart(schedule, records).length, records) };
    case '重复待确认': {
      const tasks = tasksToStart(schedule, records);
      const { error, duplicate_token } = unapprovedDuplicates(tasks, undefined, records);
      // The seller may have settled them since, and has to know what there still is to confirm.
      const remark = error || `已没有重复商品，确认后上架 ${tasks.length} 条任务`;
      return { ...schedule, error: remark, duplicate_token };
    }
    case '执行中': {
      const batch = findBatch(records, schedule.id);
      if (batch.reply)
        return keepSchedule(records, { ...schedule, ...outcome(schedule, batch.reply, records) });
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
  const remarks = [message, leftOut(schedule, results.length, records), ...reasons].filter(Boolean);
  return {
    state: ended('已取消') > 0 ? '已停止' : ended('发布失败') === results.length ? '失败' : '已执行',
    started,
    error: ended('已发布') === schedule.count ? '' : remarks.join('；'),
  };
}

/** Tells of the tasks that a schedule doesn't start, now or at its time; empty when there are none. */
function leftOut({ count, task_keys }: Schedule, toStart: number, records: Records): string {
  const live = task_keys.filter(key => isLive(records, key));
  const paused = live.filter(key => findExecution(records, key)?.paused).length;
  const underWay = live.length - paused;
  const settled = count - toStart - live.length;
  const remarks = [
    paused > 0 && `${paused} 个任务已暂停，到点不会自动继续，请在任务详情中继续`,
    underWay > 0 && `${underWay} 个任务正在执行，不会重复启动`,
    settled > 0 && `${settled} 个任务已在计划时间前处理，不再启动`,
  ];
  return remarks.filter(Boolean).join('；');
}

/** Without the tasks that the seller has taken in hand since they were planned. One that failed is tried again. */
function tasksToStart({ task_keys, created_at }: Schedule, records: Records): Task[] {
  return task_keys
    .map(key => findTask(records, key))
    .filter(task => {
      const { finished_at = '' } = findExecution(records, task.key) ?? {};
      const since = finished_at >= created_at || (task.manual_state?.at ?? '') >= created_at;
      const settled = since && (task.in_doubt || task.status === '已发布');
      return !isCancelled(task) && !isLive(records, task.key) && !settled;
    });
}

function allCancelled(): Refusal {
  return new Refusal('这些任务之前已取消，要重新发布请用“启动”', 'all_cancelled');
}

function keepSchedule(records: Records, schedule: Schedule): Schedule {
  records.write(SCHEDULES, schedule.id, schedule);
  return schedule;
}

function dayOf(localTime: string): string {
  return localTime.slice(0, 10);
}
