/*
 * Starts from one complete offer that must pass unchanged, and spoils one part of it at a time to
 * see that the whole answer is refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkedOffer } from './checked-offer.ts';

const PICTURE = 'https://cbu01.alicdn.com/img/a.jpg';

const SKU = {
  id: '1',
  specs: [{ name: null, value: '黑色' }],
  price: 2.6,
  dropship_price: null,
  tiers: [{ min: 5, price: 2.6 }],
  image: PICTURE,
};
const OFFER = {
  id: '655871203994',
  url: 'https://detail.1688.com/offer/655871203994.html',
  title: '中筒袜',
  supplier: null,
  category: null,
  attributes: [],
  skus: [SKU],
  tiers: [],
  dropship_price: null,
  dropship_label: null,
  shipping_fee: 0,
  shipping_label: null,
  origin: null,
  images: { primary: [PICTURE], detail: [], sku: [PICTURE] },
  missing: [],
  sku_matrix_complete: true,
};

test('an offer is used only when every part of the answer has its form', () => {
  // The result is built field by field, so the unknown field "more" has to be gone from it.
  assert.deepEqual(checkedOffer({ ...OFFER, more: 1 }), OFFER);
  // Each entry replaces a single field, so nothing else can cause the error. If one is accepted,
  // the message of the assertion shows which.
  const faults: object[] = [
    { id: '../1' },
    { title: ['中筒袜'] },
    { skus: 'many' },
    { skus: [{ ...SKU, price: '2.6' }] },
    { skus: [{ ...SKU, price: -1 }] },
    { skus: [{ ...SKU, specs: [null] }] },
    { images: { ...OFFER.images, primary: ['https://127.0.0.1/a.jpg'] } },
    { missing: ['nothing'] },
  ];
  for (const fault of faults)
    assert.throws(() => checkedOffer({ ...OFFER, ...fault }), Error, JSON.stringify(fault));
  assert.throws(() => checkedOffer(null));
});
