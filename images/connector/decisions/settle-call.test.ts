/*
 * Drives one plan through broken image calls and broken checks, and settles each of them as the
 * seller would. The cases share that plan, so each starts where the one before left it: break,
 * run, restart, find the open call, settle it, then read the question of the next run. A smaller
 * test puts hand-made plans straight to `unsettledCall`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import sharp from 'sharp';
import type { Settlement, Unsettled } from '../../../contract/images/decisions.ts';
import type { ConnectorPlanView } from '../../../contract/images/making.ts';
import type { DiagnosticsView } from '../../../contract/images/provider-diagnostic.ts';
import type { ReviewJournal } from '../../../contract/images/reviews.ts';
import type { ConnectorPlan } from '../plan-fields.ts';
import { openOrderedImages } from '../test-images.ts';
import { unsettledCall } from './unsettled.ts';

const IMAGE_REVIEW = 'builder.sop_single_image_review';
const SET_REVIEW = 'builder.sop_image_review';

test('only a person settles a call, exactly the one that was shown, and the next run says what that can cost', async t => {
  const { images, open, wish, finish, questions, seller, script, sent } = await openOrderedImages(t);
  let suites = open();
  let plan = await suites.plan(wish);
  const wide = sharp({ create: { width: 300, height: 100, channels: 3, background: '#888' } });
  const useless = { body: { data: [{ b64_json: (await wide.png().toBuffer()).toString('base64') }] } };
  const unnamed = { passed: false, failed_slot_ids: [], issues: ['风格不同'], observed: { verdict: 'fail' } };

  /** What breaks, what is left to settle, and what the next question says of it. */
  const cases: [breakIt: () => unknown, settlement: Settlement, slot: boolean, next: RegExp][] = [
    [() => images.next('images', 'break-off'), 'not_executed', true, /制作 5 张.*其中 1 张.*可能重复扣费/s],
    [() => images.next('images', useless), 'discard_result', true, /制作 1 张.*其中 1 张.*可能重复扣费/s],
    [() => script({ rules: [{ type: IMAGE_REVIEW, do: 'error' }] }), 'review_again', true, /1 张要检查/],
    [() => script({ rules: [{ type: SET_REVIEW, do: 'error' }] }), 'review_again', false, /检查整套/],
    [
      () => script({ rules: [{ type: SET_REVIEW, do: 'merge', result: unnamed }] }),
      'review_again',
      false,
      /检查整套/,
    ],
  ];
  // Ends as the number of image requests after the last case. That case only repeats the check of
  // the set, so the final run must not add to it.
  let paid = 0;
  for (const [breakIt, settlement, isImage, next] of cases) {
    breakIt();
    plan = await finish(suites, plan);
    // A restart settles nothing.
    await suites.close();
    suites = open();
    plan = (await suites.status({ plan_id: plan.id })) as ConnectorPlanView;
    const slot = isImage ? plan.slots.find(({ unsettled }) => unsettled) : undefined;
    // An open call of an image hangs on its slot, that of the set on the plan itself. In the
    // second case `slot` is undefined, and so is the `slot_id` of the choice.
    const { call_id, settlements } = (slot ?? plan).unsettled as Unsettled;
    assert.ok(settlements.includes(settlement), `${settlement}: ${plan.state} ${plan.error}`);
    const choice = { plan_id: plan.id, slot_id: slot?.id, call_id, settlement };
    const sentBefore = [images.requests.images.length, sent(IMAGE_REVIEW), sent(SET_REVIEW)];

    const asked = questions.length;
    // With another call id the wish fits nothing that is open, so it ends before anybody is asked.
    assert.equal((await suites.settle({ ...choice, call_id: 'earlier' })).state, plan.state);
    assert.equal(questions.length, asked);
    // Answers are button positions: 0 goes back, 1 confirms. The question is counted either way.
    seller.answer = async () => 0;
    assert.deepEqual([(await suites.settle(choice)).cancelled, questions.length], [true, asked + 1]);
    seller.answer = async () => 1;
    const settled = await suites.settle(choice);
    assert.equal(settled.state, 'paused');
    assert.equal(
      (slot ? settled.slots.find(({ id }) => id === slot.id) : settled)?.settled?.call_id,
      call_id,
    );
    // Settling only writes to the plan. Neither a picture nor a check may have been requested by
    // it.
    assert.deepEqual([images.requests.images.length, sent(IMAGE_REVIEW), sent(SET_REVIEW)], sentBefore);
    const told = (await suites.status({ plan_id: plan.id, diagnostics_only: true })) as DiagnosticsView;
    assert.deepEqual(told.diagnostics, []);
    plan = settled;
    // Turning down the next run shows its question without starting it. The answer goes back to 1
    // afterwards, or the next case could not run.
    seller.answer = async () => 0;
    await finish(suites, plan);
    assert.match(questions.at(-1)?.detail ?? '', next);
    seller.answer = async () => 1;
    paid = images.requests.images.length;
  }
  plan = await finish(suites, plan);
  assert.equal(plan.state, 'ready', plan.error);
  assert.equal(images.requests.images.length, paid);
});

test('a verdict that comes while the seller is asked is not set aside', () => {
  const checked = (status: ReviewJournal['status']) => {
    const quality_review_attempt = { id: 'check', asset_sha256: 'a', status } as ReviewJournal;
    const slot = { id: 'i', state: 'qa_unknown', asset: { sha256: 'a' }, quality_review_attempt };
    return unsettledCall({ state: 'uncertain', slots: [slot] } as ConnectorPlan, 'i')?.call_id;
  };
  // Both slots differ only in the status of their check. Once it is 'completed' it is no longer
  // open, and as the slot has no `attempt`, nothing else is left to settle.
  assert.deepEqual([checked('unknown'), checked('completed')], ['check', undefined]);
});
