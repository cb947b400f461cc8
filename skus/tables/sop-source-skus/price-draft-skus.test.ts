/*
 * Checks how `project` joins the SKUs of a draft with the priced rows of a matrix. `MATRIX` is
 * made once by the real `matrix` and shared by the tests, which spread it into a new object to add
 * accepted texts. `SKU` is a draft row bound to S1 with the source's own texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import type { AcceptedValues } from '../../../contract/skus/skus-from-tables.ts';
import { TEST_MAPPING, testProduct, testTable } from '../test-table.ts';
import { matrix, project } from './index.ts';

const MATRIX = matrix({
  ...testProduct(),
  snapshot: testTable([{}, { freight: null }]),
  spu_codes: ['P1'],
  mapping: TEST_MAPPING,
  pricing: { multiplier: '1.2' },
});
const SKU: DraftSku = {
  id: 'd1',
  code: 'MY-1',
  value1: '白色',
  value2: '1个装',
  price: 1,
  stock: 8,
  image: 'photo',
  source_sku_code: 'S1',
};

test('a SKU of the draft gets the price of its source and keeps what the seller has set', () => {
  const [priced, unbound, withoutFreight] = project(MATRIX, {
    skus: [
      { ...SKU, draft_added: true },
      { ...SKU, source_sku_code: '' },
      { ...SKU, source_sku_code: 'S2', value2: '2个装' },
    ],
  });
  // The order of the spreads matters: the draft's values win over the row's, except the price,
  // where 18.6 replaces the typed 1.
  assert.deepEqual(priced, {
    ...MATRIX.rows[0],
    ...SKU,
    price: 18.6,
    draft_added: true,
  });
  // Without a binding nothing comes from the matrix, and the old price is cleared.
  assert.deepEqual(unbound, {
    ...SKU,
    source_sku_code: '',
    price: null,
    pricing_errors: ['先绑定真实来源SKU'],
  });
  assert.equal(withoutFreight?.price, null);
  assert.match(withoutFreight.pricing_errors.join(), /^快递费缺失/);
});

test('a text that differs from the source needs the consent that the seller gave for this source', () => {
  const changed = '售卖规格与来源不一致，先重新核对映射；不能仅改文字改变计价数量';
  const outdated = '来源规格事实已变化，保留采用文案并仅重校对应SKU';
  const texts = { value1: '白色', value2: '限时1个装' };
  const source = { value1: '白色', value2: '1个装' };
  // A consent that names a source SKU is matched by that code, so the third case passes despite
  // its other id, and the fifth fails despite the same id. The fourth was given when the source
  // said 2个装, so it is outdated.
  const cases: [errors: string[], accepted?: AcceptedValues][] = [
    [[changed]],
    [[outdated], { ...texts, id: 'd1' }],
    [[], { ...texts, id: 'old', source_sku_code: 'S1', source_values: source }],
    [[outdated], { ...texts, id: 'd1', source_values: { ...source, value2: '2个装' } }],
    [[changed], { ...texts, id: 'd1', source_sku_code: 'S2' }],
    [[changed], { ...texts, id: 'd1', value1: '白', source_values: source }],
  ];
  for (const [errors, accepted] of cases) {
    const accepted_values = accepted && [accepted];
    const [sku] = project({ ...MATRIX, accepted_values }, { skus: [{ ...SKU, ...texts }] });
    assert.deepEqual(sku?.pricing_errors, errors);
    assert.equal(sku?.value2, '限时1个装');
    // The pricing takes over the seller's text only when there is no error.
    assert.equal(sku?.source_pricing?.values[1], errors.length > 0 ? '1个装' : '限时1个装');
  }
  // The seller has typed the source's present text.
  const accepted_values = [{ ...texts, id: 'd1' }];
  // The consent is for another text, but it isn't consulted when the draft and the source agree.
  assert.deepEqual(project({ ...MATRIX, accepted_values }, { skus: [SKU] })[0]?.pricing_errors, []);
});

test('a SKU of the source is sold once, and only while the source has it', () => {
  assert.throws(() => project(MATRIX, { skus: [SKU, { ...SKU, id: 'd2' }] }), {
    message: '同一真实来源SKU重复绑定，请删除重复草稿行：S1',
  });
  // An inherited property name must not pass for a source SKU.
  const gone = { ...SKU, source_sku_code: 'constructor' };
  assert.throws(() => project(MATRIX, { skus: [gone] }), /没有这个SKU.*constructor/);
});
