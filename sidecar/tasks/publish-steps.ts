import {
  RUN_CANCELLED,
  RUN_COMPLETE,
  RUN_FAILED,
  RUN_PUBLISHED,
  RUN_UNCONFIRMED,
  RUN_UNDERWAY,
  type RunRecord,
} from '../../contract/runs.ts';
import type { TaskPhase } from '../../contract/task-phases.ts';
import { TASK_SUBMITTED, TASK_UNCONFIRMED, type TaskResult, type TaskState } from '../../contract/tasks.ts';
import { now, timestamp, unixSeconds } from '../clock.ts';
import type { Kind, Records } from '../database.ts';
import { openRun, updateRun } from '../runs.ts';
import type { Sidecar } from '../sidecar.ts';
import { readStore, type Store, saveStore, showsOwnShop } from '../stores.ts';
import { loginMissing, taskFindings } from './faults.ts';
import { findTask, saveTask, type TaskStatus } from './task-records.ts';

/** The latest publication of a task, running or ended. */
export interface Execution {
  task_key: string;
  batch_id: string;
  /** The id of its run record. Empty until the first step. */
  run_id: string;
  state: Exclude<TaskState, '已计划'>;
  stage: string;
  /** Whether it has to stop before its next step. */
  paused: boolean;
  /** The number of steps since the submission without an answer of the store. */
  unanswered: number;
  /** The product's number, from the store's answer to this execution. */
  product_id: string;
  error: string;
  finished_at: string;
}

type Ending = '已完成' | '失败' | '待确认' | '已取消';

const EXECUTIONS: Kind<Execution> = { name: 'executions' };

export const PHASES: Record<Execution['state'], TaskPhase> = {
  等待: 'waiting',
  运行中: 'running',
  已暂停: 'paused',
  已完成: 'success',
  失败: 'failed',
  待确认: 'uncertain',
  已取消: 'cancelled',
};

const QUEUED = '等待执行';
const OPEN_STORE = '打开店铺';
const FILL_IN = '填写资料';
const SAVE = '保存草稿';
/** From this stage on, the store may have the product, even when this program ends. */
const SUBMIT = '提交上架';
const STAGES = [OPEN_STORE, FILL_IN, '上传图片', SAVE, SUBMIT];

/** The number of steps from the queue to the end. */
export const STEP_COUNT = STAGES.length + 1;

/** After this many steps without an answer, the execution ends as unconfirmed. */
const UNANSWERED_STEPS_LIMIT = 3;

const REFUSED = '店铺没有通过这个商品。请到店铺后台查看原因，改好再上架';
const NOT_IN_STORE = '人工核对：店铺里没有这个商品';
const UNANSWERED = '店铺没有答复，商品可能已经上架，请先到店铺后台核对';

export const ENDINGS: Record<Ending, { stage: string; status: TaskStatus; run: string }> = {
  已完成: { stage: RUN_PUBLISHED, status: RUN_PUBLISHED, run: RUN_PUBLISHED },
  失败: { stage: RUN_FAILED, status: RUN_FAILED, run: RUN_FAILED },
  待确认: { stage: TASK_SUBMITTED, status: TASK_UNCONFIRMED, run: RUN_UNCONFIRMED },
  已取消: { stage: RUN_CANCELLED, status: RUN_CANCELLED, run: RUN_CANCELLED },
};

export function readExecution(records: Records, taskKey: string): Execution | undefined {
  return records.read(EXECUTIONS, taskKey);
}

export function readExecutions(records: Records): readonly Execution[] {
  return records.readAll(EXECUTIONS);
}

export function saveExecution(records: Records, execution: Execution): Execution {
  records.write(EXECUTIONS, execution.task_key, execution);
  return execution;
}

export function queueExecution(task_key: string, batch_id: string, records: Records): void {
  saveExecution(records, {
    task_key,
    batch_id,
    run_id: '',
    state: '等待',
    stage: QUEUED,
    paused: false,
    unanswered: 0,
    product_id: '',
    error: '',
    finished_at: '',
  });
}

export function hasEnded({ finished_at }: Execution): boolean {
  return finished_at !== '';
}

/** Whether the store may have the product. */
export function isSubmitted({ stage }: Execution): boolean {
  return stage === SUBMIT;
}

export function stepsTaken(execution: Execution): number {
  return hasEnded(execution) ? STEP_COUNT : STAGES.indexOf(execution.stage) + 1;
}

/** Moves an execution on by one step. After the submission it can't be paused any more. */
export function takeStep(execution: Execution, sidecar: Sidecar): Execution {
  const { records } = sidecar;
  if (execution.paused && execution.stage !== SUBMIT)
    return saveExecution(records, { ...execution, state: '已暂停' });

  const task = findTask(records, execution.task_key);
  const store = readStore(records, task.store_record_id);
  if (execution.stage === SUBMIT) return waitForStore(execution, store?.on_submission, sidecar);
  // Each start removes earlier marks, so the seller has made this one during the run.
  if (task.manual_state) return end(execution, '已取消', '', sidecar);
  if (execution.stage === OPEN_STORE && store && !showsOwnShop(store)) {
    saveStore(records, { ...store, login_status: '未登录', last_checked: unixSeconds(now(sidecar)) });
    return end(execution, '失败', loginMissing(task), sidecar);
  }
  if (execution.stage === FILL_IN) {
    const { errors } = taskFindings(task, sidecar);
    if (errors.length > 0) return end(execution, '失败', errors.join('；'), sidecar);
  }
  const stage = STAGES[STAGES.indexOf(execution.stage) + 1] as string;
  const { store: target, product_code, product_name, link } = task;
  const product_title = link?.title ?? product_name;
  const run_id =
    execution.run_id ||
    openRun({ store: target.code, product_code, product_title, stage, status: RUN_UNDERWAY }, sidecar);
  updateRun(run_id, { stage, ...clickFlags(stage, records) }, sidecar);
  return saveExecution(records, { ...execution, run_id, state: '运行中', stage });
}

function waitForStore(execution: Execution, behaviour: Store['on_submission'], sidecar: Sidecar): Execution {
  if (behaviour === 'refuse') return end(execution, '失败', REFUSED, sidecar);
  if (behaviour !== 'never_answer') return end(execution, '已完成', '', sidecar);
  const unanswered = execution.unanswered + 1;
  if (unanswered === UNANSWERED_STEPS_LIMIT) return end(execution, '待确认', UNANSWERED, sidecar);
  return saveExecution(sidecar.records, { ...execution, unanswered });
}

/** Ends an execution early. When the product was already submitted, the store may have it. */
export function interrupt(
  execution: Execution,
  ending: '失败' | '已取消',
  error: string,
  sidecar: Sidecar,
): Execution {
  return execution.stage === SUBMIT
    ? end(execution, '待确认', UNANSWERED, sidecar)
    : end(execution, ending, error, sidecar);
}

export function resultOf(execution: Execution, records: Records): TaskResult {
  const { task_key, run_id, state, product_id, error } = execution;
  const { product_code } = findTask(records, task_key);
  const { status } = ENDINGS[state as Ending];
  return { task_key, run_id, ok: state === '已完成', status, product_code, product_id, error };
}

/** What the run record notes when a stage begins. */
function clickFlags(stage: string, records: Records): Partial<RunRecord> {
  if (stage === SAVE) return { save_clicked: true };
  if (stage === SUBMIT) return { submit_clicked: true, draft_id: records.nextId('5824000') };
  return {};
}

/** What a person has found in the store, where its answer is missing. Without a number, the store doesn't have the product. */
export function settle(execution: Execution, product_id: string, note: string, sidecar: Sidecar): void {
  const { records } = sidecar;
  const [state, error] = product_id ? (['已完成', ''] as const) : (['失败', NOT_IN_STORE] as const);
  end(execution, state, error, sidecar, product_id);
  saveTask(records, { ...findTask(records, execution.task_key), in_doubt: false });
  if (execution.run_id) updateRun(execution.run_id, { stage: `人工核对：${note}` }, sidecar);
}

function end(execution: Execution, state: Ending, error: string, sidecar: Sidecar, found_id = ''): Execution {
  const { records } = sidecar;
  const { stage, status, run } = ENDINGS[state];
  const published = state === '已完成' && { product_id: found_id || records.nextId('7602000') };
  const task = findTask(records, execution.task_key);
  const in_doubt = state === '待确认' || (task.in_doubt && !published);
  saveTask(records, { ...task, ...published, status, in_doubt });
  if (execution.run_id)
    updateRun(
      execution.run_id,
      { ...published, ...(published && { stage: RUN_COMPLETE }), status: run, error },
      sidecar,
    );
  return saveExecution(records, {
    ...execution,
    ...published,
    state,
    stage,
    paused: false,
    error,
    finished_at: timestamp(sidecar),
  });
}
