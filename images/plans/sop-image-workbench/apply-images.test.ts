/*
 * Tests what promoting a draft does to a product's plan record: the promised number of images, the
 * texts and versions that stay or go, and the size of the record over repeated promotions. Each
 * test builds a real draft for a test product and passes it to promote with a minimal planning
 * object.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CountContract, ImageKind, ImageSlot } from '../../../contract/images/planned-image.ts';
import type { ProductPlanRecord } from '../../../contract/products/plan.ts';
import type { PlannedProduct } from '../planned-product.ts';
import { testPlannedProduct } from '../test-planned-product.ts';
import { promote } from './apply-images.ts';
import { buildDraft } from './build-draft.ts';
import { newDraftSelection } from './main-and-sku-photos.ts';

/**
 * Copies the plan without noting dependencies. The optional SKU step is left out, so promote uses
 * its default, which returns the plan unchanged.
 */
const planning = { capture: <Plan>(plan: Plan) => structuredClone(plan) };

/**
 * Promises just the four images that testDraft starts with, two main and two detail.
 */
const count_contract: CountContract = {
  version: 1,
  source: { kind: 'confirmed_product_plan', id: null, revision: null, digest: null },
  final_delivery: { main: 2, detail: 2, sku: 0, total: 4 },
  sku_policy: 'current_confirmed_skus',
  exclusions: [],
  production: { local_final: 0, scene_card_child: 0 },
};

function slot(id: string, kind: ImageKind): ImageSlot {
  return {
    id,
    kind,
    order: 1,
    width: 1024,
    height: 1024,
    copy: '可折叠',
    scene: '',
    sku_ids: [],
    fact_ids: ['feature'],
    reference_ids: ['front'],
  };
}

function testDraft(product: PlannedProduct, removed: ImageSlot[] = []) {
  const images = [slot('m1', 'main'), slot('m2', 'main'), slot('d1', 'detail'), slot('d2', 'detail')];
  const draft = buildDraft(product, {
    images: images.filter(({ id }) => !removed.some(image => image.id === id)),
    material_selection: newDraftSelection(product.sources, []),
    count_contract,
  });
  // Removed images are added after the build, because buildDraft takes deleted images only from an
  // earlier draft.
  return { ...draft, deleted_images: removed };
}

test('removed images are not promised any more, but something must be left', () => {
  const product = testPlannedProduct();
  const removing = (...images: ImageSlot[]) =>
    promote(product, testDraft(product, images), planning).proposed;
  assert.deepEqual(removing()?.count_contract, count_contract);
  // Taking one image of each kind away turns 2 + 2 into 1 + 1, so the total falls from 4 to 2.
  // Taking both detail images leaves none of that kind, which is refused.
  const plan = removing(slot('m2', 'main'), slot('d1', 'detail'));
  assert.deepEqual(plan?.count_contract?.final_delivery, { main: 1, detail: 1, sku: 0, total: 2 });
  assert.throws(() => removing(slot('d1', 'detail'), slot('d2', 'detail')), /至少保留/);
});

test('a plan keeps its own texts, and nothing of the images that it had before', () => {
  const proposed = {
    title: '旧标题',
    direction: '家用',
    image_system_version: 2,
    design_qa_version: 2,
  } as const;
  const product = testPlannedProduct({ operation_plan: { proposed, image_request_id: 'order' } });
  // The old plan has no selling points, so the one expected below has to come from the product's
  // adopted texts. The two version fields go because the old plan's image fields are stripped and
  // this draft brings none of its own.
  const record = promote(product, { ...testDraft(product), count_contract: undefined }, planning);
  const { title, direction, selling_points, image_system_version, design_qa_version } = record.proposed ?? {};
  assert.deepEqual([title, direction, selling_points?.length], ['旧标题', '家用', 1]);
  assert.deepEqual([image_system_version, design_qa_version], [undefined, undefined]);
  assert.deepEqual([record.state, record.image_request_id], ['待审核方案', undefined]);
  // The plan and the promoted draft have to name the same version, or the plan's images couldn't
  // be traced to their draft.
  assert.equal(record.proposed?.image_draft_version_id, record.image_draft?.version_id);
});

test("a product's record doesn't grow with each promotion", () => {
  const input = { facts: [], note: 'x'.repeat(100_000) };
  const request = { id: 'order', module: 'images', state: 'completed', input_digest: 'd', input };
  const sizes: number[] = [];
  let operation_plan: ProductPlanRecord = {};
  // Each round starts from the record that the round before produced, with its proposal adopted,
  // so anything archived inside an archive would add up.
  for (let round = 0; round < 4; round += 1) {
    const product = testPlannedProduct({ operation_plan, requests: { order: request as never } });
    operation_plan = promote(product, testDraft(product), planning);
    operation_plan.adopted = operation_plan.proposed;
    sizes.push(JSON.stringify(operation_plan).length);
  }
  // The first rounds may still grow while the archives fill for the first time. From the third to
  // the fourth, less than 100 characters may be added.
  const [, , third = 0, fourth = 0] = sizes;
  assert.ok(fourth - third < 100, String(sizes));
  assert.ok(fourth < 100_000, 'the input of an order is archived');
});
