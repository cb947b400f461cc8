/*
 * Checks the price arithmetic without any interface, from the typed text to the new price in
 * cents. Each case passes one SKU through the reader, the calculation and the validity check, the
 * same steps that the price tool takes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { changedPrices, isValidPrice, PRICE_CHANGES, type PriceChange } from './price-change.ts';

function changed(price: number, change: PriceChange, text: string) {
  const sku = { id: 'a', code: '', value1: '白色', value2: '', price, stock: 1, image: '' };
  const [result] = changedPrices([sku], change, PRICE_CHANGES[change].read(text));
  assert.ok(result);
  return isValidPrice(result) ? result.cents : 'refused';
}

test('new prices are rounded to whole cents, and refused when they are too low or too high', () => {
  // Half cents decide several rows. 10% of 5 cents is 0.5, which counts as 1 and gives 6. Minus
  // 50% of 201 cents is -100.5, which counts as -100 and gives 101. The limits are tested from
  // both sides: 1 cent and 999,999,999 cents pass, while 0 and one cent more are refused.
  const cases: [price: number, change: PriceChange, amount: string, cents: number | 'refused'][] = [
    [9.99, 'percent', '10', 1099],
    [0.05, 'percent', '10', 6],
    [2.01, 'percent', '-50', 101],
    [16.33, 'percent', '-50', 817],
    [100, 'percent', '-5.5', 9450],
    [19.9, 'percent', '-100', 'refused'],
    [0.1, 'add', '0.2', 30],
    [5, 'add', '-5', 'refused'],
    [5, 'add', '-4.99', 1],
    [5, 'add', '－１元', 400],
    [5, 'add', '+¥1', 600],
    [100, 'percent', '10%', 11_000],
    [9_999_999.99, 'add', '0.01', 'refused'],
    [9_999_999.99, 'percent', '0', 999_999_999],
    // Prices that older records hold with parts of a cent.
    [1.005, 'add', '0', 101],
    [8.165, 'add', '1', 917],
    [0.0000001, 'add', '0', 'refused'],
  ];
  for (const [price, change, amount, cents] of cases)
    assert.equal(changed(price, change, amount), cents, `${price} ${change} ${amount}`);
});

test('an amount that is not a plain number is refused', () => {
  // The percentage reader accepts the same text, as the row with 10% above shows.
  assert.throws(() => PRICE_CHANGES.add.read('10%'));
  for (const text of ['', '-', '1e3', '5 5', '1.005', '1,5', '--5', '99999999'])
    for (const { read } of Object.values(PRICE_CHANGES)) assert.throws(() => read(text), /金额|百分比/, text);
});
