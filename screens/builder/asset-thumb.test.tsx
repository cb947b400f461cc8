/*
 * Drives thumbnails by hand to check when their images are read, how reads are shared between
 * rows, and what ends up on screen. Nothing proceeds by itself: show() renders, look() tells the
 * waiting thumbnails that they are in sight, and answer() settles the oldest open request. The
 * open requests wait in one array shared by the tests, so a test has to drain it before the next
 * one counts requests.
 */
import assert from 'node:assert/strict';
import { after, mock, test } from 'node:test';
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import type { DraftAsset } from '../../contract/listings/drafts.ts';
import { BuilderAssetThumb } from './asset-thumb.tsx';

const root = createRoot(document.getElementById('root') as HTMLElement);
const show = (node: ReactNode) => act(async () => root.render(node));
after(() => show(null));

const requests: { id: string; asset_id: string; reply: PromiseWithResolvers<string> }[] = [];
/**
 * The promise stays open until answer() takes its entry from the queue, so a test can look at the
 * state while images are still being read.
 */
const invoke = (_type: string, payload: { id: string; asset_id: string }) => {
  const reply = Promise.withResolvers<string>();
  requests.push({ ...payload, reply });
  return reply.promise;
};
const answer = (address: string) => act(async () => requests.shift()?.reply.resolve(address));
const shown = () => [...document.querySelectorAll('img')].map(image => image.getAttribute('src'));

/** What the thumbnails have on screen; the first one reports to the first function. */
const comeIntoSight: (() => void)[] = [];
class Sight {
  constructor(report: (entries: { isIntersecting: boolean }[]) => void) {
    // Kept instead of called, because a real observer also reports later and not while it is being
    // constructed.
    comeIntoSight.push(() => report([{ isIntersecting: true }]));
  }
  observe(): void {}
  disconnect(): void {}
}
Object.assign(window, { listingApp: { invoke } });
// The imports have already run by now. This is early enough because a thumbnail creates its
// observer only when its element is attached.
Object.assign(globalThis, { IntersectionObserver: Sight });
const look = () =>
  act(async () => {
    // splice(0) empties the list, so a thumbnail reports once, and a later look() reaches only
    // those mounted since.
    for (const report of comeIntoSight.splice(0)) report();
  });

const image = (id: string, file = `${id}.jpg`): DraftAsset => ({
  id,
  file,
  name: file,
  category: 'main',
  sha256: '',
});
/**
 * With the index as key, a thumbnail at the same position survives the next show() and still
 * counts as in sight. That is why a replaced file is requested without another look().
 */
const thumbs = (draft: string, assets: DraftAsset[]) =>
  assets.map((asset, index) => <BuilderAssetThumb key={String(index)} id={draft} asset={asset} />);

test('an image is read once for all rows that show it, and again when its file was replaced', async () => {
  await show(thumbs('d', [image('a'), image('a'), image('a')]));
  assert.equal(requests.length, 0);
  await look();
  assert.equal(requests.length, 1);
  await answer('data:1');
  assert.deepEqual(shown(), ['data:1', 'data:1', 'data:1']);

  await show(thumbs('d', [image('a', 'new.jpg'), image('a', 'new.jpg')]));
  assert.deepEqual(shown(), []);
  assert.equal(requests.length, 1);
  // An answer that is no usable image address must end in the failure text, once for each of the
  // two rows, and never in a src.
  await answer('javascript:alert(1)');
  assert.deepEqual(shown(), []);
  assert.equal(document.body.textContent, '无法显示无法显示');
});

test('only a few images are read at a time, and none that is no longer on screen', async () => {
  await show(
    thumbs(
      'd',
      ['a', 'b', 'c', 'd', 'e', 'f'].map(id => image(id)),
    ),
  );
  await look();
  assert.equal(requests.length, 4);
  await answer('data:a');
  // Four reads run at once, so the answer for a frees the place that e takes; f still waits.
  assert.equal(requests.at(-1)?.asset_id, 'e');

  await show(thumbs('other', [image('a')]));
  await look();
  await answer('data:b');
  // The answer for b frees a place. It goes to the image of the new draft, while f is skipped
  // because its thumbnail is gone. Reads already sent, c to e, stay open.
  assert.deepEqual(
    requests.map(({ id, asset_id }) => id + asset_id),
    ['dc', 'dd', 'de', 'othera'],
  );
  while (requests.length > 0) await answer('data:last');
  assert.deepEqual(shown(), ['data:last']);
});

test('an image without an answer has no effect on the others, and a new thumbnail reads it again', async () => {
  mock.timers.enable({ apis: ['setTimeout'] });
  const all = thumbs(
    'silent',
    ['a', 'b', 'c', 'd', 'e'].map(id => image(id)),
  );
  await show(all);
  await look();
  // Taking the four requests out unanswered leaves their promises open for good; only time can
  // free their places for e.
  assert.equal(requests.splice(0).length, 4);
  await act(async () => mock.timers.tick(30_000));
  mock.timers.reset();
  await answer('data:e');
  assert.deepEqual(shown(), ['data:e']);

  await show([...all, <BuilderAssetThumb key="new" id="silent" asset={image('a')} />]);
  await look();
  await answer('data:a');
  // The one new read of a also fills the old thumbnail of a, which had stayed without an image.
  assert.deepEqual(shown(), ['data:a', 'data:e', 'data:a']);
});
