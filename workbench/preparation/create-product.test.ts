/*
 * Requests new products through the route and checks that one external request number leads to one
 * job: after a restart, after a failure halfway, and when two requests arrive together. The last
 * test covers requests that must be refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openProduct } from './test-opened-product.ts';

test('a new product gets one job with an empty draft, however often it is requested', async t => {
  const { id, read, route, sent, restart } = await openProduct(t);
  const { form, preparation, state } = await read();
  assert.deepEqual([state, preparation.status, preparation.revision], ['editing', '待资料', 0]);
  assert.deepEqual([form?.title, form?.skus?.length, form?.skus?.[0]?.stock], ['', 1, 5000]);

  await restart();
  // Only the request number decides which job is meant, so the other name is ignored and no second
  // draft is created.
  const again = { name: '另一个名称', external_request_id: 'product-1' };
  const { id: same, preparation: kept } = await route('POST', 'preparation-jobs', again);
  assert.deepEqual([same, kept?.name, sent('builder.create')], [id, '折叠收纳箱', 1]);
});

test('a product whose creation has failed is created by the same request later', async t => {
  const { route, script } = await openProduct(t);
  // Each round breaks another call to the builder. The number contains the call's name, so the
  // second round can't find the job of the first.
  for (const type of ['builder.create', 'builder.save']) {
    const product = { name: '箱子', external_request_id: `new-${type}` };
    script({ rules: [{ type, do: 'error', message: '连接中断' }] });
    await assert.rejects(route('POST', 'preparation-jobs', product), /连接中断/);
    script({});
    const again = () => route('POST', 'preparation-jobs', product);
    // Both requests run at once and must end with the same draft.
    const [job, same] = await Promise.all([again(), again()]);
    assert.deepEqual([job.state, job.form?.skus?.length], ['editing', 1]);
    assert.equal(same.builder_id, job.builder_id);
  }
});

test('a job that belongs to another program never becomes a product', async t => {
  const { route } = await openProduct(t);
  await route('POST', 'listing-jobs', { external_request_id: 'order-1', schema_version: 1 });
  // The first number belongs to a job without product data. A name of blanks is empty after
  // trimming, and a request number can't contain a space.
  const cases: [body: object, message: RegExp][] = [
    [{ name: '箱子', external_request_id: 'order-1' }, /没有商品资料/],
    [{ name: ' ', source: '', external_request_id: 'new' }, /名称或来源/],
    [{ name: '箱子', external_request_id: 'a b' }, /外部请求号无效/],
  ];
  for (const [body, message] of cases)
    await assert.rejects(route('POST', 'preparation-jobs', body), { message });
});
