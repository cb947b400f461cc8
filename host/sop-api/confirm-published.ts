/*
 * Compares the stored results of a finished job with the run records, and marks the product as
 * published only when they all agree. The job's own data is examined first, so a job that doesn't
 * qualify causes no requests. The requests run outside the job's turn, and only the final save
 * takes a turn. In any other case the job stays as it is and can be examined again later.
 */
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import type { ProductPlanRecord } from '../../contract/products/plan.ts';
import { RUN_COMPLETE, RUN_PUBLISHED } from '../../contract/runs.ts';
import type { TaskResult } from '../../contract/tasks.ts';
import type { Service } from './service.ts';

/** Marks a prepared product as published when the run records of all its stores say so. Returns the current job. */
export async function refreshPublication(service: Service, id: string): Promise<ListingJob> {
  const { jobs } = service;
  const job = jobs.get(id);
  const results = resultsToConfirm(job);
  if (results.length === 0) return job;
  const confirmed = await Promise.all(results.map(result => isPublished(service, result)));
  // The job may have changed during the requests, so it is read again.
  if (!confirmed.every(Boolean)) return jobs.get(id);

  return jobs.inTurn(id, async save => {
    // Read again within the turn, so that the save keeps what other work has stored in
    // `preparation` meanwhile.
    const { preparation } = jobs.get(id);
    const operation_plan: ProductPlanRecord = {
      ...preparation?.operation_plan,
      execution_status: RUN_PUBLISHED,
    };
    return save({ preparation: { ...preparation, status: RUN_PUBLISHED, operation_plan } });
  });
}

/** The results to compare with the run records. None when the job is already marked or wasn't published everywhere. */
function resultsToConfirm(job: ListingJob): TaskResult[] {
  const { preparation, result, task_keys = [] } = job;
  const plan = preparation?.operation_plan;
  if (!plan || job.state !== 'finished' || !job.run_started || job.error || !result) return [];
  // Both marks must be there. A job with only one of them is confirmed and saved again.
  if (preparation.status === RUN_PUBLISHED && plan.execution_status === RUN_PUBLISHED) return [];
  if (result.duplicate_pending || result.confirmation_required) return [];

  const { results = [] } = result;
  const counts = [
    task_keys,
    results,
    results.map(entry => entry.task_key),
    results.map(entry => entry.run_id),
  ];
  // Each task needs exactly one result and its own run. With two keys and the run IDs "r1" and
  // "r1", the last set has size 1 instead of 2, so nothing is confirmed.
  if (counts.some(entries => new Set<unknown>(entries).size !== task_keys.length)) return [];
  const published = task_keys.every(key =>
    results.some(
      entry =>
        entry.task_key === key &&
        entry.ok &&
        entry.status === RUN_PUBLISHED &&
        entry.product_code === job.code &&
        entry.run_id !== '' &&
        /^\d{8,}$/.test(entry.product_id),
    ),
  );
  // Without any task keys, `every` is true, but then `results` is empty too, and the caller stops.
  return published ? results : [];
}

async function isPublished({ invoke }: Service, result: TaskResult): Promise<boolean> {
  // A failed request counts as not published.
  const run = await invoke('runs.get', { id: result.run_id }).catch(() => null);
  return (
    run !== null &&
    run.id === result.run_id &&
    run.product_code === result.product_code &&
    run.product_id === result.product_id &&
    run.status === RUN_PUBLISHED &&
    run.stage === RUN_COMPLETE &&
    !run.error
  );
}
