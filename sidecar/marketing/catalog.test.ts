/*
 * Publishes one product in two ways and checks what the marketing catalog then shows for each
 * store. The first store gets the product itself through the tasks of the day, the second gets a
 * link from a finished round. Both have their own price for one SKU, so a mix-up of stores or
 * forms would show in the numbers. At the end the drafts are deleted, and the catalog must not
 * change.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { localDay } from '../../contract/days.ts';
import type { MarketingSku } from '../../contract/marketing.ts';
import { taskKey } from '../../contract/tasks.ts';
import { openRecords } from '../database.ts';
import { FORM, png, sku } from '../drafts/test-draft.ts';
import { writeFinishedRound } from '../rounds/test-finished-round.ts';
import { withProduct } from '../rounds/test-round.ts';
import { until, writeScript } from '../test-process.ts';

const STORES = ['recstore01', 'recstore02'];

test('a store has what was published in it, a product or a link of it, at the prices of this store', async t => {
  const publish_date = localDay(new Date());
  // The first store sells at 28 and 40, the second at 30 and 25.5: an override replaces the price
  // of its SKU only.
  const { root, invoke, act, parent_record_id } = await withProduct(t, {
    publish_date,
    store_ids: STORES,
    skus: [sku('红', { price: 30 }), sku('蓝', { price: 40 })],
    store_overrides: { recstore01: { 红: { price: 28 } }, recstore02: { 蓝: { price: 25.5 } } },
  });
  writeScript(root, { step_ms: 1 });
  const records = await openRecords(join(root, 'runtime/app.db'));
  const plan_id = await writeFinishedRound(root, records, {
    parent_record_id,
    store_record_ids: STORES,
    link_count: 1,
    photo: async shade => png(`image ${shade}`),
  });
  records.close();
  /** Without the example, which stands last. */
  const published = async (store_id: string) => {
    const { items } = await invoke('marketing.catalog', { store_id });
    // One row for each product: name, lowest price, highest price, then the prices of the SKUs in
    // their order.
    return items
      .slice(0, -1)
      .map(({ name, price_min, price_max, skus }) => [name, price_min, price_max, ...skus.map(priceOf)]);
  };
  const priceOf = ({ price }: MarketingSku) => price;

  const [productStore, linkStore] = STORES as [string, string];
  await invoke('tasks.sync', { publish_date });
  await invoke('tasks.run', {
    publish_date,
    start_request_id: 'first',
    store_ids: [productStore],
    task_keys: [taskKey(parent_record_id, productStore)],
  });
  await act('v2_task_start', {
    selections: [{ plan_id, link_ids: ['link-1'] }],
    store_record_ids: [linkStore],
    mode: '立即',
    scheduled_at: null,
    start_request_id: 'second',
    restart_confirmed: false,
    duplicate_confirmed: false,
  });
  // Both commands answer before the publishing is done, so the catalogs are read until each has a
  // product.
  await until(async () => (await Promise.all(STORES.map(published))).every(({ length }) => length > 0));
  assert.deepEqual(await published(productStore), [[FORM.title, 28, 40, 28, 40]]);
  const [link, ...others] = await published(linkStore);
  assert.match(String(link?.[0]), /^第1款/);
  // The range is sorted, the SKUs are not: 25.5 to 30, then 30 for the first SKU and 25.5 for the
  // second.
  assert.deepEqual([link?.slice(1), others], [[25.5, 30, 30, 25.5], []]);

  // Sellers tidy up their listings when the products are in the stores.
  for (const { id } of await invoke('builder.list')) await invoke('builder.delete', { id });
  assert.deepEqual(await published(productStore), [[FORM.title, 28, 40, 28, 40]]);
});
