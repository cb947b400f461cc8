import assert from 'node:assert/strict';
import { test } from 'node:test';
import { typedSizes } from './decisions.tsx';
import { countedGaps } from './gaps.tsx';

test('pack sizes are read as sellers type them, or the seller learns what is wrong', () => {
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
  const gaps = ['请确认图片用途', '透明 小号：请填写规格一', '红：大：请补齐成本', '蓝：请补齐成本'];
  assert.deepEqual(countedGaps(gaps), ['请确认图片用途', '透明 小号：请填写规格一', '2 个SKU请补齐成本']);
});
