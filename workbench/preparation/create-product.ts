import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { PayloadOf } from '../../contract/commands/index.ts';
import { isFilled } from '../../contract/payload.ts';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import { textDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { jobFolder } from './files/index.ts';
import { viewProduct } from './product-view.ts';
import { blankForm, newPreparation, type ProductJob, requireProduct } from './record.ts';
import type { SaveJob, Services } from './work.ts';

const REQUEST_ID = /^[\w.-]{1,120}$/;

/** As a client sends it. */
type NewProduct = { [Field in keyof PayloadOf<'sop.preparation_create'>]?: unknown };

/** Creates the job of a new product. The same request gets the same job again. */
export async function createProduct(services: Services, body: NewProduct): Promise<ProductView> {
  const { external_request_id } = body;
  const [name = '', source = ''] = [body.name, body.source].map(text => (isFilled(text) ? text.trim() : ''));
  if (!name && !source) throw refuse('请填写商品名称或来源', 400);
  if (typeof external_request_id !== 'string' || !REQUEST_ID.test(external_request_id))
    throw refuse('外部请求号无效', 400);

  const { root, invoke, jobs } = services;
  const id = textDigest(external_request_id);
  const create = async (save: SaveJob) => {
    const draft = await invoke('builder.create', {});
    const { id: builder_id, revision, code } = draft;
    await invoke('builder.save', { id: builder_id, revision, form: blankForm(draft.form, randomUUID()) });
    await mkdir(join(jobFolder(root, id), 'inputs'), { recursive: true });
    const preparation = newPreparation(name, source);
    // The job isn't stored before it is complete. So after a failure, the same request can simply come again.
    const job: ProductJob = { id, external_request_id, state: 'editing', builder_id, code, preparation };
    return save(job);
  };
  const job = jobs.find(id) ?? (await jobs.inTurn(id, async save => jobs.find(id) ?? create(save)));
  requireProduct(job);
  return viewProduct(services, job);
}
