import type { ListingTaskRow, TaskExecutionStatus } from '../../contract/tasks.ts';

/** How a task stands, or a product with all its tasks. */
export type TaskPhase =
  'waiting' | 'planned' | 'running' | 'paused' | 'success' | 'failed' | 'uncertain' | 'cancelled' | 'missed';

/** How each task's execution goes, by task key. */
export type LiveStatus = Readonly<Record<string, TaskExecutionStatus>>;

/** A product of the day: the first of its tasks, and all of them, one for each store. */
export interface ProductTaskRow extends ListingTaskRow {
  items: readonly ListingTaskRow[];
}
