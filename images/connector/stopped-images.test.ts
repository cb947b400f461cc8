import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openOrderedImages } from '../../host/sop-api/test-images.ts';

test('after an update that was not installed, the images go on where they stopped', async t => {
  const { images, open, wish, finish } = await openOrderedImages(t);
  const suites = open();
  const plan = await suites.plan(wish);
  const held = Promise.withResolvers<undefined>();
  images.next('images', held.promise);
  const stopped = finish(suites, plan);
  await images.taken('images', 1);
  const { resume } = suites.pauseAll();
  assert.equal(suites.underWay(), 1, 'the update waits for it');
  held.resolve(undefined);
  assert.equal((await stopped).state, 'paused');
  assert.equal(suites.underWay(), 0);
  await assert.rejects(finish(suites, plan), /软件正在退出或更新/);
  resume();
  assert.equal((await finish(suites, plan)).state, 'ready');
  assert.equal(images.requests.images.length, plan.total);
});
