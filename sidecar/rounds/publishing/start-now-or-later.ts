/*
 * Starts the chosen links of one or more rounds at once or at a set time, and takes planned starts
 * back. startLinks checks the request and answers with a question until the seller has confirmed;
 * then launch saves listings, tasks and a planned start, and begin hands the tasks to a batch.
 * prepareStarts gives the planned starts to startDueWork, whose callbacks lead them to begin or to
 * withdraw. These steps find the tasks by the keys in the start record, so tasks have to be saved
 * before a batch is made.
 */
import { asList, isRecord, requiredText } from '../../../contract/payload.ts';
import type { MultiLinkStart, MultiLinkStartReply } from '../../../contract/rounds/publishing.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { timestamp } from '../../clock.ts';
import type { Records } from '../../database.ts';
import { requestConflict } from '../../refusal.ts';
import { startDueWork } from '../../scheduled-starts.ts';
import type { Sidecar } from '../../sidecar.ts';
import { isCancelled, startBatch } from '../../tasks/batches.ts';
import { unapprovedDuplicates } from '../../tasks/duplicates.ts';
import { saveListing } from '../../tasks/link-listings.ts';
import { readExecution } from '../../tasks/publish-steps.ts';
import {
  findTask,
  readProductTask,
  removeTask,
  saveTask,
  showInProduct,
  type Task,
} from '../../tasks/task-records.ts';
import { nothingSelected, requireOpen, type SelectedLinks, selectLinks } from './publishable-links.ts';
import { type RoundStart, readStarts, saveStart } from './start-records.ts';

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
  const start_request_id = requiredText(request, 'start_request_id');
  const { selections, store_record_ids, mode, scheduled_at } = request;
  // The confirmations stay out of the digest. A repeat of a stored request therefore counts as the
  // same one, even when its confirmation flags differ.
  const content = writtenDigest({ selections, store_record_ids, mode, scheduled_at });
  const earlier = readStarts(records).find(start => start.start_request_id === start_request_id);
  if (earlier && earlier.request !== content) throw requestConflict();
  // A double click gets the same answer as the first request, and no second batch is made.
  if (earlier) return { ...NO_QUESTION, start_confirmed: true };

  const selected = asList(selections)
    .filter(isRecord)
    .map(({ plan_id, link_ids: participating_link_ids }) =>
      selectLinks({ plan_id, participating_link_ids, store_record_ids, mode, scheduled_at }, sidecar),
    );
  if (selected.length === 0) throw nothingSelected();
  const badTitles = selected.filter(links => links.badTitles);
  if (badTitles.length > 0)
    return {
      ...NO_QUESTION,
      title_adjustments: badTitles.map(({ content }) => ({ plan_id: content.plan_id })),
      message: badTitles.map(links => links.badTitles).join('\n'),
    };

  const tasks = selected.flatMap(links => links.tasks);
  requireOpen(tasks);
  const cancelled = tasks.filter(isCancelled);
  // The flag alone approves nothing. The approval is the token kept when the question was asked,
  // and it lives in memory only, so after a restart of the process the seller is asked again.
  const approval = request.duplicate_confirmed ? (asked.get(start_request_id) ?? '') : '';
  const duplicates = unapprovedDuplicates(tasks, approval, records);
  if (duplicates.duplicate_pending || (cancelled.length > 0 && !request.restart_confirmed)) {
    // Without a new token, the approval already given is kept. Otherwise a question about
    // restarting alone would lose it, and the duplicates would be asked about once more.
    asked.set(start_request_id, duplicates.duplicate_token || approval);
    // With 5 tasks of which 2 have a duplicate text, this is 3, and the message then tells how to
    // start just those.
    const others = tasks.filter(({ key }) => !duplicates.texts.has(key)).length;
    const told = [
      cancelled.length > 0 && `有 ${cancelled.length} 条任务之前已取消，确认后从头上架`,
      duplicates.duplicate_pending && `再次上架会产生重复商品：\n${duplicates.reasons}`,
      duplicates.duplicate_pending &&
        others > 0 &&
        `只想上架其余 ${others} 条的话，请返回，去掉已有的店铺或链接`,
    ];
    return {
      ...NO_QUESTION,
      confirmation_required: true,
      confirmation_kinds: { restart: cancelled.length > 0, duplicate: duplicates.duplicate_pending },
      message: told.filter(Boolean).join('\n'),
    };
  }
  // The question is settled, so its token is dropped before anything is launched.
  asked.delete(start_request_id);
  // A selection can have no tasks left to publish. It is skipped, since its start would have no
  // links to run.
  for (const links of selected)
    if (links.tasks.length > 0) launch(links, { start_request_id, request: content, approval }, sidecar);
  return { ...NO_QUESTION, start_confirmed: true };
}

/** Starts links now, or lets them wait for their time. From now on, nothing in their round changes. */
export function launch(
  { round, content, listings, tasks }: SelectedLinks,
  start: Partial<RoundStart>,
  sidecar: Sidecar,
): RoundStart {
  const { records } = sidecar;
  const { plan_id, frozen } = round;
  // A frozen round keeps the listings it has, because another start of it is planned or has begun
  // with them.
  if (!frozen) for (const [link_id, listing] of listings) saveListing(records, { plan_id, link_id }, listing);
  const planned_since = timestamp(sidecar);
  // Has to come before begin, because runLinks looks the tasks up by key.
  for (const task of tasks) saveTask(records, withPlan(task, planned_since));
  const task_keys = tasks.map(({ key }) => key);
  // The content stands after the earlier start, so a start that is launched anew keeps its id,
  // approval and batches but takes the new stores, links and time. Saving it as planned also
  // freezes the round.
  const planned = saveStart(records, { ...start, ...content, state: 'planned', reason: '', task_keys });
  return content.mode === '立即' ? begin(planned, sidecar) : planned;
}

function begin(start: RoundStart, sidecar: Sidecar): RoundStart {
  const started = { ...start, state: 'started', started_at: timestamp(sidecar) } as const;
  return runLinks(started, start.task_keys, sidecar);
}

/** A batch of its own for each try. */
export function runLinks(start: RoundStart, keys: string[], sidecar: Sidecar): RoundStart {
  const { records } = sidecar;
  // The planning time is cleared in the tasks that go into the batch, since they no longer wait
  // for anything.
  const tasks = keys.map(key => withPlan(findTask(records, key), ''));
  for (const link of tasks) showInProduct(records, link);
  const id = records.nextId(`${start.task_id}-`);
  const { publish_date = '' } = tasks[0] ?? {};
  startBatch({ id, start_request_id: start.start_request_id, publish_date }, tasks, sidecar);
  // Earlier batch ids are kept, so a start with one retry has two of them.
  return saveStart(records, { ...start, batch_ids: [...start.batch_ids, id] });
}

/** Ends a start that hasn't begun. Its links are as if it had never been planned. */
export function withdraw(
  start: RoundStart,
  state: 'open' | 'cancelled' | 'missed' | 'refused',
  reason: string,
  records: Records,
): RoundStart {
  // Has to use the keys before the record is saved with an empty list. Saving then unfreezes the
  // round, unless another of its starts is planned or has begun.
  takeBack(start.task_keys, records);
  return saveStart(records, { ...start, state, reason, task_keys: [] });
}

/**
 * A task with an execution has a history from an earlier run, so it stays and just loses its
 * planning time. One without an execution is there merely because of the plan and is removed.
 */
function takeBack(keys: string[], records: Records): void {
  for (const key of keys)
    if (readExecution(records, key)) saveTask(records, withPlan(findTask(records, key), ''));
    else removeTask(records, key);
}

function withPlan(task: Task, planned_since: string): Task {
  return task.link ? { ...task, link: { ...task.link, planned_since } } : task;
}

/** The seller may not have thought of the links when they marked their product. */
export const ALL_MARKED = '商品在这些店铺已标记为已完成或已取消';

/** Planned starts begin by themselves. */
export function prepareStarts(sidecar: Sidecar): void {
  startDueWork(
    {
      waiting: records =>
        readStarts(records)
          .filter(({ state }) => state === 'planned')
          .map(planned => ({ planned, run_at: planned.scheduled_at ?? '' })),
      miss: ({ planned }, { records }) => {
        // The names are collected before withdraw, which may remove the tasks they come from. The
        // set names a store once, even if three links were to go there.
        const stores = new Set(
          planned.task_keys
            .map(key => findTask(records, key).store)
            .map(({ code, platform_name }) => code || platform_name),
        );
        withdraw(
          planned,
          'missed',
          `到点时软件没有打开或电脑在休眠，${[...stores].join('、')} 没有启动`,
          records,
        );
      },
      start: ({ planned }) => startPlanned(planned, sidecar),
    },
    sidecar,
  );
}

/** The links of a planned start that are still to be published, and what speaks against it as things are now. */
export function planOf({ task_keys, approval }: RoundStart, records: Records) {
  const tasks = task_keys.map(key => findTask(records, key));
  // The seller has decided otherwise since.
  const isMarked = (task: Task) =>
    (readProductTask(records, task)?.manual_state?.at ?? '') >= (task.link?.planned_since ?? '');
  // The times are compared as text. With a plan made at 09:00, a mark at 10:00 takes the link out
  // and a mark at 08:00 doesn't. A product that was never marked gives an empty text, which sorts
  // before any planning time.
  const { marked = [], open = [] } = Object.groupBy(tasks, task => (isMarked(task) ? 'marked' : 'open'));
  // Only open links are checked, so a duplicate among the marked ones can't stop the rest.
  const { reasons } = unapprovedDuplicates(open, approval, records);
  return { marked, open, duplicates: reasons };
}

function startPlanned(start: RoundStart, sidecar: Sidecar): void {
  const { records } = sidecar;
  const { marked, open, duplicates } = planOf(start, records);
  // Tested first, because a start without open links is ended as cancelled, not refused.
  if (open.length === 0) withdraw(start, 'cancelled', `到点没有启动，${ALL_MARKED}`, records);
  else if (duplicates)
    withdraw(
      start,
      'refused',
      `到点没有启动，会产生重复商品。仍要上架，请重新启动。\n${duplicates}`,
      records,
    );
  else {
    // The start keeps just its open keys below. The marked tasks have to be given back while their
    // keys are still at hand, or they would stay planned with no start that owns them.
    takeBack(
      marked.map(({ key }) => key),
      records,
    );
    begin({ ...start, task_keys: open.map(({ key }) => key) }, sidecar);
  }
}
