import type { JobView, ListingJob } from '../../contract/jobs.ts';
import type { ProductDraft, ProductJob } from './record.ts';
import { readDraft, type Services } from './work.ts';

/** A product as it is read: its job with the draft, and what is still missing. Nothing is stored. */
export async function viewProduct(
  services: Services,
  job: ProductJob,
  draft?: ProductDraft,
): Promise<JobView> {
  const { form, revision, assets } = draft ?? (await readDraft(services, job));
  return { ...(job as ListingJob), form, revision, assets };
}
