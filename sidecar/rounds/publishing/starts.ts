/*
 * Checks, stores and runs the starts of links in their stores, and handles what follows: pausing,
 * cancelling, retrying and settling unclear results. startLinks turns each selection into a Part
 * with preparePart, which only checks, and goes on once all parts pass and the seller has
 * confirmed. addRoundTask then stores listings, tasks and a start in the open state, and launch
 * makes it planned or started. A planning time on a link blocks other starts of it, so the ways
 * out of a plan clear it with markPlanned.
 */
import { TITLE_LENGTH } from '../../../contract/listing-text-limits.ts';
import { asList, isRecord, requiredText, text } from '../../../contract/payload.ts';
import type {
  MultiLinkSettlement,
  MultiLinkStart,
  MultiLinkStartReply,
} from '../../../contract/rounds/publishing.ts';
import { storeName } from '../../../contract/stores.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { now, timestamp } from '../../clock.ts';
import type { Records } from '../../database.ts';
import { findDraft, listedDrafts } from '../../drafts/records.ts';
import { notFound, refuse, requestConflict } from '../../refusal.ts';
import type { Sidecar } from '../../sidecar.ts';
import { startDueWork } from '../../start-due-work.ts';
import { readStore } from '../../stores.ts';
import { isCancelled, isLive, isPausable, setPaused, startBatch, stopBatch } from '../../tasks/batches.ts';
import { unapprovedDuplicates } from '../../tasks/duplicates.ts';
import { settle } from '../../tasks/executions.ts';
import { missingImages, saveListing } from '../../tasks/link-listings.ts';
import { findTask, linkTaskIn, readTasks, saveTask, type Task, taskIn } from '../../tasks/task-records.ts';
import { findRound, linksOf, type StoredRound, summariesOf } from '../records.ts';
import { listingOf } from './listing.ts';
import {
  findExecution,
  findRoundTask,
  markPlanned,
  type RoundTask,
  readRoundTasks,
  runningBatches,
  saveRoundTask,
  type TaskContent,
} from './round-tasks.ts';

const NO_QUESTION: MultiLinkStartReply = {
  start_confirmed: false,
  message: '',
  confirmation_required: false,
  confirmation_kinds: { restart: false, duplicate: false },
  title_adjustments: [],
};

/** What was asked for a start, by its id. The seller's yes counts only for exactly this. */
const asked = new Map<string, string>();

/** Starts links in their stores, or plans that. First it asks for everything that the seller has to decide. */
export function startLinks(request: MultiLinkStart, sidecar: Sidecar): MultiLinkStartReply {
  const { records } = sidecar;
  const id = requiredText(request, 'start_request_id');
  const { selections, store_record_ids, mode, scheduled_at } = request;
  // Covers what is to be started but not the confirmations, so the seller's yes doesn't turn the
  // request into another one.
  const content = writtenDigest({ selections, store_record_ids, mode, scheduled_at });
  const earlier = readRoundTasks(records).find(({ start_request_id }) => start_request_id === id);
  // One id stands for one content. The same id with other links, stores or time is refused instead
  // of being taken for a repeat.
  if (earlier && earlier.request !== content) throw requestConflict();
  if (earlier) return { ...NO_QUESTION, start_confirmed: true };

  // All selections are prepared before any is stored, so a refusal in the second one leaves the
  // first one unstarted.
  const parts = asList(selections)
    .filter(isRecord)
    .map(({ plan_id, link_ids }) =>
      preparePart(
        {
          plan_id: String(plan_id),
          participating_link_ids: texts(link_ids),
          store_record_ids: texts(store_record_ids),
          ...{ mode, scheduled_at },
        },
        sidecar,
      ),
    );
  if (parts.length === 0) throw refuse('请先勾选商品和链接并选择店铺', 'nothing_selected');
  const badTitles = parts.filter(({ shortTitle }) => shortTitle);
  // Titles come before the questions, since a confirmation would be of no use while the titles
  // have to change.
  if (badTitles.length > 0)
    return {
      ...NO_QUESTION,
      title_adjustments: badTitles.map(({ round }) => ({ plan_id: round.plan_id })),
      message: badTitles.map(({ shortTitle }) => shortTitle).join('\n'),
    };

  const tasks = parts.flatMap(part => part.tasks);
  const cancelled = tasks.filter(isCancelled);
  // Undefined unless the seller has confirmed and a question was asked under this id. A
  // confirmation that arrives first approves nothing.
  const approval = request.duplicate_confirmed ? asked.get(id) : undefined;
  const { duplicate_pending, duplicate_token, error } = unapprovedDuplicates(tasks, approval, records);
  // A restart is asked about only when a cancelled task is among the chosen ones and the request
  // doesn't confirm it yet.
  const restart = cancelled.length > 0 && !request.restart_confirmed;
  if (restart || duplicate_pending) {
    // The token replaces the one of an earlier question, so the next yes is measured against the
    // duplicates told now.
    asked.set(id, duplicate_token);
    const told = [cancelled.length > 0 && `有 ${cancelled.length} 条任务之前已取消，确认后从头上架`, error];
    return {
      ...NO_QUESTION,
      confirmation_required: true,
      confirmation_kinds: { restart: cancelled.length > 0, duplicate: duplicate_pending },
      message: told.filter(Boolean).join('\n'),
    };
  }
  asked.delete(id);
  for (const part of parts) {
    // Stored as open first. launch needs the id and the task keys of the saved record.
    const task = addRoundTask(
      part,
      { start_request_id: id, request: content, approval: approval ?? '' },
      sidecar,
    );
    launch(task, sidecar);
  }
  return { ...NO_QUESTION, start_confirmed: true };
}

/** Links of one round that can be published, and their tasks in the stores that don't have them yet. */
export interface Part {
  round: StoredRound;
  content: TaskContent;
  /**
   * Without those that are already published in their store. Never empty, because preparePart
   * refuses in that case.
   */
  tasks: Task[];
  /** Says which of the titles no store takes. */
  shortTitle: string;
}

/** Refuses whatever can't be published as it is. It changes nothing. */
export function preparePart(content: TaskContent, sidecar: Sidecar): Part {
  const { records, root } = sidecar;
  const { participating_link_ids: link_ids, store_record_ids: stores, mode, scheduled_at } = content;
  const round = findRound(records, content);
  if (link_ids.length === 0 || stores.length === 0)
    throw refuse('请先勾选商品和链接并选择店铺', 'nothing_selected');
  if (mode !== '立即' && mode !== '定时') throw refuse('不支持的启动方式', 'invalid_payload');
  // Written as a negation on purpose: a missing or unreadable time gives an invalid date, for
  // which every comparison is false, and so it is refused as well.
  if (mode === '定时' && !(new Date(scheduled_at ?? '') > now(sidecar)))
    throw refuse('请选择将来的时间', 'time_passed');
  // A link can go just to stores that its round was generated for. The first one outside is named
  // in the refusal.
  const foreign = stores.find(store => !round.store_record_ids.includes(store));
  if (foreign !== undefined)
    throw refuse(
      `${nameOf(records, foreign)}不在本轮生成范围内，请重新生成时把这家店也勾上`,
      'foreign_store',
    );
  const { product_code } = round.source;
  const blocker = contentBlocker(round, records);
  if (blocker) throw refuse(`${product_code}还不能启动：${blocker}`, 'incomplete');

  const draft = draftOf(round, records);
  const chosen = linksOf(records, round).filter(
    ({ link_id, active }) => active && link_ids.includes(link_id),
  );
  // Fewer links than distinct ids means that one was switched off or has gone since it was ticked.
  // For the ids 1, 2 and 2, two links are enough.
  if (chosen.length < new Set(link_ids).size) throw refuse('所选链接有变化，请重新勾选', 'selection_changed');
  // Made from the current draft and not saved yet. It serves to check the files and to find the
  // first image.
  const listings = new Map(chosen.map(link => [link.link_id, listingOf(link, draft, records)]));
  // Just the first missing image is named, whichever link it belongs to.
  const [missing] = [...listings.values()].flatMap(listing => missingImages(root, listing));
  if (missing)
    throw refuse(`${product_code}还不能启动：${missing}的文件已不在电脑上，请重画或换图`, 'file_missing');

  // One task for each link in each store: 2 stores and 3 links give 6. The product's task in the
  // store is the basis for the tasks of its links.
  const tasks = stores.flatMap(store => {
    const product = taskIn(store, draft, sidecar);
    return chosen.map(({ plan_id, link_id, display_index, title }) => {
      // The first asset stands for the link. A listing without assets gives an empty path.
      const { path = '' } = listings.get(link_id)?.assets[0] ?? {};
      const link = { plan_id, link_id, display_index, title: title.current_title, first_image: path };
      return linkTaskIn(product, { ...link, planned_since: '' }, sidecar);
    });
  });
  // Checks every task before the published ones are dropped, so one running link refuses the whole
  // selection.
  for (const task of tasks) requireFree(task, records);
  // What a store already has is left out silently. It becomes a refusal only when nothing else
  // remains, as when 6 of 6 tasks are published.
  const open = tasks.filter(({ status }) => status !== '已发布');
  if (open.length === 0) throw refuse(`${product_code}的所选链接在这些店铺都已上架`, 'published');
  // The title must have exactly this length, neither more nor less. Spreading counts code points,
  // so a rare character made of two UTF-16 units counts as one.
  const short = chosen.filter(({ title }) => [...title.current_title].length !== TITLE_LENGTH);
  return {
    round,
    content,
    tasks: open,
    shortTitle: short
      .map(
        ({ display_index, title }) =>
          `${product_code}的链接 ${display_index}：标题有 ${[...title.current_title].length} 个字，要刚好 ${TITLE_LENGTH} 个字`,
      )
      .join('\n'),
  };
}

/** What is missing before a round can be started. All of it is frozen then, so all of it has to be complete. */
export function contentBlocker(round: StoredRound, records: Records): string {
  // Inactive links don't hold a round back, but all active ones have to be complete, also those
  // that weren't chosen for this start. An empty text means that nothing is missing.
  const links = Object.values(summariesOf(records, round)).filter(({ active }) => active);
  if (links.length === 0) return '链接都已停用';
  const incomplete = links.find(({ blocker }) => blocker);
  return incomplete ? `链接 ${incomplete.display_index} ${incomplete.blocker}` : '';
}

/** A link that may be on its way into a store, or in it, isn't started there again. */
function requireFree({ key, store, status, link }: Task, records: Records): void {
  const place = `链接 ${link?.display_index}在“${store.platform_name}”`;
  // The given task was built with an empty planning time, so an existing plan shows only in the
  // stored one.
  const known = readTasks(records).find(task => task.key === key);
  if (isLive(records, key)) throw refuse(`${place}正在上架，请等它结束`, 'running');
  if (known?.link?.planned_since) throw refuse(`${place}已有定时计划，请先取消原计划`, 'already_planned');
  if (status === '发布待确认') throw refuse(`${place}的结果还不清楚，请先核对结果`, 'unclear');
}

/** Stores a start, or other content of an earlier one. From now on, nothing in its round changes. */
export function addRoundTask(
  { round, content, tasks }: Part,
  request: Pick<RoundTask, 'start_request_id' | 'request' | 'approval'> & Partial<RoundTask>,
  sidecar: Sidecar,
): RoundTask {
  const { records } = sidecar;
  const { plan_id } = round;
  const { participating_link_ids: link_ids, store_record_ids, mode, scheduled_at } = content;
  const draft = draftOf(round, records);
  // The listings of all active links are saved, not just of the chosen ones, so later starts of
  // the round find them too. A round that is already frozen keeps what it has.
  if (!round.frozen)
    for (const link of linksOf(records, round))
      if (link.active) saveListing(records, link, listingOf(link, draft, records));
  for (const task of tasks) {
    // The link's task and the product's own task in that store are both stored. With several links
    // in one store, the product's task is written again with the same values.
    saveTask(records, task);
    // What the seller has marked before isn't true of the links.
    saveTask(records, { ...taskIn(task.store_record_id, draft, sidecar), manual_state: null });
  }
  // The order of the spreads matters. The defaults give way to the request, which can carry the
  // id, revision and batches of an earlier start, while the content and the open state after it
  // replace whatever that start had.
  return saveRoundTask(records, {
    ...{ revision: 0, started_at: '', batch_ids: [] },
    ...request,
    task_id: request.task_id ?? records.nextId('start-'),
    ...{ plan_id, link_ids, store_record_ids, mode, state: 'open', reason: '' },
    run_at: mode === '定时' ? (scheduled_at ?? '') : '',
    task_keys: tasks.map(({ key }) => key),
  });
}

/** Starts a task now, or lets it wait for its time. */
export function launch(task: RoundTask, sidecar: Sidecar): RoundTask {
  const { records } = sidecar;
  if (task.mode === '立即') return begin(task, sidecar);
  // The links get the time of planning, not the time they are due. requireFree refuses further
  // starts of them for as long as it is set.
  markPlanned(records, task, timestamp(sidecar));
  return saveRoundTask(records, { ...task, state: 'planned' });
}

function begin(task: RoundTask, sidecar: Sidecar): RoundTask {
  const { records } = sidecar;
  // Cleared before the batch starts. Otherwise the links would still count as planned after they
  // have run, and couldn't be started again.
  markPlanned(records, task, '');
  const started = { ...task, state: 'started', reason: '', started_at: timestamp(sidecar) } as const;
  // The started state is saved by runLinks together with the batch id, so it isn't stored before
  // the batch has been made.
  return runLinks(started, task.task_keys, sidecar);
}

/** A batch of its own for each try. */
export function runLinks(task: RoundTask, keys: string[], sidecar: Sidecar): RoundTask {
  const { records } = sidecar;
  const tasks = keys.map(key => findTask(records, key));
  const id = records.nextId(`${task.task_id}-`);
  // The whole batch takes the date of its first task, or an empty one if there are no tasks.
  const { publish_date = '' } = tasks[0] ?? {};
  startBatch({ id, start_request_id: task.start_request_id, publish_date }, tasks, sidecar);
  return saveRoundTask(records, { ...task, batch_ids: [...task.batch_ids, id] });
}

/** Planned starts begin by themselves. */
export function prepareStarts(sidecar: Sidecar): void {
  const { records } = sidecar;
  // Frees the links before the state is saved, so that a start which was missed or refused doesn't
  // block a new one.
  const end = (task: RoundTask, state: 'missed' | 'refused', reason: string) => {
    markPlanned(records, task, '');
    saveRoundTask(records, { ...task, state, reason });
  };
  startDueWork<RoundTask>(
    {
      waiting: () => readRoundTasks(records).filter(({ state }) => state === 'planned'),
      miss: task => end(task, 'missed', '到点时软件没有打开'),
      start(task) {
        const tasks = task.task_keys.map(key => findTask(records, key));
        // Duplicates are looked for once more when the time comes, because a store may have got
        // the product since. What the seller approved for this start still counts.
        const { error } = unapprovedDuplicates(tasks, task.approval, records);
        if (error) end(task, 'refused', `到点没有启动。${error}`);
        else begin(task, sidecar);
      },
    },
    sidecar,
  );
}

/** Tries a link once more in the store that has refused it. */
export function retryLink(request: object, sidecar: Sidecar): null {
  const { records } = sidecar;
  const { task, execution } = findExecution(records, request);
  if (execution.state !== '失败') throw refuse('只有失败的链接可以重试，请刷新后再看', 'not_failed');
  // Checked without an approval, so not even one given for the original start carries over to the
  // retry.
  requireNew([task], sidecar);
  // Just this key goes into the new batch, while the start keeps its full list of keys.
  runLinks(findRoundTask(records, request), [task.key], sidecar);
  return null;
}

/** Where nobody can be asked, no store gets a product a second time. */
export function requireNew(tasks: Task[], { records }: Sidecar): void {
  // Undefined stands for no approval, so any duplicate is an error here.
  const { error } = unapprovedDuplicates(tasks, undefined, records);
  if (error) throw refuse(`${error}\n仍要上架的话，请在“多链接任务”里勾选这个商品，再点“启动”`, 'duplicate');
}

/** Pauses what its stores don't have yet, or continues it. */
export function pauseStart(request: object, paused: boolean, sidecar: Sidecar): null {
  const { records } = sidecar;
  // Links that can't be paused are passed over. With 5 links of which 2 are pausable, just those 2
  // change; with none, the request is refused.
  const keys = findRoundTask(records, request).task_keys.filter(key => isPausable(records, key));
  if (keys.length === 0) throw refuse('没有可以暂停或继续的链接，请刷新后再看', 'not_running');
  for (const key of keys) setPaused(key, paused, sidecar);
  return null;
}

/** The same request may come again, after a double click or when its first answer was lost. */
export function cancelStart(request: object, sidecar: Sidecar): null {
  const { records } = sidecar;
  const task = findRoundTask(records, request);
  // One that has started keeps its state, and its running batches are stopped below. One that is
  // already cancelled isn't written again, so a repeated request gets the same answer as the
  // first.
  if (task.state === 'open' || task.state === 'planned') {
    markPlanned(records, task, '');
    saveRoundTask(records, { ...task, state: 'cancelled' });
  }
  for (const id of runningBatches(records, task)) stopBatch(id, sidecar);
  return null;
}

/** Takes over what the seller has found in the store. */
export function reconcile(request: MultiLinkSettlement, sidecar: Sidecar): null {
  const { records } = sidecar;
  const { task, execution } = findExecution(records, request);
  // A result can be settled only while it is unclear, so a second answer can't overwrite the
  // first.
  if (execution.state !== '待确认') throw refuse('这个结果已经清楚，不用再核对', 'settled');
  const note = requiredText(request, 'note').trim();
  const isThere = request.outcome === '成功';
  if (!isThere && request.outcome !== '失败') throw refuse('不支持的核对结果', 'invalid_payload');
  // The id is read only when the product is in the store. For a failure it stays empty, and settle
  // gets the empty id.
  const goods_id = isThere ? text(request, 'goods_id').trim() : '';
  if (!note) throw refuse('请填写核对依据', 'invalid_payload');
  if (isThere && !goods_id) throw refuse('请填写平台商品 ID', 'invalid_payload');
  // The test for goods_id keeps a failure from matching tasks that have no product id. Ids are
  // compared within one store only, so two stores may use the same one.
  const other = readTasks(records).find(
    ({ key, store_record_id, product_id }) =>
      goods_id && key !== task.key && store_record_id === task.store_record_id && product_id === goods_id,
  );
  if (other) {
    const { product_code, link } = other;
    const name = link ? `${product_code}的链接 ${link.display_index}` : product_code;
    throw refuse(`这个平台商品 ID 已经是${name}的，请再核对`, 'known_id');
  }
  settle(execution, goods_id, note, sidecar);
  return null;
}

/**
 * Takes two steps, because the round knows its product by product_id while drafts are found by
 * their own id. A product that is no longer among the listed drafts is refused as not found.
 */
function draftOf({ parent_record_id }: StoredRound, records: Records) {
  const listed = listedDrafts(records).find(({ product_id }) => product_id === parent_record_id);
  if (!listed) throw notFound();
  return findDraft(records, listed.id);
}

/**
 * Used for messages, so a store that is gone or has no name gives a general wording, not an error.
 */
function nameOf(records: Records, store_record_id: string): string {
  const store = readStore(records, store_record_id);
  return (store && storeName(store)) || '所选店铺';
}

/**
 * Drops whatever isn't a filled text, and repeats: a, a, 3 and an empty text give just a. Without
 * this, a store that was sent twice would get each link twice.
 */
function texts(values: unknown): string[] {
  return [
    ...new Set(asList(values).filter((value): value is string => typeof value === 'string' && value !== '')),
  ];
}
