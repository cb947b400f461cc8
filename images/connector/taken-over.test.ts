/*
 * Changes a SKU's value while the first plan is still being made, then plans the product again.
 * The second plan is refused until the first has settled, and after that it costs one further
 * image request.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ConnectorPlanView } from '../../contract/image-production.ts';
import { openOrderedImages } from '../../host/sop-api/test-images.ts';

test('a changed product waits for the images of its last plan, and does not pay for them again', async t => {
  const { images, open, wish, finish, read, act, order, script, sent } = await openOrderedImages(t);
  const suites = open();
  const { id: plan_id, approval_digest, total } = await suites.plan(wish);
  script({ rules: [{ type: 'builder.sop_image_review', do: 'late', delay_ms: 3000 }] });
  await suites.run({ plan_id, approval_digest });
  // Each review is answered 3 seconds late, so the first plan is still busy when the form is saved
  // and the next plan is tried.
  while (sent('builder.sop_image_review') === 0) await new Promise(resolve => setTimeout(resolve, 20));

  const { form } = await read();
  const [first, ...others] = form.skus ?? [];
  await act('save', { form: { ...form, skus: [{ ...first, value1: '墨绿色' }, ...others] } });
  const next = await suites.plan(await order());
  await assert.rejects(finish(suites, next), /还在按原来的规划制作/);
  await suites.settled(plan_id);
  const done: ConnectorPlanView = await finish(suites, next);
  assert.deepEqual([done.state, images.requests.images.length], ['ready', total + 1], done.error);
});
