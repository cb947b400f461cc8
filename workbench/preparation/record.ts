import { type Draft, emptySku } from '../../contract/listings/drafts.ts';
import { isRecord } from '../../contract/payload.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import type { AlwaysStored, OptionsCheck, PreparationRecord } from '../../contract/products/preparation.ts';
import type { DecidedPricing } from '../../contract/skus/matrix.ts';
import type { WithFields } from '../../contract/with-fields.ts';
import { refuse } from '../../platform/refusal.ts';

/** The record of a product that has a job. It always has these parts. */
export type Preparation = WithFields<PreparationRecord, AlwaysStored>;

/** A new one has these, too. Others may be older. */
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

/** The listing job of a product that is being prepared. */
export interface ProductJob extends ListingJob {
  builder_id: string;
  preparation: Preparation;
}

/** A draft whose form has all parts that a product needs. */
export interface ProductDraft extends Draft {
  form: WithFields<
    Draft['form'],
    'skus' | 'attributes' | 'category1' | 'category2' | 'category3' | 'spec1' | 'spec2' | 'title'
  >;
}

/** What is said of a damaged record. Nobody repairs it, because it may belong to a published listing. */
export const DAMAGED = '准备记录结构无效，原任务保留待核对';

const TEXTS = ['category1', 'category2', 'category3', 'spec1', 'spec2', 'title'] as const;
const LISTS = ['skus', 'attributes'] as const;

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

/** Fails when the job belongs to no product, or when its record is damaged. A damaged record is never repaired. */
export function requireProduct(job: ListingJob): asserts job is ProductJob {
  const { preparation } = job;
  if (!preparation) throw refuse('这个任务没有商品资料，请重新选择商品', 404);
  const { facts, attachments, requests, receipts, options, pricing, qualification } = preparation;
  const intact =
    [facts, attachments].every(Array.isArray) &&
    [requests, receipts, options, pricing, qualification].every(isRecord);
  if (!intact) throw refuse(DAMAGED);
}

/** The draft with empty parts in place of missing ones. Fails when a part can't be used. */
export function normalizedDraft(draft: Draft): ProductDraft {
  const { form } = draft;
  const parts = [
    ...LISTS.map(key => [key, form[key] ?? [], isListOfRecords] as const),
    ...TEXTS.map(key => [key, form[key] ?? '', isText] as const),
  ];
  if (!parts.every(([, value, isUsable]) => isUsable(value)))
    throw refuse('填写记录里有内容读不了，请在商品填写页核对');
  return { ...draft, form: { ...form, ...Object.fromEntries(parts) } } as ProductDraft;
}

type BlankForm = WithFields<
  ProductDraft['form'],
  'description' | 'brand' | 'store_id' | 'store_ids' | 'qualifications'
>;

/** The form of a new product. Fields that this program doesn't know stay. */
export function blankForm(form: Draft['form'], skuId: string): BlankForm {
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

function isListOfRecords(value: unknown): boolean {
  return Array.isArray(value) && value.every(isRecord);
}

function isText(value: unknown): boolean {
  return typeof value === 'string';
}
