/*
 * Checks the discount helpers directly, without a page. Two tables pair an input with the text the
 * seller would see or the value that would be kept, and the message of each assertion names the
 * failing row. The last test spreads one discount over a whole form and looks at every copy.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Discount, DiscountMode } from '../../contract/marketing.ts';
import { testForm, testItem } from './test-plan.ts';
import { applyBulkDiscount, discountPreview, typedDiscount } from './typed-discounts.ts';

test('the price after a discount is right to the cent', () => {
  // Half a cent goes up: 17.9 at 8.5 tenths is 15.215 and shows ¥15.22, 1.15 at 9 tenths is 1.035
  // and shows ¥1.04. A price that would fall to zero is refused.
  const cases: [price: number | null, value: number | null, mode: DiscountMode, shown: string][] = [
    [20, 5, 'reduction', '¥15.00'],
    [20, 8.5, 'discount', '¥17.00'],
    [17.9, 8.5, 'discount', '¥15.22'],
    [1.15, 9, 'discount', '¥1.04'],
    [0.3, 0.1, 'reduction', '¥0.20'],
    [10, 10, 'reduction', '优惠后价格无效'],
    [0.01, 0.01, 'reduction', '优惠后价格无效'],
    // Rounded, nothing is taken off.
    [0.04, 9.9, 'discount', '优惠后价格无效'],
    [20, null, 'reduction', ''],
    [null, 5, 'reduction', '没有读到售价'],
  ];
  for (const [price, value, mode, shown] of cases)
    assert.equal(discountPreview(price, value, mode).text, shown, `${price} ${value} ${mode}`);
});

test('a discount is read as sellers write it, and a doubtful one is refused', () => {
  // Null stands for an emptied field, undefined for text that must throw.
  const cases: [text: string, mode: DiscountMode, value: number | null | undefined][] = [
    ['￥5', 'reduction', 5],
    ['５.5', 'reduction', 5.5],
    [' ', 'reduction', null],
    ['0', 'reduction', undefined],
    ['1,29', 'reduction', undefined],
    ['8.5', 'discount', 8.5],
    ['８。５折', 'discount', 8.5],
    ['', 'discount', null],
    // It would be no discount, or one of 91.5 percent.
    ['85', 'discount', undefined],
    ['0.85', 'discount', undefined],
  ];
  for (const [text, mode, value] of cases)
    if (value === undefined) assert.throws(() => typedDiscount(text, mode), text);
    else assert.equal(typedDiscount(text, mode), value, text);
});

test('one discount reaches all products and their SKUs, or none', () => {
  const form = testForm({ tiers: 2, items: [testItem(), testItem({ product_id: '2', dimension: 'sku' })] });
  const bulk: Discount = { mode: 'discount', values: [9, 8.5] };
  const items = applyBulkDiscount(form, bulk);
  // Products and SKUs both carry mode and values, so one flat list checks them alike.
  for (const discount of items.flatMap(item => [item, ...item.skus]))
    assert.deepEqual([discount.mode, discount.values], [bulk.mode, bulk.values]);
  // The null is filtered out, which leaves one value for two tiers.
  assert.throws(() => applyBulkDiscount(form, { mode: 'discount', values: [9, null] }), /每个梯度/);
});
