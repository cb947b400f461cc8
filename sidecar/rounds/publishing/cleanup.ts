import type { CleanupSummary } from '../../../contract/rounds/publishing.ts';
import type { Records } from '../../database.ts';
import { readBatches } from '../../tasks/batches.ts';
import { namesOf } from '../../tasks/duplicates.ts';
import { findTask } from '../../tasks/task-records.ts';
import { PHASES } from './table.ts';

/** What has become of links that were on their way when the program ended. Undefined when the seller has read it. */
export function cleanupOf(records: Records): CleanupSummary | undefined {
  const entries = readBatches(records)
    .flatMap(({ interrupted = [] }) => interrupted)
    .flatMap(({ task_key, before, after, error }) => {
      const task = findTask(records, task_key);
      const label = `${namesOf([task])}在“${task.store.platform_name}”`;
      return task.link ? { label, old_state: PHASES[before], new_state: PHASES[after], reason: error } : [];
    });
  return entries.length > 0 ? { count: entries.length, entries } : undefined;
}
