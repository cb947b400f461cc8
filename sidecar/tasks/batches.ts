import { isDeepStrictEqual } from 'node:util';
import { MARKED_CANCELLED, type RunReply, type RunRequest } from '../../contract/tasks.ts';
import { timestamp } from '../clock.ts';
import type { Kind, Records } from '../records.ts';
import { Refusal, requestConflict } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import {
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
    throw new Refusal('所选任务正在执行，请等待结束后再启动', 'running');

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
    queueExecution(task.key, id, records);
  }
  running.set(id, { ended: Promise.withResolvers(), lastRead: Date.now() });
  awaitStep(id, sidecar);
  return replyOf(id, records);
}

/** Stops a task before its next step, or lets it go on. */
export function holdTask(taskKey: string, paused: boolean, sidecar: Sidecar): void {
  const execution = findExecution(sidecar.records, taskKey);
  if (!execution || hasEnded(execution)) throw new Refusal('该任务没有在执行', 'not_running');
  keepExecution(sidecar.records, { ...execution, paused });
  awaitStep(execution.batch_id, sidecar);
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
  const last = endEarly(findBatch(sidecar.records, id), '已取消', '', sidecar);
  report(last, sidecar);
}

/** Whether a task is part of a batch that goes on. */
export function isLive(records: Records, taskKey: string): boolean {
  const execution = findExecution(records, taskKey);
  return execution !== undefined && running.has(execution.batch_id);
}

/** Somebody reads how the batches go, which moves them on where a test wants it so. */
export function noteRead(sidecar: Sidecar): void {
  if (sidecar.script().step_ms !== 0) return;
  for (const [id, batch] of running) {
    batch.lastRead = Date.now();
    advance(id, sidecar);
  }
}

async function replyOf(id: string, records: Records): Promise<RunReply> {
  await running.get(id)?.ended.promise;
  return findBatch(records, id).reply as RunReply;
}

export function isCancelled({ status, manual_state }: Task): boolean {
  return status === '已取消' || manual_state?.status === MARKED_CANCELLED;
}

function executionsOf({ task_keys }: Batch, records: Records): Execution[] {
  return task_keys.map(key => findExecution(records, key) as Execution);
}

function awaitStep(id: string, sidecar: Sidecar): void {
  const batch = running.get(id);
  if (!batch) return;
  const wait = sidecar.script().step_ms || Math.max(0, batch.lastRead + PATIENCE - Date.now());
  clearTimeout(batch.timer);
  batch.timer = setTimeout(() => sidecar.records.change(() => advance(id, sidecar)), wait);
}

function advance(id: string, sidecar: Sidecar): void {
  const { records } = sidecar;
  const batch = findBatch(records, id);
  const next = executionsOf(batch, records).find(execution => !hasEnded(execution)) as Execution;
  // Only a word of the seller's moves it on.
  if (next.paused && next.state === '已暂停') return;
  const execution = takeStep(next, sidecar);
  if (executionsOf(batch, records).every(hasEnded)) finish(batch, sidecar);
  else awaitStep(id, sidecar);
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
  const here = running.get(batch.id);
  clearTimeout(here?.timer);
  running.delete(batch.id);
  here?.ended.resolve();
}

function summary(executions: Execution[]): string {
  const states = Map.groupBy(executions, ({ state }) => state);
  const counts = [...states].map(([state, { length }]) => `${length} ${state === '已完成' ? '成功' : state}`);
  return counts.join(' · ');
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
    execution_live: running.size > 0,
    ...(error && { error }),
  });
}
