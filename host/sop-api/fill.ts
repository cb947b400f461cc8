import { rm } from 'node:fs/promises';
import type { JobView, ListingJob } from '../../contract/jobs.ts';
import { DRAFT_GONE } from '../../contract/phrases.ts';
import { textDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { createJob, makeMaterialsFolder } from './creation.ts';
import { readDraft } from './draft.ts';
import { failWith, hasReachedOut } from './jobs.ts';
import { materialsDigest, readMaterials } from './materials.ts';
import { refuse } from './refusal.ts';
import type { Filling, Service } from './service.ts';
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
    if (job.prepared) return;
    if (job.state !== 'editing') throw refuse('任务不能再次导入，请先核对原记录');
    const folder = job.materials_directory ?? '';
    // An attempt that broke off may have left something.
    await emptyFolder(folder);
    try {
      await collect(folder);
    } catch (error) {
      await emptyFolder(folder).catch(() => {});
      throw error;
    }
    await save({ state: 'importing' });
    try {
      await fill(job, await readDraft(service, job));
      const source_digest = materialsDigest(await readMaterials(root, job));
      await save({ source_digest, prepared: true, state: 'editing', error: null });
    } catch (error) {
      await failWith(save, error, { state: 'needs_reconcile' });
    }
  });
  return viewJob(service, id);
}

/** A source whose job came to nothing may be imported again, under a request of its own. */
async function openRequest(service: Service, source: string): Promise<string> {
  for (let attempt = 1; ; attempt += 1) {
    const request = attempt === 1 ? source : `${source}-${attempt}`;
    const job = service.jobs.find(textDigest(request));
    if (!job || !(await cameToNothing(service, job))) return request;
  }
}

/** Nothing of it has left this computer, and it can't go on. */
async function cameToNothing(service: Service, job: ListingJob): Promise<boolean> {
  if (hasReachedOut(job)) return false;
  if (job.state === 'failed' || job.state === 'needs_reconcile') return true;
  return readDraft(service, job).then(
    () => false,
    error => messageOf(error) === DRAFT_GONE,
  );
}

async function emptyFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  await makeMaterialsFolder(folder);
}
