/*
 * Lets other programs prepare, change, review, start and retry the publishing of a round's links.
 * A request first finds its start and, if it changes something, has to name the current revision.
 * Changing or starting goes through reopen, which takes back the old plan, then through select,
 * which checks the links, and on to launch or saveStart. Reviewing follows the same checks without
 * withdrawing or saving the start. The replies are built by pendingTask from the stored start and
 * the latest executions.
 */
import { rangeText } from '../../../contract/money.ts';
import type { OfTask, RoundContent } from '../../../contract/rounds/actions.ts';
import type { PendingReview, PendingTask, RoundPhase } from '../../../contract/rounds/publishing.ts';
import { storeLabel } from '../../../contract/stores.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import type { Records } from '../../database.ts';
import { refuse, revisionConflict } from '../../refusal.ts';
import type { Sidecar } from '../../sidecar.ts';
import { readStore } from '../../stores.ts';
import type { LinkListing } from '../../tasks/link-listings.ts';
import { type Execution, readExecution } from '../../tasks/publish-steps.ts';
import { findTask, type Task } from '../../tasks/task-records.ts';
import { findRound, linksOf, readRound } from '../records.ts';
import { pricesOf, storeOf } from '../round-stores.ts';
import { requireNew, requireOpen, type SelectedLinks, selectLinks } from './publishable-links.ts';
import { listingsOf } from './published-content.ts';
import { requireRetryable, retry } from './retry-pause-cancel.ts';
import { executionPhase, executionRow } from './rounds-of-a-day.ts';
import { launch, withdraw } from './start-now-or-later.ts';
import { findStart, type RoundStart, readStarts, type StartContent, saveStart } from './start-records.ts';

/*
 * Starts that other programs prepare, for the same links and stores as those of the seller. The host asks the seller before a
 * request that publishes anything, now or later, gets here.
 */

export function createPending(request: StartContent, sidecar: Sidecar): PendingTask {
  // The checks run before anything is stored. An open start has no tasks yet and doesn't freeze
  // its round, so the listings can still change until it is launched.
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
  // Only the content passes through select, so the copy gets its own id and an open state,
  // whatever has become of the first one.
  return createPending(findStart(sidecar.records, request), sidecar);
}

/** With a time, it begins by itself then. Without one, it waits for `v2_pending_start`. */
export function updatePending(request: RoundContent<'v2_pending_update'>, sidecar: Sidecar): PendingTask {
  const { records } = sidecar;
  // Comes before select, because the tasks of the old plan would otherwise still be marked as
  // planned when the links are checked.
  const task = reopen(request, records);
  // The stored plan_id is put last, so an update can't move a start to another round.
  const links = select({ ...task, ...request, plan_id: task.plan_id }, sidecar);
  const changed =
    links.content.mode === '定时'
      ? start(links, task, sidecar)
      : saveStart(records, { ...task, ...links.content });
  return pendingTask(changed, records);
}

export function startPending(request: RoundContent<'v2_pending_start'>, sidecar: Sidecar): PendingTask {
  // The stored content is used as it is. The request brings just the id and the revision, and
  // launch decides by the mode whether the links begin now or wait.
  const task = reopen(request, sidecar.records);
  return pendingTask(start(select(task, sidecar), task, sidecar), sidecar.records);
}

/** Without an execution, all that have failed. */
export function retryPending(request: RoundContent<'v2_pending_retry'>, sidecar: Sidecar): PendingTask {
  const { records } = sidecar;
  const task = findRevision(request, records);
  return pendingTask(retry(task, failedOf(task, request, records), sidecar), records);
}

export function reviewPending(request: RoundContent<'v2_pending_review'>, sidecar: Sidecar): PendingReview {
  const { records } = sidecar;
  const task = findStart(records, request);
  const { plan_id, revision } = task;
  const review = (content: StartContent, tasks: Task[], needs_consent: boolean): PendingReview => {
    const listings = chosenListings(content, records);
    const round = findRound(records, task);
    // The prices are worked out from the form of the first chosen listing. Without a listing, the
    // form is undefined.
    const prices = pricesOf(round, listings.values().next().value?.form);
    return {
      needs_consent,
      revision,
      scheduled_at: content.scheduled_at,
      snapshot_digest: writtenDigest([...listings]),
      product: round.source.title,
      parts: partsOf(tasks, ({ store_record_id: id, store }) => {
        const price = rangeText(prices[id] ?? []);
        // The price belongs to the name here, so partsOf groups by both. Without a price text
        // there are no brackets.
        return (storeLabel(readStore(records, id)) || store.platform_name) + (price && `（${price}）`);
      }),
    };
  };
  // Handled before requireUnstarted, which would refuse it: only a start that has begun has failed
  // links.
  if (request.request === 'v2_pending_retry') {
    const failed = failedOf(task, request, records);
    requireRetryable(failed, task, records);
    // A retry runs at once, so the time of the original plan isn't shown.
    return review({ ...task, scheduled_at: null }, failed, true);
  }

  requireUnstarted(task);
  const isStart = request.request === 'v2_pending_start';
  // A start is reviewed with its stored content, an update with the content as it would be
  // afterwards.
  const wanted = isStart ? task : { ...task, ...request, plan_id };
  // Nothing has been withdrawn here, so a planned start still has its tasks. Their keys are passed
  // along as its own, where an actual change would have taken them back first.
  const { content, tasks } = select(wanted, sidecar, task.task_keys);
  const isPlanned = content.mode === '定时';
  // An update without a time publishes nothing, so duplicates are left for the later start to
  // check.
  if (isStart || isPlanned) requireNew(tasks, task.approval, records);
  // The seller has agreed to a planned start with all its data. So every change needs a new yes.
  return review(content, tasks, isStart || isPlanned || task.state === 'planned');
}

/** All links that go to the same stores stand together. */
function partsOf(tasks: Task[], nameOf: (task: Task) => string): PendingReview['parts'] {
  // Groups twice: tasks by link, then links by their joined store names. If links 1 and 2 go to A
  // and B, and link 3 goes to A, there are two parts: A and B with two links, A with one.
  const links = [...Map.groupBy(tasks, ({ link }) => link?.link_id).values()].map(same => ({
    link: same[0]?.link,
    store_names: same.map(nameOf),
  }));
  return [...Map.groupBy(links, ({ store_names }) => store_names.join()).values()].map(same => ({
    store_names: same[0]?.store_names ?? [],
    links: same.map(({ link }) => ({ display_index: link?.display_index ?? 0, title: link?.title ?? '' })),
  }));
}

function failedOf(task: RoundStart, { execution_id }: { execution_id?: string }, records: Records): Task[] {
  // What the request calls execution_id is compared with the task key, and pendingTask has to hand
  // out ids that fit. An id that matches no failed link leads to the same refusal as having no
  // failures.
  const failed = latestExecutions(task, records).filter(
    ({ task_key, state }) => state === '失败' && (execution_id === undefined || execution_id === task_key),
  );
  if (failed.length === 0) throw refuse('没有失败的链接可以重试', 'not_failed');
  return failed.map(({ task_key }) => findTask(records, task_key));
}

function select(request: object, sidecar: Sidecar, own?: string[]): SelectedLinks {
  const links = selectLinks(request, sidecar, own);
  // A program gets an error for titles that don't fit, where startLinks would answer the seller
  // with the list of products to adjust.
  if (links.badTitles) throw refuse(links.badTitles, 'invalid_title');
  requireOpen(links.tasks);
  return links;
}

function start(links: SelectedLinks, task: RoundStart, sidecar: Sidecar): RoundStart {
  // Nobody is asked at this point, so just the approval stored with the start can allow
  // duplicates.
  requireNew(links.tasks, task.approval, sidecar.records);
  return launch(links, task, sidecar);
}

/** Refuses one that has begun. One that is planned can be planned anew. */
function reopen(request: OfTask & { revision: number }, records: Records): RoundStart {
  // The revision is checked before the state, and nothing is withdrawn unless both fit.
  // Withdrawing counts as a change too: an update without a time takes a start from revision 3 to
  // 4 here and to 5 when the new content is saved. Callers have to go on with the returned start.
  const task = findRevision(request, records);
  requireUnstarted(task);
  return withdraw(task, 'open', '', records);
}

/**
 * Starts that were missed or refused pass, so they can be given a new time or be started after
 * all.
 */
function requireUnstarted({ state }: RoundStart): void {
  if (state === 'started' || state === 'cancelled')
    throw refuse('这个待发布任务已经启动或取消，不能再修改', 'started');
}

function findRevision(request: OfTask & { revision: number }, records: Records): RoundStart {
  const task = findStart(records, request);
  if (request.revision !== task.revision) throw revisionConflict();
  return task;
}

/**
 * Excluding just the started state makes the type check demand a phase for any state that is
 * added. A started one gets its phase from its executions.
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
  const executions = latestExecutions(task, records);
  return {
    task_id,
    plan_id: task.plan_id,
    participating_link_ids,
    mode,
    scheduled_at,
    revision,
    snapshot_digest: writtenDigest([...chosenListings(task, records)]),
    stores: store_record_ids.map(id => storeOf(id, records)),
    state: state === 'started' ? executionPhase(executions) : UNSTARTED_PHASES[state],
    blocker: task.reason,
    executions: executions.map(execution => {
      const ofStore = findTask(records, execution.task_key);
      return { ...executionRow({ task: ofStore, execution, task_id }), link_id: ofStore.link?.link_id ?? '' };
    }),
  };
}

/** How its links do, also when the seller has started some of them again. */
function latestExecutions({ state, task_keys }: RoundStart, records: Records): Execution[] {
  // Links of a start that hasn't begun may have executions from earlier starts. They are left out,
  // since they say nothing about this one.
  return state === 'started' ? task_keys.flatMap(key => readExecution(records, key) ?? []) : [];
}

/** What would be published now. */
function chosenListings(
  { plan_id, participating_link_ids }: StartContent,
  records: Records,
): ReadonlyMap<string, LinkListing> {
  // A round that is gone gives an empty map, not an error, so one such start doesn't keep
  // listPending from showing the others.
  const round = readRound(records, plan_id);
  const links = round ? linksOf(records, round) : [];
  const chosen = links.filter(({ active, link_id }) => active && participating_link_ids.includes(link_id));
  return round ? listingsOf(round, chosen, records) : new Map();
}
