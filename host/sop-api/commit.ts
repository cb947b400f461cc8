import type { Draft } from '../../contract/drafts.ts';
import type { ListingJob } from '../../contract/jobs.ts';
import { taskKey } from '../../contract/tasks.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Approved } from './approval.ts';
import type { Service } from './service.ts';

/**
 * Creates the only product record of a listing, and returns the changes that the job has to store. With this record,
 * the product gets its final code. Its tasks are found by this code.
 */
export async function commitListing(
  { invoke }: Service,
  job: ListingJob,
  { draft, store }: Approved,
  command: 'builder.sop_commit' | 'builder.sop_prepare_commit',
): Promise<Partial<ListingJob>> {
  const { id, revision, form, assets } = draft;
  const committed: Draft = await invoke(command, {
    id,
    revision,
    approved_form: form,
    approved_assets: assets,
  });
  const record_id = committed.steps?.product?.id;
  if (!record_id) throw refuse('创建回执缺少商品记录ID');
  const { code, draft_code = code, builder_id = '', materials_directory = '' } = job;
  return {
    record_id,
    task_keys: [taskKey(record_id, store)],
    draft_code,
    code: committed.code,
    final_identity: { code: committed.code, builder_id, materials_directory },
  };
}
