/*
 * Kills the image maker at each step of the table in turn, reopens the program on the files left
 * behind and compares the plan's state with the table. One folder carries through the whole loop:
 * a row that ends in a known state leaves its progress to the next row. A row that ends as
 * uncertain is first settled and finished, then its folder is put back, so that the next row
 * starts where this one did. The calls received are counted throughout, because they can't be put
 * back with the files.
 */
import assert from 'node:assert/strict';
import { cpSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ConnectorPlanView, ImageSlotState } from '../../contract/images/making.ts';
import { KILLED } from '../../platform/test-killed.ts';
import { openOrderedImages } from './test-images.ts';
import { makeUntilKilled } from './test-killed-maker.ts';

const REVIEWS = ['builder.sop_single_image_review', 'builder.sop_image_review'] as const;
const [IMAGE_REVIEW, SET_REVIEW] = REVIEWS;
const [PLANS, FIRST, LAST] = ['plans.json', '/connector/v2-main-1-hero', '/connector/v2-sku-s2'];

/** The program is killed before the last of these steps. The next one goes on where it has left the plan. */
const KILLS: [before: string, steps: string[], plan: ConnectorPlanView['state'], image?: ImageSlotState][] = [
  ['the agreement is stored', [PLANS], 'planned', 'queued'],
  ['the first image is noted as ordered', [PLANS, PLANS], 'paused', 'queued'],
  ['its request is recorded', ['/requests/'], 'paused', 'queued'],
  ['its request is sent', ['POST'], 'uncertain', 'submitting'],
  ['its answer is recorded', ['POST', '/requests/'], 'uncertain', 'submitting'],
  ['its picture is fetched', ['GET'], 'paused', 'received'],
  ['its picture is stored', ['/assets/'], 'paused', 'received'],
  ['the image is stored', [FIRST], 'paused', 'received'],
  ['the image is noted as made', [FIRST, PLANS], 'paused', 'received'],
  ['its check is noted', [LAST, PLANS, PLANS], 'paused', 'downloaded'],
  ['its check is sent', [IMAGE_REVIEW], 'uncertain', 'qa_unknown'],
  ['the answer to its check is noted', [IMAGE_REVIEW, PLANS], 'uncertain', 'qa_unknown'],
  ['the image is noted as checked', [IMAGE_REVIEW, PLANS, PLANS], 'paused', 'downloaded'],
  ['the check of the set is sent', [SET_REVIEW], 'uncertain', 'completed'],
  ['the answer to it is noted', [SET_REVIEW, PLANS], 'uncertain', 'completed'],
  ['its result is noted', [SET_REVIEW, PLANS, PLANS], 'paused', 'completed'],
  ['the end is noted', ['contact-sheet', PLANS, PLANS], 'ready', 'completed'],
];

test('wherever the program is killed, the plan tells the truth and goes on, and nothing is paid twice', async t => {
  const { images, open, wish, finish, root, answers, sent, settle, bringAnswer } = await openOrderedImages(t);
  const [files, copy] = [join(root, 'runtime/image-connector'), join(root, 'copy')];
  // Image orders, checks of single images and checks of the set, in this order. `lost` and the
  // totals at the end use the same three places.
  const paid = () => [images.requests.images.length, ...REVIEWS.map(sent)];
  let suites = open();
  const planned = await suites.plan(wish);
  const plan_id = planned.id;
  /** What was paid after a person had settled a call. */
  let lost = [0, 0, 0];

  for (const [before, steps, state, image] of KILLS) {
    await suites.close();
    // Taken while the suites are closed and before the kill, so it holds the progress of the
    // earlier rows and nothing of this one.
    cpSync(files, copy, { recursive: true });
    const earlier = paid();
    const { environment } = images;
    assert.deepEqual(await makeUntilKilled({ root, plan_id, steps, environment, answers }), KILLED, before);

    suites = open();
    const found = (await suites.status({ plan_id })) as ConnectorPlanView;
    assert.deepEqual([found.state, found.slots[0]?.state], [state, image], before);
    // A known state needs no person. The next row goes on from these files, which is why the order
    // of the rows matters.
    if (state !== 'uncertain') continue;
    const now = paid();
    // As long as a result is unknown, going on must fail before anything is sent, so the counts
    // stay as they are.
    await assert.rejects(finish(suites, found), /结果未知/, before);
    assert.deepEqual(paid(), now, before);

    // A person says that the request never ran. With its answer, which is found later, the image isn't ordered again, even when
    // the program is killed before the plan notes that.
    const slot = found.slots.find(({ unsettled }) => unsettled);
    const settled = await settle(suites, found);
    if (slot && !slot.asset) {
      await suites.close();
      // Writing the older plans back after the answer has arrived gives the state of a program
      // that was killed between storing the answer and noting it in the plan.
      const plans = readFileSync(join(files, PLANS));
      suites = open();
      await bringAnswer(suites, settled, slot);
      await suites.close();
      writeFileSync(join(files, PLANS), plans);
      suites = open();
    }
    assert.equal((await finish(suites, settled)).state, 'ready', before);
    // Pictures that are there aren't ordered again, and neither is the unsettled one, whose answer
    // has been brought. Only the remaining slots may add an order.
    const ordered = found.slots.filter(({ asset, unsettled }) => !asset && !unsettled).length;
    assert.equal(paid()[0], (now[0] ?? 0) + ordered, before);
    // Everything since `earlier` belongs to a run whose files are now thrown away: the killed call
    // and the whole finish after it.
    lost = lost.map((count, kind) => count + (paid()[kind] ?? 0) - (earlier[kind] ?? 0));
    await suites.close();
    rmSync(files, { recursive: true });
    cpSync(copy, files, { recursive: true });
    suites = open();
  }
  assert.equal((await finish(suites, planned)).state, 'ready');
  const total = planned.total;
  // Without the runs that were put back, each image was ordered once and checked once, and the set
  // was checked once, despite all the kills.
  assert.deepEqual(
    paid().map((count, kind) => count - (lost[kind] ?? 0)),
    [total, total, 1],
  );
});
