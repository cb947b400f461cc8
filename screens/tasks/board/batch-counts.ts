import { RUN_PUBLISHED } from '../../../contract/runs.ts';
import type { TaskExecutionStatus } from '../../../contract/tasks.ts';
import { isUnclear } from '../phases.ts';

/** The number of executions of a batch for each result. Each execution counts once. */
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

function endingOf(execution: TaskExecutionStatus): keyof BatchCounts | null {
  const { state, stage, status } = execution;
  if (status === RUN_PUBLISHED || stage === RUN_PUBLISHED) return 'published';
  if (state === '失败') return 'failed';
  if (isUnclear(execution)) return 'toConfirm';
  return state === '已取消' ? 'cancelled' : null;
}
