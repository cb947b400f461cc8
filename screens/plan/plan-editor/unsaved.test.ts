/*
 * Runs `unsavedPlace` over a table of unsaved inputs for one plan under review and compares the
 * part it names.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UnsavedInput } from '../open-product/index.ts';
import { unsavedPlace } from './unsaved.ts';

test('the seller is led to what an adopted plan would lack, and only to what is still on screen', () => {
  const job = {
    form: { spec1: '颜色', skus: [{ id: 'a', value1: '白色' }] },
    preparation: { operation_plan: { state: '待审核方案', proposed: {} } },
  } as never;
  const detail_images = { types: ['D1'], scene: 'local' } as const;
  // The form has one spec and one SKU, `a`. Two spec names or a text for a removed SKU therefore
  // lead nowhere, nor does a marketing image, as the plan has no slots for one.
  const cases: [object, string | undefined][] = [
    [{}, undefined],
    [{ spec_names: ['款式'] }, 'sku'],
    [{ spec_names: ['款式', '尺寸'] }, undefined],
    [{ sale_contents: { a: '奶白' } }, 'sku'],
    [{ sale_contents: { removed: '奶白' } }, undefined],
    [{ detail_images }, 'images'],
    [{ marketing_image: {} }, undefined],
  ];
  for (const [unsaved, part] of cases)
    assert.equal(unsavedPlace({ job, unsaved: unsaved as UnsavedInput })?.part, part);
});
