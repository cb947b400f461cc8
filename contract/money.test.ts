import assert from 'node:assert/strict';
import { test } from 'node:test';
import { money, price } from './money.ts';

test('an amount is exact, or it is refused', () => {
  const amounts = [12.5, '1.05', '007', 0, '9999999.99'];
  assert.deepEqual(amounts.map(money), [1250, 105, 700, 0, 999_999_999]);
  for (const text of ['5.', '.5', '-1', '1.234', '1e3', ' 1', '1,000', null, 0.1 + 0.2, '10000000'])
    assert.throws(() => money(text), String(text));
});

test('a price is exact to the cent, or it is refused', () => {
  assert.equal(price('12.30', 2, 3, '1.5'), 41.4);
  assert.equal(price(10, '3', 0), 30);
  assert.equal(price('9999999.99', 100_000, 0, '9.0001'), 9_000_099_990_999.9);
  for (const multiplier of ['1.3333', '1.00000', '-1', ''])
    assert.throws(() => price('12.30', 2, 3, multiplier), multiplier);
  assert.throws(() => price(1, 1.5, 0), /整数/);
});
