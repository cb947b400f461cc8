/*
 * Checks the two short texts that sum up a listing: where it will be sold, and what it still
 * lacks. Both are compared as whole strings, so separators and spaces count too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CheckIssue } from '../../contract/readiness/index.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import type { StoreRecord } from '../../contract/stores.ts';
import { missingLine, salesLine } from './listing-bar-texts.ts';

test('the line names the stores in which the product will be sold, also one that is gone', () => {
  const stores: StoreRecord[] = [
    { record_id: 'r1', 店铺编号: 'STORE01' },
    { record_id: 'r2', 店铺后台名称: '暖屿' },
  ];
  const skus = [emptySku('1'), emptySku('2')];
  // `r3` has no record, yet it is still named as an unknown store and not dropped.
  assert.equal(
    salesLine({ store_ids: ['r1', 'r2', 'r3'], skus }, stores),
    '在 ST01、暖屿、未知店铺 上架 2 个SKU',
  );
  // While the stores are null their names can't be looked up, so the line gives their number
  // instead.
  assert.equal(salesLine({ store_ids: ['r1', 'r2'], skus }, null), '在 2 家店铺上架 2 个SKU');
  assert.equal(salesLine({ skus }, stores), '2 个SKU，还没有选择店铺');
});

test('what is missing is named in a word', () => {
  const missing = (message: string, more: Partial<CheckIssue> = {}): CheckIssue => ({
    kind: '缺失',
    target: 'sku',
    message,
    ...more,
  });
  // The third message has a colon inside the SKU's name, which must not cut the name short.
  const all = [
    missing('目标店铺：没有选择'),
    missing('缺少主图'),
    missing('SKU“红色：大号”：价格必须大于0，最多两位小数', { sku_id: '2' }),
    missing('属性“材质”：必填，没有填写', { attribute: '材质' }),
  ];
  // The number counts all four issues, while three names are shown and the dots stand for the
  // rest.
  assert.equal(missingLine(all), '还差 4 项：目标店铺、主图、“红色：大号”的价格…');
  assert.equal(missingLine(all.slice(3)), '还差 1 项：材质');
});
