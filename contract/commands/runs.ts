import type { RunFilter, RunRecord } from '../runs.ts';
import { both, page } from './declare.ts';

/** The records of past runs. */
export const runsCommands = {
  'runs.list': page.toSidecar<RunFilter, RunRecord[]>(),
  'runs.get': both.toSidecar<{ id: string }, RunRecord | null>(),
  'runs.export': page.toSidecar<Omit<RunFilter, 'limit' | 'offset'>, { count: number; path: string }>(),
};
