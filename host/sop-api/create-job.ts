import type { Payload } from '../../contract/commands/index.ts';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import { textDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { failWith } from './jobs.ts';
import { claimMaterialsFolder } from './materials-folder.ts';
import type { Service } from './service.ts';
import { viewJob } from './shown-jobs.ts';

const REQUEST_ID = /^[\w.-]{1,120}$/;

/** Creates the job of a request. When the same request comes again, it gets the same job, whatever its state is. */
export async function createJob(service: Service, body: Payload): Promise<JobView> {
  const { schema_version, external_request_id, ...others } = body;
  const valid = typeof external_request_id === 'string' && REQUEST_ID.test(external_request_id);
  if (!valid || schema_version !== 1 || Object.keys(others).length > 0) {
    throw refuse('只接受external_request_id（1至120位字母、数字、“_”“.”“-”）和schema_version（1）', 400);
  }
  const id = textDigest(external_request_id);
  const known = service.jobs.find(id);
  if (known && known.state !== 'creating') return viewJob(service, id);
  // The id is known before the job exists. So this waits only for work with the same id, and other jobs don't wait.
  await service.jobs.inTurn(id, async save => {
    if (service.jobs.find(id)) return;
    await save({ id, external_request_id, state: 'creating' });
    try {
      const { id: builder_id, code } = await service.invoke('builder.create', {});
      await save({ builder_id, code });
      const materials_directory = await claimMaterialsFolder(service.root, code);
      await save({ materials_directory, state: 'editing' });
    } catch (error) {
      await failWith(save, error, { state: 'failed' });
    }
  });
  return viewJob(service, id);
}
