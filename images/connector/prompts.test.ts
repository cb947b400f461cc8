import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageInProduction } from '../../contract/images/planned-image.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import { promptsFor } from './prompts.ts';

test('a service gets the main photos of a product first, and no more than it takes', () => {
  const photo = (role: string, index: number) => ({
    asset_id: `${role}-${index}`,
    role,
    name: '照片',
    sha256: 'a',
    path: 'a.png',
    confirmed: true,
    dimensions: { width: 800, height: 800 },
  });
  const roles = ['style_reference', ...Array(12).fill('product_front'), 'product_primary'];
  const input = { name: '收纳箱', form: { skus: [] }, facts: [], source_images: roles.map(photo) };
  const image = { id: 'main-1', kind: 'main', copy: '', scene: '产品主体', width: 1024, height: 1024 };
  const slot = { ...image, sku_ids: [], fact_ids: [], reference_ids: [] } as unknown as ImageInProduction;
  const promptOf = promptsFor(input as unknown as ProductionInput, { protocol: 'ark_seedream_5_flash' });
  const sent = promptOf(slot).references.map(({ role }) => role);
  assert.deepEqual(sent, ['product_primary', ...Array(9).fill('product_front')]);
});
