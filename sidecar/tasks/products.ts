import type { Publication } from '../../contract/drafts.ts';
import { RUN_PUBLISHED } from '../../contract/runs.ts';
import {
  byTask,
  groupByProduct,
  type LiveStatus,
  type ProductTaskRow,
  taskItemStatus,
  taskRowStatus,
  validMark,
} from '../../contract/task-phases.ts';
import type { OpenDay } from '../../contract/tasks.ts';
import type { Records } from '../database.ts';
import type { Sidecar } from '../sidecar.ts';
import { presentStatuses } from './status.ts';
import { readTasks, rowsOf } from './task-records.ts';

/** The days before a given one on which the seller still has something to do. */
export function openDays({ before }: { before: string }, { records }: Sidecar): OpenDay[] {
  const earlier = readTasks(records).filter(
    ({ publish_date, dismissed }) => publish_date && publish_date < before && !dismissed,
  );
  // Most products of earlier days are done.
  const open = new Set(
    earlier.filter(({ status }) => status !== RUN_PUBLISHED).map(({ record_id }) => record_id),
  );
  if (open.size === 0) return [];
  const liveStatus = byTask(presentStatuses(records));
  const days = Map.groupBy(
    earlier.filter(({ record_id }) => open.has(record_id)),
    ({ publish_date }) => publish_date,
  );
  return [...days]
    .map(([publish_date, tasks]) => {
      const phases = groupByProduct(rowsOf(tasks)).map(product => taskRowStatus(product, liveStatus));
      const count = (wanted: string) => phases.filter(phase => phase === wanted).length;
      return { publish_date, waiting: count('waiting'), uncertain: count('uncertain') };
    })
    .filter(({ waiting, uncertain }) => waiting + uncertain > 0)
    .toSorted((a, b) => (a.publish_date < b.publish_date ? 1 : -1));
}

/** How far the stores are with each product that has publish tasks, by the id of its record. */
export function publications(records: Records): Map<string, Publication> {
  const liveStatus = byTask(presentStatuses(records));
  const products = groupByProduct(rowsOf(readTasks(records)));
  return new Map(products.map(product => [product.record_id, publicationOf(product, liveStatus)]));
}

function publicationOf(product: ProductTaskRow, liveStatus: LiveStatus): Publication {
  const published = product.items.filter(item => taskItemStatus(item, liveStatus) === 'success');
  const times = published.map(
    item => validMark(item, liveStatus)?.at ?? liveStatus[item.task_key]?.finished_at ?? '',
  );
  return {
    phase: taskRowStatus(product, liveStatus),
    published_in: published.map(item => item.店铺编号 || item.店铺后台名称),
    published_at: times.toSorted().at(-1) ?? '',
  };
}
