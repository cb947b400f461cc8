import { requiredText } from '../../../contract/payload.ts';
import type { PendingTaskContent, StartMode } from '../../../contract/rounds/publishing.ts';
import type { Kind, Records } from '../../database.ts';
import { refuse } from '../../refusal.ts';
import { findBatch } from '../../tasks/batches.ts';
import { type Execution, readExecution } from '../../tasks/executions.ts';
import { findTask, saveTask, type Task } from '../../tasks/task-records.ts';
import { ROUNDS, readRound, saveRound } from '../records.ts';

/** Links of a round that are started together in some stores, now or later. */
export interface RoundTask {
  task_id: string;
  plan_id: string;
  link_ids: string[];
  store_record_ids: string[];
  mode: StartMode;
  /** For a planned start. Otherwise empty. */
  run_at: string;
  state:
    | /** A local program has left it for later. */ 'open'
    | 'planned'
    | 'started'
    | /** Before it began. */ 'cancelled'
    | 'missed'
    | /** Something spoke against it when its time came. */ 'refused';
  /** What did. */
  reason: string;
  /** Counts its changes. */
  revision: number;
  start_request_id: string;
  /** The digest of the request that has made it. */
  request: string;
  /** Approves that its stores get something a second time. */
  approval: string;
  started_at: string;
  /** Of its links in their stores. */
  task_keys: string[];
  /** The runs of its links, and of those that were tried again. */
  batch_ids: string[];
}

const ROUND_TASKS: Kind<RoundTask> = { name: `${ROUNDS.name}_tasks` };

export function readRoundTasks(records: Records): readonly RoundTask[] {
  return records.readAll(ROUND_TASKS);
}

export function findRoundTask(records: Records, payload: object): RoundTask {
  const task = records.read(ROUND_TASKS, requiredText(payload, 'task_id'));
  if (!task) throw refuse('这次启动已不存在，请刷新后再看', 'not_found');
  return task;
}

/** Its round can be changed only while nothing of it waits for a start or was started. */
export function saveRoundTask(records: Records, task: RoundTask): RoundTask {
  const saved = { ...task, revision: task.revision + 1 };
  records.write(ROUND_TASKS, task.task_id, saved);
  const round = readRound(records, task.plan_id);
  const frozen = readRoundTasks(records).some(
    ({ plan_id, state }) => plan_id === task.plan_id && ['open', 'planned', 'started'].includes(state),
  );
  if (round && round.frozen !== frozen)
    saveRound(records, { ...round, frozen, revision: round.revision + 1 });
  return saved;
}

export type TaskContent = PendingTaskContent & { plan_id: string };

/** Marks the links of a task as planned, or not any more. */
export function markPlanned(records: Records, { task_keys }: RoundTask, planned_since: string): void {
  for (const task of task_keys.map(key => findTask(records, key)))
    if (task.link) saveTask(records, { ...task, link: { ...task.link, planned_since } });
}

/** The latest executions that belong to a task. A link that was started again since belongs to another one. */
export function executionsOfTask(records: Records, { task_keys, batch_ids }: RoundTask): Execution[] {
  return task_keys.flatMap(key => {
    const execution = readExecution(records, key);
    return execution && batch_ids.includes(execution.batch_id) ? execution : [];
  });
}

export function runningBatches(records: Records, { batch_ids }: RoundTask): string[] {
  return batch_ids.filter(id => findBatch(records, id).finished_at === '');
}

/** The execution that a request is about. */
export function findExecution(records: Records, payload: object): { task: Task; execution: Execution } {
  const key = requiredText(payload, 'execution_id');
  const execution = executionsOfTask(records, findRoundTask(records, payload)).find(
    ({ task_key }) => task_key === key,
  );
  if (!execution) throw refuse('这个链接后来又启动过，请刷新后再看', 'not_found');
  return { task: findTask(records, key), execution };
}
