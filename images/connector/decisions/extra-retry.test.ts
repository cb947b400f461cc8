/*
 * Takes two images past their usual tries and then pays for single further tries, each with its
 * own decision. The variable `plan` holds the latest state, and both the scripted failures and the
 * decisions are built from it, so a decision made after a run names the new picture. The counts of
 * orders, questions and checks of the set are compared after each step. In between, the files are
 * swapped for a copy taken during an order, which shows what a killed program finds.
 */
import assert from 'node:assert/strict';
import { cpSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ConnectorPlanView } from '../../../contract/images/making.ts';
import { openOrderedImages } from '../test-images.ts';

const IMAGE_REVIEW = 'builder.sop_single_image_review';
const SET_REVIEW = 'builder.sop_image_review';

test('one decision pays for one more try of one image, and the whole set is checked when the last of them has passed', async t => {
  const { images, open, wish, finish, questions, seller, script, sent, root } = await openOrderedImages(t);
  let suites = open();
  let plan = await suites.plan(wish);
  /** Lets images fail their checks so many times. */
  const fail = (...times: number[]) => {
    // The place in the arguments is the place of the slot: `fail(3, 3)` lets the first two images
    // fail three checks each, `fail(1)` only the first image once. Places with 0 get no rule.
    const rules = times.map((times, place) => ({
      type: IMAGE_REVIEW,
      match: { 'context.image_plan.id': plan.slots[place]?.plan_image_id },
      times,
      do: 'merge',
      result: { passed: false, checks: { issues: ['颜色不对'] } },
    }));
    script({ rules: rules.filter(({ times }) => times > 0) });
  };
  // `changes` reach only the extra retry, not the rejected slot. A changed `slot_id` therefore
  // makes the two disagree, which is one of the refusals below.
  const decide = (place: number, decision_id: string, changes: object = {}) => {
    const { id = '', asset } = plan.slots[place] ?? {};
    const asset_sha256 = asset?.sha256 ?? '';
    const decided = { decision_id, slot_id: id, asset_sha256, evidence: '换个角度', ...changes };
    return {
      plan_id: plan.id,
      approval_digest: plan.approval_digest,
      rejected_slots: [{ id, asset_sha256, reason: '杯子应是红色' }],
      extra_retry: { ...decided, extra_attempts: 1 as const, cost_confirmed: true as const },
    };
  };
  const run = async (choice: ReturnType<typeof decide>) => {
    const answer = await suites.run(choice);
    plan = await suites.stopped(plan.id);
    return answer;
  };
  const counts = () => [images.requests.images.length, questions.length, sent(SET_REVIEW)];
  const told = () => plan.extra_retry_authorizations?.map(({ status }) => status);

  fail(3, 3);
  plan = await finish(suites, plan);
  // The first two images used three orders each and the others one, 9 in all. The set isn't
  // checked while an image has failed.
  assert.deepEqual([plan.state, counts()], ['manual_review', [9, 1, 0]]);
  for (const [choice, message] of [
    [decide(2, 'one'), /未达到重试上限/],
    [decide(0, ' one'), /单独确认费用/],
    [decide(0, 'one', { evidence: ' ' }), /原因/],
    [decide(0, 'one', { asset_sha256: 'old' }), /图片哈希/],
    [decide(0, 'one', { slot_id: plan.slots[1]?.id }), /只能用于一张图片/],
  ] as const)
    await assert.rejects(run(choice), message);
  seller.answer = async () => 0;
  // Kept and sent again several times below. It goes on naming the picture from before the extra
  // try.
  const first = decide(0, 'one');
  // Declining reserves nothing, so the same decision can still be used afterwards.
  assert.equal((await run(first)).cancelled, true);
  assert.deepEqual([plan.state, told(), counts()], ['manual_review', undefined, [9, 2, 0]]);

  // The program is killed while the image is made.
  seller.answer = async () => 1;
  fail(1);
  const held = Promise.withResolvers<undefined>();
  images.next('images', held.promise);
  await suites.run(first);
  assert.match(questions.at(-1)?.detail ?? '', /制作 1 张.*付费 1 次：没通过检查也不会自动重做.*共 2 次/s);
  await images.taken('images', 10);
  const [files, copy] = [join(root, 'runtime/image-connector'), join(root, 'copy')];
  // The order has arrived and its answer is held back, so these files are what a program killed at
  // this moment would leave.
  cpSync(files, copy, { recursive: true });
  held.resolve(undefined);
  plan = await suites.stopped(plan.id);
  await suites.close();
  const whole = plan;
  cpSync(files, join(root, 'whole'), { recursive: true });
  rmSync(files, { recursive: true });
  cpSync(copy, files, { recursive: true });
  suites = open();
  // The decision is known in the copied plan and counts as carried out. It leads to no second
  // order and no question, although its result is unknown.
  assert.equal((await run(first)).state, 'uncertain');
  assert.deepEqual([told(), counts()], [['submitted'], [10, 3, 0]]);
  await suites.close();
  rmSync(files, { recursive: true });
  cpSync(join(root, 'whole'), files, { recursive: true });
  suites = open();
  plan = whole;

  // It has failed again. Each further try needs another decision.
  assert.deepEqual([plan.state, told()], ['manual_review', ['failed']]);
  assert.match(plan.error, /^第 1 张重做 3 次后.*第 2 张重做 2 次后/);
  // The same decision about the same picture is carried out already, so it pays for nothing.
  await run(first);
  // The id is the same, but the picture was made anew in the meantime, so this is a different
  // decision and is refused.
  await assert.rejects(run(decide(0, 'one')), /已经用于另一张图片/);
  assert.deepEqual(counts(), [10, 3, 0]);
  await run(decide(0, 'two'));
  // The first image has passed now, but the second is still failed, so the plan keeps waiting and
  // the set stays unchecked.
  assert.deepEqual([plan.state, told(), counts()], ['manual_review', ['failed', 'completed'], [11, 4, 0]]);
  await run(decide(1, 'three'));
  assert.deepEqual([plan.state, counts()], ['ready' satisfies ConnectorPlanView['state'], [12, 5, 1]]);
  assert.deepEqual(told(), ['failed', 'completed', 'completed']);
});
