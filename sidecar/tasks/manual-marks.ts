import { text } from '../../contract/payload.ts';
import { MARKED_CANCELLED, MARKED_DONE, type ManualStatusRequest } from '../../contract/tasks.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { liveTasks, resumeIfPaused } from './batches.ts';
import { findTask, saveTask } from './task-records.ts';

/**
 * Saves the seller's mark, which also ends what is being published. After "done", the store may have the product, so a new start
 * needs an approval.
 */
export function markTasks(mark: ManualStatusRequest, sidecar: Sidecar): { running: boolean } {
  const { records } = sidecar;
  const { task_keys, status } = mark;
  if (status !== MARKED_CANCELLED && status !== MARKED_DONE)
    throw refuse('不支持的任务状态', 'invalid_payload');
  const manual_state = { status, note: text(mark, 'note'), at: timestamp(sidecar) };
  const live = task_keys.flatMap(key => liveTasks(records, key));
  for (const key of new Set([...task_keys, ...live])) {
    const task = findTask(records, key);
    saveTask(records, { ...task, manual_state, in_doubt: task.in_doubt || status === MARKED_DONE });
    resumeIfPaused(key, sidecar);
  }
  return { running: live.length > 0 };
}
