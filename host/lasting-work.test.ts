/*
 * Runs allLastingWork with made-up kinds whose ends the test controls one by one. It checks that
 * activities, notice and close agree at each stage.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { allLastingWork, type LastingKind } from './lasting-work.ts';

test('the program ends when the work of every kind has, and the seller reads of each that is left', async () => {
  const ends: (() => void)[] = [];
  const kindOf = (activity: string, pieces: number): LastingKind => {
    const ended = Promise.withResolvers<void>();
    ends.push(() => {
      // The parameter doubles as the counter that underWay reads, so it drops to zero before close
      // settles.
      pieces = 0;
      ended.resolve();
    });
    return { activity, work: () => ({ underWay: () => pieces, close: () => ended.promise }) };
  };
  // A close that fails must not cut short the wait for the others.
  const failed = { underWay: () => 0, close: () => Promise.reject(new Error('not closed')) };
  const { activities, notice, close } = allLastingWork(
    () => ({}),
    [
      { activity: '未打开', work: () => undefined },
      { activity: '失败', work: () => failed },
      kindOf('图片正在制作', 2),
      kindOf('货源正在整理', 1),
    ],
  );
  let closed = false;
  const closing = close().then(() => {
    closed = true;
  });
  assert.deepEqual(activities(), ['图片正在制作', '货源正在整理']);
  assert.match(notice() ?? '', /^关闭软件时还有图片正在制作、货源正在整理。软件在后台等它们做好，/);
  ends[0]?.();
  // Lets pending promise callbacks run, so a close that settled too early would show.
  await new Promise(setImmediate);
  assert.deepEqual([activities(), closed], [['货源正在整理'], false]);
  assert.match(notice() ?? '', /^关闭软件时还有货源正在整理。软件在后台等它做好，/);
  ends[1]?.();
  await closing;
  assert.deepEqual([activities(), notice()], [[], undefined]);
});
