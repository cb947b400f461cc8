/*
 * Mounts the real shell on a fake host and drives it by host events and window events, then checks
 * the heading, the status and what stays mounted. The tests share one root and run in order: the
 * first one mounts the shell, and later ones start from the page and status left by those before.
 * Events reach the shell through the listeners set, which post calls inside act so that React has
 * drawn the result before the next check.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { SIDECAR_OVER, type SidecarEvent } from '../../contract/events.ts';
import { fireWindowEvent } from '../kit/window-events.ts';
import { AppShell } from './app-shell.tsx';

const listeners = new Set<(event: SidecarEvent) => void>();
/**
 * Nine runs in all: five published, three failed and one whose failure has been retried. The last
 * counts in the total but not among the failures, hence 9, 5, 0 and 3 in the counters.
 */
const answers: Record<string, unknown> = {
  'stores.list': [],
  'runs.list': [...Array(5).fill('已发布'), ...Array(3).fill('发布失败'), '发布失败，已重试'].map(status => ({
    status,
  })),
};
// Idle callbacks are accepted but never run, so work that waits for one does not start during
// these tests.
Object.assign(globalThis, { requestIdleCallback() {} });
Object.assign(window, {
  listingApp: {
    // A type without an answer is rejected with its own name as the message, so the shell must
    // also bear failing requests.
    invoke: async (type: string) => answers[type] ?? Promise.reject(new Error(type)),
    onEvent(listener: (event: SidecarEvent) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    onUpdate: () => () => {},
  },
});
// The shell scrolls its content to the top on mounting and at each change of page, so the method
// has to exist before the first render.
Element.prototype.scrollTo = () => {};

const container = document.getElementById('root') as HTMLElement;
const root = createRoot(container);
after(() => act(async () => root.unmount()));

const texts = (selector: string) => [...container.querySelectorAll(selector)].map(found => found.textContent);
const post = (event: SidecarEvent) =>
  act(async () => {
    for (const listener of listeners) listener(event);
  });

test('the frame shows what runs, and opens the page that an outcome concerns', async () => {
  const appInfo = { name: 'Vendara', version: '1.2.3', image_simulation: false };
  await act(async () => root.render(<AppShell appInfo={appInfo} />));
  assert.deepEqual(texts('.run-counter strong'), ['9', '5', '0', '3']);
  assert.deepEqual(texts('.status-pill .status-tag'), ['空闲', '等待任务']);

  await post({ type: 'task.progress', stage: '上传图片', message: '第 2 张', progress: 45 });
  assert.deepEqual(texts('.status-pill .status-tag'), ['上传图片', '第 2 张']);
  assert.deepEqual(texts('.current-step output'), ['45%']);
  // A finished stage brings the status back to idle, and the progress falls from 45% to 0%.
  await post({ type: 'task.progress', stage: '已发布' });
  assert.deepEqual(texts('.current-step h4, .current-step output'), ['空闲', '0%']);

  // A page that is not in the menu is ignored, and the seller stays on the home page.
  await act(async () => fireWindowEvent('action-feedback-open', { page: 'nowhere' }));
  assert.deepEqual(texts('.page-heading h4'), ['首页']);
  // The name "sop" leads to the page of the product plan, and the id is stored as the selected
  // plan.
  await act(async () => fireWindowEvent('action-feedback-open', { page: 'sop', id: 'job-1' }));
  assert.equal(localStorage.getItem('sop.selected'), 'job-1');
  assert.deepEqual(texts('.page-heading h4, .plan-sections [aria-current=page]'), ['基础资料', '基础资料']);

  // Leaving the plan first makes the next check count: the host event has to bring the page back
  // by itself.
  await act(async () => fireWindowEvent('action-feedback-open', { page: 'home' }));
  await post({ type: 'sourcing1688.plan_open', plan_id: 'job-2' });
  assert.equal(localStorage.getItem('sop.selected'), 'job-2');
  assert.deepEqual(texts('.page-heading h4'), ['基础资料']);
});

test('on whatever page the seller is, they learn of an offer that waits for them', async () => {
  await post({ type: 'sourcing1688.preview', preview: {} });
  // A notice that is being closed may still be in the document with a leave class, so it is passed
  // over.
  const notice = () => document.querySelector<HTMLElement>('.ant-notification-notice:not([class*=leave])');
  assert.match(notice()?.textContent ?? '', /商品已采集/);
  await act(async () => notice()?.querySelector<HTMLElement>('.ant-btn')?.click());
  assert.deepEqual(texts('.page-heading h4'), ['1688选品']);
  assert.equal(notice(), null);
  // Leaves a plan open, which the next test needs for its section links.
  await act(async () => fireWindowEvent('action-feedback-open', { page: 'sop', id: 'job-2' }));
});

test('the workspace of a product plan lives on while its sections change', async () => {
  const open = (section: string) =>
    act(async () => container.querySelector<HTMLElement>(`.plan-sections [data-page=${section}]`)?.click());
  // The element is kept from before the change. Finding this same node afterwards proves that the
  // workspace was not mounted anew.
  const workspace = container.querySelector('main section');
  await open('plan-images');
  assert.deepEqual(texts('.page-heading h4'), ['商品图片']);
  assert.ok(workspace && container.contains(workspace));
});

test('the window is held back while products are being published, whatever else is told', async () => {
  const live = { type: 'task.progress', stage: '上传图片', execution_live: true };
  // Each message builds on the status left by the one before. A notice of another type does not
  // release the window, nor does a published stage while execution_live is true; only
  // execution_live false or the end of the sidecar does.
  const messages: [message: SidecarEvent, closes: boolean][] = [
    [live, false],
    [{ type: 'commander.notice', stage: '任务指令器', message: '已打开上架任务' }, false],
    [{ ...live, stage: '已发布' }, false],
    [{ ...live, stage: '已发布', execution_live: false }, true],
    [live, false],
    [{ type: SIDECAR_OVER }, true],
  ];
  for (const [message, closes] of messages) {
    await post(message);
    // For a cancelable event, dispatchEvent returns false when a listener has called
    // preventDefault, so false means that the window is held.
    const left = window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
    assert.equal(left, closes, JSON.stringify(message));
  }
  assert.deepEqual(texts('.status-pill .status-tag'), ['空闲', '等待任务']);
  await act(async () => {});
});

test('the stores page stays, hidden, from its first visit on', async () => {
  const open = (page: string) => act(async () => fireWindowEvent('action-feedback-open', { page }));
  assert.equal(container.querySelector('.stores-card'), null);
  await open('stores');
  // The page comes by a dynamic import, which takes real time, so the test looks again every 20 ms
  // until the card is there.
  while (!container.querySelector('.stores-card')) await act(() => new Promise(done => setTimeout(done, 20)));
  assert.equal(container.querySelector('[hidden] .stores-card'), null);
  await open('home');
  // The card must still exist inside a hidden element, not merely be out of sight.
  assert.ok(container.querySelector('[hidden] .stores-card'));
});
