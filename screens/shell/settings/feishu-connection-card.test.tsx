import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { clearCommandCache } from '../../kit/cache.ts';
import { writePageState } from '../../kit/page-state.ts';
import { typeInto } from '../../kit/test-typing.ts';
import { onWindowEvent } from '../../kit/window-events.ts';
import { FeishuConnectionForm } from './feishu-connection-form.tsx';

const STORED = { feishu_app_id: 'cli_stored', feishu_base_url: 'https://qingmu.feishu.cn/base/stored' };

// Otherwise, a toast would continue after its test.
const toasts: unknown[] = [];
for (const kind of ['success', 'warning', 'error'] as const)
  mock.method(message, kind, (text: unknown) => void toasts.push(text));

const root = createRoot(document.getElementById('root') as HTMLElement);
const enter = () => act(async () => root.render(<FeishuConnectionForm />));
const leave = () => act(async () => root.render(null));
const settle = () => act(() => new Promise<void>(done => setTimeout(done, 20)));

let read: PromiseWithResolvers<typeof STORED>;
let save: (change: unknown) => Promise<unknown>;
const invoke = (type: string, payload: unknown) => (type === 'settings.get' ? read.promise : save(payload));
Object.assign(window, { listingApp: { invoke } });

const fields = () => [...document.querySelectorAll('form input')] as HTMLInputElement[];
const values = () => fields().map(field => field.value);
const type = (field: number, text: string) => typeInto(fields()[field] as HTMLInputElement, text);
const submit = async () => {
  await act(async () => (document.querySelector('button[type=submit]') as HTMLButtonElement).click());
  await settle();
};

beforeEach(() => {
  read = Promise.withResolvers();
  toasts.length = 0;
  clearCommandCache();
  writePageState('settings.form');
});
afterEach(leave);

test('what was typed outlives the page and a late answer, until it is saved', async () => {
  save = async () => ({});
  await enter();
  await type(0, 'cli_typed');
  await act(async () => read.resolve(STORED));
  assert.deepEqual(values(), ['cli_typed', STORED.feishu_base_url, '']);

  await leave();
  await enter();
  assert.deepEqual(values(), ['cli_typed', STORED.feishu_base_url, '']);

  await type(2, 'secret');
  await submit();
  assert.deepEqual(values(), ['cli_typed', STORED.feishu_base_url, '']);
  await leave();
  await enter();
  assert.deepEqual(values(), [STORED.feishu_app_id, STORED.feishu_base_url, '']);
});

test('a secret typed first does not keep the stored connection away', async () => {
  await enter();
  await type(2, 'secret');
  await act(async () => read.resolve(STORED));
  assert.deepEqual(values(), [STORED.feishu_app_id, STORED.feishu_base_url, 'secret']);
});

test('an untouched secret is sent empty; a refusal keeps the form, and nobody hears of a change', async () => {
  const sent: unknown[] = [];
  let changes = 0;
  const unsubscribe = onWindowEvent('feishu-settings-changed', () => {
    changes += 1;
  });
  read.resolve(STORED);
  await enter();
  save = async change => {
    sent.push(change);
    throw new Error('飞书拒绝了连接');
  };
  await submit();
  assert.deepEqual(sent, [{ ...STORED, feishu_app_secret: '' }]);

  await type(2, 'wrong');
  await submit();
  assert.deepEqual(values(), [STORED.feishu_app_id, STORED.feishu_base_url, 'wrong']);
  assert.deepEqual(toasts.splice(0), ['飞书拒绝了连接', '飞书拒绝了连接']);
  assert.equal(changes, 0);

  await type(1, '');
  await submit();
  assert.equal(sent.length, 2);
  assert.match(document.body.textContent ?? '', /请粘贴飞书多维表格完整链接/);

  await type(1, STORED.feishu_base_url);
  save = async () => ({});
  await submit();
  assert.equal(changes, 1);
  unsubscribe();
});

test('an answer that never comes gives the form back, with what was typed', async t => {
  read.resolve(STORED);
  await enter();
  await type(1, 'https://qingmu.feishu.cn/base/new');
  save = () => new Promise(() => {});
  const wait = globalThis.setTimeout;
  const patience: (() => void)[] = [];
  t.mock.method(globalThis, 'setTimeout', (work: () => void, time = 0) => {
    if (time < 30_000) return wait(work, time);
    patience.push(work);
  });
  await submit();
  assert.ok(document.querySelector('input')?.disabled);
  for (const runOut of patience) await act(async () => runOut());
  await settle();
  assert.ok(!document.querySelector('input')?.disabled);
  assert.deepEqual(values(), [STORED.feishu_app_id, 'https://qingmu.feishu.cn/base/new', '']);
  assert.match(String(toasts), /没有回应/);
});
