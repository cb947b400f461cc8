/*
 * Adopts a plan without its stores twice with the same choices. The first adoption must put the
 * plan's title into the draft, and the second must leave the operation plan as it was.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openProposal } from '../test-plan.ts';

const BY_HAND = { execution_policy: { ai_image_generation: false } };
const PLAN_ONLY = { product_plan_only: true, defer_production: true, ...BY_HAND };

test('a plan without its stores fills the draft and stays the same when it is adopted again', async t => {
  const { adopt } = await openProposal(t);
  const { form, preparation } = await adopt(PLAN_ONLY);
  assert.equal(form?.title, preparation.operation_plan?.adopted?.title);
  const again = await adopt(PLAN_ONLY);
  assert.deepEqual(again.preparation.operation_plan, preparation.operation_plan);
});
