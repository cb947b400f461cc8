import type { TaskExecutionStatus } from '../../contract/tasks.ts';
import type { Sidecar } from '../sidecar.ts';
import { type Batch, findBatch, noteRead } from './batches.ts';
import { ENDINGS, type Execution, readExecutions } from './executions.ts';
import { findTask } from './rows.ts';

/** What the screens show for a state: a word for their rules, and one for the seller. */
const DISPLAY: Record<Execution['state'], [display_state: string, display_status: string]> = {
  等待: ['waiting', '等待执行'],
  运行中: ['running', '上架中'],
  已暂停: ['paused', '已暂停'],
  已完成: ['success', '已发布'],
  失败: ['failed', '失败'],
  待确认: ['uncertain', '发布待确认'],
  已取消: ['cancelled', '已取消'],
};

/** How every task goes that was ever started, each with its latest execution. */
export function taskStatuses(_: object, sidecar: Sidecar): TaskExecutionStatus[] {
  noteRead(sidecar);
  const { records } = sidecar;
  const batches = new Map<string, Batch>();
  return readExecutions(records).map(execution => {
    const { task_key, batch_id, state, stage, run_id, paused, finished_at, error } = execution;
    const batch = batches.get(batch_id) ?? findBatch(records, batch_id);
    batches.set(batch_id, batch);
    const { store, manual_state } = findTask(records, task_key);
    const live = batch.finished_at === '';
    const status = state in ENDINGS ? ENDINGS[state as keyof typeof ENDINGS].status : '';
    const [display_state, display_status] = DISPLAY[state];
    return {
      task_key,
      state,
      stage,
      status,
      execution_live: live,
      is_live: live,
      queued: state === '等待',
      paused,
      store: store.name,
      manual_state,
      start_request_id: batch.start_request_id,
      run_started: run_id !== '',
      publish_date: batch.publish_date,
      batch_id,
      batch_label: `${batch.publish_date} · ${batch.task_keys.length}条任务`,
      batch: live ? null : { batch_id, result: batch.reply?.message ?? '' },
      batch_finished_at: batch.finished_at,
      finished_at,
      last_run: finished_at ? { finished_at, result: status } : null,
      display_state,
      display_status: paused && state !== '已暂停' ? '暂停中' : display_status,
      error,
    };
  });
}
