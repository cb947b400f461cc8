/*
 * Drives the link card through reads that all fail and checks the notice after each. One mounted
 * card serves all cases, so the button has to become usable again after every failure. The stubbed
 * invoke rejects with whatever failure holds at the moment of the call, and the loop changes that
 * before each click.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { Draft } from '../../../contract/listings/drafts.ts';
import { testDraft } from '../../../contract/listings/test-draft.ts';
import { DRAFT_GONE, LOGIN_NEEDED, READING_WINDOW_CLOSED } from '../../../contract/recognized-messages.ts';
import { LinkCard } from './index.ts';

/** What the reader says, and what the seller reads after it. */
const ANSWERS: [failure: string, shown: RegExp][] = [
  [LOGIN_NEEDED, /请先在商品窗口登录，再点“读取商品”$/],
  [READING_WINDOW_CLOSED, /读取已停止要继续，请再点“读取商品”。$/],
  ['这不是商品链接，请打开商品页再复制链接', /请打开商品页再复制链接。已填写的资料没有变化。$/],
  ['助手服务退出(代码 1)', /请再读取一次。已填写的资料没有变化。$/],
  // The page itself says that, and how the seller keeps what they have filled in.
  [DRAFT_GONE, /^$/],
];

test('a read that brings nothing says how the seller goes on, and can be repeated', async t => {
  let failure = '';
  const invoke = () => Promise.reject(new Error(failure));
  Object.assign(window, { listingApp: { invoke } });
  const draft = testDraft();
  // Runs the task directly, with the same draft as both arguments.
  const runBuilderAction = async <R,>(
    task: (draft: Draft, shown: Draft) => R | Promise<R>,
  ): Promise<Awaited<R>> => await task(draft, draft);
  const followStored = t.mock.fn(async () => {});
  const editor = { runBuilderAction, followStored, acceptBuilderItem() {}, forgetLeftOut() {} };
  const place = document.getElementById('root') as HTMLElement;
  const root = createRoot(place);
  await act(async () => root.render(<LinkCard item={draft} editable editor={editor} />));

  const field = place.querySelector('textarea') as HTMLTextAreaElement;
  // React puts its own value setter on the element to track changes. A plain assignment would pass
  // through it, and the input event would then look like no change.
  const setText = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set;
  await act(async () => {
    setText?.call(field, 'https://mobile.yangkeduo.com/goods.html?goods_id=1');
    field.dispatchEvent(new Event('input', { bubbles: true }));
  });
  for (const [message, shown] of ANSWERS) {
    failure = message;
    // A button that is still disabled is not found. The click is then skipped, and the notice of
    // the previous answer fails the match.
    const button = place.querySelector<HTMLElement>('[data-action-label=读取商品]:not(:disabled)');
    await act(async () => button?.click());
    // A real timer inside act lets the rejected promise and the state updates after it settle.
    await act(() => new Promise<void>(done => setTimeout(done, 5)));
    // A missing alert reads as empty text, which is what DRAFT_GONE expects.
    assert.match(place.querySelector('[role=alert]')?.textContent ?? '', shown);
  }
  // Of the five failed reads, just one may lead to this call.
  assert.equal(followStored.mock.callCount(), 1);
  await act(async () => root.unmount());
});
