/*
 * Runs the real card and form against a fake bridge whose answers each test sets through read,
 * save and samples. The page state, the command cache and the open state of the form live outside
 * the components, so beforeEach has to reset them, and leaving and entering the page in a test
 * shows what survives. Toasts are collected in a list and not displayed. Fields are addressed by
 * position: App ID, link, secret.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { Settings } from '../../../contract/settings.ts';
import { clearCommandCache } from '../../kit/cache.ts';
import { connectionForm } from '../../kit/connection-form.ts';
import { writePageState } from '../../kit/page-state.ts';
import { typeInto } from '../../kit/test-typing.ts';
import { onWindowEvent } from '../../kit/window-events.ts';
import { FeishuConnectionCard } from './feishu-connection-card.tsx';

/**
 * It has no has_secret, like the answer of a sidecar that doesn't say. The card and the form then
 * take the secret as present.
 */
const STORED = { feishu_app_id: 'cli_stored', feishu_base_url: 'https://qingmu.feishu.cn/base/stored' };

// Otherwise, a toast would continue after its test.
const toasts: unknown[] = [];
for (const kind of ['success', 'warning', 'error'] as const)
  mock.method(message, kind, (text: unknown) => void toasts.push(text));

const root = createRoot(document.getElementById('root') as HTMLElement);
/**
 * The tables count as read exactly when the connection was not refused.
 */
const enter = (unconnected = false) =>
  act(async () => root.render(<FeishuConnectionCard unconnected={unconnected} tablesRead={!unconnected} />));
const leave = () => act(async () => root.render(null));
/**
 * Waits 20 ms of real time, for work that goes on after the click itself.
 */
const settle = () => act(() => new Promise<void>(done => setTimeout(done, 20)));

/**
 * Tests answer it early, late or with an error. A test that needs a second, different answer has
 * to replace it before the card asks again.
 */
let read: PromiseWithResolvers<Partial<Settings>>;
let save: (change: unknown) => Promise<unknown>;
let samples: () => Promise<{ samples: boolean }>;
/**
 * Any command other than the two named here is taken for a save.
 */
const invoke = (type: string, payload: unknown) => {
  if (type === 'stores.samples') return samples();
  return type === 'settings.get' ? read.promise : save(payload);
};
Object.assign(window, { listingApp: { invoke } });

/**
 * A closed form has no inputs, so an empty list means that it is closed.
 */
const fields = () => [...document.querySelectorAll('form input')] as HTMLInputElement[];
const values = () => fields().map(field => field.value);
const type = (field: number, text: string) => typeInto(fields()[field] as HTMLInputElement, text);
const shown = () => document.querySelector('.card')?.textContent ?? '';
const click = async (selector: string) => {
  await act(async () => document.querySelector<HTMLElement>(selector)?.click());
  await settle();
};
const submit = () => click('button[type=submit]');

beforeEach(() => {
  read = Promise.withResolvers();
  // This refusal stands for a program with real stores, where an incomplete connection opens the
  // form.
  samples = async () => Promise.reject(new Error('没有这个命令'));
  toasts.length = 0;
  clearCommandCache();
  writePageState('settings.form');
  connectionForm.change({ open: false });
});
afterEach(leave);

test('what was typed outlives the page and a late answer, until it is saved', async () => {
  save = async () => ({});
  await enter();
  await click('[aria-expanded=false]');
  assert.equal(document.activeElement, fields()[0]);
  await type(0, 'cli_typed');
  // The answer arrives after typing has begun. It fills the link, but the App ID keeps what was
  // typed.
  await act(async () => read.resolve(STORED));
  assert.deepEqual(values(), ['cli_typed', STORED.feishu_base_url, '']);

  await leave();
  await enter();
  assert.deepEqual(values(), ['cli_typed', STORED.feishu_base_url, '']);

  await type(2, 'secret');
  await submit();
  // A successful save closes the form and drops the unsaved text. When it is opened again, it
  // shows the stored App ID and no longer "cli_typed".
  assert.deepEqual(values(), []);
  await click('[aria-expanded=false]');
  assert.deepEqual(values(), [STORED.feishu_app_id, STORED.feishu_base_url, '']);
});

test('a secret typed first does not keep the stored connection away', async () => {
  connectionForm.change({ open: true });
  await enter();
  await type(2, 'secret');
  await act(async () => read.resolve(STORED));
  assert.deepEqual(values(), [STORED.feishu_app_id, STORED.feishu_base_url, 'secret']);
  // The second visit gets another answer. The App ID was never typed, so it follows the new one,
  // while the secret is gone with the page.
  read = Promise.withResolvers();
  read.resolve({ ...STORED, feishu_app_id: 'cli_new' });
  await leave();
  await enter();
  assert.deepEqual(values(), ['cli_new', STORED.feishu_base_url, '']);
});

test('an untouched secret is sent empty; a refusal keeps the form, and nobody hears of a change', async () => {
  const sent: unknown[] = [];
  let changes = 0;
  const unsubscribe = onWindowEvent('feishu-settings-changed', () => {
    changes += 1;
  });
  read.resolve(STORED);
  connectionForm.change({ open: true });
  await enter();
  save = async change => {
    sent.push(change);
    throw new Error('飞书拒绝了连接');
  };
  await submit();
  // The empty secret is sent explicitly. The form lets it pass because a stored App ID without
  // has_secret counts as having one.
  assert.deepEqual(sent, [{ ...STORED, feishu_app_secret: '' }]);

  await type(2, 'wrong');
  await submit();
  assert.deepEqual(values(), [STORED.feishu_app_id, STORED.feishu_base_url, 'wrong']);
  assert.deepEqual(toasts.splice(0), ['飞书拒绝了连接', '飞书拒绝了连接']);
  assert.equal(changes, 0);

  // The form itself refuses an empty link, so the count stays at the two saves sent before.
  await type(1, '');
  await submit();
  assert.equal(sent.length, 2);
  assert.match(shown(), /请粘贴飞书多维表格完整链接/);

  await type(1, STORED.feishu_base_url);
  save = async () => ({});
  await submit();
  assert.equal(changes, 1);
  unsubscribe();
});

test('an answer that never comes gives the form back, with what was typed', async t => {
  read.resolve(STORED);
  connectionForm.change({ open: true });
  await enter();
  await type(1, 'https://qingmu.feishu.cn/base/new');
  save = () => new Promise(() => {});
  // The real timer is taken before the mock replaces it; otherwise the mock would call itself.
  const wait = globalThis.setTimeout;
  const patience: (() => void)[] = [];
  t.mock.method(globalThis, 'setTimeout', (work: () => void, time = 0) => {
    // Short timers, such as the 20 ms in settle, still run. Those of 30 seconds or more are held
    // back, and the test ends them by hand.
    if (time < 30_000) return wait(work, time);
    patience.push(work);
  });
  await submit();
  // The fields are locked while the save is pending, which shows that the lock is really released
  // below.
  assert.ok(document.querySelector('input')?.disabled);
  for (const runOut of patience) await act(async () => runOut());
  await settle();
  assert.ok(!document.querySelector('input')?.disabled);
  assert.deepEqual(values(), [STORED.feishu_app_id, 'https://qingmu.feishu.cn/base/new', '']);
  assert.match(String(toasts), /没有回应/);
});

test('the line says what is true, and the form is open where the seller has to fill it in', async () => {
  const none = { feishu_app_id: '', feishu_base_url: '', has_secret: false };
  const real = async () => Promise.reject(new Error('没有这个命令'));
  // The answer is kept as soon as there is one.
  const local = async () => ({ samples: true });
  // The rows with real stores must come before those with samples, because the first answer about
  // samples is kept for all later rows. The second row and the last have the same outcome for
  // different data: a refused connection counts as missing, whatever is stored and even with
  // samples.
  const cases: [
    ask: typeof samples,
    stored: Partial<Settings> | Error,
    refused: boolean,
    says: RegExp,
    open: boolean,
  ][] = [
    [real, { ...STORED, feishu_name: '青木家居' }, false, /已连接青木家居/, false],
    [real, STORED, true, /未连接/, true],
    [real, { ...STORED, has_secret: false }, false, /未连接/, true],
    [real, none, false, /未连接/, true],
    [real, new Error('磁盘已断开'), false, /没能读到.*磁盘已断开/, false],
    [local, none, false, /示例现在是示例店铺/, false],
    [local, { ...STORED, has_secret: true }, false, /示例连接已保存/, false],
    [local, none, true, /未连接/, true],
  ];
  for (const [ask, stored, refused, says, open] of cases) {
    samples = ask;
    read = Promise.withResolvers();
    if (stored instanceof Error) read.reject(stored);
    else read.resolve(stored);
    // Without this, the connection of the row before would still be known, and the row with the
    // failed read would show it.
    clearCommandCache();
    connectionForm.change({ open: false });
    await enter(refused);
    await settle();
    assert.match(shown(), says);
    assert.equal(fields().length > 0, open, String(says));
    await leave();
  }
});

test('only a first connection needs its secret', async () => {
  const sent: unknown[] = [];
  save = async change => void sent.push(change);
  // An empty answer has neither has_secret nor an App ID, so the form knows that no secret is
  // stored and requires one.
  read.resolve({});
  connectionForm.change({ open: true });
  await enter();
  await type(0, 'cli_first');
  await type(1, STORED.feishu_base_url);
  await submit();
  assert.match(shown(), /请填写飞书应用的 App Secret/);
  await type(2, 'secret');
  await submit();
  // The first submit was stopped by the missing secret, so only the second one reached the bridge.
  assert.equal(sent.length, 1);
});
