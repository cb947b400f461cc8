import { RUN_PUBLISHED } from '../../contract/runs.ts';
import {
  byTask,
  groupByProduct,
  OPEN_PHASES,
  type OpenDay,
  taskRowStatus,
} from '../../contract/task-phases.ts';
import { TASK_WAITING } from '../../contract/tasks.ts';
import type { Sidecar } from '../sidecar.ts';
import { presentStatuses } from './status.ts';
import { placeOf, readTasks, rowsOf, type Task } from './task-records.ts';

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
