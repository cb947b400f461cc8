import type { JobView } from '../../../../contract/jobs.ts';
import type { Step } from '../../work.ts';

/** Orders what is missing for the listing of an adopted plan, and hands the finished listing over. */
export const prepareModules: Step<JobView> = async () => {
  throw new Error('not built yet');
};
