/*
 * Builds the table of rounds for one publishing day. The day's drafts give the products, the
 * products give their rounds, and start records, tasks, executions and batches are then joined to
 * the rounds by key. From that join, a row gets one phase for the whole round, flags for what can
 * be done with it now, and the progress of its links in the stores. The phase looks at the
 * executions of all starts, while the flags and counts look at the latest start.
 */
import { requiredText } from '../../../contract/payload.ts';
import type {
  MultiLinkExecution,
  MultiLinkTaskRow,
  RoundPhase,
  RoundStore,
} from '../../../contract/rounds/publishing.ts';
import { normalizeStoreCode, storeName } from '../../../contract/stores.ts';
import { DECISIVE_PHASES } from '../../../contract/task-phases.ts';
import type { Records } from '../../database.ts';
import { listedDrafts } from '../../drafts/records.ts';
import { readStore } from '../../stores.ts';
import { type Batch, readBatches } from '../../tasks/batches.ts';
import { type Execution, hasEnded, isSubmitted, readExecutions } from '../../tasks/executions.ts';
import { readTasks, type Task } from '../../tasks/task-records.ts';
import { readRounds, type StoredRound, summariesOf } from '../records.ts';
import { type RoundTask, readRoundTasks } from './round-tasks.ts';
import { contentBlocker } from './starts.ts';

/**
 * As a full Record over the execution states, this stops compiling when a state is added without a
 * phase.
 */
const PHASES: Record<Execution['state'], RoundPhase> = {
  等待: 'waiting',
  运行中: 'running',
  已暂停: 'paused',
  已完成: 'success',
  失败: 'failed',
  待确认: 'uncertain',
  已取消: 'cancelled',
};

/** Only a round in one of these can be started. */
const STARTABLE: readonly RoundPhase[] = ['waiting', 'failed', 'cancelled', 'missed', 'pending'];

/**
 * A task joined to its execution. `task_id` is the id of the start it came from, not the task's
 * own key, and is empty when no start of the round lists the execution's batch.
 */
interface Published {
  task: Task;
  execution: Execution;
  task_id: string;
}

/** The rounds of the products that are to be published on a day. Newest last. */
export function listRounds(request: { publish_date: string }, records: Records): MultiLinkTaskRow[] {
  const day = requiredText(request, 'publish_date');
  const products = new Set(
    listedDrafts(records).flatMap(({ product_id, publish_date }) =>
      product_id && publish_date === day ? product_id : [],
    ),
  );
  const rounds = readRounds(records).filter(({ parent_record_id }) => products.has(parent_record_id));
  if (rounds.length === 0) return [];
  // All at once: thousands of single reads would make every poll slow.
  const starts = Map.groupBy(readRoundTasks(records), ({ plan_id }) => plan_id);
  // Tasks without a link gather under undefined, a key that no round looks up.
  const tasks = Map.groupBy(readTasks(records), ({ link }) => link?.plan_id);
  const executions = new Map(readExecutions(records).map(execution => [execution.task_key, execution]));
  const batches = new Map(readBatches(records).map(batch => [batch.id, batch]));
  return rounds.map(round => {
    const own = starts.get(round.plan_id) ?? [];
    // Executions know their batch but not their start, so this leads from batch back to start.
    const taskOf = new Map(own.flatMap(({ task_id, batch_ids }) => batch_ids.map(id => [id, task_id])));
    const published = (tasks.get(round.plan_id) ?? []).flatMap((task): Published[] => {
      const execution = executions.get(task.key);
      // A task that has no execution yet is left out, so it counts neither in the phase nor in the
      // totals.
      return execution ? [{ task, execution, task_id: taskOf.get(execution.batch_id) ?? '' }] : [];
    });
    return rowOf(round, own, published, batches, records);
  });
}

function rowOf(
  round: StoredRound,
  starts: RoundTask[],
  published: Published[],
  batches: ReadonlyMap<string, Batch>,
  records: Records,
): MultiLinkTaskRow {
  const { plan_id, parent_record_id: record_id, source, created_at } = round;
  const summaries = Object.entries(summariesOf(records, round));
  // A start cancelled before it had a batch left nothing behind, so the one before it stays the
  // latest. This relies on the newest start being last.
  const latest = starts.findLast(({ state, batch_ids }) => state !== 'cancelled' || batch_ids.length > 0);
  const content_blocker = contentBlocker(round, records);
  const state = phaseOf(
    round,
    latest,
    published,
    summaries.map(([, summary]) => summary),
  );
  // Without a latest start this is empty, since an empty `task_id` doesn't equal undefined. If it
  // has 9 executions and 4 have ended, the row shows total 9 and handled 4.
  const ofLatest = published.filter(({ task_id }) => task_id === latest?.task_id);
  const live = ofLatest.filter(({ execution }) => !hasEnded(execution));
  // An open start without executions still has the phase 'waiting', which is startable. This flag
  // keeps the round from being started a second time.
  const isWaiting = latest?.state === 'planned' || latest?.state === 'open';
  // Batch ids that can't be found are passed over, as are unfinished batches.
  const ended = latest?.batch_ids.map(id => batches.get(id)).findLast(batch => batch?.finished_at);
  return {
    ...{ plan_id, record_id, created_at, state, content_blocker },
    product_code: source.product_code,
    title: source.title,
    startable: content_blocker === '' && !isWaiting && STARTABLE.includes(state),
    blocker: latest?.reason ?? '',
    scheduled_at: latest?.state === 'planned' ? latest.run_at : '',
    controllable: live.some(({ execution }) => !isSubmitted(execution)),
    cancellable: isWaiting || live.length > 0,
    latest_task: latest
      ? {
          task_id: latest.task_id,
          start_request_id: latest.start_request_id,
          started_at: latest.started_at,
          total: ofLatest.length,
          handled: ofLatest.length - live.length,
        }
      : null,
    last_run:
      ended && live.length === 0 ? { at: ended.finished_at, result: ended.reply?.message ?? '' } : null,
    stores: round.store_record_ids.map(id => storeOf(id, records)),
    links: summaries.map(([link_id, { display_index, active, title, blocker }]) => ({
      ...{ link_id, display_index, active, title, content_blocker: blocker },
      startable: active && blocker === '',
      executions: published.filter(({ task }) => task.link?.link_id === link_id).map(executionRow),
    })),
  };
}

export function executionRow({ task, execution, task_id }: Published): MultiLinkExecution {
  const { error, state } = execution;
  return {
    ...{ task_id, error, execution_id: task.key, store_record_id: task.store_record_id },
    state: PHASES[state],
    goods_id: task.product_id,
  };
}

/**
 * A store that can't be read still gets an entry, with an empty name, so the row keeps one for
 * each store id of the round.
 */
export function storeOf(store_record_id: string, records: Records): RoundStore {
  const store = readStore(records, store_record_id);
  return {
    store_record_id,
    code: normalizeStoreCode(store?.fields.店铺编号),
    store_name: store ? storeName(store) : '',
  };
}

/**
 * The order of the checks decides. Work under way comes before a planned start, and a planned
 * start before the outcome of earlier executions.
 */
function phaseOf(
  { store_record_ids }: StoredRound,
  latest: RoundTask | undefined,
  published: Published[],
  links: { active: boolean; generating: boolean }[],
): RoundPhase {
  const executions = published.map(({ execution }) => execution);
  const phase = executionPhase(executions);
  if (phase === 'running' || phase === 'paused') return phase;
  if (latest?.state === 'planned') return 'planned';
  if (phase === 'uncertain') return phase;
  if (latest?.state === 'missed') return 'missed';
  if (latest?.state === 'refused') return 'pending';
  const active = links.filter(link => link.active).length;
  // It isn't done before it is in all of its stores.
  if (phase === 'success') return executions.length < active * store_record_ids.length ? 'waiting' : phase;
  if (phase !== 'waiting') return phase;
  // Reached when there is no execution to go by, so the links themselves decide.
  if (active === 0) return 'inactive';
  return links.some(({ generating }) => generating) ? 'generating' : 'waiting';
}

/** How far executions are together. */
export function executionPhase(executions: Execution[]): RoundPhase {
  const live = executions.filter(execution => !hasEnded(execution));
  // One unpaused execution among the live ones is enough for 'running', even if it still waits for
  // its turn.
  if (live.length > 0) return live.every(({ paused }) => paused) ? 'paused' : 'running';
  const phases = executions.map(({ state }) => PHASES[state]);
  // The order of DECISIVE_PHASES ranks mixed outcomes. If none of them occurs, the first execution
  // speaks for all, and an empty list gives 'waiting'.
  return DECISIVE_PHASES.find(phase => phases.includes(phase)) ?? phases[0] ?? 'waiting';
}
