/*
 * Checks `useNavigation` by mounting it in a component that draws nothing and hands the hook's
 * latest result to the tests. `start` fills the storage and mounts it, `go` opens a page and waits
 * for the answer, and `state` pairs the page with the remembered plan section. The tests cover the
 * start page, aliases, guards that refuse or fail, refused texts, the plan for the builder, and
 * two moves that overlap.
 */
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { ConfigProvider, message } from 'antd';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import type { Destination, PlanHandoff } from '../kit/navigate.ts';
import { dropOpenText, noteOpenText } from '../kit/unsaved-texts.ts';
import { useNavigation } from './use-navigation.ts';

Object.assign(window, { listingApp: { invoke: async () => null } });
// Without motion, the question that a refused text brings up opens and closes with no animation to
// wait for.
ConfigProvider.config({
  holderRender: dialog => <ConfigProvider theme={{ token: { motion: false } }}>{dialog}</ConfigProvider>,
});

/**
 * Set again on each render, so read it after `act`; a copy kept from before a move still holds the
 * old page.
 */
let shell: ReturnType<typeof useNavigation>;
function Shell() {
  shell = useNavigation();
  return null;
}

let root: Root;
async function start(storedPlanPage: string | null) {
  localStorage.clear();
  // This has to come before the render, as the hook reads the key once, for its first state.
  if (storedPlanPage) localStorage.setItem('sop.plan.page', storedPlanPage);
  root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Shell />));
}
afterEach(() => act(async () => root.unmount()));

/** React draws the new page only after `act`. */
async function go(to: Destination, handoff?: PlanHandoff): Promise<boolean> {
  let opened: boolean | undefined;
  void shell.navigate(to, handoff).then(answer => {
    opened = answer;
  });
  // `navigate` resolves from a layout effect once the new page is drawn, so awaiting it directly
  // would hang. Each round lets React draw, until the answer is there.
  while (opened === undefined) await act(() => new Promise(resolve => setTimeout(resolve, 1)));
  return opened;
}
const state = () => [shell.page, localStorage.getItem('sop.plan.page')];

test('the window starts where the plan was left, else at home', async () => {
  // The old value `plan` is rewritten in the storage as well, while an unknown one opens home and
  // stays stored.
  for (const [stored, expected] of [
    [null, ['home', null]],
    ['plan-images', ['plan-images', 'plan-images']],
    ['plan', ['plan-basic', 'plan-basic']],
    ['plan-typo', ['home', 'plan-typo']],
  ] as const) {
    await start(stored);
    assert.deepEqual(state(), expected);
  }
});

test('other names of a page lead to it, and only a plan section is remembered', async () => {
  await start(null);
  for (const alias of ['new-product', 'sop', 'plan'] as const) {
    await go('home');
    assert.deepEqual(state(), ['home', null]);
    await go(alias);
    assert.deepEqual(state(), ['plan-basic', 'plan-basic']);
  }
  await go('commander');
  assert.deepEqual(state(), ['agent', null]);
});

test('a page that does not let go stays, and its guard is asked until it has gone', async () => {
  const toast = mock.method(message, 'error', () => {});
  await start('plan-copy');
  let calls = 0;
  // A guard refuses with `false` or by throwing. Only the second kind shows a toast, hence one
  // message for two refusals.
  const refusals = [
    () => false,
    async () => {
      throw new Error('方案还没有保存');
    },
  ];
  for (const refuse of refusals) {
    shell.leaveGuard.current = refuse;
    assert.equal(await go('home'), false);
    assert.deepEqual(state(), ['plan-copy', 'plan-copy']);
  }
  assert.deepEqual(
    toast.mock.calls.map(call => call.arguments[0]),
    ['方案还没有保存'],
  );
  // It returns nothing, which counts as consent, because only `false` holds a page.
  shell.leaveGuard.current = () => {
    calls += 1;
  };
  for (const [page, asked] of [
    ['plan-copy', 0],
    // The sections of a plan are one workspace.
    ['plan-images', 0],
    ['marketing', 1],
    ['plan-check', 2],
    ['home', 3],
  ] as const) {
    assert.equal(await go(page), true);
    assert.equal(calls, asked, page);
  }
});

test('a refused text holds its section of the plan', async () => {
  await start('plan-basic');
  const field = document.createElement('input');
  const forget = () => dropOpenText(field);
  noteOpenText({ field, refusal: '金额有误', settle() {}, forget, hideToast() {} });
  const away = shell.navigate('plan-copy');
  const stay = () => document.querySelector<HTMLElement>('.ant-modal-confirm-btns button');
  // This also ends when the page changes, so a text that fails to hold its section breaks the
  // assertion below and not the loop.
  while (!stay() && shell.page === 'plan-basic')
    await act(() => new Promise(resolve => setTimeout(resolve, 5)));
  await act(async () => stay()?.click());
  assert.deepEqual([await away, shell.page], [false, 'plan-basic']);
  forget();
  assert.equal(await go('plan-copy'), true);
});

test('a plan reaches the builder once', async () => {
  await start(null);
  const plan = { product_plan_id: 'p', frozen_version_id: 'v', target_platform: '拼多多' };
  await go('builder', plan);
  await go('home');
  // Leaving the builder keeps the plan; the next opening without one clears it.
  assert.equal(shell.planHandoff, plan);
  await go('builder');
  assert.equal(shell.planHandoff, null);
});

test('the page that was chosen last is shown, although its predecessor took its time to let go', async () => {
  await start(null);
  await go('builder');
  const saved = Promise.withResolvers<boolean>();
  shell.leaveGuard.current = () => saved.promise;
  // This move waits for its guard. Choosing `builder` again asks no guard, since it is the current
  // page, but makes this request outdated, so it answers false even though the guard then agrees.
  const away = shell.navigate('home');
  assert.equal(await go('builder'), true);
  saved.resolve(true);
  assert.equal(await act(() => away), false);
  assert.equal(shell.page, 'builder');
  assert.ok(shell.leaveGuard.current);
});
