import type { Payload } from '../../contract/commands/index.ts';
import type { Draft } from '../../contract/drafts.ts';
import type { JobView, ListingJob } from '../../contract/jobs.ts';
import { textDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { failWith } from './jobs.ts';
import { claimMaterialsFolder } from './materials-folder.ts';
import type { Service } from './service.ts';
import { viewJob } from './views.ts';

const REQUEST_ID = /^[\w.-]{1,120}$/;

/** Creates the job of a request. When the same request comes again, it gets the same job, whatever its state is. */
export async function createJob(service: Service, body: Payload): Promise<JobView> {
  const { schema_version, external_request_id, ...others } = body;
  const valid = typeof external_request_id === 'string' && REQUEST_ID.test(external_request_id);
  if (!valid || schema_version !== 1 || Object.keys(others).length > 0) {
    throw refuse('只接受external_request_id（1至120位字母、数字、“_”“.”“-”）和schema_version（1）', 400);
  }
  const { id } = await createWith(service, external_request_id, async ({ code = '' }) => ({
    materials_directory: await claimMaterialsFolder(service.root, code),
  }));
  return viewJob(service, id);
}

/** The same, with what a new job needs before anybody sees it. */
export async function createWith(
  { jobs, invoke }: Pick<Service, 'jobs' | 'invoke'>,
  external_request_id: string,
  setUp: (job: ListingJob, draft: Draft) => Promise<Partial<ListingJob>>,
): Promise<ListingJob> {
  const id = textDigest(external_request_id);
  const known = jobs.find(id);
  if (known && known.state !== 'creating') return known;
  // The id is known before the job exists. So this waits only for work with the same id, and other jobs don't wait.
  return jobs.inTurn(id, async save => {
    const created = jobs.find(id);
    if (created) return created;
    await save({ id, external_request_id, state: 'creating' });
    try {
      const draft = await invoke('builder.create', {});
      const job = await save({ builder_id: draft.id, code: draft.code });
      return await save({ ...(await setUp(job, draft)), state: 'editing' });
    } catch (error) {
      return failWith(save, error, { state: 'failed' });
    }
  });
}
