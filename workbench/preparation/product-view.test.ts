/*
 * Checks what viewProduct() works out afresh at each reading: the state of orders and images, the
 * readiness of a plan, the confirmation, and the paths of files. Each test takes a ready product,
 * changes job or draft directly in memory, and views it again. Since viewing stores nothing, some
 * tests also check that the order in the job has remained as it was.
 */
import assert from 'node:assert/strict';
import { join, resolve } from 'node:path';
import { test } from 'node:test';
import type { Attachment } from '../../contract/products/attachments.ts';
import type { AcceptedReceipt, DeliveredAsset } from '../../contract/products/orders.ts';
import type { ProductPlanRecord } from '../../contract/products/plan.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { testAttachment } from '../../images/plans/test-planned-product.ts';
import { executionReadyPlan } from '../plan/sop-product-plan/index.ts';
import { jobFolder } from './files/job-files.ts';
import { viewProduct } from './product-view.ts';
import { confirmationOf, readyProduct } from './test-product.ts';
import type { Services } from './work.ts';

/**
 * The draft is handed over, so viewProduct() doesn't read one, and the root is all that the
 * services need to hold here.
 */
const view = async (root: string, { job, draft }: ReturnType<typeof readyProduct>) => {
  const { preparation } = await viewProduct({ root } as Services, job, draft);
  assert.ok(preparation);
  return preparation;
};

test('accepted images count as long as the product is the one that they were made for', async () => {
  const product = readyProduct();
  const { preparation } = product.job;
  // Three checked assets count as two images, because pictures of certificates are not among the
  // product's images.
  const kinds = ['main', 'detail', 'qualification'] as const;
  const assets = kinds.map(kind => ({ kind, visual_checked: true }) as DeliveredAsset);
  const receipt: AcceptedReceipt = {
    fingerprint: '',
    request_id: 'order-images',
    assets,
    evidence: '',
    at: '',
  };
  preparation.receipts = { r1: receipt };
  assert.deepEqual((await view('/', product)).image_layers?.output, { state: 'accepted', count: 2 });
  // A new direction changes the digest of the product's inputs. The order no longer matches it, so
  // its receipt doesn't count, though it is still there.
  preparation.direction = '便携';
  assert.deepEqual((await view('/', product)).image_layers?.output, { state: 'pending', count: 0 });
});

test('an order that nobody has finished is out of date when the seller changes the SKUs in the listing builder', async () => {
  const product = readyProduct();
  const order = product.job.preparation.requests['order-images'];
  assert.ok(order);
  order.state = 'pending';
  const state = async () => (await view('/', product)).requests?.['order-images']?.state;
  assert.equal(await state(), 'pending');
  // Changed in the draft alone, as another page would do it: no action has had the chance to mark
  // the order.
  product.draft.form.skus.push({ ...emptySku('new'), value1: '小号' });
  assert.equal(await state(), 'stale');
  // The view shows a stale copy, while the stored order is still pending.
  assert.equal(order.state, 'pending');
});

test('a plan without ordered images is as far as the images in the draft', async () => {
  // A plan without generated images keeps those of the listing, so the layers are counted from the
  // draft and not from an order.
  const product = readyProduct({
    operation_plan: { adopted: { execution_policy: { ai_image_generation: false } } },
  });
  const complete = await view('/', product);
  assert.deepEqual(complete.image_layers?.output, { state: 'accepted', count: 3 });
  assert.equal(complete.product_plan_completion?.image, '已完成');
  const [sku] = product.draft.form.skus;
  // One SKU without an image is enough to bring the count from 3 to 0, as buyers must see every
  // SKU.
  if (sku) sku.image = '';
  const incomplete = await view('/', product);
  assert.deepEqual(incomplete.image_layers?.output, { state: 'pending', count: 0 });
  assert.notEqual(incomplete.product_plan_completion?.image, '已完成');
});

test('the version of a plan tells all that stands in its way, unless it was checked when it was adopted', async () => {
  const codes = async (operation_plan: ProductPlanRecord, attachments: Attachment[] = []) => {
    // The first element of the result is the readiness itself, and the codes of the blocking items
    // follow.
    const product = readyProduct({ operation_plan, attachments });
    const { readiness } = (await view('/', product)).execution_ready_plan ?? {};
    return [readiness?.execution_ready, ...(readiness?.blocking_items ?? []).map(({ code }) => code)];
  };
  const proposed = { execution_policy: {} };
  const [isReady, ...missing] = await codes({ state: '待审核方案', proposed });
  assert.equal(isReady, false);
  for (const code of ['category_rules_missing', 'image_policy_invalid'])
    assert.ok(missing.includes(code), code);

  const photo = testAttachment('front', 'product_primary');
  const execution_policy = { ai_image_generation: true, image_types: ['main' as const] };
  // The same plan with and without a main photo of the product, so that only the attachment can
  // make the difference.
  for (const [attachments, isMissing] of [
    [[], true],
    [[photo], false],
  ] as const) {
    const found = await codes({ state: '待审核方案', proposed: { execution_policy } }, [...attachments]);
    assert.equal(found.includes('product_primary_missing'), isMissing);
  }

  // This readiness was stored with the adopted version. It is shown as it is, without the
  // obstacles that a fresh check would look for.
  const readiness = { execution_ready: true, blocking_items: [], warnings: [], rule_evidence: {} };
  const version = executionReadyPlan({ planVersionId: 'v1', state: 'adopted', readiness });
  const adopted = { execution_policy: { ai_image_generation: false } };
  const plan = { state: '已采用方案', adopted, execution_ready_plan: version } as const;
  assert.deepEqual(await codes(plan), [true]);
  // A plan that covers only the product is not ready for execution, even with the same stored
  // version.
  assert.equal((await codes({ ...plan, product_plan_only: true }))[0], false);
});

test('a confirmation is shown only while it holds', async () => {
  const product = readyProduct();
  const { draft, job } = product;
  const confirmed = confirmationOf(job.preparation, draft);
  job.preparation.confirmed = confirmed;
  assert.deepEqual((await view('/', product)).confirmed, confirmed);
  // On the listing builder's page.
  draft.form.brand = '暖屿';
  // The confirmation is still in the job, but it was given for a form without this brand.
  assert.equal((await view('/', product)).confirmed, null);
});

test('an order names the files where they are now, after the seller has moved the project folder', async () => {
  const [before, now] = [resolve('/old/project'), resolve('/new')];
  const product = readyProduct();
  const { id, preparation } = product.job;
  const order = preparation.requests['order-images'];
  assert.ok(order);
  const photo = (root: string) => join(jobFolder(root, id), 'inputs/p1.png');
  const folder = (root: string) => join(jobFolder(root, id), 'requests/order-images');
  // Lies outside the job's folder. It tells where the seller took the photo from, so the move must
  // not rewrite it.
  const chosen = resolve('/old/photos/p1.png');
  const source = { id: 'p1', name: 'p1.png', sha256: '', source_path: chosen };
  order.output_directory = folder(before);
  order.input = { attachments: [{ ...source, path: photo(before) }] };

  const moved = (await view(now, product)).requests?.['order-images'];
  assert.deepEqual(moved?.output_directory, folder(now));
  assert.deepEqual(moved.input.attachments, [{ ...source, path: photo(now) }]);
  // Strict equality: as long as the folder hasn't moved and the order is up to date, the view
  // passes on the very same object, not a copy.
  assert.equal((await view(before, product)).requests?.['order-images'], order);
});
