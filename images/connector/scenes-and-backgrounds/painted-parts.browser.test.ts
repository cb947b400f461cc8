/*
 * Orders images with painted parts from a test service and compares what the seller is asked, what
 * is paid and what is checked. The tests share one setup and follow a plan through `finish`, which
 * takes the pictures to be sent back as its third argument. Counts are totals since the start of a
 * test, so later numbers include earlier ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ConnectorPlanView } from '../../../contract/images/making.ts';
import { partsOf } from '../../../contract/images/painted-parts.ts';
import { JIMENG } from '../../../contract/service-addresses.ts';
import { orderPaintedParts } from './test-painted-parts.ts';

const REVIEW = 'builder.sop_single_image_review';
/** The scene of the first card, and the image with it. */
const firstScene = ({ slots }: ConnectorPlanView) => {
  // `assert.fail` never returns, so both values are certain to exist for the caller.
  const image = slots.find(({ scene_cards }) => scene_cards) ?? assert.fail();
  return { image, scene: image.scene_cards?.[0] ?? assert.fail() };
};

const EVIDENCE = { evidence: '逐张核对过', ai_label_evidence: '场景由AI制作' };

test('a model paints what surrounds a product, and the product comes from its photo', async t => {
  const { open, wish, finish, questions, images, sent } = await orderPaintedParts(t);
  const suites = open();
  const plan = await suites.plan(wish);
  // Three parts are painted: two scenes and a background. With one try each, 3 are paid for, and
  // with three tries each, 9.
  assert.deepEqual(plan.next_run.paid, [3, 9]);
  const done = await finish(suites, plan);
  assert.equal(done.state, 'ready', done.error);
  assert.match(questions.at(-1)?.detail ?? '', /另画 3 个场景和背景/);
  assert.equal(images.requests.images.length, 3);
  // Each finished image is checked once, and so is each of the three painted parts before it is
  // used.
  assert.equal(sent(REVIEW), plan.total + 3);
  const parts = done.slots.flatMap(partsOf);
  // Scenes are square whatever the size of their image, while a background has the size of the
  // detail image it belongs to.
  assert.deepEqual(
    parts.map(({ state, asset }) => [state, asset?.width, asset?.height]),
    [
      ['completed', 1024, 1024],
      ['completed', 1024, 1024],
      ['completed', 750, 900],
    ],
  );

  // The seller sends a scene back, and changes their mind about now: the image with it is gone all the same.
  const { id, asset } = firstScene(done).scene;
  const { id: plan_id, approval_digest } = done;
  // The digest says which picture is meant, as the slot keeps its id when it is painted again.
  const again = { id, asset_sha256: asset?.sha256 ?? '', reason: '太暗' };
  await suites.run({ plan_id, approval_digest, rejected_slots: [again] });
  assert.match(questions.at(-1)?.detail ?? '', /本机绘制 1 张\n模型另画 1 个场景，.*共 2 至 3 次/s);
  // `run` has returned while the work goes on, so the pause reaches it under way, and `stopped`
  // waits for its end.
  await suites.pause(plan_id);
  const paused = await suites.stopped(plan_id);
  assert.deepEqual([paused.state, paused.remaining], ['paused', 1]);
  const last = await finish(suites, paused);
  assert.equal(last.state, 'ready', last.error);
  const { assets } = await suites.accept({ plan_id, visual_confirmed: true, ...EVIDENCE });
  // Painted parts are not delivered as images of their own, so they don't add to the total.
  assert.equal(assets.length, plan.total);
});

test('a scene that the seller has sent back stays away, whatever earlier plans have', async t => {
  const { open, wish, order, finish, images, questions } = await orderPaintedParts(t);
  const suites = open();
  await finish(suites, await suites.plan(wish));
  const second = await finish(suites, await suites.plan(await order(['D3'])));
  // Still the 3 pictures of the first plan: the second one took its scenes and its background from
  // there and paid for nothing.
  assert.deepEqual([second.state, images.requests.images.length], ['ready', 3], second.error);
  const { id, asset } = firstScene(second).scene;
  // The replacement fails, so the second plan has no new scene that a later plan could take
  // instead.
  images.next('images', { status: 400 });
  await finish(suites, second, [{ id, asset_sha256: asset?.sha256 ?? '', reason: '太暗' }]);
  // The image with it is drawn for nothing, although the first plan has it.
  assert.doesNotMatch(questions.at(-1)?.detail ?? '', /以前做过/);
  // The same kinds of images as in the first plan, which still has the scene that was sent back in
  // the second.
  const { image, scene } = firstScene(await suites.plan(await order(['D1', 'D3'])));
  assert.deepEqual([image.asset, scene.asset], [null, null]);
});

test('nobody pays for a background when the product can’t be cut out of its photo', async t => {
  // With 0 pixels of white around it, the product fills its photo to the edge and has no paper to
  // be told apart from.
  const { open, wish, finish, images } = await orderPaintedParts(t, 'ark_seedream_5_flash', 0);
  const suites = open();
  const { state, error } = await finish(suites, await suites.plan(wish));
  assert.match(error, /照片里的商品抠不出来/);
  // The photo is tried before the first request, so the failure costs nothing.
  assert.deepEqual([state, images.requests.images.length], ['needs_review', 0]);
});

test('what the seller agrees to is what is painted and checked, also after failures and without a try left', async t => {
  const { open, wish, finish, settle, questions, images, sent, script } = await orderPaintedParts(
    t,
    'jimeng46_cv',
  );
  const submitted = () =>
    images.requests.tasks.filter(({ url }) => url.searchParams.get('Action') === JIMENG.submit).length;
  const suites = open();
  // Text that is read on a part makes its check fail, even if the answer itself lets it pass. The
  // rule holds until `script` is called with no rules.
  const result = { checks: { observed_text: 'SALE' } };
  script({ rules: [{ type: REVIEW, do: 'merge', times: 0, result }] });
  let plan = await finish(suites, await suites.plan(wish));
  // Each of the three parts was painted twice, and both pictures failed their check.
  assert.equal(submitted(), 6);
  const states: string[] = [];
  // Each turn settles one part. The plan stays in review until the third is settled, and only then
  // can it go on.
  while (plan.state !== 'paused') {
    states.push(plan.state);
    plan = await settle(suites, plan);
  }
  assert.deepEqual(states, Array(3).fill('manual_review'), 'all are settled before anything is paid again');
  script({ rules: [] });
  plan = await finish(suites, plan);
  // The checks pass again, so one more try for each part is enough: 6 + 3. This is also the most
  // that a plan with three parts may cost.
  assert.equal(submitted(), 9, plan.error);

  const [scene] = plan.slots.flatMap(partsOf);
  const again = { id: scene?.id ?? '', asset_sha256: scene?.asset?.sha256 ?? '', reason: '太暗' };
  const checks = sent(REVIEW);
  plan = await finish(suites, plan, [again]);
  assert.match(questions.at(-1)?.detail ?? '', /制作 1 张：主图 1.*另画 1 个场景，.*付费 1 次.*共 2 次/s);
  // One task more, and two checks: one of the new scene and one of the image that is drawn with
  // it. These are the numbers that the question has named.
  assert.deepEqual([submitted(), sent(REVIEW) - checks], [10, 2]);

  // Read again from the plan, because the scene has just been repainted and the earlier digest no
  // longer fits.
  const asset_sha256 = plan.slots.flatMap(partsOf)[0]?.asset?.sha256 ?? '';
  const evidence = { decision_id: 'one', slot_id: again.id, asset_sha256, evidence: '再亮一点' };
  // All regular tries of this scene are used up, so the run carries a separate decision that
  // allows one more and confirms its cost.
  await suites.run({
    plan_id: plan.id,
    approval_digest: plan.approval_digest,
    rejected_slots: [{ ...again, asset_sha256 }],
    extra_retry: { ...evidence, extra_attempts: 1, cost_confirmed: true },
  });
  plan = await suites.stopped(plan.id);
  assert.deepEqual([plan.state, submitted()], ['ready', 11], plan.error);
});
