import { RUN_CANCELLED, RUN_PUBLISHED } from './runs.ts';
import {
  type LinkOfTask,
  type ListingTaskRow,
  MARKED_CANCELLED,
  MARKED_DONE,
  type ManualState,
  TASK_SUBMITTED,
  TASK_UNCONFIRMED,
  TASK_WAITING,
  type TaskExecutionStatus,
} from './tasks.ts';

/** The state of a task, or of a product with all its tasks. */
export type TaskPhase =
  'waiting' | 'planned' | 'running' | 'paused' | 'success' | 'failed' | 'uncertain' | 'cancelled' | 'missed';

/** The execution of each task, by task key. */
export type LiveStatus = Readonly<Record<string, TaskExecutionStatus>>;

/** A product of the day: the first of its tasks, and all of them, one for each store. */
export interface ProductTaskRow extends ListingTaskRow {
  items: readonly ListingTaskRow[];
}

export function groupByProduct(taskRows: readonly ListingTaskRow[]): ProductTaskRow[] {
  const products = Map.groupBy(taskRows, row => row.record_id);
  return [...products.values()].map(items => ({ ...(items[0] as ListingTaskRow), items }));
}

export function byTask<T extends { task_key: string }>(entries: readonly T[]): Record<string, T> {
  return Object.fromEntries(entries.map(entry => [entry.task_key, entry]));
}

/** In the order in which the filter offers them. */
export const TASK_PHASE_LABELS: Readonly<Record<TaskPhase, string>> = {
  waiting: '待上架',
  planned: '已计划',
  running: '进行中',
  paused: '已暂停',
  success: '已上架',
  failed: '失败',
  uncertain: '待确认',
  cancelled: '已取消',
  missed: '已错过',
};

/** The phases for the seller's own marks. The dialog makes only two of them. Older records have the others, too. */
export const MANUAL_MARK_PHASES: Readonly<Record<string, TaskPhase>> = {
  待执行: 'waiting',
  暂停: 'paused',
  [MARKED_CANCELLED]: 'cancelled',
  失败: 'failed',
  待确认: 'uncertain',
  [MARKED_DONE]: 'success',
};

/** The states of an execution that hasn't ended, while its batch is running. */
export const RUNNING_STATES: readonly string[] = ['运行中', '等待', '暂停中', '已暂停'];

/** The product was sent to the store, and nobody knows whether the store has it. */
export const SUBMITTED_UNCLEAR: readonly string[] = [TASK_SUBMITTED, TASK_UNCONFIRMED];

/** When the tasks of a product are in different phases, the first of these decides. */
export const DECISIVE_PHASES: readonly TaskPhase[] = [
  'running',
  'paused',
  'uncertain',
  'failed',
  'planned',
  'cancelled',
];

export function taskItemStatus(item: ListingTaskRow, liveStatus: LiveStatus): TaskPhase {
  const live = liveStatus[item.task_key];
  const links = item.multi_link?.items ?? [];
  const running = [live, ...links.map(link => liveStatus[link.execution_key])].filter(isRunning);
  if (running.length > 0) return running.every(({ state }) => state === '已暂停') ? 'paused' : 'running';
  const marked = MANUAL_MARK_PHASES[validMark(item, liveStatus)?.status ?? ''];
  if (marked) return marked;
  if (item.multi_link && !isStartedAfter(live, links, liveStatus)) return linksStatus(links, liveStatus);
  if (live?.status === RUN_PUBLISHED || item.status === RUN_PUBLISHED) return 'success';
  if (live && isUnclear(live)) return 'uncertain';
  if (live?.state === '已计划') return 'planned';
  if (live?.state === '失败') return 'failed';
  if (live?.state === '已取消') return 'cancelled';
  if (SUBMITTED_UNCLEAR.includes(item.status)) return 'uncertain';
  return item.任务状态?.includes('失败') ? 'failed' : 'waiting';
}

/** The tasks that decide the phase of a product. */
export function taskRowItems(product: ProductTaskRow, liveStatus: LiveStatus): ListingTaskRow[] {
  const { items, completion_store_ids: chosen = [] } = product;
  if (chosen.length > 0) return items.filter(item => chosen.includes(item.store_record_id));
  // Tasks that are only waiting and never ran say nothing about the product.
  return items.filter(item => item.multi_link || liveStatus[item.task_key] || item.status !== TASK_WAITING);
}

export function taskRowStatus(product: ProductTaskRow, liveStatus: LiveStatus): TaskPhase {
  const counted = taskRowItems(product, liveStatus);
  const phases = new Set(counted.map(item => taskItemStatus(item, liveStatus)));
  const decisive = DECISIVE_PHASES.find(phase => phases.has(phase));
  if (decisive) return decisive;

  const allPublished = phases.size === 1 && phases.has('success');
  if (allPublished && counted.every(item => item.multi_link)) return 'success';
  // Without a list of its stores, nobody knows whether the product is in all of them.
  const { items, completion_store_ids: chosen = [] } = product;
  const isPublishedIn = (store: string) =>
    items.some(item => item.store_record_id === store && taskItemStatus(item, liveStatus) === 'success');
  return chosen.length > 0 && chosen.every(isPublishedIn) ? 'success' : 'waiting';
}

/** The seller's own mark of a task. Null when the store's later answer counts more. */
export function validMark(item: ListingTaskRow, liveStatus: LiveStatus): ManualState | null {
  const live = liveStatus[item.task_key];
  const mark = live?.manual_state ?? item.manual_state;
  const overtaken =
    mark && live && live.finished_at > mark.at && (live.status === RUN_PUBLISHED || isUnclear(live));
  return overtaken ? null : mark;
}

/** Whether only a person can find out how an execution has ended. */
export function isUnclear({ state, stage }: TaskExecutionStatus): boolean {
  return state === '待确认' || SUBMITTED_UNCLEAR.includes(stage);
}

/** Whether it isn't at its end yet. Others of its batch may be. */
export function isRunning(live: TaskExecutionStatus | undefined): live is TaskExecutionStatus {
  return live?.execution_live === true && RUNNING_STATES.includes(live.state);
}

/** Whether the product itself was started after its links: the seller wants to know what has come of the last start. */
function isStartedAfter(
  live: TaskExecutionStatus | undefined,
  links: readonly LinkOfTask[],
  liveStatus: LiveStatus,
): boolean {
  if (!live || links.length === 0) return false;
  const isOlder = ({ execution_key }: LinkOfTask) => {
    const { finished_at = '', state } = liveStatus[execution_key] ?? {};
    return state !== '已计划' && finished_at < live.finished_at;
  };
  return live.state === '已计划' || links.every(isOlder);
}

function linksStatus(links: readonly LinkOfTask[], liveStatus: LiveStatus): TaskPhase {
  if (links.some(link => link.sync_pending || SUBMITTED_UNCLEAR.includes(link.display_status)))
    return 'uncertain';
  if (links.some(link => link.status.includes('失败'))) return 'failed';
  if (links.some(link => liveStatus[link.execution_key]?.state === '已计划')) return 'planned';
  if (links.length === 0) return 'waiting';
  if (links.every(link => link.display_status === RUN_CANCELLED)) return 'cancelled';
  const published = links.every(link => link.display_status === RUN_PUBLISHED && link.product_id);
  return published ? 'success' : 'waiting';
}
