/*
 * Checks which column names `columns` offers and that `field` gives null for a name without a
 * value.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sourceRows } from '../sku-rows.ts';
import { testProduct, testTable } from '../test-table.ts';
import { columns, field } from './mapped-columns.ts';

test('the seller can choose from the columns that hold plain values, and from all of the source record', () => {
  const snapshot = testTable([
    { identity_key: 'rec1', fields: { 颜色: [{ text: '白' }] } },
    { images: ['a.png'], stock: null, fields: { 颜色: '白', freight: 2 } },
  ]);
  // `images` is left out as a list. `stock` follows `fields.颜色` because only the second SKU holds
  // it as a plain value.
  assert.deepEqual(columns(snapshot), [
    'spu_name',
    'spu_code',
    'code',
    'spu',
    'source_record_id',
    'source_specification_description',
    'source_specification_name',
    'cost_display_yuan',
    'freight',
    'fields.颜色',
    'stock',
    'fields.freight',
  ]);
  const [first] = sourceRows(snapshot, snapshot.spus, testProduct());
  assert.ok(first);
  // `fields.freight` is an offered column, but this SKU has no such value.
  for (const name of ['constructor', 'fields.constructor', 'fields.freight', 5])
    assert.equal(field(first, name), null, String(name));
});
