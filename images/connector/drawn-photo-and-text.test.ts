/*
 * Checks how the count on a photo and the count of a SKU lead to a multiplied picture, a plain one
 * or a refusal. Each case becomes a product with one SKU and one confirmed photo, which
 * `skuPresentation` then judges.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageSlot } from '../../contract/images/planned-image.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import { skuPresentation } from './drawn-photo-and-text.ts';

test('the image of a SKU shows as many pieces as the SKU has', () => {
  const cases: [photo: string, sku: string, shown: string | RegExp][] = [
    ['', '4个', ''],
    ['2个', '', ''],
    ['2个', '2个', ''],
    ['2个', '4个', '2 x 2个'],
    ['3个', '4个', /不能整份复用/],
    ['4个', '2个', /不能整份复用/],
    ['2个', '4件', /请改成一致的/],
    // A box with all that the photo shows.
    ['4个', '1盒', ''],
  ];
  for (const [photo, sku, expected] of cases) {
    const [depicted_quantity, depicted_unit] = amountOf(photo);
    const [source_quantity, source_unit] = amountOf(sku);
    const input = {
      form: { skus: [{ id: 's1', value1: '白色', source_quantity, source_unit }] },
      source_images: [
        {
          asset_id: 'a',
          sha256: 'a',
          path: 'a.png',
          confirmed: true,
          dimensions: {},
          role: 'product_primary',
          sku_ids: ['s1'],
          depicted_quantity,
          depicted_unit,
        },
      ],
    } as unknown as ProductionInput;
    const image = { id: 'sku-1', kind: 'sku', sku_ids: ['s1'], copy: '', reference_ids: [] };
    // Kept as a function, so that `assert.throws` can call it and catch the refusal itself.
    const present = () => skuPresentation(image as unknown as ImageSlot, input).presentation;
    if (expected instanceof RegExp) assert.throws(present, expected, `${photo} ${sku}`);
    else {
      // Without a unit the presentation isn't counted, and '' is expected. For 2个 and 4个, 4 / 2
      // gives "2 x 2个".
      const { quantity = 0, source_quantity: pictured = 0, unit } = present();
      assert.equal(unit ? `${quantity / pictured} x ${pictured}${unit}` : '', expected, `${photo} ${sku}`);
    }
  }
});

/**
 * '4个' gives [4, '个']. Only one digit is cut off, so amounts here stay below 10. An empty text
 * leaves both values undefined.
 */
function amountOf(text: string): [quantity?: number, unit?: string] {
  return text ? [Number.parseInt(text, 10), text.slice(1)] : [];
}
