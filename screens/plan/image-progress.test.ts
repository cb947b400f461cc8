/*
 * Checks what a seller reads about ordered images and whether they are asked to act. Each row of a
 * table is built into a minimal product, and the result is pressed into one string of short text
 * and next step. A last case checks the number of images when the plan has changed since the
 * order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProductionRequest } from '../../contract/products/orders.ts';
import { imageProgress } from './image-progress.ts';

test('the seller is asked to go on only with images that this program makes', () => {
  const HERE = 'image-connector-own';
  // An order with planned images is made here even if a local program started the product, which
  // turns the wait of `shop-order-1` into a start.
  const PLANNED = { image_plan: [{ copy: '密封' }] } as ProductionRequest['input'];
  type Order = Partial<ProductionRequest>;
  const cases: [starter: string, order: Order, status: string, expected: string, finished?: Order][] = [
    ['product-entry-1', { state: 'pending' }, '', '还没有开始做图 start'],
    ['product-entry-1', { state: 'pending' }, '', '图片待更新 start', { state: 'stale', producer: HERE }],
    ['shop-order-1', { state: 'pending' }, '', '等做图程序开始 wait'],
    ['shop-order-1', { state: 'pending', input: PLANNED }, '', '还没有开始做图 start'],
    ['shop-order-1', { state: 'claimed', producer: HERE }, '', '正在制作 25 张图片 wait'],
    ['product-entry-1', { state: 'claimed', producer: HERE }, 'paused', '做图已暂停 start'],
    ['product-entry-1', { state: 'claimed', producer: HERE }, 'failed', '图片没有做完 start'],
    // Nothing may be sent again before its outcome is known.
    ['product-entry-1', { state: 'claimed', producer: HERE }, 'uncertain', '有图片结果未知 look'],
    ['product-entry-1', { state: 'claimed', producer: HERE }, 'manual_review', '图片没有通过检查 look'],
    ['product-entry-1', { state: 'claimed', producer: 'studio' }, 'failed', '图片没有做完 look'],
    ['product-entry-1', { state: 'completed', producer: HERE }, '', ''],
  ];
  for (const [external_request_id, order, status, expected, finished] of cases) {
    // `r` is the current order. `earlier` matters only as proof of finished images: it needs the
    // module, a receipt and a producer from here, whatever its state.
    const requests = {
      r: { ...order, ...(status && { progress: { status, evidence: '原因' } }) },
      ...(finished && { earlier: { module: 'images', receipt_id: 'receipt-1', ...finished } }),
    };
    // The orders in the table carry no plan, or no claimed one, so the 25 in the texts comes from
    // `image_layers`.
    const preparation = {
      requests,
      operation_plan: { image_request_id: 'r' },
      image_layers: { plan: { count: 25 } },
    };
    const progress = imageProgress({ external_request_id, preparation } as never);
    // Advice is looked at first, since progress with advice also has `needsSeller` set and would
    // otherwise read as `look`.
    const then = progress?.advice ? 'start' : progress?.needsSeller ? 'look' : 'wait';
    assert.equal(progress ? `${progress.short} ${then}` : '', expected);
  }

  // The seller has planned others since the order.
  const preparation = {
    requests: { r: { state: 'pending', input: { image_plan: [{}, {}] } } },
    operation_plan: { image_request_id: 'r', image_draft: { images: [{}, { needs_input: true }] } },
  };
  // The order has two images and the newer draft has two as well, but one of those waits for
  // input: 2 − 1 = 1.
  const changed = imageProgress({ external_request_id: 'product-entry-1', preparation } as never);
  assert.match(changed?.text ?? '', /共 1 张图片/);
});
