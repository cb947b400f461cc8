/*
 * Runs whole image orders through the suites that orderPaintedParts sets up: plan, finish, then
 * accept. The recorded image requests and review calls show what was paid for. One order succeeds
 * with painted parts, the other stops before anything is painted.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { partsOf } from '../../../contract/painted-parts.ts';
import { orderPaintedParts } from '../../../host/sop-api/test-painted-parts.ts';

const EVIDENCE = { evidence: '逐张核对过', ai_label_evidence: '场景由AI制作' };

test('a model paints what surrounds a product, and the product comes from its photo', async t => {
  const { open, wish, finish, questions, images, sent } = await orderPaintedParts(t);
  const suites = open();
  const plan = await suites.plan(wish);
  // The second number is the upper bound of paid pictures. This run gets by with the first, as the
  // 3 image requests below show.
  assert.deepEqual(plan.next_run.paid, [3, 9]);
  const done = await finish(suites, plan);
  assert.equal(done.state, 'ready', done.error);
  assert.match(questions.at(-1)?.detail ?? '', /另画 3 个场景和背景/);
  assert.equal(images.requests.images.length, 3);
  // The painted parts are reviewed as well, one call each on top of one per planned image.
  assert.equal(sent('builder.sop_single_image_review'), plan.total + 3);
  const parts = done.slots.flatMap(partsOf);
  assert.deepEqual(
    parts.map(({ state, asset }) => [state, asset?.width, asset?.height]),
    [
      ['completed', 1024, 1024],
      ['completed', 1024, 1024],
      ['completed', 750, 900],
    ],
  );
  const { assets } = await suites.accept({ plan_id: done.id, visual_confirmed: true, ...EVIDENCE });
  assert.equal(assets.length, plan.total);
});

test('nobody pays for a background when the product can’t be cut out of its photo', async t => {
  const { open, wish, finish, images } = await orderPaintedParts(t, 'ark_seedream_5_flash', 0);
  const suites = open();
  const { state, error } = await finish(suites, await suites.plan(wish));
  assert.match(error, /照片里的商品抠不出来/);
  // The cut-out has to fail before the first request goes out, so the count stays at 0.
  assert.deepEqual([state, images.requests.images.length], ['needs_review', 0]);
});
