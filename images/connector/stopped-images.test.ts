/*
 * Interrupts the making of images in two ways and checks how a plan comes out of it. In one test
 * the program pauses everything while a paid request is still open. In the other the sidecar is
 * gone from the first check on, so the result can't be reported to the product right away.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { SIDECAR_ENDED } from '../../contract/recognized-messages.ts';
import { openOrderedImages } from './test-images.ts';

test('after an update that was not installed, the images go on where they stopped', async t => {
  const { images, open, wish, finish } = await openOrderedImages(t);
  const suites = open();
  const plan = await suites.plan(wish);
  const held = Promise.withResolvers<undefined>();
  // The service keeps its answer back until the promise settles, so the pause is certain to fall
  // into an open request.
  images.next('images', held.promise);
  const stopped = finish(suites, plan);
  // Without this wait, the pause could come before anything was ordered.
  await images.taken('images', 1);
  const { resume } = suites.pauseAll();
  assert.equal(suites.underWay(), 1, 'the update waits for it');
  held.resolve(undefined);
  assert.equal((await stopped).state, 'paused');
  assert.equal(suites.underWay(), 0);
  await assert.rejects(finish(suites, plan), /软件正在退出或更新/);
  resume();
  assert.equal((await finish(suites, plan)).state, 'ready');
  // The picture that arrived during the pause was kept: nothing was ordered twice.
  assert.equal(images.requests.images.length, plan.total);
});

test('when the sidecar ends during a check, the plan waits for a person, and the product learns it later', async t => {
  let isAway = false;
  const { open, wish, finish, read } = await openOrderedImages(t, invoke => async (type, payload) => {
    // Once set, it stays, so every later command fails too, also one that would tell the product
    // about the plan.
    isAway ||= type === 'builder.sop_single_image_review';
    if (isAway) throw new Error(SIDECAR_ENDED);
    return invoke(type as never, payload as never);
  });
  const suites = open();
  const plan = await finish(suites, await suites.plan(wish));
  assert.equal(plan.state, 'uncertain');
  isAway = false;
  const progress = async () => (await read()).preparation.requests?.[wish.request_id]?.progress?.status;
  // Nothing here starts the report again. It comes by itself once the sidecar answers, so the test
  // looks every 100 ms.
  while ((await progress()) === 'working') await pause(100);
  assert.equal(await progress(), 'uncertain');
});
