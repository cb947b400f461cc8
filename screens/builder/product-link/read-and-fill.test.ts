import assert from 'node:assert/strict';
import { test } from 'node:test';
import { message } from 'antd';
import type { Draft } from '../../../contract/listings/drafts.ts';
import { testDraft } from '../../../contract/listings/test-draft.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import { createLinkReads } from './read-and-fill.ts';

/**
 * Oldest first. The resolvers stay with their order, so a test can settle an early one after later
 * ones have been sent.
 */
let sent: [type: string, order: object, answer: PromiseWithResolvers<unknown>][] = [];
Object.assign(window, {
  listingApp: {
    invoke(type: string, order: object) {
      const answer = Promise.withResolvers<unknown>();
      sent.push([type, order, answer]);
      return answer.promise;
    },
  },
});

const LINK = ' https://mobile.yangkeduo.com/goods.html?goods_id=1 ';
/**
 * `setImmediate` fires after the pending promise callbacks have run, so chains that need no timer
 * are finished by then.
 */
const settled = () => new Promise(resolve => setImmediate(resolve));

/**
 * Settles the newest order only, and an `Error` rejects it. The order must already have been sent:
 * with `sent` empty, the destructuring throws.
 */
async function answer(value: unknown): Promise<void> {
  const [, , { resolve, reject }] = sent.at(-1) as (typeof sent)[number];
  if (value instanceof Error) reject(value);
  else resolve(value);
  await settled();
}

/** The page with an open listing. Its actions first save what the seller has typed. */
function editorOf(open: Draft) {
  const filled: Draft[] = [];
  const failures: string[] = [];
  const runBuilderAction = async <R>(
    task: (draft: Draft, shown: Draft) => R | Promise<R>,
  ): Promise<Awaited<R> | undefined> => {
    // Failures end up in `failures` instead of being thrown, so awaiting a refused fill resolves
    // and the test can count what was refused.
    try {
      return await task(open, open);
    } catch (failure) {
      failures.push(String(failure));
      return undefined;
    }
  };
  const acceptBuilderItem = (draft: Draft) => void filled.push(draft);
  const others = { forgetLeftOut() {}, async followStored() {} };
  return { runBuilderAction, acceptBuilderItem, ...others, filled, failures };
}

test('one page is read at a time, for the link that stands there, until the seller logs out', async t => {
  const told = t.mock.method(message, 'success', () => {});
  sent = [];
  const reads = createLinkReads(async () => true);
  const read = (id: string) => reads.read(id, editorOf(testDraft({ id, revision: 4 })));
  for (const id of ['one', 'other']) reads.enter(id, LINK);
  // Three reads give one order: the second and third find a `since` in the state and do nothing.
  // The order carries the trimmed link, while the state keeps the text as it was typed.
  for (const id of ['one', 'one', 'other']) await read(id);
  assert.deepEqual(
    sent.map(([type, order]) => [type, order]),
    [['builder.link_read', { id: 'one', revision: 4, url: LINK.trim() }]],
  );
  // Ignored while the read is under way. Once the answer is there, the same call replaces the
  // whole entry, and the preview goes with it.
  reads.enter('one', '另一个链接');
  assert.equal(reads.state().one?.text, LINK);
  await answer({ token: 't' });
  assert.equal(reads.state().one?.preview?.token, 't');
  reads.enter('one', '另一个链接');
  assert.deepEqual(reads.state().one, { text: '另一个链接' });

  await read('other');
  // Kept by hand, because logging out sends another order and `answer` would then reach only that
  // one.
  const [, , late] = sent.at(-1) as (typeof sent)[number];
  const loggedOut = reads.logOut();
  await settled();
  assert.equal(reads.state().other?.since, undefined);
  await answer({ logged_out: true, note: '已退出' });
  await loggedOut;
  assert.deepEqual(told.mock.calls[0]?.arguments, ['已退出']);
  // The read's entry was replaced at logout, so this late failure no longer finds its own entry
  // and must leave no `unread` text behind.
  late.reject(new Error('已强制退出账号，本次读取已取消'));
  await settled();
  assert.deepEqual(reads.state().other, { text: LINK });
});

test('a product takes the place only of what the seller has seen and agreed to replace', async () => {
  let agrees = false;
  const asked: unknown[] = [];
  const reads = createLinkReads(async ({ content }) => {
    asked.push(content);
    return agrees;
  });
  const shown = testDraft({ id: 'd', revision: 1 });
  const name = `single-${'0'.repeat(40)}.png`;
  const image = { id: 'a', name, category: 'main', file: 'a.png', sha256: '' } as const;
  reads.enter('d', LINK);
  await reads.read('d', editorOf(shown));
  await answer({ token: 't', revision: 1 });

  sent = [];
  await reads.fill(shown, editorOf(shown));
  agrees = true;
  // The open listing has an image that `shown` lacks. Even with the seller's consent the fill
  // throws before it sends anything, hence no order and one failure.
  const withImage = editorOf(testDraft({ id: 'd', revision: 2, assets: [image] }));
  await reads.fill(shown, withImage);
  assert.deepEqual([sent.length, withImage.failures.length], [0, 1]);
  agrees = false;
  await reads.fill(testDraft({ id: 'd', assets: [image] }), withImage);
  assert.match(String(asked.at(-1)), /1 张AI图片也会换掉/);
  agrees = true;

  const edited = editorOf(testDraft({ id: 'd', revision: 6 }));
  let filling = reads.fill(shown, edited);
  // `fill` awaits the question before it sends its order. Without this pause there would be
  // nothing to answer yet.
  await settled();
  await answer(new Error('有图片没有下载成功'));
  await filling;
  // A failed download leaves the preview in place, so the next fill can use the same token. Its
  // order takes revision 6 from the open listing, not 1 from `shown`.
  assert.equal(reads.state().d?.preview?.token, 't');
  filling = reads.fill(shown, edited);
  await settled();
  assert.deepEqual(sent.at(-1)?.slice(0, 2), [
    'builder.link_apply',
    { id: 'd', revision: 6, token: 't', confirm: true },
  ]);
  const filled = testDraft({ id: 'd', revision: 7, source_goods_id: '1' });
  // The seller has left the page and come back, so it has another editor.
  const reopened = editorOf(shown);
  // Must come before the answer: a filling can be joined only until it has settled. Both editors
  // then get the same draft from one order.
  const rejoined = reads.rejoin('d', reopened);
  await answer(filled);
  await Promise.all([filling, rejoined]);
  assert.deepEqual(
    [edited.filled, reopened.filled, reads.state().d],
    [[filled], [filled], { text: LINK, isFilled: true }],
  );
});

test('nobody is asked whether a product may fill a listing that is still empty', async () => {
  let asked = 0;
  const reads = createLinkReads(async () => {
    asked += 1;
    return false;
  });
  // A date, a store and a blank SKU don't count as content, so the listing is still empty. A title
  // does, and `typed` is refused for it.
  const form = { publish_date: '2027-02-14', store_ids: ['s1'], skus: [emptySku('a')] };
  const shown = testDraft({ id: 'd', form });
  reads.enter('d', LINK);
  await reads.read('d', editorOf(shown));
  await answer({ token: 't' });

  sent = [];
  // The seller has typed a title just before the click.
  const typed = editorOf(testDraft({ id: 'd', form: { ...form, title: '折叠箱' } }));
  await reads.fill(shown, typed);
  assert.deepEqual([sent.length, typed.failures.length], [0, 1]);
  void reads.fill(shown, editorOf(shown));
  await settled();
  assert.equal(sent[0]?.[0], 'builder.link_apply');
  await answer(shown);
  assert.equal(asked, 0);
});
