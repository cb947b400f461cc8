/*
 * Checks, on an opened product, how little a list row shows of each job, and that photos can be
 * sent for recognition without naming a job.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testPhoto } from '../../workbench/preparation/files/test-photos.ts';
import { openProduct } from '../../workbench/preparation/test-opened-product.ts';

test('a list shows the titles and states of all jobs, and nothing else of their products', async t => {
  const { id, builder_id, invoke, imported, service, read } = await openProduct(t);
  const { code } = await read();
  const other = await imported('order-1');
  const rows = await service.rows();
  // The detour through JSON drops fields that are undefined. The strict comparison would otherwise
  // tell them from missing ones, as with the error of the first row.
  assert.deepEqual(JSON.parse(JSON.stringify(rows)), [
    {
      id,
      external_request_id: 'product-1',
      code,
      state: 'editing',
      form: { title: code },
      preparation: { name: '折叠收纳箱', revision: 0, status: '待资料' },
    },
    {
      id: other.id,
      external_request_id: 'order-1',
      code: other.code,
      state: 'editing',
      error: null,
      form: { title: other.form?.title },
    },
  ]);
  // The row outlives its draft. Its form is then null, which differs from a form with an empty
  // title.
  await invoke('builder.delete', { id: builder_id });
  assert.equal((await service.rows())[0]?.form, null);
});

test('photos are recognised before they belong to a product', async t => {
  const { route } = await openProduct(t);
  const images = [{ ...(await testPhoto('front.png')), ref_key: 'front' }];
  const receipt = await route<{ status: string; images: { ref_key: string }[] }>(
    'POST',
    'preparation-jobs/intake_recognize',
    { request_id: 'r1', images },
  );
  assert.deepEqual([receipt.status, receipt.images[0]?.ref_key], ['preview', 'front']);
});
