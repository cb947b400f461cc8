import type { TaskExecutionStatus } from '../../../contract/tasks.ts';
import { statusTone } from '../../kit/tones.tsx';
import { lackedLogin } from '../phases.ts';
import { isOfBatch } from './batch-counts.ts';
import type { BoardFacts } from './state.ts';

/** The day's tasks that failed because the store was not logged in. */
export function failedForLogin({
  liveStatus,
  taskDate,
}: Pick<BoardFacts, 'liveStatus' | 'taskDate'>): TaskExecutionStatus[] {
  return Object.values(liveStatus).filter(entry => lackedLogin(entry) && isOfBatch(entry, taskDate));
}

/** Those of them whose store isn't logged in yet. */
export function tasksWithoutLogin(facts: BoardFacts): string[] {
  const { storeLogins } = facts;
  const isLoggedIn = ({ task_key, finished_at }: TaskExecutionStatus) =>
    storeLogins?.some(
      ({ record_id, login_status, last_checked = 0 }) =>
        task_key.endsWith(`:${record_id}`) &&
        statusTone(login_status) === 'success' &&
        last_checked * 1000 > Date.parse(finished_at),
    );
  const failed = storeLogins ? failedForLogin(facts) : [];
  // Once the seller has settled a task, it needs no login any more.
  return failed.flatMap(execution =>
    execution.manual_state || isLoggedIn(execution) ? [] : execution.task_key,
  );
}
