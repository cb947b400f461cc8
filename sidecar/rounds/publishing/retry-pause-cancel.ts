/*
 * Lets a seller act on links that a start has put into stores: try one again, pause or continue,
 * cancel, or settle an unclear result. The start is looked up from the request, and its executions
 * are read anew, so decisions rest on the stored state and not on what the page showed. Refusals
 * are thrown before anything is changed.
 */
import { requiredText, text } from '../../../contract/payload.ts';
import type { MultiLinkSettlement } from '../../../contract/rounds/publishing.ts';
import type { Records } from '../../database.ts';
import { refuse } from '../../refusal.ts';
import type { Sidecar } from '../../sidecar.ts';
import { setPaused, stopBatch } from '../../tasks/batches.ts';
import { namesOf } from '../../tasks/duplicates.ts';
import { type Execution, hasEnded, isSubmitted, settle } from '../../tasks/publish-steps.ts';
import { findTask, readTasks, type Task } from '../../tasks/task-records.ts';
import { requireFree, requireNew } from './publishable-links.ts';
import { runLinks, withdraw } from './start-now-or-later.ts';
import { executionsOfStart, findStart, type RoundStart } from './start-records.ts';

/*
 * What the seller does with links that were started. The same request may come again, after a double click or when its first
 * answer was lost.
 */

/** Tries a link once more in the store that has refused it. */
export function retryLink(request: object, sidecar: Sidecar): null {
  const { start, task, execution } = findStarted(request, sidecar.records);
  // A link that hasn't ended counts as already being tried again, so a repeated request is
  // answered like the first and starts no second run.
  if (!hasEnded(execution)) return null;
  if (execution.state !== '失败') throw refuse('只有失败的链接可以重试，请点“刷新”再看', 'not_failed');
  retry(start, [task], sidecar);
  return null;
}

export function retry(start: RoundStart, tasks: Task[], sidecar: Sidecar): RoundStart {
  // All tasks are checked before any of them runs, so one refusal stops the whole group.
  requireRetryable(tasks, start, sidecar.records);
  return runLinks(
    start,
    tasks.map(({ key }) => key),
    sidecar,
  );
}

/**
 * The approval stored with the start counts for its retries too. Each task is checked alone first,
 * then all of them together.
 */
export function requireRetryable(tasks: Task[], { approval }: RoundStart, records: Records): void {
  for (const task of tasks) requireFree(task, records);
  requireNew(tasks, approval, records);
}

/** Pauses what its stores don't have yet, or continues it. */
export function pauseStart(request: object, paused: boolean, sidecar: Sidecar): null {
  const { records } = sidecar;
  // Of three links, one ended, one submitted and one still waiting, only the last is kept. Paused
  // ones stay in, so the same request can come twice.
  const open = executionsOfStart(records, findStart(records, request)).filter(
    execution => !hasEnded(execution) && !isSubmitted(execution),
  );
  if (open.length === 0) throw refuse('没有可以暂停或继续的链接，请点“刷新”再看', 'not_running');
  for (const { task_key } of open) setPaused(task_key, paused, sidecar);
  return null;
}

export function cancelStart(request: object, sidecar: Sidecar): null {
  const { records } = sidecar;
  const start = findStart(records, request);
  // A start in another state skips this step but still has its batches stopped, so cancelling
  // twice is not refused.
  if (start.state === 'open' || start.state === 'planned') withdraw(start, 'cancelled', '', records);
  for (const id of start.batch_ids) stopBatch(id, sidecar);
  return null;
}

/** Takes over what the seller has found in the store. */
export function reconcile(request: MultiLinkSettlement, sidecar: Sidecar): null {
  const { records } = sidecar;
  const { execution } = findStarted(request, records);
  const isThere = request.outcome === '成功';
  if (!isThere && request.outcome !== '失败') throw refuse('不支持的核对结果', 'invalid_payload');
  // An ID sent along with a failure is dropped. The outcome itself isn't passed to settle, which
  // gets only this ID, empty for a failure.
  const goods_id = isThere ? text(request, 'goods_id').trim() : '';
  const note = text(request, 'note').trim();
  if (!note) throw refuse('请填写核对依据', 'invalid_payload');
  if (isThere && !goods_id) throw refuse('请填写平台商品 ID', 'invalid_payload');
  // Must come before the next check, which would refuse a repeat because the state is no longer
  // 待确认. After settling as 已完成 with ID 123, sending 123 again returns null, but 124 is refused.
  if (execution.state === (isThere ? '已完成' : '失败') && execution.product_id === goods_id) return null;
  if (execution.state !== '待确认') throw refuse('这个结果已经清楚，不用再核对', 'settled');
  // Looks through the tasks of other rounds and stores too, so that one product ID isn't given to
  // two links.
  const other = goods_id && readTasks(records).find(({ product_id }) => product_id === goods_id);
  if (other)
    throw refuse(
      `这个平台商品 ID 已经用于${namesOf([other])}（“${other.store.platform_name}”），请再核对`,
      'known_id',
    );
  settle(execution, goods_id, note, sidecar);
  return null;
}

/** The execution that a request is about. */
function findStarted(
  payload: object,
  records: Records,
): { start: RoundStart; task: Task; execution: Execution } {
  const key = requiredText(payload, 'execution_id');
  const start = findStart(records, payload);
  // The ID in the request is the task's key, which stays the same from run to run. Searching only
  // this start's executions keeps an outdated page from changing a later start's run.
  const execution = executionsOfStart(records, start).find(({ task_key }) => task_key === key);
  if (!execution) throw refuse('这个链接后来又启动过，请点“刷新”再看', 'not_found');
  return { start, task: findTask(records, key), execution };
}
