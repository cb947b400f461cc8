/*
 * Gives tests a product that has passed every production step, which they then alter to see what
 * lapses. readyProduct builds the draft from READY_FORM and the job from readyPreparation, then
 * lets acceptResult write a completed order into the job for each production module. Each order
 * keeps digests of the job and draft as they are at that moment, so what is changed afterwards
 * counts as a later edit.
 */
import type { Draft, DraftSku } from '../../contract/listings/drafts.ts';
import { PRODUCTION_MODULES } from '../../contract/products/orders.ts';
import type { Confirmed, PlatformQualification } from '../../contract/products/preparation.ts';
import { formDigest } from '../plan/confirmed-draft.ts';
import { newPreparation } from './create-product.ts';
import { requirementsFor } from './orders/order-contents.ts';
import { moduleInputDigest, outcome } from './outdated-results.ts';
import { optionSignature } from './product-basics/lapsed-store-check.ts';
import type { Preparation, ProductDraft, ProductJob } from './record.ts';

const AT = '2026-01-01T08:00:00.000Z';

/**
 * The image is the id of the SKU asset that readyProduct puts into the draft, so the two have to
 * change together.
 */
export const READY_SKU: DraftSku = {
  id: 's1',
  code: '',
  value1: '蓝色',
  value2: '大号',
  price: 39.9,
  stock: 100,
  image: 'a3',
};

export const READY_FORM = {
  title: '折叠收纳箱家用大容量衣物整理箱带盖透明塑料儿童玩具储物大箱子',
  store_id: 'recstore01',
  store_ids: ['recstore01'],
  publish_date: '2099-12-31',
  category1: '家居日用',
  category2: '收纳整理',
  category3: '收纳箱',
  spec1: '颜色分类',
  spec2: '规格',
  attributes: [{ name: '材质', value: '塑料' }],
  skus: [READY_SKU],
} satisfies Draft['form'];

/** All that the seller has to settle before anything is made. */
export function readyPreparation(): Preparation {
  // The signature comes from the same form that readyProduct copies into its draft, so the options
  // count as checked for exactly those values.
  return {
    ...newPreparation('折叠收纳箱', '手工录入'),
    direction: '大容量，可折叠',
    facts: [{ id: 'f1', field: '材质', value: '塑料', source: '供应商说明', status: 'confirmed' }],
    options: {
      verified: true,
      mode: 'operator',
      source: '运营确认',
      checked_at: AT,
      signature: optionSignature(READY_FORM),
    },
    pricing: { mode: 'direct', confirmed: true, source: '运营核对的售价' },
    qualification: { status: 'not_applicable', source: '类目规则' },
  };
}

/** A product that can be published: its images, its title and its SKUs were accepted. */
export function readyProduct(changes: Partial<Preparation> = {}): { job: ProductJob; draft: ProductDraft } {
  // The id also stands in for the digest, which gives each asset a different one without any file
  // on disk.
  const asset = (id: string, category: 'main' | 'detail' | 'sku') => {
    return { id, category, name: `${id}.png`, file: `${id}.png`, sha256: id };
  };
  // The form is cloned because tests write into it. Otherwise a brand set in one test would stay
  // in READY_FORM for the next.
  const draft: ProductDraft = {
    id: 'b1',
    code: '草稿-SP-1',
    revision: 1,
    state: 'editing',
    phase: 'editing',
    form: structuredClone(READY_FORM),
    assets: [asset('a1', 'main'), asset('a2', 'detail'), asset('a3', 'sku')],
  };
  // Changes replace whole fields of the preparation and aren't merged into them: a new `pricing`
  // has to bring its mode, its source and its confirmation.
  const job: ProductJob = {
    id: 'a'.repeat(64),
    external_request_id: 'product-1',
    state: 'editing',
    builder_id: 'b1',
    preparation: { ...readyPreparation(), ...changes },
  };
  // This comes after the changes are in the job, so the orders' digests and revisions already
  // include them.
  for (const module of PRODUCTION_MODULES) acceptResult(job, draft, module);
  return { job, draft };
}

/** The seller's confirmation of a product as it is now. */
export function confirmationOf(
  { revision }: Pick<Preparation, 'revision'>,
  draft: Pick<Draft, 'code' | 'form'>,
): Confirmed {
  const photos = { source_images: [], product_anchor_images: [], style_reference_images: [] };
  return { revision, builder_digest: formDigest(draft), at: AT, ...photos };
}

/** What a store's own page has said about certificates. */
export function storeFinding(
  found: Pick<PlatformQualification, 'status' | 'issues' | 'signature'>,
): PlatformQualification {
  const page = { store_id: 'recstore01', store_name: '暖屿', category: [], editor_url: '' };
  return { ...found, ...page, items: [], rule_hash: '', source: 'store_browser', checked_at: AT };
}

/** Adds the order whose result is in the draft. */
export function acceptResult(
  job: ProductJob,
  draft: ProductDraft,
  module: (typeof PRODUCTION_MODULES)[number],
): void {
  const { preparation, id: job_id, builder_id } = job;
  // The id follows from the module, for example "order-images", so tests can look an order up by
  // it, and accepting a module again replaces its order.
  const id = `order-${module}`;
  const input_digest = moduleInputDigest(job, draft, module);
  preparation.requests[id] = {
    id,
    request_id: id,
    job_id,
    builder_id,
    module,
    input_digest,
    state: 'completed',
    input_revision: preparation.revision,
    created_at: AT,
    output_directory: `/old/runtime/sop-api/jobs/${job_id}/requests/${id}`,
    producer: 'test',
    input: {},
    requirements: requirementsFor(preparation, module),
    outcome: outcome(draft, module),
  };
}
