/*
 * Runs `listingHandoffStatus` on a product with an adopted plan and checks the answer after some
 * parts of that product are changed. `statusAfter` builds a new product for each call, so no case
 * sees the changes of another. The first test covers plans that can be handed over, with or
 * without finished images. The second covers refusals, which are told apart by their reason.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import type { AdoptedVersion, PlanCompletion } from '../../../contract/products/plan.ts';
import { values } from '../../../contract/skus/sop-sku-limits.ts';
import { testPlannedProduct } from '../../../images/plans/test-planned-product.ts';
import { planning } from '../current-skus.ts';
import { planHash } from '../plan-hashes.ts';
import { listingHandoffStatus } from './listing-handoff.ts';

/** The status of a product whose adopted plan can be published, after changes to its parts. */
function statusAfter(changes: Record<string, object> = {}) {
  const product = testPlannedProduct();
  const { preparation, form } = product;
  const image = { id: 'm1', kind: 'main', copy: '可折叠', fact_ids: ['feature'] } as ImageSlot;
  const sku_copy = values(form).map(row => ({ ...row, fact_ids: [] }));
  // The plan is captured and hashed before the changes come in, so a later `direction` of 家用 no
  // longer fits `plan_hash`.
  const adopted = planning.capture({ sku_copy, images: [image] }, product);
  const adopted_version = {
    id: 'v1',
    builder_id: 'b1',
    product_plan_only: true,
    listing_draft: true,
    plan_hash: planHash(adopted),
    builder_snapshot: { title: form.title },
  } as AdoptedVersion;
  preparation.operation_plan = { state: '已采用方案', adopted, adopted_version };
  const completion = { can_create_task: true, can_complete: true } as PlanCompletion;
  completion.blocking_items = [];

  // These are the product's own objects and not copies, so a change to a part is a change to the
  // product.
  const fact = preparation.facts?.find(({ id }) => id === 'feature');
  const parts: Record<string, object | undefined> = {
    preparation,
    form,
    adopted,
    version: adopted_version,
    completion,
    fact,
    sku: form.skus?.[0],
    image: adopted.images?.[0],
  };
  // A value of undefined overwrites the key, which is how a mark such as `listing_draft` is taken
  // away. A name that isn't in `parts` changes nothing and gives no error.
  for (const [part, change] of Object.entries(changes)) Object.assign(parts[part] ?? {}, change);
  // Copied after the changes, so that the comparison shows only what the call itself did.
  const before = structuredClone(preparation);
  const status = listingHandoffStatus(product, 'b1', completion);
  assert.deepEqual(preparation, before, 'reading changes nothing');
  return status;
}

/**
 * `can_create_task` stays true, so the answer hangs on `listing_draft`: with it the listing can be
 * made but not published, without it the plan is refused.
 */
const NO_IMAGES = { can_complete: false, blocking_items: ['图片尚未完成逐张验收'] };

test('a listing of an adopted plan can be published once its images are there and show the product', () => {
  const ready = { ready: true, publish_ready: true, readiness: 'publish_ready', frozen_version_id: 'v1' };
  assert.deepEqual(statusAfter(), ready);
  assert.deepEqual(statusAfter({ version: { listing_draft: undefined } }), ready);
  assert.deepEqual(statusAfter({ image: { needs_refresh: true } }), ready, 'a mark is no change of the plan');

  const incomplete = {
    ready: true,
    publish_ready: false,
    readiness: 'listing_ready',
    frozen_version_id: 'v1',
  };
  assert.deepEqual(statusAfter({ completion: NO_IMAGES }), { ...incomplete, reason: '图片尚未完成逐张验收' });
  // `can_complete` is still true here, so the reason comes from the check of the images against
  // the changed fact, not from `blocking_items`.
  const { reason = '', ...outdated } = statusAfter({ fact: { value: '不可折叠' } });
  assert.deepEqual(outdated, incomplete);
  assert.match(reason, /图片计划已过期/);
});

test('no listing is made of a plan that is not the one that was adopted for this draft', () => {
  // The guards run in a fixed order and the first that fails gives the reason, so each case has to
  // pass the guards before its own.
  const cases: [reason: RegExp, changes: Record<string, object>][] = [
    [/先采用/, { preparation: { operation_plan: {} } }],
    [/在商品方案里继续/, { version: { product_plan_only: undefined } }],
    [/只采用了方案的图片/, { version: { freeze_mode: 'image_only' } }],
    [/另一份填写记录/, { version: { builder_id: 'b2' } }],
    [/逐张验收/, { version: { listing_draft: undefined }, completion: NO_IMAGES }],
    [/^商品方案内容与冻结版本不一致，请重新核对$/, { adopted: { direction: '家用' } }],
    [/标题或SKU和已采用的方案不同/, { form: { title: '收纳箱' } }],
    [/标题或SKU和已采用的方案不同/, { form: { skus: [] } }],
    [/标题或SKU和已采用的方案不同/, { sku: { value2: '中号' } }],
  ];
  for (const [reason, changes] of cases) {
    const status = statusAfter(changes);
    assert.equal(status.ready, false, String(reason));
    assert.match(status.reason ?? '', reason);
  }
});
