/*
 * Feeds read with tables from two builders: one makes an export with Chinese headers and three
 * rows, the other a source table with as many SPUs and SKUs as asked. Most cases start from a
 * valid table and spoil a single detail, so the expected message shows which check caught it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { read } from './check-table.ts';

const HEADERS = [
  'SKU编号',
  '业务编号',
  'SPU编号',
  '容量ml',
  '包装数量',
  '带盖状态',
  '整份成本元',
  '快递费成本元',
  '源表建议售价元',
  '材质',
];

test('an exported table becomes a source table with its SPUs', () => {
  const source = read(exported());
  // The rows come as B-1, A-1, B-2. SPUs follow their first row, and B-2 joins B-1 although A-1
  // lies between them.
  assert.deepEqual(source.spus, [
    { code: 'B', name: '打包碗', linked_sku_codes: ['B-1', 'B-2'] },
    { code: 'A', name: '打包碗', linked_sku_codes: ['A-1'] },
  ]);
  // The fields are taken out because they repeat the whole row under its headers.
  const { fields, ...sku } = source.skus[0] ?? {};
  assert.deepEqual(sku, {
    code: 'B-1',
    business_code: '1001',
    spu: 'B',
    source_record_id: null,
    source_specification_description: '500ml',
    source_specification_name: '50个装 带盖',
    cost_display_yuan: '12.5',
    freight: 3,
    suggested_price: 29.9,
    stock: null,
  });
  assert.equal(fields?.材质, 'PP');
  // Renaming the last column turns its cell PP into the stock, which shows that read passes a
  // stock on unchecked.
  assert.equal(read(exported(HEADERS.with(9, '库存'))).skus[0]?.stock, 'PP');
});

test('an exported table that could be misread is refused', () => {
  const header = '来源表头缺失或重复，需明确字段映射';
  const cells = '来源行与表头列数不一致：第3条记录';
  const values = '来源容量、装数或盖型无效：第3条记录（B-3）';
  // An undefined row falls back to the valid B-2 row, so only the headers are at fault. A null row
  // doesn't trigger that default and arrives as it is.
  const faults: [headers: string[], row: unknown, message: string][] = [
    [HEADERS.with(9, '容量ml'), undefined, `${header}：容量ml`],
    [HEADERS.with(4, '数量'), undefined, `${header}：包装数量`],
    [HEADERS, row('B-3', 'B').slice(1), cells],
    [HEADERS, null, cells],
    [HEADERS, row('B-3', 'B').with(3, 0), values],
    [HEADERS, row('B-3', 'B').with(3, '500'), values],
    [HEADERS, row('B-3', 'B').with(4, 0), values],
    [HEADERS, row('B-3', 'B').with(4, 1.5), values],
    [HEADERS, row('B-3', 'B').with(5, ''), values],
    [HEADERS, row('B-1', 'B'), '来源SKU业务编号缺失或重复：第3条记录（B-1）'],
  ];
  for (const [headers, row, message] of faults) {
    assert.throws(() => read(exported(headers, row)), { message }, JSON.stringify(row));
  }
});

test('a source table of the largest size is returned as it is', () => {
  // 200 SPUs with 10 SKUs each make 2000 SKUs, so both limits are met exactly.
  const largest = sourceTable(200, 10);
  // This compares identity: with text codes only, read returns the same object and no copy.
  assert.equal(read(largest), largest);
  const unlinked = { code: 'more', spu: '' };
  assert.throws(() => read({ ...largest, skus: [...largest.skus, unlinked] }), /^Error: 来源快照过大/);
  // 201 SPUs with one SKU each break only the limit for SPUs.
  assert.throws(() => read(sourceTable(201, 1)), /^Error: 来源快照过大/);
});

test('a source table with missing or contradictory codes is refused', () => {
  // The SKUs are 0-0, 0-1, 1-0 and 1-1, so an added one is the fifth record. What remains in
  // addresses are the two table addresses.
  const { spus, skus, ...addresses } = sourceTable(2, 2);
  const [spu] = spus;
  // Each change is spread last and replaces a valid part. A code of 0 counts as missing, so its
  // message ends without a code in brackets. The name constructor would be found in a plain object
  // used for lookup, but must be unknown here.
  const faults: [change: object | null, message: RegExp][] = [
    [{ spus: undefined }, /缺少SPU、SKU列表或来源表地址/],
    [{ skus: {} }, /缺少SPU、SKU列表或来源表地址/],
    [{ sku_source_url: '' }, /缺少SPU、SKU列表或来源表地址/],
    [{ spu_source_url: undefined }, /缺少SPU、SKU列表或来源表地址/],
    [{ skus: [...skus, { code: '0-0', spu: '1' }] }, /来源SKU业务编号缺失或重复/],
    [{ skus: [...skus, { code: 0 }] }, /来源SKU业务编号缺失或重复：第5条记录$/],
    [{ skus: [...skus, null] }, /来源SKU业务编号缺失或重复/],
    [{ spus: [{ ...spu, code: '' }] }, /来源SPU编号缺失.*：第1条记录$/],
    [{ spus: [{ ...spu, linked_sku_codes: ['0-0', '0-0'] }] }, /关联的SKU有误或重复/],
    [{ spus: [{ code: '0' }] }, /关联的SKU有误或重复/],
    [{ spus: [{ ...spu, linked_sku_codes: ['1-0'] }] }, /“0”关联的SKU不存在，或属于其他SPU：1-0$/],
    [{ spus: [{ ...spu, linked_sku_codes: ['constructor'] }] }, /“0”关联的SKU不存在，或属于其他SPU/],
  ];
  for (const [change, message] of faults) {
    assert.throws(() => read({ ...addresses, spus, skus, ...change }), message, JSON.stringify(change));
  }
  assert.throws(() => read(null), /缺少SPU、SKU列表或来源表地址/);
  // An SKU that belongs to no SPU does no harm.
  read({ ...addresses, spus, skus: [...skus, { code: 'alone' }] });
});

test('numbers are taken as codes', () => {
  const { spus, skus, ...addresses } = sourceTable(1, 1);
  // The SPU code is a text where its SKU has a number, and the link is a number where the SKU has
  // a text. Both pairs must match.
  const numbered = {
    ...addresses,
    spus: [{ ...spus[0], code: '7', linked_sku_codes: [1001] }],
    skus: [{ ...skus[0], code: '1001', spu: 7 }],
  };
  const { spus: [spu] = [], skus: [sku] = [] } = read(numbered);
  assert.deepEqual([spu?.linked_sku_codes, sku?.spu], [['1001'], '7']);
  assert.throws(
    () => read({ ...numbered, skus: [...numbered.skus, ...skus, { code: '1001' }] }),
    /缺失或重复/,
  );
});

function exported(headers = HEADERS, last: unknown = row('B-2', 'B')) {
  return {
    商品: '打包碗',
    SKU明细表: 'https://example.feishu.cn/base/bascn1?table=tbl1',
    SPU明细表: 'https://example.feishu.cn/base/bascn1?table=tbl2',
    字段顺序: headers,
    SKU: [row('B-1', 'B'), row('A-1', 'A'), last],
  };
}

function row(code: string, spu: string): unknown[] {
  // The cells follow the order of HEADERS. The business code is a number and the cost a text, to
  // show which of them read converts.
  return [code, 1001, spu, 500, 50, '带盖', '12.5', 3, 29.9, 'PP'];
}

function sourceTable(spuCount: number, skusEach: number) {
  const spus = Array.from({ length: spuCount }, (_, spu) => ({
    code: `${spu}`,
    linked_sku_codes: Array.from({ length: skusEach }, (_, sku) => `${spu}-${sku}`),
  }));
  return {
    sku_source_url: 'https://example.feishu.cn/base/bascn1?table=tbl1',
    spu_source_url: 'https://example.feishu.cn/base/bascn1?table=tbl2',
    spus,
    skus: spus.flatMap(({ code, linked_sku_codes }) =>
      linked_sku_codes.map(sku => ({ code: sku, spu: code })),
    ),
  };
}
