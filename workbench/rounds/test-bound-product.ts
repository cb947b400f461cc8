/*
 * Builds a job and a draft that agree with each other, for tests that need a confirmed product.
 * The title, the SKUs and the draft's id are shared between both sides, and confirmAgain runs last
 * because its digest covers the finished form. A test that changes the form or the preparation's
 * revision afterwards has to call confirmAgain to make the confirmation match again.
 */
import type { Draft, DraftSku } from '../../contract/listings/drafts.ts';
import { testDraft } from '../../contract/listings/test-draft.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import type { PlannedSkuText } from '../../contract/products/plan.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import { formDigest } from '../plan/confirmed-draft.ts';

/**
 * Stands in both the form and the adopted plan, which keeps the two titles equal.
 */
const TITLE = '充电式手电钻家用多功能电动螺丝刀小型轻便手枪钻套装工具箱五金';
const AT = '2026-01-01T08:00:00.000Z';

/** A product with its record, whose seller has confirmed it. The SKUs are in two colours. */
export function testBoundProduct({ skus = 2, facts = 2 } = {}): { job: ListingJob; draft: Draft } {
  const rows = Array.from({ length: skus }, (_, index): DraftSku => {
    // The colour alternates and the voltage rises every second SKU: indexes 0 to 3 give 蓝色 12V, 橙色
    // 12V, 蓝色 13V and 橙色 13V, so no pair repeats.
    const texts = { value1: index % 2 ? '橙色' : '蓝色', value2: `${12 + Math.floor(index / 2)}V` };
    return { id: `s${index}`, code: `DRILL-${index}`, ...texts, price: 89.9, stock: 50, image: 'a1' };
  });
  const known = Array.from({ length: facts }, (_, index): ProductFact => {
    // Index 0 is the product name and later ones are features. The adopted selling point cites f1,
    // so it has its fact only when facts is at least 2.
    const [field, value] = index ? [`特点${index}`, `夹头可以快速更换${index}`] : ['商品名称', '手电钻'];
    return { id: `f${index}`, field, value, source: '供应商说明', status: 'confirmed' };
  });
  const draft = testDraft({
    form: {
      title: TITLE,
      category1: '五金工具',
      category2: '电动工具',
      category3: '电钻',
      spec1: '颜色',
      spec2: '电压',
      skus: rows,
    },
  });
  const job: ListingJob = {
    id: 'job',
    external_request_id: 'drill',
    builder_id: draft.id,
    record_id: 'rec1',
    state: 'bind_ready',
    bind_ready: true,
    preparation: {
      revision: 3,
      name: '手电钻',
      facts: known,
      operation_plan: {
        state: '已采用方案',
        revision: 2,
        adopted_at: AT,
        adopted: {
          schema_version: 1,
          title: TITLE,
          selling_points: [{ text: '换夹头快', fact_ids: ['f1'] }],
          sku_copy: rows.map(({ id, value1, value2 }): PlannedSkuText => {
            return { id, value1, value2, fact_ids: [] };
          }),
        },
      },
    },
  };
  confirmAgain({ job, draft });
  return { job, draft };
}

/** The seller confirms the product as it is now. */
export function confirmAgain({ job, draft }: { job: ListingJob; draft: Draft }): void {
  const { preparation = {} } = job;
  // Replaces the whole confirmation inside the job that was passed in, so the job must have a
  // preparation to keep it.
  preparation.confirmed = {
    revision: preparation.revision ?? 0,
    builder_digest: formDigest(draft),
    at: AT,
    source_images: [],
    product_anchor_images: [],
    style_reference_images: [],
  };
}
