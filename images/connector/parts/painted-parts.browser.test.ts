import assert from 'node:assert/strict';
import { test } from 'node:test';
import { partsOf } from '../../../contract/painted-parts.ts';
import { orderPaintedParts } from '../../../host/sop-api/test-painted-parts.ts';

const EVIDENCE = { evidence: '逐张核对过', ai_label_evidence: '场景由AI制作' };

test('a model paints what surrounds a product, and the product comes from its photo', async t => {
  const { open, wish, finish, questions, images, sent } = await orderPaintedParts(t);
  const suites = open();
  const plan = await suites.plan(wish);
  assert.deepEqual(plan.next_run.paid, [3, 9]);
  const done = await finish(suites, plan);
  assert.equal(done.state, 'ready', done.error);
  assert.match(questions.at(-1)?.detail ?? '', /另画 3 个场景和背景/);
  assert.equal(images.requests.images.length, 3);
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

  // The seller sends a scene back, and changes their mind about now: the image with it is gone all the same.
  const [{ id, asset } = assert.fail()] = parts;
  const { id: plan_id, approval_digest } = done;
  const again = { id, asset_sha256: asset?.sha256 ?? '', reason: '太暗' };
  await suites.run({ plan_id, approval_digest, rejected_slots: [again] });
  assert.match(questions.at(-1)?.detail ?? '', /本机绘制 1 张\n模型另画 1 个场景，.*共 2至3 次/s);
  await suites.pause(plan_id);
  const paused = await suites.stopped(plan_id);
  assert.deepEqual([paused.state, paused.remaining], ['paused', 1]);
  const last = await finish(suites, paused);
  assert.equal(last.state, 'ready', last.error);
  const { assets } = await suites.accept({ plan_id, visual_confirmed: true, ...EVIDENCE });
  assert.equal(assets.length, plan.total);
});
