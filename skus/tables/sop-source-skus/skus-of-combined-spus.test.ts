/*
 * Runs `matrix` on small source tables and checks the SKUs of one product that come out: prices,
 * ids, codes, stocks, texts and conflicts. The cases share one request and change parts of it by
 * spreading, so a later key wins, even one that is `undefined`. Faulty data in a table shows up as
 * conflicts or pricing errors in the result, while a request without a clear choice of SKUs
 * throws. One test also sends the rows through `prepare` and `project`, as when a source is read
 * again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import type { PricingRule, SkuMapping } from '../../../contract/skus/skus-from-tables.ts';
import type { SourceSku } from '../../../contract/skus/source-tables.ts';
import { prepare } from '../sop-source-refresh.ts';
import { testProduct, testTable } from '../test-table.ts';
import { matrix, project } from './index.ts';

/**
 * A text may name its column directly or in a list, so both forms are used here. There is no
 * `scope_review`, so a request for two SPUs gets a conflict unless its test adds one.
 */
const MAPPING: SkuMapping = {
  value1: 'source_specification_description',
  value2: ['source_specification_name'],
  freight_field: 'freight',
  unit_mode: 'same',
  confirmed: true,
};
/**
 * A mode that is neither `cost_plus` nor `direct` leads to the calculated price, which needs a
 * freight column. With the defaults of the test table it is (12.5 + 3) × 1.2 = 18.6.
 */
const PRICING: PricingRule = { mode: 'source_plus', confirmed: true, multiplier: '1.2' };
const REQUEST = { ...testProduct(), spu_codes: ['P1'], mapping: MAPPING, pricing: PRICING };

test('each SKU has an exact price, or says why it has none', () => {
  // `unit_mode: undefined` replaces the `same` of MAPPING, so the two quantity columns are read.
  // With the quantities 3 and 2, the price is (12.5 × 3 / 2 + 3) × 1.2 = 26.1.
  const ratio = { unit_mode: undefined, sale_quantity_field: 'sold', cost_quantity_field: 'fields.每份' };
  const direct: PricingRule = { mode: 'direct', confirmed: true, source: '老板定价' };
  // In this mode the fee comes from the rule and not from a column: 6 / 2 = 3 units at 12.5 and a
  // fee of 1.5 make 39.
  const byCost: PricingRule = { mode: 'cost_plus', multiplier: '1' };
  // A direct price must work without a freight column, though the calculated one is refused
  // without it.
  const listed = { price_field: 'suggested_price', freight_field: undefined };
  // A number is the expected price, a text is a part of the expected error. `fields.constructor`
  // makes sure that only the columns of the row itself count, not what every object inherits.
  const cases: [
    result: number | string,
    mapping: Partial<SkuMapping>,
    sku?: Partial<SourceSku>,
    PricingRule?,
  ][] = [
    [18.6, {}],
    [18.6, {}, { freight: [{ text: '3' }, { text: '.00' }] }],
    [26.1, ratio, { sold: 3, fields: { 每份: 2 } }],
    ['必须是正整数', { unit_mode: undefined }],
    ['尚未选择来源快递费字段', { freight_field: '' }],
    ['成本缺失', { cost_field: 'fields.constructor' }, { fields: {} }],
    [39, { ...ratio, freight_field: '' }, { sold: 6, fields: { 每份: 2 } }, { ...byCost, fee: 1.5 }],
    ['请填写快递费', {}, {}, byCost],
    ['销售数量缺失', { unit_mode: undefined }, {}, { ...byCost, fee: 1 }],
    [19.9, listed, { suggested_price: '19.90' }, direct],
    ['来源售价必须大于0', listed, { suggested_price: 0 }, direct],
    ['最多两位小数', listed, { suggested_price: 12.345 }, direct],
    ['确认售价来源', listed, { suggested_price: 19.9 }, { ...direct, confirmed: false }],
    ['确认售价来源', listed, { suggested_price: 19.9 }, { ...direct, source: '' }],
  ];
  for (const [result, mapping, sku = {}, pricing = PRICING] of cases) {
    const made = matrix({
      ...REQUEST,
      snapshot: testTable([sku]),
      mapping: { ...MAPPING, ...mapping },
      pricing,
    });
    const price = typeof result === 'number' ? result : null;
    assert.equal(made.rows[0]?.price, price, String(result));
    assert.equal(made.ready, price !== null);
    // `matrix` puts the SKU's code before each error, because the list is for all rows together.
    if (price === null) assert.match(made.pricing_errors.join(), new RegExp(`^S1：.*${result}`));
  }
});

test('SKUs that are in the draft stay as they are there, and new ones get free codes and a stock', () => {
  // A real stock of 0 must stay 0, while an empty cell gets the default of 5000. The last SKU has
  // no record id and must still get its row.
  const snapshot = testTable([{}, { stock: 0 }, { stock: '' }, { source_record_id: null, stock: 7 }]);
  const [first] = matrix({ ...REQUEST, snapshot }).rows;
  // Stored drafts know their SKUs by these ids.
  assert.equal(first?.id, '239f8816a6f9d2553cdf11667ee96f56');
  assert.ok(first);
  // For S1, the code, stock and image of the draft must win over the source. `added` serves to
  // occupy A1-04, so the new SKUs get A1-03, A1-05 and A1-06.
  const kept = { ...first, code: 'A1-02', stock: 9, image: 'photo' };
  const added = { ...kept, id: 'added', code: 'A1-04' };
  const { rows } = matrix({ ...REQUEST, ...testProduct([kept, added]), snapshot });
  assert.deepEqual(
    rows.map(({ code, stock, stock_source, image }) => [code, stock, stock_source, image]),
    [
      ['A1-02', 9, '沿用草稿库存', 'photo'],
      ['A1-03', 0, '来源原始库存', ''],
      ['A1-05', 5000, '用户默认5000', ''],
      ['A1-06', 7, '来源原始库存', ''],
    ],
  );
});

test('a SKU that was bound by hand stays the same one, but not in another source', () => {
  const snapshot = testTable([{}, {}]);
  const [first, second] = matrix({ ...REQUEST, snapshot }).rows;
  assert.ok(first && second);
  // This id isn't the one that the source gives, so the SKU has to be recognized by other parts of
  // its row.
  const bound = { ...first, id: 'bound', image: 'photo' };
  // Only the first of these draft rows is taken over. The second belongs to another base, and the
  // third has the id of S1 but names S2, so neither SKU may get its id or image from them.
  const cases: [inDraft: DraftSku[], ids: string[], images: string[]][] = [
    [[bound], ['bound', second.id], ['photo', '']],
    [[{ ...bound, source_url: 'https://example.feishu.cn/base/bas2' }], [first.id, second.id], ['', '']],
    // The seller has given the row of the first SKU to the second one.
    [[{ ...first, source_sku_code: 'S2' }], [first.id, second.id], ['', '']],
  ];
  for (const [inDraft, ids, images] of cases) {
    const { rows, conflicts } = matrix({ ...REQUEST, ...testProduct(inDraft), snapshot });
    assert.deepEqual(
      [rows.map(({ id }) => id), rows.map(({ image }) => image), conflicts],
      [ids, images, []],
    );
  }
});

test('when the costs of the source have moved, the same SKUs get new prices', () => {
  const snapshot = testTable([{ source_record_id: null }, {}]);
  const before = matrix({ ...REQUEST, snapshot }).rows;
  // The records come in reverse order, and S1 now has a record id that it lacked before. Neither
  // may change which SKU is which. One cost is a number and the other a text, and both must be
  // usable.
  const { snapshot: fresh, proposed_mapping } = prepare(snapshot, {
    complete: true,
    fields: ['整份成本元', '快递费成本元'].map(name => ({ field_id: name, field_name: name, type: 2 })),
    records: snapshot.skus.toReversed().map(sku => ({
      record_id: sku.source_record_id ?? 'recNew',
      fields: {
        SKU编号: sku.code,
        规格说明: sku.source_specification_description,
        规格名称: sku.source_specification_name,
        关联商品: [{ text: sku.spu }],
        整份成本元: sku.code === 'S1' ? 20 : '10.00',
        快递费成本元: 3,
      },
    })),
    source: { base: 'bas1', table_id: 'tbl1', read_at: '2026-05-01T08:00:00Z' },
  });
  const product = testProduct(before);
  // The proposed columns are spread last, so they replace those of MAPPING wherever both name one.
  const mapping = { ...MAPPING, ...proposed_mapping };
  const after = matrix({ ...REQUEST, ...product, snapshot: fresh, mapping });

  const lasting = ({ id, code, value1, value2 }: DraftSku) => ({ id, code, value1, value2 });
  assert.deepEqual(after.rows.map(lasting), before.map(lasting));
  const priced = project(after, product.current.form);
  // (20 + 3) × 1.2 = 27.6 and (10 + 3) × 1.2 = 15.6, with the SKUs in the order that they had in
  // the draft.
  assert.deepEqual(
    priced.map(({ price, pricing_errors }) => [price, pricing_errors]),
    [
      [27.6, []],
      [15.6, []],
    ],
  );
});

test('all conflicts are listed at once', () => {
  // A lone space counts as a missing text. S3 is one character too long, and S4 has exactly the 30
  // allowed. S6 has the record id of S1, and its text equals that of S7 once the space at the end
  // is trimmed. The brands 1 and null are no conflict, since an absent value contradicts nothing.
  const snapshot = testTable(
    [
      { source_specification_name: ' ' },
      { source_specification_name: '', source_specification_description: undefined },
      { source_specification_name: '大'.repeat(31) },
      { source_specification_name: '大'.repeat(30) },
      { source_specification_name: '补差价' },
      { source_specification_name: '一个', source_record_id: 'rec1', stock: -1 },
      { source_specification_name: '一个 ', spu: 'P2' },
    ],
    [
      { category: 'A', brand: 1, trade_kind: '整套' },
      { category: 'B', brand: null, trade_kind: '单件' },
    ],
  );
  const { conflicts, ready, name, spu_code } = matrix({ ...REQUEST, snapshot, spu_codes: ['P1', 'P2'] });
  // The order is checked, too: first the SPUs, then missing columns and stocks row by row, then
  // the rules for texts, and repeats last.
  assert.deepEqual(conflicts, [
    '不同SPU的category不一致，不能合并为同一商品',
    '多SPU需核对同一商品的材质、类目、资质及图片覆盖范围',
    '来源明确包含不允许混售的trade_kind，请拆成不同商品',
    '来源规格字段缺失：S1 source_specification_name',
    '来源规格字段缺失：S2 source_specification_description',
    '来源规格字段缺失：S2 source_specification_name',
    '来源库存格式错误：S6',
    'S3 value2超过用户暂定30字符，请调整映射并保留必要事实',
    'S5的规格含隐藏字符，或只是补差价、邮费等，请调整映射',
    'S1、S6的来源记录身份重复，不能合并',
    'S6、S7的两级规格完全相同，请选择能区分它们的来源字段',
  ]);
  // Both SPUs have the same name, so it appears once. A single `spu_code` exists only when one SPU
  // was chosen.
  assert.deepEqual({ ready, name, spu_code }, { ready: false, name: '保温杯', spu_code: null });
});

test('what must not be sold together never becomes one product', () => {
  // The first three columns go by words that exclude each other, while the values of `material`
  // must simply be equal.
  const pairs: [name: string, one: string, other: string][] = [
    ['product_kind', '主商品', '配件'],
    ['trade_kind', '整套', '单件'],
    ['condition', '常规', '二手'],
    ['material', '玻璃', '塑料'],
  ];
  for (const [name, one, other] of pairs) {
    const snapshot = testTable([{}, { spu: 'P2' }], [{ [name]: one }, { [name]: other }]);
    // With the scope marked as checked, only the conflict under test is left, and the mark must
    // not lift it.
    const mapping = { ...MAPPING, scope_review: true };
    const { conflicts, ready } = matrix({ ...REQUEST, snapshot, spu_codes: ['P1', 'P2'], mapping });
    assert.equal(ready, false);
    assert.match(conflicts.join(), new RegExp(name));
  }
});

test('SPUs that the seller has checked become one product', () => {
  // P2 is named before P1, so its SKU comes first. A category that only one of the SPUs has is no
  // conflict.
  const { ready, rows } = matrix({
    ...REQUEST,
    snapshot: testTable([{}, { spu: 'P2' }], [{ category: 'A' }, {}]),
    spu_codes: ['P2', 'P1'],
    mapping: { ...MAPPING, scope_review: true },
  });
  assert.deepEqual([ready, rows.map(({ source_sku_code }) => source_sku_code)], [true, ['S2', 'S1']]);
});

test('a text is made from one to four columns', () => {
  const snapshot = testTable([
    { fields: { 颜色: [{ text: '米' }, { text: '白' }], 容量: 500 } },
    { fields: { 颜色: '白', 容量: 500 } },
  ]);
  // The colour consists of two pieces that are joined without a gap, while columns are joined with
  // ' / '. The faulty selections name one column twice, five columns, and none.
  const selections: [selection: string[], text: string][] = [
    [['fields.颜色', 'fields.容量', 'spu_name', 'spu_code'], '米白 / 500 / 保温杯 / P1'],
    [['spu_name', 'spu_name'], ''],
    [['spu_name', 'spu_code', 'code', 'spu', 'fields.颜色'], ''],
    [[], ''],
  ];
  for (const [value1, text] of selections) {
    const { rows, conflicts } = matrix({ ...REQUEST, snapshot, mapping: { ...MAPPING, value1 } });
    // Without a first text the second one is dropped as well, although its own column has a value.
    assert.deepEqual([rows[0]?.value1, rows[0]?.value2], [text, text && '1个装']);
    // Both SKUs run into the same faulty selection, but the message stands there once, because
    // `matrix` removes repeated conflicts.
    assert.deepEqual(conflicts, text ? [] : ['每维选择1至4个真实来源字段']);
  }
});

test('a request that names no clear set of SKUs is refused', () => {
  const snapshot = testTable([{}]);
  const many = (count: number) => testTable(Array.from({ length: count }, () => ({})));
  assert.equal(matrix({ ...REQUEST, snapshot: many(100) }).rows[99]?.code, 'A1-100');
  // The upper limit applies only when `adds` is given, so the case with 101 SKUs needs it.
  // `constructor` must not be found as an inherited key, and the text 'true' is no confirmation.
  const requests: [object, message: RegExp][] = [
    [{ snapshot: many(101), adds: () => true }, /^Error: 合并后需1至100条/],
    [{ snapshot: testTable([]) }, /^Error: 合并后需1至100条/],
    [{ snapshot: testTable([{}], [{}, { code: 'P1' }]) }, /SPU编号重复/],
    [{ spu_codes: ['P1', 'P1'] }, /不能重复/],
    [{ spu_codes: 'P1' }, /至少一个/],
    [{ spu_codes: ['constructor'] }, /没有所选SPU/],
    [{ mapping: { ...MAPPING, confirmed: 'true' } }, /先核对并保存/],
    [{ mapping: null }, /先核对并保存/],
  ];
  // A pattern is matched against the error as a string, which begins with the error's name. Hence
  // the `^Error: ` in some of them.
  for (const [change, message] of requests)
    assert.throws(() => matrix({ ...REQUEST, snapshot, ...change }), message);
});
