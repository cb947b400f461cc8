import type { OfTask, RoundContent } from '../../../contract/rounds/actions.ts';
import type { PendingTask, PendingTaskContent, RoundPhase } from '../../../contract/rounds/publishing.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import type { Records } from '../../database.ts';
import { refuse, revisionConflict } from '../../refusal.ts';
import type { Sidecar } from '../../sidecar.ts';
import { readListing } from '../../tasks/link-listings.ts';
import { findTask } from '../../tasks/task-records.ts';
import {
  executionsOfTask,
  findRoundTask,
  markPlanned,
  type RoundTask,
  readRoundTasks,
  type TaskContent,
} from './round-tasks.ts';
import { addRoundTask, launch, type Part, preparePart, requireNew, runLinks } from './starts.ts';
import { executionPhase, executionRow, storeOf } from './table.ts';

/*
 * Starts that other programs prepare, for the same links and stores as those of the seller. The host asks the seller before a
 * request that publishes anything, now or later, gets here.
 */

export function createPending(content: TaskContent, sidecar: Sidecar): PendingTask {
  const part = preparedPart(content, sidecar);
  return pendingTask(
    addRoundTask(part, { start_request_id: '', request: '', approval: '' }, sidecar),
    sidecar,
  );
}

export function listPending(_: object, { records }: Sidecar): PendingTask[] {
  return readRoundTasks(records).map(task => pendingTask(task, { records }));
}

export function readPending(request: OfTask, { records }: Sidecar): PendingTask {
  return pendingTask(findRoundTask(records, request), { records });
}

export function clonePending(request: OfTask, sidecar: Sidecar): PendingTask {
  return createPending(contentOf(findRoundTask(sidecar.records, request)), sidecar);
}

/** With a time, it begins by itself then. Without one, it waits for `v2_pending_start`. */
export function updatePending(request: RoundContent<'v2_pending_update'>, sidecar: Sidecar): PendingTask {
  const { records } = sidecar;
  const task = findWaiting(request, records);
  const { task_id: _, revision: __, ...changes } = request;
  markPlanned(records, task, '');
  const part = preparedPart({ ...contentOf(task), ...changes, plan_id: task.plan_id }, sidecar);
  const changed = addRoundTask(part, task, sidecar);
  return pendingTask(part.content.mode === '定时' ? launch(changed, sidecar) : changed, sidecar);
}

export function startPending(request: RoundContent<'v2_pending_start'>, sidecar: Sidecar): PendingTask {
  const task = findWaiting(request, sidecar.records);
  const part = preparedPart(contentOf(task), sidecar);
  requireNew(part.tasks, sidecar);
  return pendingTask(launch(addRoundTask(part, task, sidecar), sidecar), sidecar);
}

/** Without an execution, all that have failed. */
export function retryPending(request: RoundContent<'v2_pending_retry'>, sidecar: Sidecar): PendingTask {
  const { records } = sidecar;
  const task = findRevision(request, records);
  const { execution_id } = request;
  const failed = executionsOfTask(records, task).filter(
    ({ task_key, state }) => state === '失败' && (execution_id === undefined || execution_id === task_key),
  );
  if (failed.length === 0) throw refuse('没有失败的链接可以重试', 'not_failed');
  const keys = failed.map(({ task_key }) => task_key);
  requireNew(
    keys.map(key => findTask(records, key)),
    sidecar,
  );
  return pendingTask(runLinks(task, keys, sidecar), sidecar);
}

function preparedPart(content: TaskContent, sidecar: Sidecar): Part {
  const part = preparePart(content, sidecar);
  if (part.shortTitle) throw refuse(part.shortTitle, 'invalid_title');
  return part;
}

/** One that nobody has started yet. */
function findWaiting(request: OfTask & { revision: number }, records: Records): RoundTask {
  const task = findRevision(request, records);
  if (task.state === 'started' || task.state === 'cancelled')
    throw refuse('这个待发布任务已经启动或取消，不能再修改', 'started');
  return task;
}

function findRevision(request: OfTask & { revision: number }, records: Records): RoundTask {
  const task = findRoundTask(records, request);
  if (request.revision !== task.revision) throw revisionConflict();
  return task;
}

function contentOf({ plan_id, link_ids, store_record_ids, mode, run_at }: RoundTask): TaskContent {
  const times: Pick<PendingTaskContent, 'mode' | 'scheduled_at'> = { mode, scheduled_at: run_at || null };
  return { plan_id, participating_link_ids: link_ids, store_record_ids, ...times };
}

const PHASES: Record<Exclude<RoundTask['state'], 'started'>, RoundPhase> = {
  open: 'waiting',
  planned: 'planned',
  cancelled: 'cancelled',
  missed: 'missed',
  refused: 'pending',
};

function pendingTask(task: RoundTask, { records }: Pick<Sidecar, 'records'>): PendingTask {
  const { task_id, plan_id, link_ids, state, revision } = task;
  const executions = executionsOfTask(records, task);
  const content = link_ids.map(link_id => readListing(records, { plan_id, link_id }));
  return {
    ...{ task_id, ...contentOf(task), revision },
    snapshot_digest: writtenDigest(content),
    stores: task.store_record_ids.map(id => storeOf(id, records)),
    state: state === 'started' ? executionPhase(executions) : PHASES[state],
    executions: executions.map(execution => {
      const ofStore = findTask(records, execution.task_key);
      return { ...executionRow({ task: ofStore, execution, task_id }), link_id: ofStore.link?.link_id ?? '' };
    }),
  };
}
