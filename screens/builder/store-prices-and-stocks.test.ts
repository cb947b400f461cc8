import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type DraftForm, emptySku } from '../../contract/drafts.ts';
import { type FormPatch, patchedForm } from './draft-editor/index.ts';
import { inStores, priceRange, withStoreOffer } from './store-prices-and-stocks.ts';

test('a store has its own prices only as long as the seller wants them', () => {
  let form: DraftForm = { store_ids: ['s1', 's2'] };
  const offers = (patch: FormPatch) => {
    form = patchedForm(form, patch);
    return form.store_overrides;
  };
  offers(withStoreOffer('s1', 'k', { price: 12 }));
  offers(withStoreOffer('s1', 'k', { stock: 0 }));
  const both = { s1: { k: { price: 12, stock: 0 } }, s2: { k: { price: 9 } } };
  assert.deepEqual(offers(withStoreOffer('s2', 'k', { price: 9 })), both);
  assert.deepEqual(offers(inStores(['s1'])), { s1: both.s1 });
  assert.deepEqual(offers(inStores(['s2', 's1'])), { s1: both.s1 });
  assert.equal(form.store_id, 's2');
  assert.deepEqual(offers(withStoreOffer('s1', 'k', { price: undefined })), { s1: { k: { stock: 0 } } });
  assert.deepEqual(offers(withStoreOffer('s1', 'k', { stock: undefined })), {});
});

test('the price range is what buyers pay in the chosen stores', () => {
  const skus = [{ ...emptySku('k'), price: 10 }];
  const form = { skus, store_overrides: { s1: { k: { price: 8 } }, s2: { k: { stock: 1 } } } };
  assert.equal(priceRange({ ...form, store_ids: ['s1', 's2'] }), '8.00 ~ 10.00 元');
  assert.equal(priceRange({ ...form, store_ids: ['s1'] }), '8.00 元');
  assert.equal(priceRange({ skus }), '10.00 元');
  assert.equal(priceRange({ skus: [emptySku('k')] }), '');
});
