import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isLoss, money, price, typedNumber, typedPrice } from './money.ts';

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

test('a sale at a loss is found by all that it costs, as far as that is known', () => {
  const sales: [price: unknown, cost: unknown, shipping_fee: unknown, isLoss: boolean][] = [
    [7.69, '3.20', '4.50', true],
    [7.7, '3.20', '4.50', false],
    [3.9, 4, null, true],
    [1, null, 4.5, false],
    [null, 3.2, 4.5, false],
  ];
  for (const [price, cost, shipping_fee, expected] of sales)
    assert.equal(isLoss({ price, cost, shipping_fee }), expected, String(price));
});

test('a price is read as sellers type and copy it, and one with two meanings is refused', () => {
  const prices: [price: number, texts: string[]][] = [
    [
      19.9,
      [
        '19.9',
        ' 19.90 ',
        '１９．９',
        '19。9',
        '19.9元',
        '¥19.9',
        '￥ 19.90',
        '19.9 块',
        '19.9rmb',
        'CNY 19.90',
        '19.9元/件',
        '￥19.9元／个',
      ],
    ],
    [1299, ['1,299', '1，299', '￥1,299.00 ', '¥ 1,299.00元', '\u202d1,299\u202c']],
    [1_234_567.5, ['1,234,567.50', '1234567.5']],
  ];
  for (const [price, texts] of prices) for (const text of texts) assert.equal(typedPrice(text), price, text);
  const unclear = [
    '1,29',
    '1.299',
    '12,34,567',
    '0,299',
    '1 299',
    '1.299,00',
    '29.9-39.9',
    '约30',
    '30元/箱',
    '3块5',
  ];
  const noPrices = ['', '元', '0', '-5', '5²', '½', '1e3', '1.2万元', '$35', '35美元', '5.', '99999999'];
  for (const text of [...unclear, ...noPrices]) assert.throws(() => typedPrice(text), /金额|价格/, text);
});

test('a count may have groups of digits, a factor may not', () => {
  const pieces = ['１００', '1,000', '100件', '100 个', '100箱', '100元'].map(text =>
    typedNumber(text, 'pieces'),
  );
  assert.deepEqual(pieces, ['100', '1000', '100', '100', undefined, undefined]);
  const factors = ['１．５', '1。25', '1,299', '1.5元'].map(text => typedNumber(text));
  assert.deepEqual(factors, ['1.5', '1.25', undefined, undefined]);
});
