import { EDITABLE_JOB_STATES, type JobView, type ListingJob } from '../../contract/jobs.ts';
import { DRAFT_GONE } from '../../contract/phrases.ts';
import { textDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Filling } from '../collaborators.ts';
import { requireMaterials } from './check.ts';
import { createJob } from './creation.ts';
import { readDraft } from './draft.ts';
import { failWith, hasReachedOut, type Save } from './jobs.ts';
import { materialsDigest, readMaterials } from './materials.ts';
import { fillMaterialsFolder } from './materials-folder.ts';
import type { Service } from './service.ts';
import { Unanswered } from './time-limit.ts';
import { viewJob } from './views.ts';

/** Makes the job of a source that the program itself reads, and fills it. The same source is filled in once. */
export async function fillJob(
  service: Service,
  source: string,
  { collect, fill }: Filling,
): Promise<JobView> {
  const { root, jobs } = service;
  const external_request_id = await openRequest(service, source);
  const { id } = await createJob(service, { schema_version: 1, external_request_id });
  await jobs.inTurn(id, async save => {
    const job = jobs.get(id);
    if (job.prepared) return restoreMaterials(service, job, collect, save);
    if (job.state !== 'editing' || job.prepared === false) throw refuse('任务不能再次导入，请先核对原记录');
    await save({ state: 'importing' });
    await fillMaterialsFolder(job.materials_directory ?? '', collect).catch(error =>
      failWith(save, error, { state: 'editing' }),
    );
    try {
      await fill(job, await readDraft(service, job));
      const source_digest = materialsDigest(await readMaterials(root, job));
      await save({ source_digest, prepared: true, state: 'editing', error: null });
    } catch (error) {
      const editing = { state: 'editing', prepared: false } as const;
      await failWith(save, error, error instanceof Unanswered ? editing : { state: 'needs_reconcile' });
    }
  });
  return viewJob(service, id);
}

/**
 * Once filled, a draft is the seller's. Only images that are no longer what was imported are brought again; where that
 * can't be done, the job says why.
 */
async function restoreMaterials(
  service: Service,
  job: ListingJob,
  collect: Filling['collect'],
  save: Save,
): Promise<void> {
  if (!EDITABLE_JOB_STATES.includes(job.state)) return;
  const intact = await requireMaterials(service, job).then(
    () => true,
    () => false,
  );
  if (intact) return;
  const error = await fillMaterialsFolder(job.materials_directory ?? '', collect).then(() => null, messageOf);
  await save({ error });
}

/** A source whose job came to nothing may be imported again, under a request of its own. */
async function openRequest(service: Service, source: string): Promise<string> {
  const attempt = (number: number) => (number === 1 ? source : `${source}-${number}`);
  const find = (number: number) => service.jobs.find(textDigest(attempt(number)));
  let latest = 1;
  while (find(latest + 1)) latest += 1;

  const job = find(latest);
  if (!job || !(await cameToNothing(service, job))) return attempt(latest);
  // Its draft had a page of its own, from which the seller may have published it.
  const agreed = !job.builder_id || (await service.confirm({ mode: 'import_again', code: job.code ?? '' }));
  if (!agreed) throw refuse('没有再次导入');
  return attempt(latest + 1);
}

/** As far as the job knows, nothing of it has left this computer, and it can't go on. */
async function cameToNothing(service: Service, job: ListingJob): Promise<boolean> {
  const stopped = job.state === 'failed' || job.state === 'needs_reconcile' || job.prepared === false;
  if (hasReachedOut(job) || job.state === 'creating') return false;
  if (!job.builder_id) return stopped;
  const draft = await readDraft(service, job).catch(error => {
    if (messageOf(error) !== DRAFT_GONE) throw error;
  });
  return draft ? stopped && draft.state === 'editing' : true;
}
