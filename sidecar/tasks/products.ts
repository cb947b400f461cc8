import type { Publication } from '../../contract/listings/drafts.ts';
import { RUN_PUBLISHED } from '../../contract/runs.ts';
import {
  byTask,
  countedExecutions,
  executionKeys,
  groupByProduct,
  isInStore,
  type LiveStatus,
  type ProductTaskRow,
  type TaskPhase,
  taskItemStatus,
  taskRowStatus,
  validMark,
} from '../../contract/task-phases.ts';
import {
  type ListingTaskRow,
  OPEN_PHASES,
  type OpenDay,
  TASK_WAITING,
  type TaskExecutionStatus,
} from '../../contract/tasks.ts';
import type { Records } from '../database.ts';
import type { Sidecar } from '../sidecar.ts';
import { presentStatuses } from './status.ts';
import { placeOf, readTasks, rowsOf, type Task } from './task-records.ts';

/** In these phases, a store may have the product. */
const UNCLEAR: readonly TaskPhase[] = ['running', 'paused', 'uncertain'];

/** The days before a given one on which products are not finished. */
export function openDays({ before }: { before: string }, { records }: Sidecar): OpenDay[] {
  const earlier = readTasks(records).filter(
    ({ publish_date, dismissed }) => publish_date && publish_date < before && !dismissed,
  );
  // Most products of earlier days are done, by themselves or as links. Pages ask every few seconds, so these are passed over.
  const linked = new Set(earlier.flatMap(task => (task.link ? placeOf(task) : [])));
  const isDone = ({ key, status }: Task) =>
    status === RUN_PUBLISHED || (status === TASK_WAITING && linked.has(key));
  const unpublished = earlier.filter(task => !isDone(task));
  const open = new Set(unpublished.map(({ record_id }) => record_id));
  const tasks = earlier.filter(({ record_id }) => open.has(record_id));
  const liveStatus = byTask(presentStatuses(records, tasks));
  return [...Map.groupBy(tasks, ({ publish_date }) => publish_date)]
    .flatMap(([publish_date, ofDay]): OpenDay[] => {
      const phases = groupByProduct(rowsOf(ofDay)).map(product => taskRowStatus(product, liveStatus));
      const open = OPEN_PHASES.filter(phase => phases.includes(phase));
      const counts = open.map(phase => [phase, phases.filter(other => other === phase).length]);
      return open.length > 0 ? [{ publish_date, ...Object.fromEntries(counts) }] : [];
    })
    .toSorted((a, b) => (a.publish_date < b.publish_date ? 1 : -1));
}

/** How far the stores are with each product that has publish tasks, by the id of its record. */
export function publications(records: Records, tasks = readTasks(records)): Map<string, Publication> {
  const liveStatus = byTask(presentStatuses(records, tasks));
  const products = groupByProduct(rowsOf(tasks));
  return new Map(products.map(product => [product.record_id, publicationOf(product, liveStatus)]));
}

/** The same for one product. Undefined when it has no tasks. */
export function publicationOfProduct(records: Records, recordId: string): Publication | undefined {
  const tasks = readTasks(records).filter(({ record_id }) => record_id === recordId);
  return publications(records, tasks).get(recordId);
}

function publicationOf(product: ProductTaskRow, liveStatus: LiveStatus): Publication {
  const published = product.items.filter(item => isInStore(item, liveStatus));
  const times = published.flatMap(
    item => validMark(item, liveStatus)?.at ?? executionKeys(item).map(key => takenAt(liveStatus[key])),
  );
  return {
    phase: taskRowStatus(product, liveStatus),
    published_in: published.map(codeOf),
    unclear_in: product.items
      .filter(item => !published.includes(item) && UNCLEAR.includes(taskItemStatus(item, liveStatus)))
      .map(codeOf),
    published_at: times.toSorted().at(-1) ?? '',
    failed_in: product.items
      .filter(item => taskItemStatus(item, liveStatus) === 'failed')
      .flatMap(item => {
        const reasons = countedExecutions(item, liveStatus).flatMap(({ error }) => error || []);
        return reasons.length > 0 ? { store: codeOf(item), reason: [...new Set(reasons)].join('；') } : [];
      }),
  };
}

function codeOf(item: ListingTaskRow): string {
  return item.店铺编号 || item.店铺后台名称;
}

/** When a store has taken what was started. Empty when it hasn't. */
function takenAt(execution: TaskExecutionStatus | undefined): string {
  return execution?.status === RUN_PUBLISHED ? execution.finished_at : '';
}
