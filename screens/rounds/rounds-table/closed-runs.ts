import { isRecord } from '../../../contract/payload.ts';
import { parseStored, readStored, writeStored } from '../../kit/storage.ts';

const CLOSED_RUNS = 'tasks.multi.last-dismissed';
const MOST_KEPT = 200;

/** When the runs have ended whose results the seller has closed, by round. */
export function readClosedRuns(): Record<string, string> {
  const stored = parseStored(readStored(CLOSED_RUNS));
  return isRecord(stored) ? (stored as Record<string, string>) : {};
}

/** Answers all of them. */
export function closeRun(planId: string, at: string): Record<string, string> {
  const { [planId]: _, ...others } = readClosedRuns();
  const closed = Object.fromEntries([...Object.entries(others), [planId, at]].slice(-MOST_KEPT));
  writeStored(CLOSED_RUNS, JSON.stringify(closed));
  return closed;
}
