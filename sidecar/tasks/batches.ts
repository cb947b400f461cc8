import { isDeepStrictEqual } from 'node:util';
import { MARKED_CANCELLED, type RunReply, type RunRequest } from '../../contract/tasks.ts';
import { timestamp } from '../clock.ts';
import { changeInBackground, type Kind, type Records } from '../database.ts';
import { refuse, requestConflict } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { unapprovedDuplicates } from './duplicates.ts';
import {
  ENDINGS,
  type Execution,
  hasEnded,
  interrupt,
  isSubmitted,
  queueExecution,
  readExecution,
  resultOf,
  STEP_COUNT,
  saveExecution,
  stepsTaken,
  takeStep,
} from './publish-steps.ts';
import { selectedTasks } from './selection.ts';
import { findTask, placeOf, readTasks, saveTask, type Task } from './task-records.ts';

/** Tasks that were started together. They are published one after the other. */
export interface Batch {
  /** The `start_request_id`, when the request had one. */
  id: string;
  start_request_id: string;
  publish_date: string;
  task_keys: string[];
  /**
   * A task that has ended can be started again in another batch while this one is still running. Then its result in
   * this batch is stored here.
   */
  overtaken?: Execution[];
  /** Its links as they were when the program ended in the middle. The seller hasn't read about them yet. */
  interrupted?: Execution[];
  /** Empty while the batch is running. */
  finished_at: string;
  reply: RunReply | null;
}

const BATCHES: Kind<Batch> = { name: 'batches' };

/** What this process knows of a running batch. */
interface RunningBatch {
  ended: PromiseWithResolvers<void>;
  timer?: NodeJS.Timeout;
  /** The last time that its state was read, in Unix milliseconds. */
  lastReadAt: number;
}

const running = new Map<string, RunningBatch>();

/**
 * For tests with `step_ms` 0, where each read of the state makes one step. A batch that isn't read for this time
 * continues by itself, because a request may wait for its end.
 */
const UNREAD_LIMIT_MS = 250;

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

/** Approved duplicates, by start request. A start may need a second confirmation, which doesn't repeat the approval. */
const approvals = new Map<string, string>();

const INTERRUPTED = '商品没有提交上架，可以再次启动。原因：软件中断过';

/** Batches that were interrupted by the program's end are not continued: a store could get a product twice. */
export function prepareBatches(sidecar: Sidecar): void {
  const { records } = sidecar;
  records.change(() => {
    for (const batch of readBatches(records)) {
      if (batch.finished_at) continue;
      const interrupted = executionsOf(batch, records).filter(
        execution => !hasEnded(execution) && findTask(records, execution.task_key).link,
      );
      sendProgress(endEarly({ ...batch, interrupted }, '失败', INTERRUPTED, sidecar), sidecar);
    }
  });
}

/** The seller has read about all interrupted links. */
export function forgetInterrupted(records: Records): void {
  for (const { interrupted, ...batch } of readBatches(records))
    if (interrupted) records.write(BATCHES, batch.id, batch);
}

export function findBatch(records: Records, id: string): Batch {
  return records.read(BATCHES, id) as Batch;
}

export function readBatches(records: Records): readonly Batch[] {
  return records.readAll(BATCHES);
}

/** Publishes the selected tasks. The answer comes when all of them have ended, or at once when none is started. */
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
    throw refuse('所选任务中有正在执行或已暂停的，结束后才能再启动', 'running');

  const approval = request.duplicate_approval || approvals.get(start_request_id);
  const { duplicate_pending, duplicate_token, error } = unapprovedDuplicates(tasks, approval, records);
  if (duplicate_pending)
    return { ...NOTHING_STARTED, start_request_id, duplicate_pending, duplicate_token, error };
  const cancelled = tasks.filter(isCancelled);
  if (cancelled.length > 0 && !request.restart_confirmed) {
    if (approval && start_request_id) approvals.set(start_request_id, approval);
    return {
      ...NOTHING_STARTED,
      start_request_id,
      confirmation_required: true,
      confirmation_kind: 'restart',
      message: cancelledText(cancelled),
    };
  }

  approvals.delete(start_request_id);
  const id = start_request_id || records.nextId('batch');
  startBatch({ id, start_request_id, publish_date }, tasks, sidecar);
  return replyOf(id, records);
}

/** Begins to publish tasks. Whoever calls it has asked before whether a store has them already. */
export function startBatch(
  batch: Pick<Batch, 'id' | 'start_request_id' | 'publish_date'>,
  tasks: Task[],
  sidecar: Sidecar,
): void {
  const { records } = sidecar;
  const { id } = batch;
  const task_keys = tasks.map(({ key }) => key);
  records.write(BATCHES, id, { ...batch, task_keys, finished_at: '', reply: null });
  for (const task of tasks) {
    saveTask(records, { ...task, manual_state: null, dismissed: false });
    saveEndedExecution(task.key, records);
    queueExecution(task.key, id, records);
  }
  running.set(id, { ended: Promise.withResolvers(), lastReadAt: Date.now() });
  scheduleNextStep(id, sidecar);
}

/** Pauses a task before its next step, or continues it. */
export function setPaused(taskKey: string, paused: boolean, sidecar: Sidecar): Execution {
  const execution = readExecution(sidecar.records, taskKey);
  if (!execution || hasEnded(execution)) throw refuse('这个任务没有在执行', 'not_running');
  if (paused && isSubmitted(execution)) throw refuse('商品已经提交给店铺，不能再暂停', 'submitted');
  // A task that has already stopped goes back to the queue: another one may be running now.
  const state = execution.state === '运行中' ? '运行中' : paused ? '已暂停' : '等待';
  scheduleNextStep(execution.batch_id, sidecar);
  return saveExecution(sidecar.records, { ...execution, paused, state });
}

/** Continues a paused task. Used when the seller marks it as done or cancelled, so that it comes to its end. */
export function resumeIfPaused(taskKey: string, sidecar: Sidecar): void {
  if (isLive(sidecar.records, taskKey) && readExecution(sidecar.records, taskKey)?.paused)
    setPaused(taskKey, false, sidecar);
}

export function stopTasks(_: object, sidecar: Sidecar): void {
  for (const id of running.keys()) stopBatch(id, sidecar);
}

export function stopBatch(id: string, sidecar: Sidecar): void {
  const batch = findBatch(sidecar.records, id);
  if (batch.finished_at) return;
  sendProgress(endEarly(batch, '已取消', '', sidecar), sidecar);
  scheduleNextStep(id, sidecar);
}

/** Whether a task is being published, or waits in a running batch. */
export function isLive(records: Records, taskKey: string): boolean {
  const execution = readExecution(records, taskKey);
  return execution !== undefined && !hasEnded(execution);
}

/** What is being published of a product in a store: the product itself, or links of it. */
export function liveTasks(records: Records, taskKey: string): string[] {
  const own = readTasks(records).filter(
    task => task.key === taskKey || (task.link && placeOf(task) === taskKey),
  );
  return own.map(({ key }) => key).filter(key => isLive(records, key));
}

/** Called with each read of the state. With `step_ms` 0 in a test, this is what moves the batches on. */
export function advanceOnRead(sidecar: Sidecar): void {
  if (sidecar.script().step_ms !== 0) return;
  for (const [id, batch] of running) {
    batch.lastReadAt = Date.now();
    advance(id, sidecar);
    scheduleNextStep(id, sidecar);
  }
}

async function replyOf(id: string, records: Records): Promise<RunReply> {
  await running.get(id)?.ended.promise;
  // When the start could not be stored, there is no batch. Then the request was already answered with an error.
  return records.read(BATCHES, id)?.reply as RunReply;
}

export function isCancelled({ status, manual_state }: Task): boolean {
  return status === '已取消' || manual_state?.status === MARKED_CANCELLED;
}

/** One line for each store. */
function cancelledText(tasks: Task[]): string {
  const stores = [...Map.groupBy(tasks, ({ store }) => store.platform_name)];
  const lines = stores.map(([name, own]) => `${name}：${own.map(task => task.product_code).join('、')}`);
  return [`有 ${tasks.length} 条任务之前已取消，确认后从头上架：`, ...lines].join('\n');
}

export function executionsOf({ task_keys, overtaken = [] }: Batch, records: Records): Execution[] {
  const ended = new Map(overtaken.map(execution => [execution.task_key, execution]));
  return task_keys.map(key => ended.get(key) ?? (readExecution(records, key) as Execution));
}

/** Called before a task is started again. If its last batch is still running, that batch needs the result later. */
function saveEndedExecution(taskKey: string, records: Records): void {
  const ended = readExecution(records, taskKey);
  const batch = ended && findBatch(records, ended.batch_id);
  if (!batch || batch.finished_at) return;
  records.write(BATCHES, batch.id, { ...batch, overtaken: [...(batch.overtaken ?? []), ended] });
}

/** Plans the next step of a batch. First it waits until the current change is stored or undone. */
function scheduleNextStep(id: string, sidecar: Sidecar): void {
  const { records, script } = sidecar;
  queueMicrotask(() => {
    const current = running.get(id);
    if (!current) return;
    clearTimeout(current.timer);
    const batch = records.read(BATCHES, id);
    if (!batch || batch.finished_at) {
      running.delete(id);
      current.ended.resolve();
      return;
    }
    // Only paused tasks are left. The batch waits until the seller continues or stops them.
    if (!nextExecution(batch, records)) return;
    const wait = script().step_ms || Math.max(0, current.lastReadAt + UNREAD_LIMIT_MS - Date.now());
    current.timer = setTimeout(() => {
      changeInBackground(records, () => advance(id, sidecar));
      scheduleNextStep(id, sidecar);
    }, wait);
  });
}

/** The execution that runs, or the next one in the queue. Paused ones are passed over. */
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
  sendProgress(execution, sidecar);
}

/** Ends all open executions of a batch, and returns the last of them. */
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

function sendProgress(execution: Execution, sidecar: Sidecar): void {
  const { records } = sidecar;
  const { stage, state, error, task_key, batch_id } = execution;
  const { store, product_code, link } = findTask(records, task_key);
  const batch = findBatch(records, batch_id);
  const steps = executionsOf(batch, records).reduce((sum, each) => sum + stepsTaken(each), 0);
  sidecar.emit({
    type: 'task.progress',
    stage,
    state,
    message: [product_code, link && `链接 ${link.display_index}`, store.platform_name]
      .filter(Boolean)
      .join(' · '),
    progress: Math.round((100 * steps) / (batch.task_keys.length * STEP_COUNT)),
    // Another batch may still be running.
    execution_live: [...running.keys()].some(id => records.read(BATCHES, id)?.finished_at === ''),
    ...(error && { error }),
  });
}
