/*
 * Opens bound products through a service, has it freeze each one's source, and compares the frozen
 * title and SKU inputs with literal expectations. The first case takes the default product, the
 * second one that comes from a table.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fromTable, openBound } from '../preparation/test-bound-product.ts';

test('a product from a template, with planned texts and its record, lends its rounds what was confirmed', async t => {
  const { id, builder_id, service } = await openBound(t);
  // Title and SKU come off first, so the partial comparison below deals with the identity fields
  // alone.
  const { title, sku, ...capture } = await service.freezeSource(id);
  const { record_id } = service.get(id);
  assert.partialDeepStrictEqual(capture, {
    source_job_id: id,
    builder_id,
    feishu_parent_record_id: record_id,
  });
  assert.deepEqual(
    title.critical_concept_details.map(({ text }) => text),
    ['玻璃保鲜盒'],
  );
  assert.deepEqual(
    title.confirmed_facts.map(({ concept }) => concept),
    ['玻璃保鲜盒', '高硼硅玻璃', '盖子密封'],
  );
  // The second code was made by the program.
  assert.deepEqual(
    sku.skus.map(({ code, value1, value2, price, stock }) => [code, value1, value2, price, stock]),
    [
      ['B-1', '640ML', '3装 带盖', 39.9, 800],
      ['SP-0001-2', '1040ML', '1装 带盖', 49.9, 800],
    ],
  );
});

test('the SKUs of a source table rest on what the table says', async t => {
  const { id, service } = await openBound(t, fromTable);
  const { sku } = await service.freezeSource(id);
  // The ids of the facts are swapped for their values, so the expectation shows that both specs of
  // a SKU rest on one fact, such as 白色 / 1个装.
  const said = new Map(sku.facts.map(({ id, value }) => [id, value]));
  assert.deepEqual(
    sku.adopted_sku_copy.map(({ fact_ids }) => fact_ids.map(id => said.get(id))),
    [['白色 / 1个装'], ['白色 / 2个装']],
  );
});
