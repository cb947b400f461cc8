/*
 * Checks how SKU texts are measured: the counting methods, the refused texts, the fixed 30
 * characters and the marketplace's limits. `confirm` makes the rules from what the seller entered,
 * and a copy of the form carries them into `report` and `budget`. `report` returns excesses as
 * numbers, while `confirm` and `budget` throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftForm } from '../listings/drafts.ts';
import { budget, confirm, count, forbidden, report, valid } from './sop-sku-limits.ts';

const FORM: DraftForm = {
  store_id: '店',
  category1: '家居',
  category2: '杯子',
  spec1: '颜色',
  skus: [{ id: 'a', code: '', value1: '红色', value2: '', price: 1, stock: 1, image: '' }],
};
/**
 * Weighted counting gives a Chinese character 2, so two of them fill this limit.
 */
const LIMIT = { max: 4, method: 'weighted', evidence: ' 店铺后台 ' };

function rows(...texts: string[]) {
  return texts.map((value1, index) => ({ id: String(index), value1, value2: '' }));
}

// "constructor" is a name that every object inherits. It is no method, so counting falls back to
// "unicode".
test('each method counts in its own way', () => {
  const methods = ['unicode', 'utf16', 'utf8', 'weighted', 'constructor'];
  assert.deepEqual(
    methods.map(method => count('ab中', method)),
    [3, 3, 5, 4, 3],
  );
  // One character outside the basic plane: two UTF-16 units and four bytes, but never split in
  // two.
  assert.deepEqual(
    methods.map(method => count('\u{20000}', method)),
    [1, 2, 4, 2, 1],
  );
});

test('placeholders and invisible characters are refused', () => {
  for (const text of ['邮费', ' 补差价 5元 ', '定金专拍链接', '红色\u200B', '红\u202E色', '红\n色'])
    assert.ok(forbidden(text), text);
  // A placeholder must fill the whole text: in “邮费补差价”, “价” is left over after “补差”.
  for (const text of ['运费险', '邮费补差价', '红色', '']) assert.ok(!forbidden(text), text);
});

test('30 characters always hold, and the limits of the marketplace as long as the draft stays where they were found', () => {
  const known = { ...FORM, sku_text_rules: confirm(FORM, { limits: { value1: LIMIT } }) };
  assert.deepEqual(known.sku_text_rules.limits.value1.evidence, '店铺后台');
  assert.equal(report(FORM, rows('红'.repeat(30))).can_apply, true);
  assert.equal(report(FORM, rows('红'.repeat(31))).checks[0]?.over, 1);
  // Without rows there is nothing to check, and that doesn't count as passing.
  assert.equal(report(FORM, []).can_apply, false);
  assert.equal(report(known).can_apply, true);
  // Three characters weigh 6, which is 2 over the limit of 4.
  assert.deepEqual(report(known, rows('大红色')).checks[0]?.platform_over, 2);
  assert.equal(report(known, rows('大红色')).can_apply, false);

  // The third category belongs to the scope, so the confirmed limits no longer count and only the
  // 30 characters remain.
  const moved = { ...known, category3: '马克杯' };
  assert.equal(valid(moved), false);
  assert.equal(report(moved, rows('大红色')).can_apply, true);
});

test('a limit needs a number, a method and its evidence', () => {
  const unusable = [{ max: 0 }, { max: 10_001 }, { max: '20' }, { method: 'bytes' }, { evidence: ' ' }];
  for (const change of unusable)
    assert.throws(() => confirm(FORM, { limits: { value1: { ...LIMIT, ...change } } }), /实际规则上限/);
  // With a second specification, its limit has to be entered as well.
  assert.throws(() => confirm({ ...FORM, spec2: '尺码' }, { limits: { value1: LIMIT } }), /实际规则上限/);
  assert.throws(() => confirm({ ...FORM, store_id: '' }, { limits: { value1: LIMIT } }), /先选择本商品店铺/);
});

test('the longest text decides how much can be added', () => {
  // The longest text has 28 characters, and 30 - 28 leaves 2.
  assert.equal(budget(FORM, rows('红', '红'.repeat(28)), 'value1').remaining, 2);
  const known = { ...FORM, sku_text_rules: confirm(FORM, { limits: { value1: LIMIT } }) };
  assert.equal(budget(known, rows('红'), 'value1').platform_remaining, 2);
  assert.throws(() => budget(known, rows('大红色'), 'value1'), /原规格本身已超限/);
  assert.throws(() => budget(FORM, rows('红', ''), 'value1'));
  assert.throws(() => budget(FORM, rows('红'), 'constructor'));
});
