import type { TaskExecutionStatus } from '../../../contract/tasks.ts';
import { statusTone } from '../../kit/state-colors.tsx';
import { isOfBatch } from './batch-counts.ts';
import type { BoardFacts, BoardState } from './state.ts';

/** Takes the place of the reason when the store has been logged in since. */
export const LOGGED_IN_SINCE = '已登录，可以再次上架';

/** The day's tasks that failed because the store was not logged in. */
export function failedForLogin({
  liveStatus,
  taskDate,
}: Pick<BoardFacts, 'liveStatus' | 'taskDate'>): TaskExecutionStatus[] {
  return Object.values(liveStatus).filter(entry => lackedLogin(entry) && isOfBatch(entry, taskDate));
}

/** Whether their stores have been logged in since then. */
export function loginsSince(facts: BoardFacts): Pick<BoardState, 'tasksWithoutLogin' | 'tasksWithNewLogin'> {
  const { storeLogins } = facts;
  const isLoggedIn = ({ task_key, finished_at }: TaskExecutionStatus) =>
    storeLogins?.some(
      ({ record_id, login_status, last_checked = 0 }) =>
        task_key.endsWith(`:${record_id}`) &&
        statusTone(login_status) === 'success' &&
        last_checked * 1000 > Date.parse(finished_at),
    );
  // Once the seller has settled a task, it needs no login any more.
  const failed = storeLogins ? failedForLogin(facts).filter(({ manual_state }) => !manual_state) : [];
  const keys = (executions: TaskExecutionStatus[]) => executions.map(({ task_key }) => task_key);
  return {
    tasksWithoutLogin: keys(failed.filter(execution => !isLoggedIn(execution))),
    tasksWithNewLogin: keys(failed.filter(isLoggedIn)),
  };
}

/** Whether an execution has failed because the store was not logged in. */
export function lackedLogin({ state, error }: TaskExecutionStatus): boolean {
  return state === '失败' && /登录/.test(error);
}
