/*
 * Checks how typed sizes are read and how gaps and SKU marks are told. Functions are called
 * directly, and components are rendered to static markup, so neither effects nor event handlers
 * run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { renderToStaticMarkup } from 'react-dom/server';
import type { ListedRow } from '../../../contract/sourcing/preview.ts';
import type { OpenOffer } from '../open-offer.ts';
import { typedSizes } from './decisions.tsx';
import { countedGaps, Gaps } from './gaps.tsx';
import { SkuRows } from './sku-rows.tsx';

test('pack sizes are read as sellers type them, or the seller learns what is wrong', () => {
  // An array is the expected result; a pattern means that the call must throw with a matching
  // message.
  const cases: [text: string, sizes: number[] | RegExp][] = [
    ['1,3,', [1, 3]],
    ['1，３、5件', [1, 3, 5]],
    ['1 3\n3', [1, 3]],
    ['1,0', /“0”有误/],
    ['1,2.5', /“2.5”有误/],
    ['1,三', /“三”有误/],
    [' ', /请填写/],
  ];
  for (const [text, sizes] of cases)
    if (sizes instanceof RegExp) assert.throws(() => typedSizes(text), sizes);
    else assert.deepEqual(typedSizes(text), sizes, text);
});

test('what many SKUs lack is told once', () => {
  // The reason is what follows the last full-width colon, so the SKU name 红：大 may hold one itself.
  // The last two entries share a reason and merge into one; the second stands alone and keeps its
  // SKU name.
  const gaps = ['请确认图片用途', '透明 小号：请填写规格一', '红：大：请补齐成本', '蓝：请补齐成本'];
  assert.deepEqual(countedGaps(gaps), ['请确认图片用途', '透明 小号：请填写规格一', '2 个SKU请补齐成本']);
});

test('what nobody can fill in is told alone', () => {
  const errors = ['请选择三级类目', 'SKU没有读全，请跳过这款，重新采集或换一款'];
  const notice = renderToStaticMarkup(<Gaps errors={errors} told="" />);
  assert.match(notice, /请跳过这款/);
  assert.doesNotMatch(notice, /三级类目|定位/);
});

test('what is wrong with a SKU stands in its cell', () => {
  // The price of 4 covers cost and freight of 1 each, so no loss mark mixes with the expected
  // ones.
  const sku = {
    source_specs: ['', ''],
    value1: '红',
    cost: 1,
    shipping_fee: 1,
    multiplier: 2,
    price: 4,
    stock: 1,
  };
  // Rows 0 and 2 are both 红 and 大, so both are marked. Row 1 knows its cost and freight but has no
  // price. Row 3 has the same texts as row 1 but is excluded, so neither counts as repeated.
  const rows = [
    { value2: '大', excluded: false },
    { value2: '小', excluded: false, price: null },
    { value2: '大', excluded: false },
    { value2: '小', excluded: true },
  ].map((row, index) => ({ ...sku, ...row, id: 'a', row_key: String(index) }) as ListedRow);
  // An empty object will do, because the offer is only used when a cell is sent, which static
  // rendering doesn't do.
  const offer = {} as OpenOffer;
  const table = renderToStaticMarkup(
    <SkuRows offer={offer} rows={rows} ticked={new Set()} toggle={() => {}} editable />,
  );
  const marks = table.matchAll(/aria-label="(\S+)" aria-description="第 \d 个SKU，(\S+)"/g);
  assert.deepEqual(
    [...marks].map(([, field, mark]) => `${field} ${mark}`),
    ['规格二-0 重复', '售价-1 超出范围', '规格二-2 重复'],
  );
});
