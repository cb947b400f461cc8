/*
 * Checks what a plan takes over from an offer: the product's name, the facts adopted for its
 * listing, and the SKU that each template row belongs to. The first two tests compare results with
 * fixed expectations. The last one builds a small plan from the offer's own rows, then changes the
 * rows or the plan and maps them again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TemplateRow } from '../contract/sourcing/preview.ts';
import { prepare } from './new-offer.ts';
import { templateRows } from './packs.ts';
import { mapBuilderSkuRows } from './plan-queue/plan-form.ts';
import { templateFacts } from './product-facts.ts';
import { initialName } from './product-name.ts';
import { applyRows } from './row-edits.ts';
import { sampleOffer, sampleSku } from './test-offers.ts';

/**
 * Pairs of a title and its expected name. 工厂风 stays whole, since 工厂 is removed only before 直, 现货
 * or 批发.
 */
const NAMES = [
  ['厂家直销304不锈钢保温杯大容量户外水壶定制logo', '304不锈钢保温杯大容量户外水壶'],
  ['【工厂直销】日式陶瓷碗套装 家用吃饭碗批发', '日式陶瓷碗套装 家用吃饭碗'],
  ['义乌小商品批发发夹女 厂家现货 支持一件代发', '义乌小商品发夹女'],
  ['陶瓷马克杯带盖勺logo定制', '陶瓷马克杯带盖勺'],
  ['工厂风复古铁艺吊灯', '工厂风复古铁艺吊灯'],
  ['直发梳家用【高品质】 外贸货源', '直发梳家用'],
  // Nothing would be left of it.
  [' 批发 包邮 ', '批发 包邮'],
  // The last character would be cut in two.
  [`${'好'.repeat(59)}😀`, '好'.repeat(59)],
] as const;

test('a product isn’t named by how its supplier sells', () => {
  for (const [title, name] of NAMES) assert.equal(initialName({ title, attributes: [] }), name);
  // A name attribute wins over the title, even with a colon after its label.
  const attributes = [{ name: '品名：', value: '厂家直销 保温杯' }];
  assert.equal(initialName({ title: '别的', attributes }), '保温杯');
});

test('only what holds for a listing becomes a fact of the product', () => {
  const values = {
    材质: '304不锈钢',
    '产地：': '浙江',
    货号: 'BW-2201',
    是否跨境出口专供货源: '是',
    印刷LOGO: '可以',
    品牌: '暖居',
    '3C证书编号': '2020010000',
    化妆品备案编号: '粤G妆网备字2021012345',
    品名: '厂家直销收纳箱',
    厂家联系方式: '13800000000',
    计量单位: '件',
    适用平台: '手机',
    颜色: '透明、奶油白、粉色',
    '尺寸(外径)': '20cm',
  };
  // The SKUs differ in 颜色 but share one 尺寸, so 颜色 is left out, while 尺寸(外径), compared as 尺寸,
  // stays.
  const skus = ['透明', '奶油白'].map(colour => ({
    ...sampleSku([]),
    specs: Object.entries({ 颜色: colour, 尺寸: '小号' }).map(([name, value]) => ({ name, value })),
  }));
  const attributes = Object.entries(values).map(([name, value]) => ({ name, value }));
  // The first choice lets 品牌 in; the second keeps the certificate and filing numbers out.
  const choices = { brand_adopted: true, qualification_adopted: false };
  const { brand, facts } = templateFacts({ source: sampleOffer({ attributes, skus }), ...choices });
  const adopted = facts.filter(fact => fact.adopted).map(({ field }) => field);
  assert.deepEqual([brand, adopted], ['暖居', ['材质', '产地', '品牌', '适用平台', '尺寸(外径)']]);
});

test('the rows of an offer find their SKUs in the plan, whatever was taken out since', () => {
  const single = prepare(sampleOffer(), { multiplier: 2, image_mode: 'product' });
  const before = templateRows(single);
  // Template rows are numbered from 4 here, so the two SKUs sit at rows 4 and 5.
  const form = { skus: before.map((_, index) => ({ id: `sku-${index}`, source_template_row: index + 4 })) };
  const plan = {
    form,
    preparation: { material_template: { skus: before.map((_, row) => ({ row: row + 4 })) } },
  };
  const map = (rows: TemplateRow[], changed: object = plan) =>
    mapBuilderSkuRows(changed as never, rows, before).map(({ id }) => id);

  assert.deepEqual(map(before.toReversed()), ['sku-1', 'sku-0']);
  // Without the first row, the second must still find sku-1 and not move up to sku-0.
  const row_updates = [{ row_key: before[0]?.row_key ?? '', operation: 'exclude' as const }];
  assert.deepEqual(map(templateRows(applyRows(single, { row_updates }))), ['sku-1']);
  // Packs have no counterpart among the earlier rows, so the mapping has to refuse them.
  const packs = templateRows(applyRows(single, { bundle: true }));
  assert.throws(() => map(packs), { message: '修改后的 SKU 在原方案没有对应行，请核对原组合装或规格设置' });
  // Both SKUs now claim row 4, which leaves no single answer.
  const twice = form.skus.map(sku => ({ ...sku, source_template_row: 4 }));
  assert.throws(() => map(before, { ...plan, form: { skus: twice } }), {
    message: '原方案模板行对应不唯一，请核对原方案',
  });
});
