/*
 * Pins down two rules that guard money: a failed task may start again only while both submission
 * flags are false, and a discount's base price is the minimum where there is one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type DiscountTarget, type MarketingTask, mayStartAgain, priceOf } from './marketing.ts';

test('an activity that may have been submitted is never registered again', () => {
  // Each later row differs from the first in one field, so a failure points at one condition.
  const cases: [expected: boolean, task: Partial<MarketingTask>][] = [
    [true, { status: '失败', submitted: false, submit_intent: false }],
    [false, { status: '失败', submitted: false, submit_intent: true }],
    [false, { status: '失败', submitted: true, submit_intent: false }],
    [false, { status: '待核验', submitted: false, submit_intent: false }],
  ];
  for (const [expected, task] of cases)
    assert.equal(mayStartAgain(task as MarketingTask), expected, JSON.stringify(task));
});

test('a discount is taken from the lowest price of a product', () => {
  const target = { price: 30, price_min: 12 } as DiscountTarget;
  assert.equal(priceOf(target), 12);
  // Without a minimum, as for a SKU, the target's own price counts.
  assert.equal(priceOf({ ...target, price_min: undefined }), 30);
});
