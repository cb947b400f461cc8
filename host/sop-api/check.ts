import type { Payload } from '../../contract/commands/index.ts';
import type { DraftCheck } from '../../contract/drafts.ts';
import type { CheckAnswer, ListingJob } from '../../contract/jobs.ts';
import { draftDigest, readDraft, requireEditing } from './draft.ts';
import { requireEditable } from './jobs.ts';
import { type KnownDigests, materialsDigest, readMaterials } from './materials.ts';
import { refuse } from './refusal.ts';
import type { Service } from './service.ts';

/** Has the listing checked as it is. What is published later must be exactly this. */
export async function checkJob(service: Service, id: string, body: Payload): Promise<CheckAnswer> {
  const { jobs, preparation, invoke } = service;
  return jobs.inTurn(id, async save => {
    const job = jobs.get(id);
    requireEditable(job);
    await preparation.gate(job);
    let draft = await readDraft(service, job);
    requireEditing(draft, body.revision);
    await requireMaterials(service, job);

    // Somebody may change the draft during the check, and the check itself may fill in codes.
    let check: DraftCheck;
    let obstacles: string[];
    let checked = draft;
    do {
      draft = checked;
      // Low prices are the seller's to approve. Anything else would stop the publication after its record is made.
      const { errors, warnings } = await invoke('builder.check', { id: draft.id, approve_low_prices: true });
      obstacles = [...errors, ...warnings];
      check = await invoke('builder.check', { id: draft.id });
      checked = await readDraft(service, job);
    } while (checked.revision !== draft.revision);
    const passed = { state: 'checked', checked_digest: draftDigest(checked), error: null } as const;
    const refused = { state: 'editing', checked_digest: undefined, error: obstacles.join('；') } as const;
    await save({ check, ...(obstacles.length === 0 ? passed : refused) });
    return { id, revision: checked.revision, ...check };
  });
}

/** The materials are still those that were imported. */
export async function requireMaterials(
  { root }: Service,
  job: ListingJob,
  known?: KnownDigests,
): Promise<void> {
  const current = materialsDigest(await readMaterials(root, job, known));
  if (job.source_digest !== current) throw refuse('资料目录已变化，请重新导入资料');
}
