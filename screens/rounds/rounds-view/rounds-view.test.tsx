/*
 * Plays a whole visit against a stubbed `invoke`: it opens the round `first`, types a title, moves
 * to `second` through its button, then compares what was staged. The stub puts the asked `plan_id`
 * into each state it returns, so the page note tells which round is on screen. Text that leaked
 * would show up in the second round's field or as a further staged order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { typeInto } from '../../kit/test-typing.ts';
import { testRound } from '../test-round.ts';
import { MultiLinkRoundsView } from './index.tsx';

interface Order {
  action?: string;
  plan_id?: string;
  title?: string;
}

test('a title that was typed for one round is kept there when the seller opens another', async () => {
  const staged: Order[] = [];
  const round = {
    created_at: '2027-01-02T09:00:00Z',
    stores: ['s'],
    published_store_ids: [],
    copyable: true,
  };
  // `first` gets one link and `second` two, so the single button left for the other round must
  // read "2 个链接" once the time before it is cut off.
  const rounds = ['first', 'second'].map((plan_id, index) => ({ ...round, plan_id, link_count: index + 1 }));
  const invoke = async (type: string, order: Order = {}) => {
    if (type !== 'tasks.multi_link') return type === 'sop.image_profiles' ? [] : {};
    if (order.action === 'v2_round_list') return { rounds };
    if (order.action === 'v2_thumbnail') return { data_url: 'data:image/png;base64,' };
    if (order.action === 'v2_manual_changes') staged.push(order);
    return { state: testRound([{}], { plan_id: order.plan_id, product_title: `马克杯 ${order.plan_id}` }) };
  };
  Object.assign(window, { listingApp: { invoke } });
  document.hasFocus = () => true;
  // `ShownRound` scrolls to its card when nothing has the focus, so this must exist, but it needs
  // to do nothing.
  Element.prototype.scrollIntoView = () => {};

  const root = createRoot(document.getElementById('root') as HTMLElement);
  const leave = () => {};
  await act(async () =>
    root.render(
      <MultiLinkRoundsView planId="first" parentRecordId="product" onClose={leave} toPublish={leave} />,
    ),
  );
  // Looks the field up anew on each call, because the second round is mounted with fields of its
  // own.
  const titleField = async () => {
    await act(async () => document.querySelector('.link-tools')?.dispatchEvent(new Event('toggle')));
    return document.querySelector('[aria-label=新标题]') as HTMLInputElement;
  };
  const field = await titleField();
  await act(async () => field.focus());
  await typeInto(field, '自己写的标题');
  const others = [...document.querySelectorAll<HTMLElement>('.rounds-view-others button')];
  assert.deepEqual(
    others.map(({ textContent }) => textContent.replace(/^.* · /, '')),
    ['2 个链接'],
  );
  // A scripted `click()` doesn't move the focus. Moving it first makes the title field lose it, as
  // a real press would.
  others[0]?.focus();
  await act(async () => others[0]?.click());

  // Its button has gone.
  assert.equal(document.activeElement, document.querySelector('.rounds-view'));
  assert.match(document.querySelector('.card-note')?.textContent ?? '', /second/);
  // The title that `testRound` gives to a first link, so nothing typed has come along.
  assert.equal((await titleField()).value, '标题1');
  assert.deepEqual(
    staged.map(({ plan_id, title }) => [plan_id, title]),
    [['first', '自己写的标题']],
  );
  await act(async () => root.unmount());
});
