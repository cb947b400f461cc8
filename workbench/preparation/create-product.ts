/*
 * Turns a client's request into a stored product job with a blank draft, or finds the job that the
 * same request made before. createProduct checks the input, derives the job's id from the external
 * request number and looks it up. Only when nothing is found does it create the draft, save the
 * blank form, make the folder and store the job, in this order. newPreparation and blankForm
 * supply the starting values, and the view of the job is returned in both cases.
 */
import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { PayloadOf } from '../../contract/commands/index.ts';
import type { Draft } from '../../contract/listings/drafts.ts';
import { isFilled } from '../../contract/payload.ts';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import type { OptionsCheck } from '../../contract/products/preparation.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import type { DecidedPricing } from '../../contract/skus/skus-from-tables.ts';
import type { WithFields } from '../../contract/with-fields.ts';
import { textDigest } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { jobFolder } from './files/job-files.ts';
import { viewProduct } from './product-view.ts';
import type { Preparation, ProductDraft } from './record.ts';
import { type ProductJob, requireProduct } from './record.ts';
import type { SaveJob, Services } from './work.ts';

/**
 * One to 120 letters, digits, underscores, dots or hyphens. `product-1` passes, `a b` doesn't.
 */
const REQUEST_ID = /^[\w.-]{1,120}$/;

/** As a client sends it. */
type NewProduct = { [Field in keyof PayloadOf<'sop.preparation_create'>]?: unknown };

/** A new product has these fields, too. Older ones can lack them. */
type NewPreparation = WithFields<
  Preparation,
  | 'inventory_source'
  | 'reference_strategy'
  | 'category_rules'
  | 'execution_readiness'
  | 'product_classification'
  | 'benchmark_reference'
  | 'status'
  | 'confirmed'
> & { pricing: DecidedPricing; options: Pick<OptionsCheck, 'verified' | 'source' | 'checked_at'> };

type BlankForm = WithFields<
  ProductDraft['form'],
  'description' | 'brand' | 'store_id' | 'store_ids' | 'qualifications'
>;

/** Creates the job of a new product. The same request gets the same job again. */
export async function createProduct(services: Services, body: NewProduct): Promise<ProductView> {
  const { external_request_id } = body;
  // Values that aren't filled become empty strings and the rest is trimmed, so one of the two
  // fields is enough.
  const [name = '', source = ''] = [body.name, body.source].map(text => (isFilled(text) ? text.trim() : ''));
  if (!name && !source) throw refuse('请填写商品名称或来源', 400);
  if (typeof external_request_id !== 'string' || !REQUEST_ID.test(external_request_id))
    throw refuse('外部请求号无效', 400);

  const { root, invoke, jobs } = services;
  // The id depends on the request number alone. A repeated request with another name or source
  // therefore gets the earlier job unchanged.
  const id = textDigest(external_request_id);
  const create = async (save: SaveJob) => {
    const draft = await invoke('builder.create', {});
    const { id: builder_id, revision, code } = draft;
    // The save has to name the revision that the create call returned.
    await invoke('builder.save', { id: builder_id, revision, form: blankForm(draft.form, randomUUID()) });
    // With `recursive`, a folder left by an earlier failed attempt is no error, so the request can
    // be repeated.
    await mkdir(join(jobFolder(root, id), 'inputs'), { recursive: true });
    const preparation = newPreparation(name, source);
    // The job isn't stored before it is complete. So after a failure, the same request can simply come again.
    const job: ProductJob = { id, external_request_id, state: 'editing', builder_id, code, preparation };
    return save(job);
  };
  // The first lookup answers a repeated request without waiting. The second runs when it is this
  // request's turn, because another one with the same number may have stored the job meanwhile.
  // Without it, two simultaneous requests would each create a draft.
  const job = jobs.find(id) ?? (await jobs.inTurn(id, async save => jobs.find(id) ?? create(save)));
  // The job that was found may have come from elsewhere and have no product data, so this applies
  // to found jobs as well as new ones.
  requireProduct(job);
  return viewProduct(services, job);
}

/**
 * The starting state: revision 0, nothing verified or confirmed, no orders. markChanged counts up
 * from this revision.
 */
export function newPreparation(name: string, source: string): NewPreparation {
  return {
    revision: 0,
    name,
    source,
    direction: '',
    facts: [],
    attachments: [],
    inventory_source: '用户默认：未特别注明每个SKU库存5000，显式0保留，已有任务不重置',
    options: { verified: false, source: '', checked_at: '' },
    pricing: { confirmed: false, mode: 'source_plus', multiplier: '', source: '' },
    qualification: { status: 'unknown', source: '' },
    reference_strategy: 'optimized',
    category_rules: null,
    execution_readiness: null,
    requests: {},
    receipts: {},
    product_classification: null,
    benchmark_reference: null,
    status: '待资料',
    confirmed: null,
  };
}

/** The form of a new product. Fields that this program doesn't know stay. */
export function blankForm(form: Draft['form'], skuId: string): BlankForm {
  // The spread comes first so that the blank values replace those of the given form. The single
  // SKU gets its id from the caller.
  return {
    ...form,
    title: '',
    description: '',
    brand: '',
    store_id: '',
    store_ids: [],
    category1: '',
    category2: '',
    category3: '',
    spec1: '',
    spec2: '',
    attributes: [],
    qualifications: [],
    skus: [emptySku(skuId)],
  };
}
