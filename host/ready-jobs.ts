/*
 * Gives callers the listing jobs, or ends their command with a refusal.
 */
import { refuse } from '../platform/refusal.ts';
import type { Host, ListingJobService } from './collaborators.ts';

/** Waits until the listing jobs are open. */
export async function readyJobs(
  { listingJobs }: Pick<Host, 'listingJobs'>,
  missing = '工作台尚未就绪，请重新启动助手',
): Promise<ListingJobService> {
  const jobs = await listingJobs();
  // `missing` lets a caller put its own words in the refusal.
  if (!jobs) throw refuse(missing);
  return jobs;
}
