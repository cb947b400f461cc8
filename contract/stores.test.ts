/*
 * Checks that STORE is shortened only where it and its digits form a whole word, in any case, and
 * how a label is put together.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeStoreCode, storeLabel } from './stores.ts';

test('a store is called by its short code and its name, as far as it has them', () => {
  const codes = {
    store12: 'ST12',
    'A STORE7 b': 'A ST7 b',
    STORE7X: 'STORE7X',
    STORES: 'STORES',
    MYSTORE7: 'MYSTORE7',
  };
  for (const [code, shown] of Object.entries(codes)) assert.equal(normalizeStoreCode(code), shown);
  assert.equal(
    storeLabel({ record_id: 'r', fields: { 店铺编号: 'STORE3', 店铺后台名称: '旗舰店' } }),
    'ST3 · 旗舰店',
  );
  // Without a code the empty part is dropped, so no separator stands before the name.
  assert.equal(storeLabel({ record_id: 'r', name: '小店' }), '小店');
});
