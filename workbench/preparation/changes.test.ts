/*
 * Builds a ready product, changes one part of it, runs markChanged and looks at which orders end
 * up stale. The first test works through two tables, one of changes to the preparation and one of
 * changes to the form, each paired with the modules that should lapse. The other two cover image
 * orders that depend on an adopted plan, and the input that remains in a stale order. markChanged
 * alters the job in place, so each case gets its own product.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Attachment } from '../../contract/products/attachments.ts';
import {
  PRODUCTION_MODULES,
  type ProductionInput,
  type ProductionModule,
} from '../../contract/products/orders.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import { freezeSources } from '../../images/design/photos/sop-source-images.ts';
import { markChanged } from './changes.ts';
import type { Preparation, ProductDraft } from './record.ts';
import { readyProduct } from './test-product.ts';

/**
 * The lists of outdated modules are filtered from this array, so an expected list has to follow
 * its order.
 */
const ALL = [...PRODUCTION_MODULES];
const PHOTO = {
  id: 'p1',
  name: '1.png',
  sha256: '1',
  dimensions: { width: 9, height: 9 },
  role: 'product_front',
};
const NOTES = { id: 'n1', name: '说明.txt', sha256: '2' };
/**
 * Adding NOTES should outdate every order and adding TABLE none. Both are attachments without a
 * role, but only TABLE carries a snapshot.
 */
const TABLE = { id: 't1', name: '来源.json', sha256: '3', snapshot: {} };
const FACT: ProductFact = { id: 'f1', field: '材质', value: '塑料', source: '包装', status: 'confirmed' };

test('a change makes a result outdated only when the result would now be another one', () => {
  // Each change is assigned over the preparation at the top level, so a nested object such as
  // `options` or `pricing` is replaced as a whole, not merged.
  const product: [change: object, outdated: ProductionModule[]][] = [
    [{ name: '收纳盒' }, ALL],
    [{ source: '另一个来源' }, ALL],
    [{ direction: '便携' }, ALL],
    [{ facts: [{ ...FACT, value: '玻璃' }] }, ALL],
    [{ facts: [{ ...FACT, source: '供应商' }] }, []],
    [{ attachments: [PHOTO, NOTES] }, ALL],
    [{ attachments: [PHOTO, TABLE] }, []],
    [{ attachments: [{ ...PHOTO, role: 'product_back' }] }, ['images']],
    [{ attachments: [{ ...PHOTO, style_domain: 'hero' }] }, ['images']],
    [{ options: { image_intake: { sku_candidates: [] } } }, ALL],
    [{ options: { source: '店铺后台' } }, []],
    [{ qualification: { status: 'required', source: '类目规则' } }, []],
    [{ platform_qualification: { status: 'blocked', issues: ['缺少质检报告'] } }, []],
    [{ pricing: { mode: 'direct', confirmed: true, source: '新的价目表' } }, ['skus']],
    [{ workflow: { snapshot: 't1' } }, ['skus']],
  ];
  // Copies of the product's own SKU differ from it in one field, so a case shows the effect of
  // that field alone: `value2` outdates everything, `price` only the SKUs, `image` nothing.
  const sku = readyProduct().draft.form.skus[0];
  const form: typeof product = [
    [{ category3: '收纳袋' }, ALL],
    [{ brand: '暖屿' }, ['title']],
    [{ attributes: [] }, ['title']],
    [{ title: '另一个标题' }, []],
    [{ skus: [{ ...sku, value2: '小号' }] }, ALL],
    [{ skus: [{ ...sku, price: 5 }] }, ['skus']],
    [{ skus: [{ ...sku, image: '' }] }, []],
    [{ store_overrides: { recstore01: { s1: { price: 5 } } } }, ['skus']],
  ];
  // Returns the modules whose order is stale after the change. An order that doesn't exist counts
  // as not stale.
  const outdatedAfter = (change: (preparation: Preparation, form: ProductDraft['form']) => void) => {
    const { job, draft } = readyProduct({ attachments: [PHOTO] });
    change(job.preparation, draft.form);
    markChanged(job, draft);
    const { requests } = job.preparation;
    return ALL.filter(module => requests[`order-${module}`]?.state === 'stale');
  };
  for (const [change, outdated] of product)
    assert.deepEqual(
      outdatedAfter(preparation => Object.assign(preparation, change)),
      outdated,
      JSON.stringify(change),
    );
  for (const [change, outdated] of form)
    assert.deepEqual(
      outdatedAfter((_, form) => Object.assign(form, change)),
      outdated,
      JSON.stringify(change),
    );
});

test('paid images stay good when the seller adds photos that their plan does not use', () => {
  const source_images = freezeSources([PHOTO]);
  // A second photo with its own id leaves the plan's photo as it was. The same id with another
  // digest, or no photo at all, takes away what the images were made from.
  const cases: [Attachment[], state: string][] = [
    [[PHOTO, { ...PHOTO, id: 'p2', sha256: '2' }], 'completed'],
    [[{ ...PHOTO, sha256: '2' }], 'stale'],
    [[], 'stale'],
  ];
  for (const [attachments, state] of cases) {
    const operation_plan = { adopted: { source_images } };
    const { job, draft } = readyProduct({ attachments: [PHOTO], operation_plan });
    // The photos are replaced only after the product is built, so the order still stands for the
    // earlier ones.
    job.preparation.attachments = attachments;
    markChanged(job, draft);
    assert.equal(job.preparation.requests['order-images']?.state, state);
  }
});

test('an outdated order keeps only what its images can be ordered again from', () => {
  const { job, draft } = readyProduct();
  const { requests } = job.preparation;
  const kept: ProductionInput = { name: '折叠收纳箱', facts: [FACT], source_images: [{ asset_id: 'p1' }] };
  // Adds what has to disappear again: a fact marked `matrix`, the form and the attachments.
  const input = { ...kept, facts: [FACT, { ...FACT, matrix: true }], form: draft.form, attachments: [NOTES] };
  // All orders share one input object, so any difference in what remains comes from the module.
  for (const order of Object.values(requests)) order.input = input;
  // A new name outdates all modules, so every order goes through remainingInput. The kept input
  // still has the name that was ordered.
  job.preparation.name = '收纳盒';
  markChanged(job, draft);
  const left = ALL.map(module => requests[`order-${module}`]?.input);
  assert.deepEqual(left, [kept, {}, {}]);
});
