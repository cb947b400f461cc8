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
const RUNNING_STATES: readonly string[] = ['运行中', '等待', '暂停中', '已暂停'];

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

/** Later than any time */
const OPEN = '~';

/** The phases of products that are not finished, in the order in which the seller reads them. */
export const OPEN_PHASES = ['running', 'paused', 'waiting', 'failed', 'uncertain'] as const;

/** A day with such products. Only phases with products are named. */
export interface OpenDay extends Partial<Record<(typeof OPEN_PHASES)[number], number>> {
  /** YYYY-MM-DD */
  publish_date: string;
}

export function groupByProduct(taskRows: readonly ListingTaskRow[]): ProductTaskRow[] {
  const products = Map.groupBy(taskRows, row => row.record_id);
  return [...products.values()].map(items => ({ ...(items[0] as ListingTaskRow), items }));
}

export function byTask<T extends { task_key: string }>(entries: readonly T[]): Record<string, T> {
  return Object.fromEntries(entries.map(entry => [entry.task_key, entry]));
}

export function taskItemStatus(item: ListingTaskRow, liveStatus: LiveStatus): TaskPhase {
  const phase = unmarkedStatus(item, liveStatus);
  if (phase === 'running' || phase === 'paused') return phase;
  return MANUAL_MARK_PHASES[validMark(item, liveStatus)?.status ?? ''] ?? phase;
}

/** The same without the seller's own mark. */
export function unmarkedStatus(item: ListingTaskRow, liveStatus: LiveStatus): TaskPhase {
  const live = liveStatus[item.task_key];
  const links = countedLinks(item, liveStatus);
  const phases = links.map(link => linkStatus(link, liveStatus));
  if (links.length === 0 || isRunning(live))
    phases.push(executionPhase(live, item.status, item.任务状态 ?? ''));
  const decisive = DECISIVE_PHASES.find(phase => phase !== 'cancelled' && phases.includes(phase));
  const [first = 'waiting', ...others] = phases;
  return decisive ?? (others.every(phase => phase === first) ? first : 'waiting');
}

/**
 * The links that a task stands for. The last start counts: once the product itself was started after its links, these are none.
 */
export function countedLinks(item: ListingTaskRow, liveStatus: LiveStatus): readonly LinkOfTask[] {
  const links = item.multi_link?.items ?? [];
  const own = endOf(liveStatus[item.task_key]);
  return links.some(link => endOf(liveStatus[link.execution_key]) >= own) ? links : [];
}

export function linkStatus(link: LinkOfTask, liveStatus: LiveStatus): TaskPhase {
  const { display_status, status, sync_pending, product_id } = link;
  const live = liveStatus[link.execution_key];
  const phase = executionPhase(live, display_status, status);
  if (phase === 'running' || phase === 'paused') return phase;
  if (sync_pending) return 'uncertain';
  if (phase === 'waiting' && display_status === RUN_CANCELLED) return 'cancelled';
  // The execution knows it first.
  const isPublished = live?.status === RUN_PUBLISHED || product_id !== '';
  return phase === 'success' && !isPublished ? 'waiting' : phase;
}

/** The keys of all executions that a task can have: its own, and those of its links. */
export function executionKeys({ task_key, multi_link }: ListingTaskRow): string[] {
  return [task_key, ...(multi_link?.items ?? []).map(({ execution_key }) => execution_key)];
}

/** Whether the store has the product, by itself or as a link. Others that were started there later change nothing about that. */
export function isInStore(item: ListingTaskRow, liveStatus: LiveStatus): boolean {
  if (taskItemStatus(item, liveStatus) === 'success') return true;
  const links = item.multi_link?.items ?? [];
  const isTaken =
    item.status === RUN_PUBLISHED || links.some(link => linkStatus(link, liveStatus) === 'success');
  return links.length > 0 && isTaken && !validMark(item, liveStatus);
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

/** The seller's own mark of a task. Null when the store's later answer counts more, or a start that was planned since. */
export function validMark(item: ListingTaskRow, liveStatus: LiveStatus): ManualState | null {
  const mark = liveStatus[item.task_key]?.manual_state ?? item.manual_state;
  if (!mark) return null;
  const executions = countedExecutions(item, liveStatus);
  const isAnswered =
    executions.some(({ finished_at }) => finished_at > mark.at) &&
    ['success', 'uncertain'].includes(unmarkedStatus(item, liveStatus));
  return isAnswered || executions.some(({ state }) => state === '已计划') ? null : mark;
}

/** The executions that tell how a task stands. */
export function countedExecutions(item: ListingTaskRow, liveStatus: LiveStatus): TaskExecutionStatus[] {
  const links = countedLinks(item, liveStatus).map(({ execution_key }) => execution_key);
  return (links.length > 0 ? links : [item.task_key]).flatMap(key => liveStatus[key] ?? []);
}

/** Whether only a person can find out how an execution has ended. */
export function isUnclear({ state, stage }: TaskExecutionStatus): boolean {
  return state === '待确认' || SUBMITTED_UNCLEAR.includes(stage);
}

/** Whether it isn't at its end yet. Others of its batch may be. */
export function isRunning(live: TaskExecutionStatus | undefined): boolean {
  return live?.execution_live === true && RUNNING_STATES.includes(live.state);
}

/** How far an execution is. `status` and `listed` are what the task table says. */
function executionPhase(live: TaskExecutionStatus | undefined, status: string, listed: string): TaskPhase {
  if (isRunning(live)) return live?.state === '已暂停' ? 'paused' : 'running';
  if (live?.status === RUN_PUBLISHED || status === RUN_PUBLISHED) return 'success';
  if (live && isUnclear(live)) return 'uncertain';
  if (live?.state === '已计划') return 'planned';
  if (live?.state === '失败') return 'failed';
  if (live?.state === '已取消') return 'cancelled';
  if (SUBMITTED_UNCLEAR.includes(status)) return 'uncertain';
  return listed.includes('失败') ? 'failed' : 'waiting';
}

/** When an execution has ended. One that is planned or goes on comes after all others, one that never was before them. */
function endOf(live: TaskExecutionStatus | undefined): string {
  if (!live) return '';
  return live.state === '已计划' ? OPEN : live.finished_at || OPEN;
}
