/*
 * Takes a product with a proposed plan through the steps between adopting the plan and having its
 * listing and images. Each test opens its own product with `openProposal`, changes the draft or
 * the photos' uses, and then runs an action that must either go on or refuse with a certain
 * message. The order of the steps matters, since an action is judged by what was saved before it.
 */
import assert from 'node:assert/strict';
import { existsSync, rmSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { test } from 'node:test';
import type { JobView } from '../../../contract/products/listing-jobs.ts';
import { startService } from '../../../host/sop-api/test-service.ts';
import { whenFree } from '../../../platform/files.ts';
import type { ProductView } from '../test-opened-product.ts';
import { addChannel, openProposal } from './test-plan.ts';

test('a listing is filled before it has a store, and its prices may follow', async t => {
  const { act, save, route, builder_id, read } = await openProposal(t);
  await save({ store_id: '', store_ids: [] });
  const prepared = await act('listing_prepare', { plan_revision: 1 });
  const { listing_handoff, listing_task_draft, operation_plan: plan } = prepared.preparation;
  const frozen_version_id = plan?.adopted_version?.id;
  // The two flags are separate: without a store the listing can be filled, but not published. The
  // publish check below must give the very reason that is stored here.
  assert.deepEqual([listing_handoff?.ready, listing_handoff?.publish_ready], [true, false]);
  assert.equal(listing_task_draft?.frozen_version_id, frozen_version_id);
  assert.equal(prepared.form?.title, plan?.adopted?.title);
  await assert.rejects(route('POST', 'builder-publish-check', { builder_id }), {
    message: listing_handoff?.reason,
  });
  // A save has to name the version that was frozen with the plan. Another id is refused, and the
  // right one still passes afterwards.
  await assert.rejects(act('listing_save', { frozen_version_id: 'earlier' }), /任务冻结版本已变化/);
  await act('listing_save', { frozen_version_id });

  // The store and a new price come after the listing was saved. Neither may undo the finished
  // title and SKUs, so only the images are still pending.
  await save({ store_id: 'recstore01', skus: prepared.form?.skus?.map(sku => ({ ...sku, price: 45 })) });
  const { requests = {} } = (await act('plan_continue')).preparation;
  const states = Object.values(requests).map(({ module, state }) => `${module} ${state}`);
  assert.deepEqual(states.sort(), ['images pending', 'skus completed', 'title completed']);

  const { title } = (await read()).form ?? {};
  // Without its first character the title differs from the adopted one, and going on would mix two
  // versions.
  await save({ title: `${title}`.slice(1) });
  await assert.rejects(act('plan_continue'), /标题已局部修改，请将当前版本纳入方案后继续/);
  // The refusal must also stay readable in the plan, not just in the answer to the action. Joining
  // both fields lets one pattern check them.
  const { error, execution_status } = (await read()).preparation.operation_plan ?? {};
  assert.match(`${error} ${execution_status}`, /标题已局部修改.+保留当前成果，待补齐依赖/);
});

test('images are ordered once, and only when nothing is open that would make them worthless', async t => {
  const { root, act, adopt, fill, read } = await openProposal(t);
  addChannel(root);
  const execution_policy = {
    ai_image_generation: true,
    image_profile_id: 'channel-1',
    image_types: ['main'],
  };
  const prepare = () => act<JobView & { image_request_id: string }>('image_prepare');
  await assert.rejects(prepare(), /先采用当前商品方案/);
  await adopt({ product_plan_only: true, defer_production: true, execution_policy });
  // Read before the category is emptied, so that the original category and qualification can be
  // put back below.
  const { form, preparation } = await read();
  await fill({ category3: '' });
  await assert.rejects(prepare(), /请先选好三级类目/);
  // Whether the listing needs a certificate may be open until it is published.
  await fill({ category3: form?.category3 }, { qualification: { status: 'unknown', source: '' } });
  // The same request id has to come back each time, even after the qualification has changed. A
  // new id would mean a second order for the same images.
  const { image_request_id } = await prepare();
  assert.equal((await prepare()).image_request_id, image_request_id);
  await fill({}, { qualification: preparation.qualification });
  assert.equal((await prepare()).image_request_id, image_request_id);

  // Every photo becomes a general product photo, which differs from the uses that the plan was
  // adopted with. Images are refused until the new uses are confirmed.
  const images = preparation.attachments?.map(({ id }) => {
    return { attachment_id: id, role: 'product_primary', sku_ids: [] };
  });
  await act('source_images_reclassify', { images });
  await assert.rejects(prepare(), /商品照片的用途在采用后有改动/);
  await act('confirm');
  const { operation_plan: plan } = (await prepare()).preparation ?? {};
  assert.deepEqual(
    plan?.adopted?.source_images?.map(({ sku_ids }) => sku_ids),
    [undefined, undefined, undefined],
  );
});

test('without a main photo, the seller is told to choose one, not to pay for another plan', async t => {
  const { root, act, adopt, adoptImages, finishImages, read, save } = await openProposal(t);
  addChannel(root);
  const execution_policy = {
    ai_image_generation: true,
    image_profile_id: 'channel-1',
    image_types: ['main'],
  };
  const request = { product_plan_only: true, defer_production: true, execution_policy };
  await finishImages();
  await adoptImages(request);
  await adopt(request);
  const { form, preparation } = await read();
  // Photos of single SKUs stay in use and all others are put aside, so no photo of the product as
  // a whole is left to serve as the main one.
  const images = preparation.attachments?.map(({ id, sku_ids = [] }) => {
    return { attachment_id: id, role: sku_ids.length > 0 ? 'product_primary' : 'unused', sku_ids };
  });
  await act('source_images_reclassify', { images });
  // New SKU values make the planned images outdated, which forces the update that needs a main
  // photo.
  await save({ skus: form?.skus?.map(sku => ({ ...sku, value1: `新${sku.value1}` })) });
  await act('confirm');
  for (const action of ['plan_continue', 'image_prepare'])
    await assert.rejects(act(action), {
      message: '图片规划已过期，有图片不能自动更新：请先选择一张真实产品规划主图',
    });
});

test('after the project folder was moved, images are made from the photos in their new place', async t => {
  const { root, id, adopt, end } = await openProposal(t, {
    execution_policy: { ai_image_generation: false },
  });
  await adopt({ product_plan_only: true, defer_production: true });
  // The service has to stop before its folder is renamed.
  await end();
  const place = `${root}-moved`;
  await whenFree(root, () => rename(root, place));
  const moved = await startService(place);
  // The moved folder can only be removed once the second service has ended.
  t.after(async () => {
    await moved.end();
    rmSync(place, { recursive: true, force: true, maxRetries: 5 });
  });
  const path = `preparation-jobs/${id}`;
  const { revision, preparation } = await moved.route<ProductView>('GET', path);
  const request = { revision, preparation_revision: preparation.revision };
  const prepared = await moved.route<ProductView>('POST', `${path}/image_prepare`, request);
  // Should the request hold no photos, the empty default makes the count below fail, where the
  // loop alone would pass without checking anything.
  const { source_images = [] } = Object.values(prepared.preparation.requests ?? {})[0]?.input ?? {};
  assert.equal(source_images.length, 3);
  // The old folder is gone by now, so a path that still pointed into it would fail here.
  for (const { path = '' } of source_images) assert.ok(existsSync(path), path);
});
