/*
 * Takes one snapshot of a base form and plan, then lays small changes over them and checks which
 * of these `matchesSnapshot` still accepts. Each change replaces whole members of the form, and a
 * case without a plan of its own uses the base one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageSlot } from '../../contract/images/planned-image.ts';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import type { AdoptedVersion, ProductPlan } from '../../contract/products/plan.ts';
import { testSku } from '../../images/plans/test-planned-product.ts';
import { matchesSnapshot, takeSnapshot } from './adopted-draft.ts';

const FORM: DraftForm = {
  title: '折叠收纳箱',
  store_id: 'store1',
  publish_date: '2026-03-01',
  category1: '收纳整理',
  attributes: [{ name: '材质', value: 'PP塑料' }],
  skus: [testSku('s1', '小号'), testSku('s2', '大号')],
};
const PLAN: ProductPlan = { images: [{ id: 'm1', kind: 'main', copy: '可折叠' } as ImageSlot] };

test('a draft belongs to its adopted plan as long as buyers get the same offer in the same stores', () => {
  const [first, second] = FORM.skus ?? [];
  assert.ok(first && second);
  // A list with just `store1` counts as the same stores as `store_id` alone. A SKU's image and the
  // `needs_refresh` mark are left out of the digests, while the order of the SKUs is part of them.
  const cases: [isSame: boolean, form: DraftForm, plan?: ProductPlan][] = [
    [true, {}],
    [true, { store_ids: ['store1'], category2: '', brand: '暖屿' }],
    [true, { skus: [{ ...first, image: 'a1' }, second] }],
    [true, {}, { images: PLAN.images?.map(image => ({ ...image, needs_refresh: true })) }],
    [false, { store_ids: ['store1', 'store2'] }],
    [false, { publish_date: '2026-03-02' }],
    [false, { category1: '家居' }],
    [false, { title: '收纳箱' }],
    [false, { attributes: [] }],
    [false, { skus: [second, first] }],
    [false, { skus: [{ ...first, price: 1 }, second] }],
    [false, {}, { images: [] }],
  ];
  // A round trip through JSON drops members that are undefined, and the digest has to come out the
  // same without them.
  const builder_snapshot = JSON.parse(JSON.stringify(takeSnapshot(PLAN, FORM, true)));
  const version = { builder_snapshot } as AdoptedVersion;
  for (const [isSame, changes, plan = PLAN] of cases)
    assert.equal(matchesSnapshot(version, plan, { ...FORM, ...changes }), isSame, JSON.stringify(changes));

  // Without stores the snapshot holds an empty `store_id`, but `matchesSnapshot` compares with
  // stores, so `store1` differs.
  const withoutStores = { builder_snapshot: takeSnapshot(PLAN, FORM, false) } as AdoptedVersion;
  assert.equal(matchesSnapshot(withoutStores, PLAN, FORM), false);
});
