import type { Draft } from '../../contract/listings/drafts.ts';
import { isRecord } from '../../contract/payload.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import type { AlwaysStored, PreparationRecord } from '../../contract/products/preparation.ts';
import type { WithFields } from '../../contract/with-fields.ts';
import { refuse } from '../../platform/refusal.ts';

/** The record of a product that has a job. It always has these parts. */
export type Preparation = WithFields<PreparationRecord, AlwaysStored>;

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

function isListOfRecords(value: unknown): boolean {
  return Array.isArray(value) && value.every(isRecord);
}

function isText(value: unknown): boolean {
  return typeof value === 'string';
}
