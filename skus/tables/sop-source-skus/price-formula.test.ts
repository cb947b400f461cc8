/*
 * Checks the price formula by its results, its limits and the messages of its refusals. Amounts go
 * in as numbers or as texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { calculate } from './price-formula.ts';

test('a price is exact to the cent and rounded once, half up', () => {
  // The second case is (12.5 × 2 + 3) × 1.2 = 33.6. In the fourth, 11.5 cents round up to 12.
  const prices: [price: number, ...Parameters<typeof calculate>][] = [
    [18, 10, 2, 1.5],
    [33.6, '12.5', '3', '1.2', 2, 1],
    [3.85, 7.5, 1, 1.1, 1, 3],
    [0.12, '0.115', 0, 1],
    [0, '0.0049', 0, 1],
    [1, '0.333333', 0, 3],
    [1.01, '1.005', 0, '1'],
    [0, 0, 0, '0.000001'],
    [9_999_999.99, '9999999.99', 0, 1],
  ];
  for (const [price, ...amounts] of prices) assert.equal(calculate(...amounts), price, amounts.join(' '));
});

test('an amount that could be misread is refused by its name', () => {
  // The last amount is 0.30000000000000004 in floating point, which has more than six decimals.
  for (const amount of [
    '1e3',
    '1.1234567',
    '-1',
    ' 1',
    '1,000',
    '.5',
    '5.',
    '',
    null,
    undefined,
    0.1 + 0.2,
  ]) {
    assert.throws(() => calculate(amount, 1, 1), /^Error: 成本(缺失|“.*”有误)/, String(amount));
  }
  assert.throws(() => calculate(1, '1e3', 1), /^Error: 快递费“1e3”有误/);
  assert.throws(() => calculate(1, 1, undefined), /^Error: 成本加价系数缺失/);
});

test('a price needs whole units, a multiplier, and an amount that the program can hold', () => {
  // 2 ** 53 is a whole number but no longer a safe integer.
  for (const count of [0, 1.5, '2', null, 2 ** 53]) {
    assert.throws(() => calculate(1, 1, 1, count, 1), /必须是正整数/, `sold: ${count}`);
    assert.throws(() => calculate(1, 1, 1, 1, count), /必须是正整数/, `bought: ${count}`);
  }
  assert.throws(() => calculate(1, 1, '0.000'), /必须大于0/);
  // Half a cent above the highest price rounds up past the limit.
  assert.throws(() => calculate('9999999.995', 0, 1), { message: '售价超出软件金额范围' });
});
