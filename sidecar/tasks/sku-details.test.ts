/*
 * Puts two products into the database of a test draft, closes it, and then asks the sidecar for
 * the thumbnails and the SKU table. The first product has images and SKUs that differ in their
 * store prices. The second has no images, and a third record id belongs to no draft.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openRecords } from '../database.ts';
import { findDraft, saveDraft } from '../drafts/records.ts';
import { FORM, png, sku, TODAY, withDraft } from '../drafts/test-draft.ts';

test('a task shows the first main image and the SKUs of its product', async t => {
  const { root, sidecar, id } = await withDraft(t);
  const records = await openRecords(join(root, 'runtime/app.db'));
  // 蓝 costs 27 in one store and 25.5 elsewhere, so it must come back with `shared: false` and a
  // store price. 红 has no override and stays shared.
  const form = {
    ...FORM,
    skus: [
      sku('红', { value2: '大号', source_specification: '大红色 L' }),
      sku('蓝', { price: 25.5, stock: 0 }),
    ],
    store_overrides: { recstore02: { 蓝: { price: 27 } } },
  };
  saveDraft(records, {
    ...findDraft(records, id),
    form,
    state: 'ready',
    steps: { product: { id: 'rec0001' } },
  });
  // Read after the save above, so the copy also has the new form and is ready.
  const withoutImages = {
    ...findDraft(records, id),
    id: 'b0002',
    assets: [],
    steps: { product: { id: 'rec0002' } },
  };
  saveDraft(records, withoutImages);
  records.close();

  await sidecar.invoke('tasks.sync', { publish_date: TODAY });
  const thumbnail = (record_id: string) =>
    sidecar.invoke('tasks.thumbnail', { record_id, task_key: '', publish_date: TODAY });
  const { path = '' } = await thumbnail('rec0001');
  assert.deepEqual(readFileSync(path), png('main'));
  // A product without a main image gets a state as its answer, not an error.
  assert.deepEqual(await thumbnail('rec0002'), { state: 'failed' });

  const { title, skus, rows } = await sidecar.invoke('tasks.sku_details', { record_id: 'rec0001' });
  assert.equal(title, FORM.title);
  assert.deepEqual(rows, skus);
  assert.deepEqual(skus, [
    {
      id: '红',
      code: '红',
      source_text: '大红色 L',
      wording: '红 / 大号',
      price: 19.9,
      stock: 50,
      shared: true,
    },
    {
      id: '蓝',
      code: '蓝',
      source_text: '蓝',
      wording: '蓝',
      price: 25.5,
      stock: 0,
      shared: false,
      store_prices: [{ store: 'ST02', price: 27 }],
    },
  ]);
  await assert.rejects(sidecar.invoke('tasks.sku_details', { record_id: 'rec0009' }), {
    message: '填写记录不存在',
  });
});
