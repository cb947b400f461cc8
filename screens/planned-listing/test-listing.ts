/*
 * Builds a draft and a planned job that agree with each other, as a starting point for tests. The
 * ids tie the parts together: SKU `k` uses asset `i`, and the job, its adopted version and the
 * draft all carry `b`. A test passes only what should differ. A changed draft goes in as the third
 * argument of `testPlannedJob`, which takes the form, assets and revision from it.
 */
import type { Draft, DraftForm } from '../../contract/listings/drafts.ts';
import { testDraft } from '../../contract/listings/test-draft.ts';
import type { ProductPlanRecord } from '../../contract/products/plan.ts';
import type { PreparationRecord } from '../../contract/products/preparation.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';

/** 30 characters, as each planned title has. */
export const TITLE = '高硼硅玻璃保鲜盒家用密封带盖冰箱收纳盒食品级微波炉饭盒便当盒';
/**
 * Passes the pattern in `handoffFault`, which asks for 64 hexadecimal digits.
 */
export const PLAN = 'a'.repeat(64);

const FORM: DraftForm = {
  title: TITLE,
  store_id: 's1',
  store_ids: ['s1'],
  publish_date: '2030-01-05',
  category1: '家居',
  category2: '收纳',
  category3: '收纳箱',
  spec1: '规格',
  skus: [{ id: 'k', code: 'K', value1: '大号', value2: '', price: 29.9, stock: 5, image: 'i' }],
};

/** A draft that lacks nothing. */
export function testListing(form: DraftForm = {}): Draft {
  const image = { name: 'i.png', file: 'i.png', sha256: '' };
  // Ids are paired by position: main gets `m`, detail `d` and sku `i`, the one that the SKU in
  // `FORM` names as its image.
  const assets = (['main', 'detail', 'sku'] as const).map((category, index) => {
    return { ...image, id: ['m', 'd', 'i'][index] ?? '', category };
  });
  // Given fields replace the defaults whole, so `skus` must be passed as a complete list.
  return testDraft({ id: 'b', form: { ...FORM, ...form }, assets });
}

/** The job of its adopted plan. Nothing is left to do for it, except for the changes. */
export function testPlannedJob(
  preparation: PreparationRecord = {},
  plan: ProductPlanRecord = {},
  { form, assets, revision }: Draft = testListing(),
): PlannedJob {
  // The same id and values as the SKU in `FORM`. A SKU with another id counts as new in
  // `hasUnfinishedSku`.
  const sku_copy = [{ id: 'k', value1: '大号', value2: '', fact_ids: [] }];
  const version = { id: 'v1', builder_id: 'b', revision: 2, adopted_at: '2030-01-01T00:00:00Z' };
  const ready = { ready: true, publish_ready: true, readiness: 'publish_ready', frozen_version_id: 'v1' };
  const photo = { name: 'p.png', sha256: '', dimensions: { width: 900, height: 900 } };
  // `plan` is merged into the operation plan, while `preparation` comes last and replaces whole
  // entries: an `operation_plan` in it discards the default one together with `plan`.
  return {
    id: PLAN,
    external_request_id: 'r',
    state: 'editing',
    builder_id: 'b',
    form,
    assets,
    revision,
    preparation: {
      revision: 1,
      issues: [],
      attachments: [{ ...photo, id: 'p', role: 'product_primary' }],
      listing_handoff: ready as PreparationRecord['listing_handoff'],
      operation_plan: {
        state: '已采用方案',
        adopted: { title: TITLE, sku_copy },
        adopted_version: version as ProductPlanRecord['adopted_version'],
        ...plan,
      },
      ...(preparation as object),
    },
  };
}
