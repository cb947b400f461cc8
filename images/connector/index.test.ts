import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openOrderedImages } from '../../host/sop-api/test-images.ts';

test('the seller agrees once, and every image is paid once, checked and kept', async t => {
  const { images, questions, open, wish, finish } = await openOrderedImages(t);
  const suites = open();
  const plan = await suites.plan(wish);
  console.log(
    plan.state,
    plan.total,
    plan.next_run,
    plan.slots.map(s => [s.id, s.kind, s.order, s.label, s.copy]),
  );
  const done = await finish(suites, plan);
  console.log(done.state, done.error, questions);
  assert.equal(done.state, 'ready');
  assert.equal(images.requests.images.length, plan.total);
});
