/*
 * Drives the bridge as the commander would: `post` delivers a request, and what the bridge sends
 * back as `commander.ui_result` lands in `answers`. Before each test a new root is rendered and
 * the records are emptied, so tokens may repeat from test to test. Connection checks stay open
 * until a test settles them through `checks`, which lets it act while one is still running.
 */
import assert from 'node:assert/strict';
import { registerHooks } from 'node:module';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import type { SidecarEvent } from '../../../contract/events.ts';
import type { Destination } from '../../kit/navigate.ts';
import { ThemeProvider } from '../appearance/theme-provider.tsx';
import { CommanderUiBridge } from './commander-bridge.tsx';

const toasts: unknown[] = [];
// A failed connection check is told to the seller through `message.error`. Recording the text here
// lets a test tell such a toast from an answer to the commander.
mock.method(message, 'error', (text: unknown) => void toasts.push(text));

let root: Root;
let post: (event: SidecarEvent) => void;
let answers: object[];
let checks: PromiseWithResolvers<unknown>[];
let opened: Destination[];
/**
 * While this is undefined, the notice has no list to judge by and doesn't count its task as over.
 */
let tasks: { id: string; state: string }[] | undefined;

beforeEach(async () => {
  answers = [];
  checks = [];
  opened = [];
  tasks = undefined;
  const invoke = async (type: string, payload: object) => {
    if (type === 'commander.ui_result') answers.push(payload);
    if (type === 'commander.list') return tasks;
    if (type !== 'template.check') return;
    const check = Promise.withResolvers<unknown>();
    checks.push(check);
    return check.promise;
  };
  const onEvent = (listener: typeof post) => {
    post = listener;
    return () => {};
  };
  // Must be in place before the rendering below, because the bridge subscribes through
  // `window.listingApp` as soon as it is mounted.
  Object.assign(window, { listingApp: { invoke, onEvent } });
  const navigate = async (page: Destination) => {
    opened.push(page);
    // False means that the current page was not left. `marketing` plays the page that can't be
    // opened.
    return page !== 'marketing';
  };
  // React repeats every caught failure on the console.
  root = createRoot(document.getElementById('root') as HTMLElement, { onCaughtError: () => {} });
  await act(async () =>
    root.render(
      <ThemeProvider>
        <CommanderUiBridge navigate={navigate} />
      </ThemeProvider>,
    ),
  );
});
afterEach(() => act(async () => root.unmount()));

const request = (token: string, action: string, args = {}, task_id?: string) =>
  act(async () => post({ type: 'commander.ui_request', token, action, args, task_id }));
/**
 * A button that isn't there is passed over silently, so a wrong label shows only in the assertions
 * that follow.
 */
const click = (label: string) =>
  act(async () => document.querySelector<HTMLElement>(`[data-action-label="${label}"]`)?.click());
const notice = () => document.querySelector('.commander-notice');

test('colours and pages change at once, each request is answered once, and what is not allowed changes nothing', async () => {
  const palette = () => document.documentElement.dataset.appearance;
  await request('a', 'appearance.set', { theme: 'teal' });
  // The token `a` was already taken, so this request is neither carried out nor answered, although
  // its palette differs.
  await request('a', 'appearance.set', { theme: 'blue' });
  await request('b', 'appearance.set', { theme: 'gold' });
  assert.equal(palette(), 'teal');
  await request('c', 'page.open', { page: 'runs' });
  await request('d', 'page.open', { page: 'plan-basic' });
  // The page has unsaved changes, and stays open.
  await request('e', 'page.open', { page: 'marketing' });
  // What the seller enters in a dialog would be lost.
  const dialog = document.body.appendChild(document.createElement('div'));
  // The bridge looks for this class before it navigates, so an empty element is enough to stand
  // for an open dialog.
  dialog.className = 'ant-modal-wrap';
  await request('f', 'page.open', { page: 'runs' });
  dialog.remove();
  // `plan-basic` is missing because it is refused before any navigation, and the second `runs`
  // because of the dialog. `marketing` was tried and turned down.
  assert.deepEqual(opened, ['runs', 'marketing']);
  assert.deepEqual(answers, [
    { token: 'a', result: { theme: 'teal', applied: true } },
    { token: 'b', error: '没有这种界面配色' },
    { token: 'c', result: { page: 'runs', opened: true } },
    { token: 'd', error: '不能打开这个页面' },
    { token: 'e', error: '当前页面还不能离开，没有打开所需的页面' },
    { token: 'f', error: '当前页面还不能离开，没有打开所需的页面' },
  ]);
});

test('nobody is asked for input any more once its task was stopped', async t => {
  let watched = true;
  t.mock.method(document, 'hasFocus', () => watched);
  const look = (looks: boolean) =>
    act(async () => {
      watched = looks;
      window.dispatchEvent(new Event(looks ? 'focus' : 'blur'));
    });
  tasks = [{ id: 'p1', state: 'running' }];
  await request('a', 'settings.credentials', {}, 'p1');
  // The notice is loaded on demand, so it may take several turns to appear.
  while (!notice()) await act(async () => new Promise(resolve => setTimeout(resolve, 5)));
  // Another task has begun since the tasks were read.
  tasks = [{ id: 'p2', state: 'running' }];
  await request('b', 'settings.credentials', {}, 'p2');
  // Only `a` is answered. Judged by the list read for `a`, in which just `p1` runs, `b` would be
  // dropped at once as a task that has ended.
  assert.deepEqual(answers.splice(0), [{ token: 'a', error: '已有新的安全输入请求，这一次不再等待' }]);
  // The task is still listed, but `cancelled` is not a state in which it waits for its step.
  // Leaving the window and coming back makes the notice notice this without waiting for the next
  // poll, which is 4000 ms apart.
  tasks = [{ id: 'p2', state: 'cancelled' }];
  await look(false);
  await look(true);
  assert.equal(notice(), null);
  assert.deepEqual(answers, [{ token: 'b', error: '任务已经停止，不再等待安全输入' }]);
});

test('a secure input waits until the connection works, and ends for whoever it was replaced or cancelled', async () => {
  const blocked = registerHooks({
    load(url, context, next) {
      if (url.includes('commander-notice'))
        throw new TypeError('Failed to fetch dynamically imported module');
      return next(url, context);
    },
  });
  await request('a', 'settings.credentials');
  // The settings page opens at once, but the commander hears nothing until the seller has finished
  // or cancelled.
  assert.deepEqual([opened, answers], [['settings'], []]);
  blocked.deregister();
  // The notice could not be loaded. Other requests are carried out all the same, and this one still waits.
  await request('other', 'appearance.set', { theme: 'blue' });
  assert.deepEqual(answers.splice(0), [{ token: 'other', result: { theme: 'blue', applied: true } }]);
  await act(async () => document.querySelector<HTMLElement>('.region-error button')?.click());
  assert.ok(notice());
  await request('b', 'settings.credentials');
  assert.deepEqual(answers.splice(0), [{ token: 'a', error: '已有新的安全输入请求，这一次不再等待' }]);

  await click('完成核对');
  await act(async () => checks[0]?.reject(new Error('请先完成飞书连接设置')));
  assert.ok(notice());
  // A failed check is no answer: the seller sees why, `b` goes on waiting, and they can try again.
  assert.deepEqual([toasts, answers], [['请先完成飞书连接设置'], []]);
  await click('完成核对');
  await act(async () => checks[1]?.resolve({}));
  assert.equal(notice(), null);
  assert.deepEqual(answers.splice(0), [
    { token: 'b', result: { verified: true, kind: 'settings.credentials' } },
  ]);

  await request('c', 'settings.credentials');
  await click('完成核对');
  await click('取消输入');
  assert.equal(notice(), null);
  // The check succeeds only after the seller has cancelled. `finish` then finds that `c` is no
  // longer the newest request and sends nothing, so the cancellation stays the only answer.
  await act(async () => checks[2]?.resolve({}));
  assert.deepEqual(answers, [{ token: 'c', error: '你取消了安全输入' }]);
});
