/*
 * Checks what a bound product lends to its multi-link rounds through `freezeSource`. `openBound`
 * takes a product as far as its record, either from a template or from a product that the test
 * starts itself. The frozen source is then compared with what was confirmed: concepts and facts
 * for the title, and codes, prices and facts for the SKUs.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testPhoto } from '../../../workbench/preparation/files/test-photos.ts';
import { testTable } from '../../../workbench/sources/test-table.ts';
import { openBound } from '../test-bound-product.ts';

test('a product from a template, with planned texts and its record, lends its rounds what was confirmed', async t => {
  const { id, builder_id, service } = await openBound(t);
  // The title and SKU parts are compared on their own below; the rest has to name the job, the
  // draft and the product record it came from.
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
  // The callback starts the product and returns its id, and `openBound` takes it on from there.
  const { id, service } = await openBound(t, async ({ root, service }) => {
    const put = (name: string, content: string | Buffer) => {
      writeFileSync(join(root, name), content);
      return join(root, name);
    };
    const table = testTable([{ suggested_price: 29.9 }, { suggested_price: 49.9 }]);
    const source_path = put('来源表.json', JSON.stringify(table));
    const reference_names = ['正面.png', '一个.png', '两个.png'];
    const photos = await Promise.all(reference_names.map((name, shade) => testPhoto(name, { shade })));
    const reference_images = reference_names.map((name, index) => {
      // The first photo belongs to no single SKU. The others are tied to the table's rows by
      // position: index 1 to `row-1`, index 2 to `row-2`.
      const sku_ids = index ? [`row-${index}`] : [];
      return { name, role: 'product_primary', sku_ids, manual_override: true };
    });
    const { id } = await service.startPlan({
      ...{ name: '保温杯', image_system_version: 2, image_plan_start: 'system_default' },
      ...{ source_path, reference_names, reference_images },
      reference_paths: photos.map(({ name, data }) => put(name, Buffer.from(data, 'base64'))),
    });
    return id;
  });
  const { sku } = await service.freezeSource(id);
  // The adopted copy names its facts by id, so the ids are turned back into values to show which
  // row each text rests on.
  const said = new Map(sku.facts.map(({ id, value }) => [id, value]));
  assert.deepEqual(
    sku.adopted_sku_copy.map(({ fact_ids }) => fact_ids.map(id => said.get(id))),
    [['白色 / 1个装'], ['白色 / 2个装']],
  );
});
