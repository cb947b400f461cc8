import type { JobView } from '../../../../contract/jobs.ts';
import type { Services, Work } from '../../work.ts';

/** Makes the plan under review the one that production and the listing follow. */
export async function adoptPlan(
  _work: Work,
  _services: Services,
  _options: { image_only?: boolean } = {},
): Promise<JobView> {
  throw new Error('not built yet');
}
