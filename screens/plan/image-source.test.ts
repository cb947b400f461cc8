import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ExecutionPolicy, ProductPlanRecord } from '../../contract/product-plan.ts';
import { type ImageSource, imageSource } from './image-source.ts';

test('only a new product of the window stands on its photos before the seller has said so', () => {
  const plan = (execution_policy?: ExecutionPolicy) => ({ execution_policy });
  const photos = { ai_image_generation: false, uses_photos: true };
  const cases: [starter: string, record: ProductPlanRecord, source: ImageSource][] = [
    ['product-entry-1', { state: '待审核方案', proposed: plan() }, 'photos'],
    ['shop-order-1', { state: '待审核方案', proposed: plan() }, 'made'],
    ['product-entry-1', { state: '待审核方案', proposed: plan({ uses_photos: false }) }, 'made'],
    ['product-entry-1', { state: '待审核方案', proposed: plan({ ai_image_generation: false }) }, 'added'],
    // Its images may have been paid for.
    ['product-entry-1', { state: '待审核方案', proposed: plan(), adopted: plan() }, 'made'],
    ['product-entry-1', { state: '待审核方案', proposed: plan(), adopted: plan(photos) }, 'photos'],
  ];
  for (const [external_request_id, operation_plan, source] of cases)
    assert.equal(imageSource({ external_request_id, preparation: { operation_plan } } as never), source);
});
