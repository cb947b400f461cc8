import { text } from '../../contract/payload.ts';
import { RUN_PUBLISHED } from '../../contract/runs.ts';
import { MARKED_CANCELLED, MARKED_DONE, type ManualStatusRequest } from '../../contract/tasks.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { isLive, resumeIfPaused } from './batches.ts';
import { saveTask, withLinks } from './task-records.ts';

/**
 * Saves the seller's mark. After "done", the store may have the product, so a new start needs an approval. Links that the store
 * hasn't taken yet get the same mark: it ends those that are running.
 */
export function markTasks(mark: ManualStatusRequest, sidecar: Sidecar): { running: boolean } {
  const { records } = sidecar;
  const { task_keys, status } = mark;
  if (status !== MARKED_CANCELLED && status !== MARKED_DONE)
    throw refuse('不支持的任务状态', 'invalid_payload');
  const manual_state = { status, note: text(mark, 'note'), at: timestamp(sidecar) };
  const tasks = withLinks(records, task_keys).filter(({ link, status }) => !link || status !== RUN_PUBLISHED);
  for (const task of tasks) {
    const in_doubt = task.in_doubt || (!task.link && status === MARKED_DONE);
    saveTask(records, { ...task, manual_state, in_doubt });
    resumeIfPaused(task.key, sidecar);
  }
  return { running: tasks.some(({ key }) => isLive(records, key)) };
}
