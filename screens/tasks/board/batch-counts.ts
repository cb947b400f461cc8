import { RUN_PUBLISHED } from '../../../contract/runs.ts';
import { isUnclear } from '../../../contract/task-phases.ts';
import type { TaskExecutionStatus } from '../../../contract/tasks.ts';

/** How many executions of a batch stand where. Each execution counts once. */
export interface BatchCounts {
  published: number;
  failed: number;
  toConfirm: number;
  cancelled: number;
  running: number;
  queued: number;
  paused: number;
}

export function batchCounts(executions: readonly TaskExecutionStatus[]): BatchCounts {
  const counts = { published: 0, failed: 0, toConfirm: 0, cancelled: 0, running: 0, queued: 0, paused: 0 };
  for (const execution of executions) {
    const place = placeOf(execution);
    if (place) counts[place] += 1;
  }
  return counts;
}

function placeOf(execution: TaskExecutionStatus): keyof BatchCounts | null {
  const { state, stage, status, paused } = execution;
  if (status === RUN_PUBLISHED || stage === RUN_PUBLISHED) return 'published';
  if (state === '失败') return 'failed';
  if (isUnclear(execution)) return 'toConfirm';
  if (state === '已取消') return 'cancelled';
  if (paused) return 'paused';
  if (state === '等待') return 'queued';
  return state === '运行中' ? 'running' : null;
}

/** Whether an execution belongs to a batch that may have run for this day. */
export function isOfBatch({ batch_id, publish_date }: TaskExecutionStatus, taskDate: string): boolean {
  return batch_id !== '' && (!publish_date || publish_date === taskDate);
}
