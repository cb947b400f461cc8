import type { CheckAnswer, ExecutionAnswer, JobView } from '../products/listing-jobs.ts';
import { both, host, type Nothing, page } from './declare.ts';

/** Listing jobs: one request from outside, its draft and its publication. */
export const listingJobsCommands = {
  /** With `rows`, each job has only what a list shows of it. */
  'sop.list': both.toHost<{ rows?: true }, readonly JobView[]>(),
  'sop.get': both.toHost<{ id: string }, JobView>(),
  'sop.import': page.toHost<Nothing, JobView | null>(),
  'sop.sample': page.toHost<Nothing, JobView | null>(),
  'sop.builder_publish_check': host.toHost(),

  // No page sends the following yet.
  'sop.check': page.toHost<{ id: string; revision: number }, CheckAnswer>(),
  'sop.execute': page.toHost<{ id: string; revision: number }, ExecutionAnswer | JobView>(),
};
