import { RUN_CANCELLED, RUN_PUBLISHED, RUN_UNCONFIRMED } from '../../../contract/runs.ts';
import type { TaskExecutionStatus } from '../../../contract/tasks.ts';

/** How many executions of a batch have ended in which way. Each counts once. */
export interface BatchCounts {
  published: number;
  failed: number;
  toConfirm: number;
  cancelled: number;
}

export function batchCounts(executions: readonly TaskExecutionStatus[]): BatchCounts {
  const counts: BatchCounts = { published: 0, failed: 0, toConfirm: 0, cancelled: 0 };
  for (const execution of executions) {
    const ending = endingOf(execution);
    if (ending) counts[ending] += 1;
  }
  return counts;
}

function endingOf({ state, stage, status }: TaskExecutionStatus): keyof BatchCounts | null {
  if (status === RUN_PUBLISHED || stage === RUN_PUBLISHED) return 'published';
  if (state === '失败') return 'failed';
  if (state === RUN_UNCONFIRMED || stage === '已提交上架') return 'toConfirm';
  return state === RUN_CANCELLED ? 'cancelled' : null;
}
