/*
 * Creates a product job by handing jobs.create the external request number and a callback that
 * prepares the draft and the folder. The callback's result supplies the product data, and the
 * finished job is checked before its view is returned.
 */
import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Payload } from '../../contract/commands/index.ts';
import type { JobView } from '../../contract/jobs.ts';
import { refuse } from '../../platform/refusal.ts';
import { jobFolder } from './files.ts';
import { blankForm, newPreparation, requireProduct } from './record.ts';
import { viewProduct } from './view.ts';
import type { Services } from './work.ts';

const REQUEST_ID = /^[\w.-]{1,120}$/;

/** Creates the job of a new product. The same request gets the same job again. */
export async function createProduct(services: Services, body: Payload): Promise<JobView> {
  const { external_request_id } = body;
  // Anything but a string counts as empty, so a number sent as the name is treated like a missing
  // one.
  const [name, source] = [body.name, body.source].map(text => (typeof text === 'string' ? text.trim() : ''));
  if (!name && !source) throw refuse('请填写商品名称或来源', 400);
  if (typeof external_request_id !== 'string' || !REQUEST_ID.test(external_request_id))
    throw refuse('外部请求号无效', 400);

  const job = await services.jobs.create(external_request_id, async ({ id }, draft) => {
    const form = blankForm(draft.form, randomUUID());
    // The form is saved against the revision of the draft that was passed in. The preparation is
    // returned only after this and the folder have succeeded.
    await services.invoke('builder.save', { id: draft.id, revision: draft.revision, form });
    await mkdir(join(jobFolder(services.root, id), 'inputs'), { recursive: true });
    return { preparation: newPreparation(name ?? '', source ?? '') };
  });
  // Comes before requireProduct so that the seller reads the job's own error.
  if (job.state === 'failed') throw refuse(`商品没有建成：${job.error ?? ''}。请重新新建商品`);
  requireProduct(job);
  return viewProduct(services, job);
}
