import { isDeepStrictEqual } from 'node:util';
import type { Payload } from '../../contract/commands/index.ts';
import type { Draft, DraftCheck } from '../../contract/listings/drafts.ts';
import type { CheckAnswer, ListingCheck, ListingJob } from '../../contract/products/listing-jobs.ts';
import { refuse } from '../../platform/refusal.ts';
import { requireMaterials } from './check-materials.ts';
import { draftDigest, readDraft, requireEditing } from './draft.ts';
import { requireEditable } from './jobs.ts';
import type { Service } from './service.ts';

interface Checked {
  draft: Draft;
  check: DraftCheck;
  /** Why the listing can't be published. */
  obstacles: string[];
}

const MOST_ATTEMPTS = 5;

/** Checks a listing. Later, it can be published only if it is still exactly the same. */
export async function checkJob(service: Service, id: string, body: Payload): Promise<CheckAnswer> {
  const { jobs } = service;
  return jobs.inTurn(id, async save => {
    const { revision, ...changes } = await checkListing(service, jobs.get(id), body.revision);
    await save(changes);
    return { id, revision, ...changes.check };
  });
}

/** The same for a job whose turn the caller has. Returns the draft's revision, and what the job has to store. */
export async function checkListing(
  service: Service,
  job: ListingJob,
  revision: unknown,
): Promise<ListingCheck> {
  requireEditable(job);
  await service.preparation.gate(job);
  const found = await readDraft(service, job);
  requireEditing(found, revision);
  await requireMaterials(service, job);

  const { draft, check, obstacles } = await checkUnchangedDraft(service, job, found);
  const { revision: checked } = draft;
  return obstacles.length === 0
    ? { revision: checked, check, state: 'checked', checked_digest: draftDigest(draft), error: null }
    : { revision: checked, check, state: 'editing', checked_digest: undefined, error: obstacles.join('；') };
}

/** Somebody may change the draft during the check, and the check itself may fill in codes. Then it is checked again. */
async function checkUnchangedDraft(service: Service, job: ListingJob, found: Draft): Promise<Checked> {
  const { invoke } = service;
  let before = found;
  for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt += 1) {
    // The seller approves low prices later. Everything else would stop the publication after its record is created.
    const { errors, warnings } = await invoke('builder.check', { id: before.id, approve_low_prices: true });
    const check = await invoke('builder.check', { id: before.id });
    const draft = await readDraft(service, job);
    if (isSameListing(draft, before)) return { draft, check, obstacles: [...errors, ...warnings] };
    before = draft;
  }
  throw refuse('填写记录在检查时一直有改动。请等改动都保存后，重新读取任务，再检查一次');
}

/** Doesn't compare the revisions, because each check may increase the revision. */
export function isSameListing(one: Draft, other: Draft): boolean {
  return isDeepStrictEqual([one.form, one.assets], [other.form, other.assets]);
}
