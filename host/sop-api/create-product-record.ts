import type { Draft } from '../../contract/listings/drafts.ts';
import { type ListingJob, recordOf } from '../../contract/products/listing-jobs.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Approved } from './approval.ts';
import type { Service } from './service.ts';

/** Creates the only product record of a listing, and returns the changes that the job has to store. */
export async function commitListing(
  { invoke }: Service,
  job: ListingJob,
  { draft }: Approved,
  command: 'builder.sop_commit' | 'builder.sop_prepare_commit',
): Promise<Partial<ListingJob>> {
  const { id, revision, form, assets } = draft;
  const committed: Draft = await invoke(command, {
    id,
    revision,
    approved_form: form,
    approved_assets: assets,
  });
  const made = recordOf(job, committed);
  if (!made.record_id) throw refuse('创建回执缺少商品记录ID');
  return made;
}
