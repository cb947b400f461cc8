import { isDeepStrictEqual } from 'node:util';
import { MARKED_CANCELLED, type RunReply, type RunRequest } from '../../contract/tasks.ts';
import { timestamp } from '../clock.ts';
import { changeUnasked, type Kind, type Records } from '../records.ts';
import { Refusal, requestConflict } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import {
  ENDINGS,
  type Execution,
  findExecution,
  hasEnded,
  interrupt,
  keepExecution,
  queueExecution,
  resultOf,
  STEP_COUNT,
  stepsTaken,
  takeStep,
} from './executions.ts';
import { findTask, keepTask, type Task } from './rows.ts';
import { selectedTasks, unapprovedDuplicates } from './selection.ts';

/** Tasks that were started together. They are published one after another. */
export interface Batch {
  /** The request that started it, where that had an id of its own. */
  id: string;
  start_request_id: string;
  publish_date: string;
  task_keys: string[];
  /** How those of them ended that were started anew, in another batch, while others still went on. */
  overtaken?: Execution[];
  /** Empty while it goes on. */
  finished_at: string;
  reply: RunReply | null;
}

const BATCHES: Kind<Batch> = { name: 'batches' };

/** A batch that goes on in this process. */
interface Running {
  ended: PromiseWithResolvers<void>;
  timer?: NodeJS.Timeout;
  /** When somebody last read how it goes, in milliseconds. */
  lastRead: number;
}

const running = new Map<string, Running>();

/** With one step a read, a batch that nobody reads for so long goes on by itself: somebody waits for its end. */
const PATIENCE = 250;

const NOTHING_STARTED: Omit<RunReply, 'start_request_id'> = {
  run_started: false,
  started: 0,
  results: [],
  error: '',
  message: '',
  duplicate_pending: false,
  duplicate_token: '',
  confirmation_required: false,
  confirmation_kind: '',
};

/** Approvals of duplicates whose start then asked for a second confirmation, which comes without them. */
const approvals = new Map<string, string>();

const CUT_OFF = '助手服务中途退出，商品没有提交上架，可以再次启动';

/** What was going on when the program ended is never taken up again by itself: a store might get a product twice. */
export function beginBatches(sidecar: Sidecar): void {
  const { records } = sidecar;
  records.change(() => {
    for (const batch of records.readAll(BATCHES)) {
      if (!batch.finished_at) report(endEarly(batch, '失败', CUT_OFF, sidecar), sidecar);
    }
  });
}

export function findBatch(records: Records, id: string): Batch {
  return records.read(BATCHES, id) as Batch;
}

/** Publishes the selected tasks and answers when all of them have ended; at once only when it starts nothing. */
export function runTasks(request: RunRequest, sidecar: Sidecar): RunReply | Promise<RunReply> {
  const { records } = sidecar;
  const { start_request_id = '', publish_date } = request;
  const tasks = selectedTasks(request, records);
  const task_keys = tasks.map(({ key }) => key);
  const earlier = start_request_id && records.read(BATCHES, start_request_id);
  if (earlier) {
    if (!isDeepStrictEqual(earlier.task_keys, task_keys)) throw requestConflict();
    return replyOf(earlier.id, records);
  }
  if (tasks.some(task => isLive(records, task.key)))
    throw new Refusal('所选任务中有正在执行或已暂停的，结束后才能再启动', 'running');

  const approval = request.duplicate_approval || approvals.get(start_request_id);
  const { keys: _, ...duplicates } = unapprovedDuplicates(tasks, approval, records);
  if (duplicates.duplicate_pending) return { ...NOTHING_STARTED, start_request_id, ...duplicates };
  const cancelled = tasks.filter(isCancelled);
  if (cancelled.length > 0 && !request.restart_confirmed) {
    if (approval && start_request_id) approvals.set(start_request_id, approval);
    return {
      ...NOTHING_STARTED,
      start_request_id,
      confirmation_required: true,
      confirmation_kind: 'restart',
      message: `以下任务之前已取消：${cancelled.map(task => `${task.product_code}（${task.store.name}）`).join('、')}`,
    };
  }

  approvals.delete(start_request_id);
  const id = start_request_id || records.nextId('batch');
  records.write(BATCHES, id, { id, start_request_id, publish_date, task_keys, finished_at: '', reply: null });
  for (const task of tasks) {
    keepTask(records, { ...task, manual_state: null });
    keepEnding(task.key, records);
    queueExecution(task.key, id, records);
  }
  running.set(id, { ended: Promise.withResolvers(), lastRead: Date.now() });
  follow(id, sidecar);
  return replyOf(id, records);
}

/** Stops a task before its next step, or lets it go on. */
export function holdTask(taskKey: string, paused: boolean, sidecar: Sidecar): void {
  const execution = findExecution(sidecar.records, taskKey);
  if (!execution || hasEnded(execution)) throw new Refusal('该任务没有在执行', 'not_running');
  // One that has stopped already waits for its turn, as another may be under way by now.
  const state = execution.state === '已暂停' && !paused ? '等待' : execution.state;
  keepExecution(sidecar.records, { ...execution, paused, state });
  follow(execution.batch_id, sidecar);
}

/** Lets a paused task go on to its end: a mark says that there is nothing more to wait for. */
export function releaseTask(taskKey: string, sidecar: Sidecar): void {
  if (isLive(sidecar.records, taskKey) && findExecution(sidecar.records, taskKey)?.paused)
    holdTask(taskKey, false, sidecar);
}

export function stopTasks(_: object, sidecar: Sidecar): void {
  for (const id of running.keys()) stopBatch(id, sidecar);
}

export function stopBatch(id: string, sidecar: Sidecar): void {
  const batch = findBatch(sidecar.records, id);
  if (batch.finished_at) return;
  report(endEarly(batch, '已取消', '', sidecar), sidecar);
  follow(id, sidecar);
}

/** Whether a task is being published, or is still to be in its batch. */
export function isLive(records: Records, taskKey: string): boolean {
  const execution = findExecution(records, taskKey);
  return execution !== undefined && !hasEnded(execution);
}

/** Somebody reads how the batches go, which moves them on where a test wants it so. */
export function noteRead(sidecar: Sidecar): void {
  if (sidecar.script().step_ms !== 0) return;
  for (const [id, batch] of running) {
    batch.lastRead = Date.now();
    advance(id, sidecar);
    follow(id, sidecar);
  }
}

async function replyOf(id: string, records: Records): Promise<RunReply> {
  await running.get(id)?.ended.promise;
  // There is no batch when its start could not be kept. Then nobody waits for this answer.
  return records.read(BATCHES, id)?.reply as RunReply;
}

export function isCancelled({ status, manual_state }: Task): boolean {
  return status === '已取消' || manual_state?.status === MARKED_CANCELLED;
}

export function executionsOf({ task_keys, overtaken = [] }: Batch, records: Records): Execution[] {
  const ended = new Map(overtaken.map(execution => [execution.task_key, execution]));
  return task_keys.map(key => ended.get(key) ?? (findExecution(records, key) as Execution));
}

/** Before a task is started anew: its last batch may still go on, and will have to tell how all of it ended. */
function keepEnding(taskKey: string, records: Records): void {
  const ended = findExecution(records, taskKey);
  const batch = ended && findBatch(records, ended.batch_id);
  if (!batch || batch.finished_at) return;
  records.write(BATCHES, batch.id, { ...batch, overtaken: [...(batch.overtaken ?? []), ended] });
}

/** Has a batch go on as its records say, once the change under way has landed or was taken back. */
function follow(id: string, sidecar: Sidecar): void {
  const { records, script } = sidecar;
  queueMicrotask(() => {
    const here = running.get(id);
    if (!here) return;
    clearTimeout(here.timer);
    const batch = records.read(BATCHES, id);
    if (!batch || batch.finished_at) {
      running.delete(id);
      here.ended.resolve();
      return;
    }
    // With only paused tasks left, it waits for a word of the seller's.
    if (!nextExecution(batch, records)) return;
    const wait = script().step_ms || Math.max(0, here.lastRead + PATIENCE - Date.now());
    here.timer = setTimeout(() => {
      changeUnasked(records, () => advance(id, sidecar));
      follow(id, sidecar);
    }, wait);
  });
}

/** The tasks take turns: one that was begun comes to its end first, unless it is paused. */
function nextExecution(batch: Batch, records: Records): Execution | undefined {
  const executions = executionsOf(batch, records);
  return (
    executions.find(({ state }) => state === '运行中') ?? executions.find(({ state }) => state === '等待')
  );
}

function advance(id: string, sidecar: Sidecar): void {
  const { records } = sidecar;
  const batch = findBatch(records, id);
  const next = nextExecution(batch, records);
  if (!next) return;
  const execution = takeStep(next, sidecar);
  if (executionsOf(batch, records).every(hasEnded)) finish(batch, sidecar);
  report(execution, sidecar);
}

/** Ends whatever of a batch is still open, and tells the last of it. */
function endEarly(batch: Batch, ending: '失败' | '已取消', error: string, sidecar: Sidecar): Execution {
  const open = executionsOf(batch, sidecar.records).filter(execution => !hasEnded(execution));
  const ended = open.map(execution => interrupt(execution, ending, error, sidecar));
  finish(batch, sidecar);
  return ended.at(-1) as Execution;
}

function finish(batch: Batch, sidecar: Sidecar): void {
  const { records } = sidecar;
  const executions = executionsOf(batch, records);
  const started = executions.filter(({ run_id }) => run_id !== '').length;
  records.write(BATCHES, batch.id, {
    ...batch,
    finished_at: timestamp(sidecar),
    reply: {
      ...NOTHING_STARTED,
      start_request_id: batch.start_request_id,
      run_started: started > 0,
      started,
      results: executions.map(execution => resultOf(execution, records)),
      message: summary(executions),
    },
  });
}

function summary(executions: Execution[]): string {
  const counts = Object.keys(ENDINGS).map(ending => {
    const { length } = executions.filter(({ state }) => state === ending);
    return length > 0 && `${length} ${ending === '已完成' ? '成功' : ending}`;
  });
  return counts.filter(Boolean).join(' · ');
}

function report(execution: Execution, sidecar: Sidecar): void {
  const { records } = sidecar;
  const { stage, state, error, task_key, batch_id } = execution;
  const { store, product_code } = findTask(records, task_key);
  const batch = findBatch(records, batch_id);
  const steps = executionsOf(batch, records).reduce((sum, each) => sum + stepsTaken(each), 0);
  sidecar.emit({
    type: 'task.progress',
    stage,
    state,
    message: `${product_code} · ${store.name}`,
    progress: Math.round((100 * steps) / (batch.task_keys.length * STEP_COUNT)),
    // Another batch may go on.
    execution_live: [...running.keys()].some(id => records.read(BATCHES, id)?.finished_at === ''),
    ...(error && { error }),
  });
}
