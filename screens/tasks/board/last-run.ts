import type { TaskExecutionStatus } from '../../../contract/tasks.ts';
import { readStored, writeStored } from '../../kit/storage.ts';
import { batchCounts } from './batch-counts.ts';
import { isOfBatch } from './derived.ts';
import type { FactStore } from './facts.ts';
import type { LastRunRecord } from './state.ts';

/** A batch that was seen running. */
interface WatchedBatch {
  id: string;
  taskDate: string;
  executions: readonly TaskExecutionStatus[];
}

/** The last batch that ended on a day; null when none did, or when what is stored can't be read. */
export function readLastRun(taskDate: string): LastRunRecord | null {
  try {
    const record: unknown = JSON.parse(readStored(storageKey(taskDate)) ?? 'null');
    return isLastRun(record) ? record : null;
  } catch {
    return null;
  }
}

/** Keeps the result of every batch that ends while the page is on show. Returns the function that ends this. */
export function followLastRun({ state, change, subscribe }: FactStore): () => void {
  let watched: WatchedBatch | null = null;

  return subscribe(() => {
    const { taskDate, activeBatchStates, liveStatus } = state();
    const [active] = activeBatchStates;
    if (active) {
      watched = { id: active.batch_id, taskDate, executions: activeBatchStates };
      return;
    }
    // The batch of another day may still run.
    if (watched?.taskDate !== taskDate) return;
    const { id, executions } = watched;
    watched = null;
    if (readLastRun(taskDate)?.batch_id === id) return;
    const ended = Object.values(liveStatus).filter(
      entry => entry.batch_id === id && isOfBatch(entry, taskDate),
    );
    const lastRun = lastRunOf(id, ended.length > 0 ? ended : executions);
    writeStored(storageKey(taskDate), JSON.stringify(lastRun));
    change({ lastRun });
  });
}

/** Takes the last result of the day off the page for good. */
export function dismissLastRun({ state, change }: Pick<FactStore, 'state' | 'change'>): void {
  writeStored(storageKey(state().taskDate), null);
  change({ lastRun: null });
}

function lastRunOf(batch_id: string, executions: readonly TaskExecutionStatus[]): LastRunRecord {
  const { batch, batch_finished_at, finished_at } = executions[0] as TaskExecutionStatus;
  return {
    batch_id,
    finished_at: batch_finished_at || finished_at || new Date().toISOString(),
    result: batch?.result || resultText(executions),
  };
}

function resultText(executions: readonly TaskExecutionStatus[]): string {
  const { published, failed, toConfirm } = batchCounts(executions);
  return `${published} 成功 · ${failed} 失败${toConfirm > 0 ? ` · ${toConfirm} 待确认` : ''}`;
}

function storageKey(taskDate: string): string {
  return `tasks.last-run:${taskDate}`;
}

function isLastRun(record: unknown): record is LastRunRecord {
  const { batch_id, finished_at, result } = (record ?? {}) as Record<string, unknown>;
  return [batch_id, finished_at, result].every(text => typeof text === 'string');
}
