/*
 * Runs production orders through opening, claiming, progress and completion, and checks when an
 * order is given again, refused or replaced. `openReady` supplies a confirmed product with two
 * helpers: `order` asks as the seller does, `tell` as a producer does. Whatever a test changes in
 * the product has to be confirmed before the next order, unless the refusal itself is what it
 * looks for.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import type { Payload } from '../../../contract/commands/index.ts';
import type { ProductionRequest } from '../../../contract/products/orders.ts';
import { testTable } from '../../../skus/tables/test-table.ts';
import { testPhoto } from '../files/test-photos.ts';
import { READY_FORM, readyPreparation } from '../test-product.ts';
import { openOrders, openWithTable } from './test-order.ts';

const PRODUCER = 'test-producer';

/** A product whose results can be ordered. */
async function openReady(t: TestContext) {
  const product = await openOrders(t);
  const { fill, confirm, act, route, id } = product;
  await fill(READY_FORM, readyPreparation());

  const order = (module: string, body: Payload = {}) =>
    act<ProductionRequest>('request', { module, ...body });
  // `body` comes last, so a test can speak for another producer.
  const tell = (action: string, body: Payload) =>
    route<ProductionRequest>('POST', `preparation-jobs/${id}/${action}`, { producer: PRODUCER, ...body });
  // Has to follow `fill`, since an order is refused for a product that isn't confirmed as it
  // stands.
  await confirm();
  return { ...product, order, tell };
}

test('a result is ordered once for the same product, and made by one producer', async t => {
  const { order, tell, read, fill, confirm, store, attachNew } = await openReady(t);
  const { data } = await testPhoto('正面.png');
  await attachNew({ '正面.png': Buffer.from(data, 'base64') });
  await confirm();
  const first = await order('images');
  const request_id = first.id;
  assert.ok(existsSync(first.output_directory));
  const [photo] = first.input.source_images ?? [];
  assert.equal(readFileSync(photo?.path ?? '', 'base64'), data);
  // The order is still pending and its input digest is the same, so no second one is opened.
  assert.equal((await order('images')).id, request_id);

  const progress = { request_id, status: 'failed', evidence: '余额不足' };
  // Nobody has claimed the order yet, so it has no producer who could report.
  await assert.rejects(tell('progress', progress), /请求版本或执行方不匹配/);
  const claimed = await tell('claim', { request_id });
  // The time of the claim is written only while the order is pending, so the repetition gives an
  // equal answer.
  assert.deepEqual(await tell('claim', { request_id }), claimed);
  await assert.rejects(tell('claim', { request_id, producer: 'another' }), /其他执行方/);
  // Every plain object inherits these names, so looking up an action without checking for own keys
  // would find something.
  for (const action of ['constructor', '__proto__'])
    await assert.rejects(tell(action, { request_id }), /准备接口不存在/);
  // The product was changed, and changed back.
  await store({ requests: { [request_id]: { ...claimed, state: 'stale' } } });
  // A stale order stays refused even though its digest fits the product again.
  await assert.rejects(tell('claim', { request_id }), /不存在或已过期/);
  await store({ requests: { [request_id]: claimed } });
  // State and producer fit here, so the refusal comes from the status: `constructor` is inherited
  // by the table of statuses, not its own key.
  await assert.rejects(tell('progress', { ...progress, status: 'constructor' }), /生产进度无效/);
  await assert.rejects(tell('progress', { ...progress, producer: 'another' }), /执行方不匹配/);
  // A failure blocks the product's status but leaves the order claimed, so its producer can go on.
  assert.equal((await tell('progress', progress)).state, 'claimed');
  assert.equal((await read()).preparation.status, '阻塞：生产失败');

  // The category belongs to what the images were ordered for. The old order can't be claimed any
  // more, and confirming leads to a new one.
  await fill({ category3: '收纳盒' });
  await assert.rejects(tell('claim', { request_id }), /不存在或已过期/);
  await confirm();
  assert.notEqual((await order('images')).id, request_id);
});

test('nothing is ordered for a product that the seller has not confirmed as it is', async t => {
  const { order, store, fill } = await openReady(t);
  await assert.rejects(order('constructor'), /生产模块无效/);
  await assert.rejects(order('images', { previous_request_id: 'x' }), /接续/);
  await store({ pricing: { mode: 'direct', confirmed: false } });
  await assert.rejects(order('skus'), /计价规则尚未确认/);
  // Unconfirmed pricing holds back only the SKUs.
  await order('title');
  await store({ revision: 1 });
  await assert.rejects(order('title'), /先审核并确认当前准备方向/);
  // The source of the prices is checked before the confirmation, so this message comes first
  // although both are wanting.
  await store({ pricing: { mode: 'source_plus', confirmed: true, source: '来源表' } });
  await assert.rejects(order('title'), /重新核对并应用SKU候选/);
  // Pricing and revision are put back, so that only the changed brand stands against the
  // confirmation.
  await fill({ brand: '暖屿' }, { pricing: readyPreparation().pricing, revision: 0 });
  await assert.rejects(order('title'), /先审核并确认当前准备方向/);
});

test('SKUs without a cost have no price yet, but texts that are not the source’s stop everything', async t => {
  const { act, apply, fill, confirm } = await openWithTable(t, testTable([{ cost_display_yuan: '' }]));
  const { form } = await apply();
  await confirm();
  await assert.rejects(act('request', { module: 'skus' }), /成本/);
  await act('request', { module: 'title' });

  // The changed text now contradicts the source. That is checked for each module, so even the
  // title is refused, and confirming doesn't help.
  await fill({ skus: form?.skus?.map(sku => ({ ...sku, value2: '2个装' })) });
  await confirm();
  await assert.rejects(act('request', { module: 'title' }), /不能仅改文字改变计价数量/);
});

test('a title that the seller has changed can be accepted again, from the proposals that were paid for', async t => {
  const { order, tell, hand, fill, confirm, store, read } = await openReady(t);
  const first = await order('title');
  const claimed = await tell('claim', { request_id: first.id });
  const candidates = { titles: [READY_FORM.title], model: '模型' };
  await store({ requests: { [first.id]: { ...claimed, candidates } } });
  const result = { title: READY_FORM.title, facts_confirmed: true };
  await hand(claimed, result);
  await confirm();
  // A completed order is given again as long as the draft still has its result.
  assert.equal((await order('title')).id, first.id);

  await fill({ title: '另一个标题' });
  await confirm();
  // The completed order no longer holds, but its input is the same. The new one therefore names it
  // as its predecessor and takes over its candidates.
  const second = await order('title');
  assert.deepEqual(
    [second.state, second.previous_request_id, second.candidates],
    ['pending', first.id, candidates],
  );
  await hand(await tell('claim', { request_id: second.id }), result);
  assert.ok((await read()).preparation.issues?.every(({ field }) => field !== 'title'));
});
