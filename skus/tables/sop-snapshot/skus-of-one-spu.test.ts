/*
 * Runs `matrix` on small snapshots from `testTable` and checks the rows it returns or the error it
 * throws. `REQUEST` holds valid choices, and each case overrides only the part it is about. The
 * prices come from the real `price` of the money contract, not from a stub.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { price } from '../../../contract/money.ts';
import { testProduct, testTable } from '../test-table.ts';
import { matrix } from './index.ts';

const MAPPING = {
  value1: 'source_specification_description',
  value2: 'source_specification_name',
  cost_quantity: 2,
  confirmed: true,
};
/**
 * The empty multiplier is deliberate: `matrix` must read it as '1' and still find a price.
 */
const PRICING = { mode: 'cost_plus', confirmed: true, source: '工厂报价', fee: 3, multiplier: '' } as const;
const REQUEST = { ...testProduct(), spu_code: 'P1', mapping: MAPPING, pricing: PRICING, price };

test('the SKUs of an SPU get their specifications and an exact price', () => {
  const { rows, name } = matrix({ ...REQUEST, snapshot: testTable([{}, { stock: 4 }]) });
  assert.equal(name, '保温杯');
  assert.deepEqual(
    rows.map(({ code, value1, value2, price, quantity, stock }) => [
      code,
      value1,
      value2,
      price,
      quantity,
      stock,
    ]),
    [
      ['A1-01', '白色', '1个装', 28, 2, 5000],
      ['A1-02', '白色', '2个装', 28, 2, 4],
    ],
  );
  // Same costs as above, so 28 × 1.5 = 42: the multiplier scales the whole price.
  const marked = { ...PRICING, multiplier: '1.5' };
  assert.equal(matrix({ ...REQUEST, snapshot: testTable([{}]), pricing: marked }).rows[0]?.price, 42);
  // The source code S2 ends the text, not the row's own code A1-02.
  assert.match(rows[1]?.cost_source ?? '', /^工厂报价；https:.*；S2$/);
});

test('the first fault stops the whole matrix', () => {
  // Where a snapshot holds the fault, it mostly sits in the second SKU, so the message must name
  // S2 and not just the first row.
  const requests: [object, message: RegExp][] = [
    [{ spu_code: 'P2' }, /没有所选SPU/],
    [{ mapping: null }, /两级规格/],
    [{ mapping: { ...MAPPING, value1: MAPPING.value2 } }, /两级规格/],
    [{ mapping: { ...MAPPING, value1: 'code' } }, /两级规格/],
    [{ mapping: { ...MAPPING, confirmed: undefined } }, /两级规格/],
    [{ pricing: { ...PRICING, mode: 'source_plus' } }, /成本加价规则/],
    [{ pricing: { ...PRICING, confirmed: false } }, /成本加价规则/],
    [{ pricing: { ...PRICING, source: '' } }, /成本加价规则/],
    [{ mapping: { ...MAPPING, cost_quantity: 0 } }, /明确一次销售/],
    [{ mapping: { ...MAPPING, cost_quantity: '2' } }, /明确一次销售/],
    [{ snapshot: testTable([{}, { source_specification_name: ' ' }]) }, /规格缺失：S2/],
    [{ snapshot: testTable([{}, { source_specification_description: undefined }]) }, /规格缺失：S2/],
    [{ snapshot: testTable([{}, { cost_display_yuan: '' }]) }, /成本缺失：S2/],
    [{ snapshot: testTable([{}, { cost_display_yuan: '1e3' }]) }, /^Error: S2：.*1e3/],
    [{ snapshot: testTable([{}, { stock: 1.5 }]) }, /来源库存格式错误：S2/],
    [{ snapshot: testTable([{}, { source_record_id: 'rec1' }]) }, /身份重复/],
    [{ snapshot: testTable([]) }, /本SPU需1至100条SKU/],
    [{ snapshot: testTable(Array(101).fill({})) }, /本SPU需1至100条SKU/],
  ];
  // `change` is spread last, so a case with its own `snapshot` replaces the one-SKU table.
  for (const [change, message] of requests)
    assert.throws(() => matrix({ ...REQUEST, snapshot: testTable([{}]), ...change }), message);
});
