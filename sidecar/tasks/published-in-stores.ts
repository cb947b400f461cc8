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
import type { ListingTaskRow, TaskExecutionStatus } from '../../contract/tasks.ts';
import type { Records } from '../database.ts';
import { presentStatuses } from './status.ts';
import { readTasks, rowsOf } from './task-records.ts';

/** In these phases, a store may have the product. */
const UNCLEAR: readonly TaskPhase[] = ['running', 'paused', 'uncertain'];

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
