/*
 * Checks how `givenRows` finds a key and a label for texts and for incomplete records.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { givenRows } from './new-product-skus.ts';

test('every SKU has a name that a model can use, and one that the seller knows', () => {
  // The text has no key and gets one from its position, 'given-1'. The second record's code goes
  // before its id as a label, and the third has nothing but its key to show.
  const rows = givenRows([
    '红色 大号',
    { id: 's-1', code: 'A1' },
    { ref_key: 'k2', quantity: 3, unit: '个' },
  ]);
  assert.deepEqual(
    rows.map(({ value, label, source_quantity, source_unit }) => [
      value,
      label,
      source_quantity,
      source_unit,
    ]),
    [
      ['given-1', '红色 大号', null, ''],
      ['s-1', 'A1', null, ''],
      ['k2', 'k2', 3, '个'],
    ],
  );
});
