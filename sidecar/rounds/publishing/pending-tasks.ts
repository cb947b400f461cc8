/*
 * Keeps prepared starts in the records and answers with their present state. Creating and cloning
 * check the content and save it as open, without launching anything. Updating, starting and
 * retrying first compare the caller's revision with the stored one. A launch goes through
 * `select`, then `requireNew`, then `launch`, since nobody can be asked halfway. Each answer is
 * built anew by `pendingTask`, with a digest of the content as it is now.
 */
import type { OfTask, RoundContent } from '../../../contract/rounds/actions.ts';
import type { PendingTask, RoundPhase } from '../../../contract/rounds/publishing.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import type { Records } from '../../database.ts';
import { refuse, revisionConflict } from '../../refusal.ts';
import type { Sidecar } from '../../sidecar.ts';
import { findTask } from '../../tasks/task-records.ts';
import { linksOf, readRound } from '../records.ts';
import { listingsOf } from './listing.ts';
import { type SelectedLinks, selectLinks } from './selected-links.ts';
import {
  executionsOfStart,
  findStart,
  type RoundStart,
  readStarts,
  type StartContent,
  saveStart,
} from './start-records.ts';
import { requireNew, retry } from './started-links.ts';
import { launch, requireOpen, withdraw } from './starts.ts';
import { executionPhase, executionRow, storeOf } from './table.ts';

/*
 * Starts that other programs prepare, for the same links and stores as those of the seller. The host asks the seller before a
 * request that publishes anything, now or later, gets here.
 */

export function createPending(request: StartContent, sidecar: Sidecar): PendingTask {
  // All checks come before the save, so a refused request leaves no task behind.
  const { content } = select(request, sidecar);
  return pendingTask(saveStart(sidecar.records, { ...content, state: 'open' }), sidecar.records);
}

export function listPending(_: object, { records }: Sidecar): PendingTask[] {
  return readStarts(records).map(task => pendingTask(task, records));
}

export function readPending(request: OfTask, { records }: Sidecar): PendingTask {
  return pendingTask(findStart(records, request), records);
}

export function clonePending(request: OfTask, sidecar: Sidecar): PendingTask {
  // The copy is checked like a new one, so it can be refused where the first was accepted, for
  // example while one of its links is on its way into a store. It begins as open, whatever has
  // become of the first.
  return createPending(findStart(sidecar.records, request), sidecar);
}

/** With a time, it begins by itself then. Without one, it waits for `v2_pending_start`. */
export function updatePending(request: RoundContent<'v2_pending_update'>, sidecar: Sidecar): PendingTask {
  const { records } = sidecar;
  // Has to come before `select`: links of a plan that still holds would be refused as already
  // planned.
  const task = reopen(request, records);
  // What the request leaves out stays as stored, so a change of `mode` alone keeps links and
  // stores. `plan_id` comes last, so that a request can't move the task to another round.
  const links = select({ ...task, ...request, plan_id: task.plan_id }, sidecar);
  // A time makes this a launch, with the check for duplicates. Otherwise the content is only
  // saved, and the task stays open.
  const changed =
    links.content.mode === '定时'
      ? start(links, task, sidecar)
      : saveStart(records, { ...task, ...links.content });
  return pendingTask(changed, records);
}

export function startPending(request: RoundContent<'v2_pending_start'>, sidecar: Sidecar): PendingTask {
  const task = reopen(request, sidecar.records);
  // The stored content is checked again here, because the round, its links or the stores may have
  // changed since the task was made.
  return pendingTask(start(select(task, sidecar), task, sidecar), sidecar.records);
}

/** Without an execution, all that have failed. */
export function retryPending(request: RoundContent<'v2_pending_retry'>, sidecar: Sidecar): PendingTask {
  const { records } = sidecar;
  const { execution_id } = request;
  const task = findRevision(request, records);
  // An `execution_id` narrows this to one. If that one hasn't failed, or belongs to another start,
  // nothing is left and the request is refused.
  const failed = executionsOfStart(records, task).filter(
    ({ task_key, state }) => state === '失败' && (execution_id === undefined || execution_id === task_key),
  );
  if (failed.length === 0) throw refuse('没有失败的链接可以重试', 'not_failed');
  const tasks = failed.map(({ task_key }) => findTask(records, task_key));
  return pendingTask(retry(task, tasks, sidecar), records);
}

function select(request: object, sidecar: Sidecar): SelectedLinks {
  const links = selectLinks(request, sidecar);
  // `selectLinks` only reports bad titles, so that a caller who can talk to the seller may offer a
  // way out. Here they are a refusal.
  if (links.badTitles) throw refuse(links.badTitles, 'invalid_title');
  requireOpen(links.tasks);
  return links;
}

function start(links: SelectedLinks, task: RoundStart, sidecar: Sidecar): RoundStart {
  requireNew(links.tasks, task.approval, sidecar.records);
  return launch(links, task, sidecar);
}

/** Refuses one that has begun. One that is planned can be planned anew. */
function reopen(request: OfTask & { revision: number }, records: Records): RoundStart {
  const task = findRevision(request, records);
  if (task.state === 'started' || task.state === 'cancelled')
    throw refuse('这个待发布任务已经启动或取消，不能再修改', 'started');
  // Open, missed and refused tasks are only copied as open. Nothing is stored for them until the
  // caller saves or launches the copy.
  return task.state === 'planned' ? withdraw(task, 'open', '', records) : { ...task, state: 'open' };
}

function findRevision(request: OfTask & { revision: number }, records: Records): RoundStart {
  const task = findStart(records, request);
  // A caller that read the task before its last change is refused, and has to read it again before
  // it can change or start it.
  if (request.revision !== task.revision) throw revisionConflict();
  return task;
}

/**
 * 'started' is left out of the type because its phase comes from the executions instead.
 */
const UNSTARTED_PHASES: Record<Exclude<RoundStart['state'], 'started'>, RoundPhase> = {
  open: 'waiting',
  planned: 'planned',
  cancelled: 'cancelled',
  missed: 'missed',
  refused: 'pending',
};

function pendingTask(task: RoundStart, records: Records): PendingTask {
  const { task_id, state, revision, store_record_ids, participating_link_ids, mode, scheduled_at } = task;
  const executions = executionsOfStart(records, task);
  return {
    ...{ task_id, plan_id: task.plan_id, participating_link_ids, mode, scheduled_at, revision },
    snapshot_digest: contentDigest(task, records),
    stores: store_record_ids.map(id => storeOf(id, records)),
    state: state === 'started' ? executionPhase(executions) : UNSTARTED_PHASES[state],
    executions: executions.map(execution => {
      const ofStore = findTask(records, execution.task_key);
      return { ...executionRow({ task: ofStore, execution, task_id }), link_id: ofStore.link?.link_id ?? '' };
    }),
  };
}

/** Of what would be published now. */
function contentDigest({ plan_id, participating_link_ids }: RoundStart, records: Records): string {
  // A round that is gone gives the digest of an empty list, so its tasks can still be listed.
  const round = readRound(records, plan_id);
  const links = round ? linksOf(records, round) : [];
  // Only active links of this task count. Switching off another link keeps the digest, while a new
  // first image of a chosen link changes it.
  const chosen = links.filter(({ active, link_id }) => active && participating_link_ids.includes(link_id));
  return writtenDigest(round ? [...listingsOf(round, chosen, records)] : []);
}
