/*
 * Runs value pairs through `skuImageText` to pin when a bare "1装" is dropped.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { skuImageText } from './sku-image-wording.ts';

test('the image of a SKU says no single piece of which nobody knows what it is', () => {
  // In the last row, dropping "1装" would leave nothing, so the unshortened values are used.
  const cases: [value1: string, value2: string, text: string][] = [
    ['10个装', '1装', '10个装'],
    ['蓝色', '1装 带盖', '蓝色 / 带盖'],
    ['蓝色', '1个装', '蓝色 / 1个装'],
    ['蓝色', '12装', '蓝色 / 12装'],
    ['', '1装', '1装'],
  ];
  for (const [value1, value2, text] of cases) assert.equal(skuImageText({ value1, value2 }), text);
});
