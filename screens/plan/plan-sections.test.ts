/*
 * Checks `planSections`, `nextSection` and `missingOn` together on small made-up products. Each
 * case varies the copy stage, the SKU's price and the photos, and names the page expected after
 * plan-basic and the text for what is missing, if any.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftSku } from '../../contract/drafts.ts';
import type { PlanStage } from '../../contract/product-plan.ts';
import type { PlannedJob } from './open-product/index.ts';
import { missingOn, nextSection, planSections } from './plan-sections.ts';

test('the next step skips what is finished, and waits for prices and photos on the page that has their fields', () => {
  // The image stage and its blocking item are the same in each case, so they can't explain a
  // difference. The cast lets the object hold only the fields that matter here.
  const job = (copy: PlanStage, sku: Partial<DraftSku>, photos: object[]): PlannedJob =>
    ({
      external_request_id: 'product-entry-1',
      form: { skus: [{ id: 's1', ...sku }] },
      preparation: {
        attachments: photos,
        operation_plan: { state: '待审核方案', proposed: {} },
        product_plan_completion: {
          ...{ basic: '已完成', copy, image: '未开始' },
          blocking_items: [...(copy === '已完成' ? [] : ['请改标题']), '图片尚未完成逐张验收'],
        },
      },
    }) as never;
  // `sku_ids` names the `s1` of the form, which is how the SKU gets its photo.
  const photo = { id: 'a', role: 'product_primary', dimensions: {}, sku_ids: ['s1'] };
  const cases: [product: PlannedJob, next: string, missing?: string][] = [
    [job('已完成', { price: 9 }, [photo]), 'plan-check'],
    [job('需要处理', { price: 9 }, [photo]), 'plan-copy'],
    [job('已完成', {}, [photo]), 'plan-check', '1 个SKU缺售价，请先填写'],
    [job('已完成', { price: 9 }, []), 'plan-images', '1 个SKU缺照片，请先选择照片'],
  ];
  for (const [product, next, missing] of cases) {
    const sections = planSections(product);
    assert.equal(nextSection(sections, 'plan-basic').page, next);
    // A case without a third entry expects undefined, so nothing may be reported as missing.
    assert.equal(missingOn(product, sections, 'plan-basic'), missing);
  }
});
