import type { TaskExecutionStatus } from '../../../contract/tasks.ts';
import { parseStored, readStored, writeStored } from '../../kit/storage.ts';
import { batchCounts, isOfBatch } from './batch-counts.ts';
import type { FactStore } from './facts.ts';
import type { LastRunRecord } from './state.ts';

/** The last batch that has ended on a day. Null when there is none, or when the seller has closed its result. */
export function readLastRun(taskDate: string): LastRunRecord | null {
  const record = storedRun(taskDate);
  return record?.result ? record : null;
}

/** Shows the result of every batch that has ended since the last one. Returns the function that ends this. */
export function followLastRun({ state, change, subscribe }: FactStore): () => void {
  return subscribe(() => {
    const { taskDate, activeBatchStates, liveStatus } = state();
    if (activeBatchStates.length > 0) return;
    const lastRun = latestRun(Object.values(liveStatus).filter(entry => isOfBatch(entry, taskDate)));
    if (!lastRun || lastRun.finished_at <= (storedRun(taskDate)?.finished_at ?? '')) return;
    writeStored(storageKey(taskDate), JSON.stringify(lastRun));
    change({ lastRun });
  });
}

/** Removes the last result of the day from the page, also for later visits. */
export function dismissLastRun({ state, change }: Pick<FactStore, 'state' | 'change'>): void {
  const { taskDate, lastRun } = state();
  writeStored(storageKey(taskDate), JSON.stringify({ ...lastRun, result: '' }));
  change({ lastRun: null });
}

function latestRun(executions: readonly TaskExecutionStatus[]): LastRunRecord | null {
  const [last] = executions
    .filter(({ execution_live }) => !execution_live)
    .toSorted((one, other) => Date.parse(endOf(other)) - Date.parse(endOf(one)));
  if (!last) return null;
  const { batch_id, batch } = last;
  const result = batch?.result || resultText(executions.filter(entry => entry.batch_id === batch_id));
  return { batch_id, finished_at: endOf(last), result };
}

function endOf({ batch_finished_at, finished_at }: TaskExecutionStatus): string {
  return batch_finished_at || finished_at;
}

function resultText(executions: readonly TaskExecutionStatus[]): string {
  const { published, failed, toConfirm } = batchCounts(executions);
  return `${published} 成功 · ${failed} 失败${toConfirm > 0 ? ` · ${toConfirm} 待确认` : ''}`;
}

function storedRun(taskDate: string): LastRunRecord | null {
  const record = parseStored(readStored(storageKey(taskDate)));
  return isLastRun(record) ? record : null;
}

function storageKey(taskDate: string): string {
  return `tasks.last-run:${taskDate}`;
}

function isLastRun(record: unknown): record is LastRunRecord {
  const { batch_id, finished_at, result } = (record ?? {}) as Record<string, unknown>;
  return [batch_id, finished_at, result].every(text => typeof text === 'string');
}
