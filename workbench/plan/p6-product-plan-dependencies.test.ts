/*
 * Captures what two images show, changes the product or plan, and reads the `needs_refresh` marks
 * that `refresh` leaves. One image names its sources. The other has none, so its dependencies are
 * found by searching its texts. The later tests cover image drafts and the choice of plan that
 * `assertCurrent` judges.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageSlot, SellingPoint } from '../../contract/images/planned-image.ts';
import type { DraftSku } from '../../contract/listings/drafts.ts';
import type { ProductPlan } from '../../contract/products/plan.ts';
import type { PlannedProduct } from '../../images/plans/planned-product.ts';
import { operate } from '../../images/plans/sop-image-workbench/index.ts';
import { testPlannedProduct } from '../../images/plans/test-planned-product.ts';
import { assertCurrent, capture, refresh } from './p6-product-plan-dependencies.ts';

const FORM = { category1: '家居日用', attributes: [{ name: '材质', value: 'PP塑料' }] };

/** The plan of a product with an image that names its sources, and one whose texts only repeat what is known. */
function plannedProduct(): PlannedProduct & { plan: ProductPlan } {
  const product = testPlannedProduct();
  const { preparation } = product;
  Object.assign(product.form, FORM);
  const image: ImageSlot = {
    id: 'bound',
    kind: 'main',
    order: 1,
    width: 1024,
    height: 1024,
    sku_ids: [],
    fact_ids: [],
    copy: '可折叠',
    scene: '',
    reference_ids: ['front'],
    source_refs: [
      { kind: 'asset', id: 'front', revision: 0, digest: '' },
      { kind: 'fact', id: 'use', revision: 0, digest: '' },
    ],
  };
  // The empty `source_refs` makes `capture` search the texts. It finds the first selling point,
  // the attribute value and the category in `copy`, and the fact `feature` in the recipe. The
  // quote in `6"箱` is escaped in the JSON that is searched, so the selling point matches only if
  // it is escaped too.
  const free: ImageSlot = {
    ...image,
    id: 'free',
    source_refs: [],
    sku_ids: ['s1'],
    copy: '可折叠的6"箱 PP塑料 家居日用',
    recipe: { evidence: [{ fact_id: 'feature', text: '可折叠' }] },
  };
  const points: SellingPoint[] = ['6"箱', '带盖'].map(text => ({ text, fact_ids: [] }));
  // Adopted selling points in `copy_skills` would take precedence over those of the plan, and
  // changing the plan's points would then have no effect.
  preparation.copy_skills = {};
  const plan = capture({ images: [image, free], selling_points: points }, product);
  // The proposed plan and the returned `plan` are one object. `refresh` replaces its `images`
  // member, so the tests can read the marks from `product.plan`.
  preparation.operation_plan = { proposed: plan };
  return { ...product, plan };
}

const outdated = ({ images = [] }: ProductPlan) =>
  images.filter(({ needs_refresh }) => needs_refresh).map(({ id }) => id);

test('an image is outdated as long as something that it shows is another one', () => {
  type Change = (product: ReturnType<typeof plannedProduct>) => void;
  const fact =
    (id: string): Change =>
    ({ preparation }) => {
      // The fact is changed in place, and its id has to exist, or the case would pass or fail
      // without having changed anything.
      const found = preparation.facts?.find(known => known.id === id);
      assert.ok(found);
      found.value = '别的';
    };
  const sku =
    (index: number, change: Partial<DraftSku>): Change =>
    ({ form }) =>
      Object.assign(form.skus?.[index] ?? {}, change);
  const point =
    (index: number): Change =>
    ({ plan }) =>
      Object.assign(plan.selling_points?.[index] ?? {}, { text: '别的' });
  // A change counts only if the image's digest covers it. For a SKU that is `id`, `value1` and
  // `value2`, so a new price marks nothing. The point at index 1, `带盖`, is in neither image's
  // text, so changing it marks nothing either.
  const cases: [name: string, change: Change, outdated: string[]][] = [
    ['nothing', () => {}, []],
    ['the fact of one', fact('use'), ['bound']],
    ['the fact in the recipe of the other', fact('feature'), ['free']],
    ['a fact that none shows', fact('name'), []],
    ['the photo', ({ preparation }) => preparation.attachments?.shift(), ['bound']],
    ['the SKU', sku(0, { value1: '黑色' }), ['free']],
    ['its price', sku(0, { price: 5 }), []],
    ['another SKU', sku(1, { value1: '黑色' }), []],
    ['the selling point', point(0), ['free']],
    ['another selling point', point(1), []],
    ['the attribute', ({ form }) => Object.assign(form, { attributes: [] }), ['free']],
    ['the category', ({ form }) => Object.assign(form, { category1: '箱包' }), ['free']],
    ['a text on the image', ({ plan }) => Object.assign(plan.images?.[0] ?? {}, { copy: '新' }), ['bound']],
  ];
  for (const [name, change, expected] of cases) {
    // The changes alter the product in place, so each case needs a new one.
    const product = plannedProduct();
    change(product);
    refresh(product);
    assert.deepEqual(outdated(product.plan), expected, name);
  }

  const product = plannedProduct();
  const { attachments } = product.preparation;
  // The order matters: the photos go first and then come back. `refresh` leaves the captured
  // digest alone, so the same photos give the same digest again and the mark goes.
  for (const [photos, expected] of [
    [[], ['bound']],
    [attachments, []],
  ] as const) {
    // The copied `preparation` still shares its `operation_plan`, so the marks reach
    // `product.plan`.
    refresh(Object.assign(product, { preparation: { ...product.preparation, attachments: photos } }));
    assert.deepEqual(outdated(product.plan), expected);
  }
});

test('images that were handed over stay as they were, and others are outdated only for a reason', () => {
  const product = testPlannedProduct();
  const { preparation } = product;
  const { operation_plan } = operate(product, { operation: 'create', image_system_version: 2 }, { capture });
  const { image_draft: draft } = operation_plan;
  assert.ok(draft);
  preparation.operation_plan = operation_plan;
  refresh(product);
  // Nothing has changed since the draft was created, so no slot may be stale yet.
  assert.deepEqual(operation_plan.image_draft?.stale_slot_ids, []);

  const promoted = { ...draft, state: 'promoted' as const };
  for (const image_draft of [draft, promoted]) {
    preparation.operation_plan = { image_draft };
    preparation.facts = [];
    refresh(product);
    // Compares identity, not content: `refresh` puts a new object in place of the open draft but
    // leaves the promoted one untouched.
    assert.equal(preparation.operation_plan.image_draft === image_draft, image_draft === promoted);
  }
});

test('only images of the plan that is asked about count', () => {
  const product = plannedProduct();
  const { preparation, plan } = product;
  // The adopted plan has only the image `free`, which doesn't depend on a photo.
  const adopted = { ...plan, images: plan.images?.slice(1) };
  preparation.operation_plan = { state: '已采用方案', proposed: plan, adopted };
  assertCurrent(product);
  preparation.attachments = [];
  // `refresh` marks `bound` in the proposed plan, but without a plan argument the adopted one is
  // judged, and that has no outdated image.
  assertCurrent(product);
  assert.throws(() => assertCurrent(product, plan), {
    message: '图片计划已过期，请先重新生成受影响图片方案：bound',
    code: 'product_plan_image_plan_stale',
    image_ids: ['bound'],
  });
  // The copy carries the mark on `bound` from the call before. It passes because of its policy,
  // not because its images are current.
  assertCurrent(product, { ...plan, execution_policy: { ai_image_generation: false } });
});
