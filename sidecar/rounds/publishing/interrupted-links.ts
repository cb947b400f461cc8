import type { CleanupSummary } from '../../../contract/rounds/publishing.ts';
import type { Records } from '../../database.ts';
import { readBatches } from '../../tasks/batches.ts';
import { namesOf } from '../../tasks/duplicates.ts';
import { isSubmitted, PHASES } from '../../tasks/publish-steps.ts';
import { findTask } from '../../tasks/task-records.ts';

/** What has become of links that were on their way when the program ended. Undefined when the seller has read it. */
export function cleanupOf(records: Records): CleanupSummary | undefined {
  const entries = readBatches(records).flatMap(({ interrupted = [], reply }) =>
    interrupted.map((execution): CleanupSummary['entries'][number] => {
      const task = findTask(records, execution.task_key);
      return {
        label: `${namesOf([task])}在“${task.store.platform_name}”`,
        old_state: PHASES[execution.state],
        new_state: isSubmitted(execution) ? 'uncertain' : 'failed',
        reason: reply?.results.find(({ task_key }) => task_key === task.key)?.error ?? '',
      };
    }),
  );
  return entries.length > 0 ? { count: entries.length, entries } : undefined;
}
