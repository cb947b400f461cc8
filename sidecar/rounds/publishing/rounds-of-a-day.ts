import { localDay } from '../../../contract/days.ts';
import { requiredText } from '../../../contract/payload.ts';
import type {
  MultiLinkExecution,
  MultiLinkTaskRow,
  RoundPhase,
} from '../../../contract/rounds/publishing.ts';
import { DECISIVE_PHASES } from '../../../contract/task-phases.ts';
import type { Records } from '../../database.ts';
import { listedDrafts } from '../../drafts/records.ts';
import { readStores } from '../../stores.ts';
import { type Batch, readBatches } from '../../tasks/batches.ts';
import { type Execution, hasEnded, isSubmitted, PHASES, readExecutions } from '../../tasks/publish-steps.ts';
import { readTasks, type Task } from '../../tasks/task-records.ts';
import { readRounds, type StoredRound, summariesOf } from '../records.ts';
import { storeOf } from '../round-stores.ts';
import { contentBlocker } from './publishable-links.ts';
import { ALL_MARKED, planOf } from './start-now-or-later.ts';
import { type RoundStart, readStarts } from './start-records.ts';

/** Only a round in one of these can be started. */
const STARTABLE: readonly RoundPhase[] = ['waiting', 'failed', 'cancelled', 'missed', 'pending'];

/** What executions have come to, as the seller counts them. */
const RESULTS: [state: Execution['state'], result: string][] = [
  ['已完成', '已上架'],
  ['失败', '失败'],
  ['待确认', '需核对'],
  ['已取消', '已取消'],
];

/** A link that was started in a store. */
interface Published {
  task: Task;
  execution: Execution;
  /** The start that it belongs to. */
  task_id: string;
}

/** The last answer, and what it was made from. Pages ask every two seconds, and mostly nothing has changed. */
let last: { from: unknown[]; rows: MultiLinkTaskRow[] } | undefined;

/** The rounds of the products that are to be published on a day, and those that were planned for it. Newest last. */
export function listRounds(request: { publish_date: string }, records: Records): MultiLinkTaskRow[] {
  const day = requiredText(request, 'publish_date');
  const lists = [readRounds, readStarts, readTasks, readExecutions, readBatches, readStores, listedDrafts];
  const from = [day, ...lists.map(read => read(records))];
  if (!last || from.some((list, index) => list !== last?.from[index]))
    last = { from, rows: rowsOfDay(day, records) };
  return last.rows;
}

function rowsOfDay(day: string, records: Records): MultiLinkTaskRow[] {
  const listed = new Set(
    listedDrafts(records).flatMap(({ product_id, publish_date }) =>
      product_id && publish_date === day ? product_id : [],
    ),
  );
  // All at once: thousands of single reads would make every poll slow.
  const tasks = Map.groupBy(readTasks(records), ({ link }) => link?.plan_id);
  const starts = Map.groupBy(readStarts(records), ({ plan_id }) => plan_id);
  // What was started stays, also when somebody has deleted the product's own listing.
  const rounds = readRounds(records).filter(
    ({ plan_id, parent_record_id }) =>
      listed.has(parent_record_id) ||
      tasks.get(plan_id)?.[0]?.publish_date === day ||
      starts.get(plan_id)?.some(start => isPlannedFor(day, start)),
  );
  if (rounds.length === 0) return [];
  const executions = new Map(readExecutions(records).map(execution => [execution.task_key, execution]));
  const batches = new Map(readBatches(records).map(batch => [batch.id, batch]));
  return rounds.map(round => {
    const own = starts.get(round.plan_id) ?? [];
    const startOf = new Map(own.flatMap(({ task_id, batch_ids }) => batch_ids.map(id => [id, task_id])));
    const links = tasks.get(round.plan_id) ?? [];
    const published = links.flatMap((task): Published[] => {
      const execution = executions.get(task.key);
      return execution ? [{ task, execution, task_id: startOf.get(execution.batch_id) ?? '' }] : [];
    });
    const planned = links.filter(({ link }) => link?.planned_since);
    return rowOf(round, latestStart(own, published), { published, planned }, batches, records);
  });
}

/** On that day, the seller looks what has become of it. */
function isPlannedFor(day: string, { state, scheduled_at }: RoundStart): boolean {
  const isOff = state === 'open' || state === 'cancelled';
  return !isOff && scheduled_at !== null && localDay(new Date(scheduled_at)) === day;
}

/** The start that can be paused or cancelled: one that is under way, else one that is planned, else the last one. */
function latestStart(starts: RoundStart[], published: Published[]): RoundStart | undefined {
  const live = new Set(
    published.filter(({ execution }) => !hasEnded(execution)).map(({ task_id }) => task_id),
  );
  return (
    starts.findLast(({ task_id }) => live.has(task_id)) ??
    starts.findLast(({ state }) => state === 'planned') ??
    // One that the seller has cancelled themselves needs no reason.
    starts.findLast(({ state, reason }) => state !== 'open' && (state !== 'cancelled' || reason))
  );
}

function rowOf(
  round: StoredRound,
  latest: RoundStart | undefined,
  { published, planned }: { published: Published[]; planned: Task[] },
  batches: ReadonlyMap<string, Batch>,
  records: Records,
): MultiLinkTaskRow {
  const { plan_id, parent_record_id: record_id, source, created_at, copied = false, frozen } = round;
  const summaries = summariesOf(records, round);
  const content_blocker = contentBlocker(round, records);
  const state = phaseOf(round, latest, published, Object.values(summaries));
  const ofLatest = published.filter(({ task_id }) => task_id === latest?.task_id);
  const live = ofLatest.filter(({ execution }) => !hasEnded(execution));
  const isPlanned = latest?.state === 'planned';
  const ended = latest?.batch_ids.map(id => batches.get(id)).findLast(batch => batch?.finished_at);
  // What is planned takes the place of what has become of the link before.
  const shown = [
    ...published
      .filter(({ task }) => !planned.includes(task))
      .map(link => ({ task: link.task, row: executionRow(link) })),
    ...planned.map(task => ({ task, row: plannedRow(task, latest) })),
  ];
  const ofLinks = Map.groupBy(shown, ({ task }) => task.link?.link_id);
  return {
    plan_id,
    record_id,
    created_at,
    copied,
    state,
    content_blocker,
    product_code: source.product_code,
    title: source.title,
    startable: content_blocker === '' && STARTABLE.includes(state),
    blocker: isPlanned ? planBlocker(latest, records) : (latest?.reason ?? ''),
    scheduled_at: (isPlanned && latest.scheduled_at) || '',
    controllable: live.some(({ execution }) => !isSubmitted(execution)),
    cancellable: isPlanned || live.length > 0,
    latest_task: latest
      ? {
          task_id: latest.task_id,
          start_request_id: latest.start_request_id,
          started_at: latest.started_at,
          total: ofLatest.length,
          handled: ofLatest.length - live.length,
        }
      : null,
    last_run: ended && live.length === 0 ? { at: ended.finished_at, result: resultsOf(ofLatest) } : null,
    stores: round.store_record_ids.map(id => storeOf(id, records)),
    links: Object.entries(summaries).map(([link_id, { display_index, active, title, blocker }]) => {
      const missing = frozen ? '' : blocker;
      return {
        link_id,
        display_index,
        active,
        title,
        content_blocker: missing,
        startable: active && missing === '',
        executions: (ofLinks.get(link_id) ?? []).map(({ row }) => row),
      };
    }),
  };
}

/** The seller reads it while they can still do something about it. */
function planBlocker(start: RoundStart, records: Records): string {
  const { open, duplicates } = planOf(start, records);
  if (open.length === 0) return `到点不会启动，${ALL_MARKED}`;
  return duplicates && `到点不会启动，会产生重复商品。仍要上架，请取消后重新安排。\n${duplicates}`;
}

function resultsOf(published: Published[]): string {
  return RESULTS.flatMap(([state, result]) => {
    const { length } = published.filter(({ execution }) => execution.state === state);
    return length > 0 ? `${length} 条${result}` : [];
  }).join(' · ');
}

export function executionRow({ task, execution, task_id }: Published): MultiLinkExecution {
  const { error, state, paused } = execution;
  return {
    task_id,
    error,
    execution_id: task.key,
    store_record_id: task.store_record_id,
    // It does nothing more after its present step.
    state: paused ? 'paused' : PHASES[state],
    goods_id: task.product_id,
  };
}

function plannedRow({ key, store_record_id }: Task, start: RoundStart | undefined): MultiLinkExecution {
  const { task_id = '' } = start ?? {};
  return { task_id, store_record_id, execution_id: key, state: 'planned', goods_id: '', error: '' };
}

function phaseOf(
  { store_record_ids }: StoredRound,
  latest: RoundStart | undefined,
  published: Published[],
  links: { active: boolean; generating: boolean }[],
): RoundPhase {
  const executions = published.map(({ execution }) => execution);
  const phase = executionPhase(executions);
  if (phase === 'running' || phase === 'paused' || phase === 'uncertain') return phase;
  if (latest?.state === 'planned') return 'planned';
  if (latest?.state === 'missed') return 'missed';
  if (latest?.state === 'refused') return 'pending';
  const active = links.filter(link => link.active).length;
  // It isn't done before it is in all of its stores.
  if (phase === 'success') return executions.length < active * store_record_ids.length ? 'waiting' : phase;
  if (phase !== 'waiting') return phase;
  if (active === 0) return 'inactive';
  return links.some(({ generating }) => generating) ? 'generating' : 'waiting';
}

/** How far executions are together. */
export function executionPhase(executions: Execution[]): RoundPhase {
  const live = executions.filter(execution => !hasEnded(execution));
  if (live.length > 0) return live.every(({ paused }) => paused) ? 'paused' : 'running';
  const phases = executions.map(({ state }) => PHASES[state]);
  return DECISIVE_PHASES.find(phase => phases.includes(phase)) ?? phases[0] ?? 'waiting';
}
