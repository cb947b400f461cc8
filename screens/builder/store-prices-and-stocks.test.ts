/*
 * Tests the form patches and price texts for stores on plain objects, without an editor or a page.
 * The first test carries one form through a chain of patches, so its steps depend on their order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { type FormPatch, patchedForm } from './draft-editor/index.ts';
import { inStores, priceRange, storePrices, withStoreOffer } from './store-prices-and-stocks.ts';

test('a store has its own prices only as long as the seller wants them', () => {
  let form: DraftForm = { store_ids: ['s1', 's2'] };
  const offers = (patch: FormPatch) => {
    // Each patch gets the form that the previous one left, as it would in an editor.
    form = patchedForm(form, patch);
    return form.store_overrides;
  };
  offers(withStoreOffer('s1', 'k', { price: 12 }));
  offers(withStoreOffer('s1', 'k', { stock: 0 }));
  const both = { s1: { k: { price: 12, stock: 0 } }, s2: { k: { price: 9 } } };
  assert.deepEqual(offers(withStoreOffer('s2', 'k', { price: 9 })), both);
  assert.deepEqual(offers(inStores(['s1'])), { s1: both.s1 });
  // The 9 of s2 was dropped when only s1 was chosen, so s2 returns without an entry.
  assert.deepEqual(offers(inStores(['s2', 's1'])), { s1: both.s1 });
  assert.equal(form.store_id, 's2');
  // Undefined removes the price, but a stock of 0 is a value and stays. Once the stock goes too,
  // the empty SKU and store entries vanish with it.
  assert.deepEqual(offers(withStoreOffer('s1', 'k', { price: undefined })), { s1: { k: { stock: 0 } } });
  assert.deepEqual(offers(withStoreOffer('s1', 'k', { stock: undefined })), {});
});

test('the price range is what buyers pay in the chosen stores', () => {
  const skus = [{ ...emptySku('k'), price: 10 }];
  const form = { skus, store_overrides: { s1: { k: { price: 8 } }, s2: { k: { stock: 1 } } } };
  // s1 sells at its own 8, while s2 overrides only the stock and so keeps the usual 10.
  assert.equal(priceRange({ ...form, store_ids: ['s1', 's2'] }), '8.00 ~ 10.00 元');
  assert.equal(priceRange({ ...form, store_ids: ['s1'] }), '8.00 元');
  assert.equal(priceRange({ skus }), '10.00 元');
  assert.equal(priceRange({ skus: [emptySku('k')] }), '');
});

test('prices of a single store are said to be those of the SKUs that have them', () => {
  const skus = ['红', '蓝', '绿'].map(value1 => ({ ...emptySku(value1), value1, price: 10 }));
  // 红 in s2 has only a stock of its own, so s2 counts one SKU and names it instead of giving a
  // number.
  const store_overrides = {
    s1: { 红: { price: 8 }, 蓝: { price: 9 } },
    s2: { 绿: { price: 7 }, 红: { stock: 1 } },
  };
  const stores = ['s1', 's2'].map(record_id => ({ record_id, code: record_id }));
  assert.equal(
    storePrices({ skus, store_overrides }, stores),
    's1 有 2 个SKU是 8.00 ~ 9.00 元、s2 的“绿”是 7.00 元',
  );
});
