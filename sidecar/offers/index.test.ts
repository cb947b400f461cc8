/*
 * Sends the commands for wholesale offers to a sidecar started for the test, and compares the
 * answers with what a seller should see. Every test has a root of its own, so no stored records
 * carry over from one to the next. The template is checked by a round trip: one command writes the
 * workbook and another reads it back. Where time matters, the script file sets the clock that the
 * sidecar goes by.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RecordToSave } from '../../contract/sourcing/records.ts';
import { startSidecar, testRoot, writeScript } from '../test-process.ts';

/**
 * Cost is a text here, as an offer has it. The template has to turn “20.40” into the number 20.4.
 */
const ROW = {
  id: '1',
  source_specs: ['白色'],
  value1: '白色',
  value2: '2件装',
  specification: '白色',
  cost: '20.40',
  cost_source: '批发价',
  shipping_fee: 3,
  multiplier: 2,
  stock: 40,
  quantity: 2,
  active: true,
  image_url: null,
  image_name: '主图1.jpg',
  price: 46.8,
  manual_price: false,
  unit: '',
  note: '组合装',
  row_key: '1:2',
  excluded: false,
};

test('a filled template reads back with its prices, its facts and the pictures that come along', async t => {
  const sidecar = startSidecar(t, testRoot());
  // Five facts become two. The two materials share one row, the product name already has a row of
  // its own, and the one that wasn't adopted is left out. “===加厚===” loses its leading signs but
  // keeps those at the end.
  const file = await sidecar.invoke('sourcing1688.template_create', {
    offer_id: '731245008812',
    source_url: '',
    title: '收纳箱 工厂直供',
    name: '收纳箱',
    brand: '暖居',
    brand_adopted: false,
    facts: [
      { field: '材质', value: 'PP', adopted: true },
      { field: '材质', value: 'ABS', adopted: true },
      { field: '商品名称', value: '别的名称', adopted: true },
      { field: '授权', value: '有', adopted: false },
      { field: '说明', value: '===加厚===', adopted: true },
    ],
    skus: [ROW, { ...ROW, image_name: '没有带来.jpg', price: 9.9 }],
    images: ['主图1.jpg', '主图2.jpg'].map(name => ({ name, kind: 'primary' })),
    category_path: '',
  });
  const read = await sidecar.invoke('builder.product_template', file);
  assert.deepEqual(read.issues, []);
  // The brand was sent but not adopted, so its cell stays empty.
  assert.deepEqual([read.name, read.brand], ['收纳箱', '']);
  assert.deepEqual(
    read.facts.map(({ field, value }) => [field, value]),
    [
      ['材质', 'PP、ABS'],
      ['说明', '加厚==='],
    ],
  );
  // The second row names a picture that isn't among the images. It loses that name, while its
  // price and the rest stay.
  assert.deepEqual(
    read.skus.map(({ price, cost, quantity, stock, image_name }) => [
      price,
      cost,
      quantity,
      stock,
      image_name,
    ]),
    [
      [46.8, 20.4, 2, 40, '主图1.jpg'],
      [9.9, 20.4, 2, 40, ''],
    ],
  );
  // Both images are sent as `primary`. The first becomes the main photo, the other a front view.
  assert.deepEqual(
    read.materials.map(material => [material.类型, material.file_name]),
    [
      ['产品主图', '主图1.jpg'],
      ['产品正面', '主图2.jpg'],
    ],
  );
});

test('a record is only saved while its queue is as expected, and the list tells how long each one waits', async t => {
  const root = testRoot();
  writeScript(root, { now: '2027-01-01T00:00:00Z' });
  const sidecar = startSidecar(t, root);
  const record = (id: string, queued_at: string): RecordToSave => ({
    id,
    offer_id: '7',
    source_url: '',
    title: id,
    image_dir: '',
    status: 'queued',
    plan_id: '',
    failure_reason: '',
    force_new: true,
    payload: { record_id: id, title: id, source: { id: '7', url: '' }, queue_run_id: `run-${id}`, queued_at },
  });
  // Saved first but queued one second later than the other, so that the order of saving and the
  // order of the queue differ.
  await sidecar.invoke('sourcing1688.record_save', record('first', '2027-01-01T00:00:02.000Z'));
  writeScript(root, { now: '2027-01-01T01:00:00Z' });
  await sidecar.invoke('sourcing1688.record_save', record('second', '2027-01-01T00:00:01.000Z'));
  // The list begins with the record saved last, but positions follow `queued_at`: 00:00:01 comes
  // before 00:00:02.
  const listed = await sidecar.invoke('sourcing1688.records_list', { status: 'queued' });
  assert.deepEqual(
    listed.items.map(({ id, queue_position }) => [id, queue_position]),
    [
      ['second', 1],
      ['first', 2],
    ],
  );

  const change: RecordToSave = { ...record('first', ''), status: 'skipped' };
  // The status is right in both attempts, so the run alone decides: “run-other” is refused and
  // “run-first” is saved.
  const asIf = (run_id: string) => ({ ...change, expected_queue: { status: 'queued' as const, run_id } });
  await assert.rejects(sidecar.invoke('sourcing1688.record_save', asIf('run-other')), /状态已变化/);
  const saved = await sidecar.invoke('sourcing1688.record_save', asIf('run-first'));
  // The time of creation stays that of the first save, and the other one moves to the clock's
  // present hour.
  assert.deepEqual(
    [saved.created_at, saved.updated_at],
    ['2027-01-01T00:00:00.000Z', '2027-01-01T01:00:00.000Z'],
  );
  // The skipped record still counts in the summary and in the total, as this query asks for an
  // offer and not for a status.
  const { queue_summary, total } = await sidecar.invoke('sourcing1688.records_list', { offer_id: '7' });
  assert.deepEqual([queue_summary, total], [{ queued: 1, skipped: 1 }, 2]);
  await assert.rejects(sidecar.invoke('sourcing1688.record_get', { id: 'none' }), {
    message: '采集记录不存在',
  });
});

test('only a category that an offer names is recommended', async t => {
  const sidecar = startSidecar(t, testRoot());
  // In the second case the category comes from a middle level of the source, not from its last
  // one. In the last case there is no source category, so the title is enough.
  const cases = [
    ['香薰蜡烛家用伴手礼', '家居 > 香薰 > 蜡烛', ['香薰蜡烛']],
    ['加厚布头清仓', '家纺 > 窗帘 > 布料', ['窗帘']],
    ['男士牛皮腰带商务休闲裤带', '服饰配件 > 腰带 > 男士皮带', []],
    ['蓝牙耳机无线入耳式', '数码 > 耳机 > 蓝牙耳机', []],
    ['收纳箱大号', '', ['收纳箱']],
  ] as const;
  for (const [title, source_category, leaves] of cases) {
    const order = { title, attributes: [], source_category };
    const found = await sidecar.invoke('builder.category_recommend', order);
    assert.deepEqual(
      found.map(({ path }) => path.split(' → ').at(-1)),
      leaves,
    );
  }
});
