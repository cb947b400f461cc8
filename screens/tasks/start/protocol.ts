import type { TaskHandoff } from '../../kit/task-handoff.ts';

/** Tasks that are to be started together. */
export interface PendingStart {
  taskKeys: readonly string[];
  storeIds: readonly string[];
  /** YYYY-MM-DD */
  publishDate: string;
  /** How many products they are for. */
  tasks: number;
  /** Where the listing builder has asked for the start. */
  handoff?: TaskHandoff;
  /** Lets products be published a second time. */
  duplicateApproval?: string;
}
