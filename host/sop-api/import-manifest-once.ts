import {
  EDITABLE_JOB_STATES,
  type JobView,
  type ListingJob,
  mayHaveRecord,
} from '../../contract/products/listing-jobs.ts';
import { DRAFT_GONE } from '../../contract/recognized-messages.ts';
import { textDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Filling } from '../collaborators.ts';
import { materialsDigest, readMaterials, requireMaterials } from './check-materials.ts';
import { createJob } from './create-job.ts';
import { readDraft } from './draft.ts';
import { failWith, type Save } from './jobs.ts';
import { fillMaterialsFolder } from './materials-folder.ts';
import type { Service } from './service.ts';
import { viewJob } from './shown-jobs.ts';
import { Unanswered } from './time-limit.ts';

/** Creates the job of a source that the program reads itself, and fills it. It is filled only once. */
export async function fillJob(
  service: Service,
  source: string,
  { collect, fill }: Filling,
): Promise<JobView> {
  const { root, jobs } = service;
  const external_request_id = await findRequestId(service, source);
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
      const editing: Partial<ListingJob> = { state: 'editing', prepared: false };
      await failWith(save, error, error instanceof Unanswered ? editing : { state: 'needs_reconcile' });
    }
  });
  return viewJob(service, id);
}

/**
 * The draft was filled before and now belongs to the seller, so it stays unchanged. Only the materials are copied again
 * when they have changed since their import. If this fails, the job's `error` tells why.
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

/** The request id for a source. If its latest job has failed for good, the source can be imported with a new id. */
async function findRequestId(service: Service, source: string): Promise<string> {
  const attempt = (number: number) => (number === 1 ? source : `${source}-${number}`);
  const find = (number: number) => service.jobs.find(textDigest(attempt(number)));
  let latest = 1;
  while (find(latest + 1)) latest += 1;

  const job = find(latest);
  if (!job || !(await canImportAgain(service, job))) return attempt(latest);
  // The seller may have published the earlier draft from its own page.
  const agreed = !job.builder_id || (await service.confirm({ mode: 'import_again', code: job.code ?? '' }));
  if (!agreed) throw refuse('没有再次导入');
  return attempt(latest + 1);
}

/** True when the job can't continue and, as far as it knows, nothing was sent to a store. */
async function canImportAgain(service: Service, job: ListingJob): Promise<boolean> {
  const stopped = job.state === 'failed' || job.state === 'needs_reconcile' || job.prepared === false;
  if (mayHaveRecord(job) || job.state === 'creating') return false;
  if (!job.builder_id) return stopped;
  const draft = await readDraft(service, job).catch(error => {
    if (messageOf(error) !== DRAFT_GONE) throw error;
  });
  return draft ? stopped && draft.state === 'editing' : true;
}
