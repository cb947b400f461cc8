/*
 * Runs the store from `createListingImages` against a replaced `listingApp.invoke`, which records
 * orders in `sent` and replies with what `answer` returns at that moment. Most tests share the
 * store `images`, and its state outlives a test, so they keep apart through listing ids of their
 * own. `make` resolves once an order is on its way, not when it has ended, so a test waits for
 * `settled` before it reads an outcome.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  ALREADY_PAID,
  KEY_REFUSED,
  MAYBE_CHARGED,
  NOT_GIVEN_OUT,
} from '../../../contract/images/single-image.ts';
import type { Draft } from '../../../contract/listings/drafts.ts';
import { testDraft } from '../../../contract/listings/test-draft.ts';
import { REVISION_CONFLICT } from '../../../contract/recognized-messages.ts';
import type { RunAction } from '../draft-editor/index.ts';
import { createListingImages } from './order-image.ts';

let sent: Record<string, unknown>[] = [];
let answer: () => Promise<unknown>;
Object.assign(window, {
  listingApp: {
    invoke(_: string, order: Record<string, unknown>) {
      sent.push(order);
      return answer();
    },
  },
});

/**
 * Counts the questions about paying again. `agreed` is read at the time of the question, so a test
 * can change the seller's mind between two clicks.
 */
let asked = 0;
let agreed = false;
const images = createListingImages(async () => {
  asked += 1;
  return agreed;
});

/** The seller orders an image for a listing. First, its page saves what they have typed. */
function make(id: string, saved: Partial<Draft> = {}, anew?: boolean): Promise<void> {
  // The page shows revision 7. `saved` holds what differs once the typed edits are stored, and
  // only the task inside `act` gets to see it.
  const shown = testDraft({ id, revision: 7 });
  const act: RunAction = async <R>(task: (draft: Draft) => R | Promise<R>): Promise<Awaited<R>> =>
    await task({ ...shown, ...saved });
  return images.make(shown, act, 'own', anew);
}
/**
 * What an untouched wish sends. `option` is missing because it goes along only with the scene
 * `sku_pattern`.
 */
const order = { revision: 7, scene: 'white_bg_product', category: 'main', profile_id: 'own' };
/**
 * `setImmediate` fires after the waiting promise callbacks, so the store has taken in an answer by
 * then.
 */
const settled = () => new Promise(resolve => setImmediate(resolve));

test('images for several listings are made side by side, and each listing gets its own', async () => {
  const made = new Map<string, (draft: object) => void>();
  const openOrders = ['one', 'other'];
  answer = () => new Promise(resolve => made.set(openOrders.shift() ?? 'more', resolve));

  await make('one');
  // A second click, and another choice, can't change what is being made.
  await make('one');
  images.choose('other', { scene: 'sku_pattern', option: 'logo' });
  await make('other');
  // Nobody chose `detail` here: choosing the scene alone also sets its usual category.
  const pattern = { ...order, id: 'other', scene: 'sku_pattern', category: 'detail', option: 'logo' };
  assert.deepEqual(sent, [{ ...order, id: 'one' }, pattern]);

  // The later order is answered first, which must leave the earlier one under way.
  made.get('other')?.({ revision: 9, ai_asset: 'new' });
  await settled();
  assert.ok(images.state().one?.since);
  const { since, ended } = images.state().other ?? {};
  assert.deepEqual([since, ended?.kind, ended?.revision], [undefined, 'made', 9]);
  made.get('one')?.({ revision: 8, ai_asset: 'new' });
  await settled();
  assert.equal(images.state().one?.since, undefined);
});

/** What the service or the host says, what the tool makes of it, and whether the next click first asks for consent. */
const FAILURES: [message: string, kind: string, asks: boolean][] = [
  [`图片服务没有答复，${MAYBE_CHARGED}`, 'doubt', true],
  [`图片${ALREADY_PAID}，暂时下载不了`, 'paid', false],
  [`${KEY_REFUSED}，请更换`, 'key', false],
  [REVISION_CONFLICT, 'outdated', false],
  ['今天的图片已经用完', 'failed', false],
];

test('an image that may have been charged is made again only when the seller agrees', async () => {
  for (const [message, kind, asks] of FAILURES) {
    [sent, asked, agreed] = [[], 0, false];
    answer = () => Promise.reject(new Error(message));
    // The kind serves as the listing id too, so each row starts without a last order.
    await make(kind);
    await settled();
    assert.equal(images.state()[kind]?.ended?.kind, kind, message);

    await make(kind);
    // With a doubt, the refused question stops the second click before anything is sent: one
    // question, one order. The other kinds ask nothing and send a second order.
    assert.deepEqual([asked, sent.length], asks ? [1, 1] : [0, 2], message);
    if (!asks) continue;
    agreed = true;
    await make(kind);
    assert.deepEqual(sent[1], { ...order, id: kind, again: true });
    // Something else is no repetition.
    await settled();
    images.choose(kind, { category: 'detail' });
    await make(kind);
    // The last order counts only while the wish equals its wish. With another category, the count
    // of questions stays at 2 and `again` is left out.
    assert.deepEqual([asked, sent[2]], [2, { ...order, id: kind, category: 'detail' }]);
  }
});

test('who waits for an image or fetches a paid one never orders a second one', async () => {
  for (const message of ['图片可能还在制作。继续等待不会重复扣费。', ALREADY_PAID, NOT_GIVEN_OUT]) {
    sent = [];
    answer = () => Promise.reject(new Error(message));
    await make(message);
    await settled();
    // The image has come meanwhile, or the seller has changed the listing.
    await make(message, { revision: 9 });
    // The saved listing is at revision 9 now, yet the order repeats revision 7. It has to be the
    // same order to fetch the same image.
    assert.deepEqual(sent[1], sent[0]);
    await settled();
    images.choose(message, { category: 'detail' });
    await make(message, { revision: 9 });
    // Another wish is a new order, so it takes the saved revision.
    assert.equal(sent[2]?.revision, 9);
  }
});

test('a paid image that the service does not give out is made anew only when the seller says so', async () => {
  [sent, asked, agreed] = [[], 0, false];
  // Both phrases match. `missing` wins because its phrase is looked up before the one for `paid`.
  answer = () => Promise.reject(new Error(`图片${ALREADY_PAID}，但${NOT_GIVEN_OUT}`));
  await make('missing');
  await settled();
  assert.ok(images.isAwaited('missing'));
  await make('missing', {}, true);
  assert.deepEqual([asked, sent.length], [1, 1]);
  agreed = true;
  await make('missing', { revision: 9 }, true);
  // Once the seller agrees, the old revision 7 is dropped, unlike when a paid image is fetched.
  assert.deepEqual(sent[1], { ...order, id: 'missing', revision: 9, again: true });
});

test('an image that has come unseen, while edits were saved, is never ordered a second time', async () => {
  sent = [];
  const come = { id: 'new', name: 'new.png', category: 'main', file: 'new.png', sha256: '' } as const;
  await make('unseen', { revision: 9, assets: [come] });
  // The saved assets differ from the shown ones, so the order carries the shown revision 7 instead
  // of 9, and the host can refuse it.
  assert.equal(sent[0]?.revision, 7);
});

test('after the page was loaded again, an image that was under way is still shown, and never ordered anew', async () => {
  const cases: [answer: () => Promise<unknown>, kind: string | undefined, read: number][] = [
    [async () => ({ revision: 8, ai_asset: 'new' }), 'made', 0],
    [() => Promise.reject(new Error(MAYBE_CHARGED)), 'doubt', 0],
    // It has come while the page was loaded, and then nothing was under way.
    [() => Promise.reject(new Error('没有正在制作的图片')), undefined, 1],
  ];
  for (const [index, [answered, kind, read]] of cases.entries()) {
    const id = `reloaded-${index}`;
    // Keeps the first store's order open, so that its stored record is still there for the next
    // store.
    const late = Promise.withResolvers<unknown>();
    answer = () => late.promise;
    await make(id);
    const since = images.state()[id]?.since;

    // Plays the page after loading: its state is empty, and it shares only the storage with the
    // first store.
    const loadedAgain = createListingImages(async () => true);
    [sent, answer] = [[], answered];
    let reads = 0;
    const resumed = loadedAgain.resume(id, async () => {
      reads += 1;
    });
    // Checked before the answer is awaited, as `resume` must show the order at once, with its
    // first starting time.
    assert.equal(loadedAgain.state()[id]?.since, since);
    await resumed;
    assert.deepEqual(sent, [{ ...order, id, query_only: true }]);
    assert.deepEqual([loadedAgain.state()[id]?.ended?.kind, reads], [kind, read]);
    // None of the three outcomes leaves an image to wait for, so the record is gone and a further
    // store asks nothing.
    await createListingImages(async () => true).resume(id, async () => {});
    assert.equal(sent.length, 1);
    late.resolve({ revision: 8, ai_asset: 'new' });
  }
});
