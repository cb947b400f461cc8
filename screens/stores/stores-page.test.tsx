/*
 * Renders the whole stores page into a React root and works it through its buttons and inputs,
 * while a fake bridge on `window` answers the commands. Tests compare what is on screen with the
 * requests kept in `sent`. `list` and `syncedList` are swapped by a test to decide what the next
 * plain read or sync gives. The root, `sent` and `toasts` are shared, so they are cleared between
 * tests, and updates run inside `act` so that React has applied them before an assertion.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { ConfigProvider, message } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { SETUP_REQUIRED_PHRASE } from '../../contract/recognized-messages.ts';
import type { LoginRequest, StoreRecord } from '../../contract/stores.ts';
import { clearCommandCache } from '../kit/cache.ts';
import { typeInto } from '../kit/test-typing.ts';
import { fireWindowEvent } from '../kit/window-events.ts';
import { StoresPage } from './stores-page.tsx';

const SHOP = { platform_id: '11', platform_name: '一号店' };
/**
 * Store a has its columns under `fields`, while b and c carry them directly, so both shapes get
 * rendered.
 */
const STORES: StoreRecord[] = [
  {
    record_id: 'a',
    fields: { 店铺编号: 'STORE1', 是否启用: '是' },
    name: '暖屿家居',
    platform_identity: SHOP,
  },
  { record_id: 'b', 店铺编号: 'ST02', 是否启用: '否', name: '小满厨房', local_group: '家居' },
  {
    record_id: 'c',
    店铺编号: 'ST03',
    是否启用: '是',
    name: '云栖收纳',
    login_status: '已登录',
    last_checked: 1,
  },
];

// A toast would go on counting down, frame by frame, after its test.
const toasts: unknown[] = [];
for (const kind of ['success', 'error'] as const)
  mock.method(message, kind, (text: unknown) => void toasts.push(text));
// Static antd calls render outside the page's ConfigProvider, so motion has to be switched off for
// them separately.
ConfigProvider.config({
  holderRender: dialog => <ConfigProvider theme={{ token: { motion: false } }}>{dialog}</ConfigProvider>,
});

/** What a check finds, by store. */
const FOUND = { a: 'verified', b: 'mismatch', c: 'identity_unbound' } as const;
const sent: [type: string, payload: Partial<LoginRequest> & { group_name?: string }][] = [];
let list: () => Promise<StoreRecord[]>;
/** The same once the store table was read anew. */
let syncedList: () => Promise<StoreRecord[]>;

async function invoke(type: string, payload = {} as LoginRequest) {
  // Noted before it is answered, so a read that fails is counted too.
  sent.push([type, payload]);
  if (type === 'stores.list') return list();
  if (type === 'stores.sync') return syncedList();
  if (type === 'stores.login_hint') return { hint: '扫码登录' };
  if (type === 'stores.group.set') return;
  const { record_id, attempt_id, action } = payload;
  // None of these statuses is under way, so a check ends with its `start` and the pause between
  // checks never begins. The `checked_at` of 2 below is later than c's `last_checked` of 1, so a
  // fresh result is shown instead of the record.
  const status = action === 'bind' ? 'verified' : FOUND[record_id as keyof typeof FOUND];
  return {
    record_id,
    attempt_id,
    status,
    login_status: status,
    note: '',
    actual_id: '7',
    actual_name: '七号店',
    checked_at: 2,
  };
}
Object.assign(window, { listingApp: { invoke } });

const root = createRoot(document.getElementById('root') as HTMLElement);
/**
 * Real time passes inside `act`, so reads and chained requests can finish before the next step.
 */
const settle = () => act(() => new Promise<void>(done => setTimeout(done, 20)));
async function show(shown = true) {
  await act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <StoresPage shown={shown} navigate={async () => true} />
      </ConfigProvider>,
    ),
  );
  await settle();
}

/**
 * The whole text must match, so 核验 does not hit 核验登录. Without a match this gives undefined in
 * spite of the cast, and some tests compare with that.
 */
const button = (text: string, within: ParentNode = document) =>
  [...within.querySelectorAll('button')].find(({ textContent }) => textContent === text) as HTMLButtonElement;
async function click(text: string, within?: ParentNode) {
  await act(async () => button(text, within).click());
  await settle();
}
const rows = () => [...document.querySelectorAll('tbody tr.ant-table-row')] as HTMLElement[];
const row = (index: number) => rows()[index] as HTMLElement;
async function selectAll() {
  await act(async () => (document.querySelector('thead input') as HTMLInputElement).click());
}
const checked = () =>
  sent.flatMap(([type, { record_id, action }]) =>
    type === 'stores.login_verify' ? `${record_id} ${action}` : [],
  );

beforeEach(() => {
  list = async () => STORES;
  sent.length = 0;
  toasts.length = 0;
  clearCommandCache();
});
// Rendering null unmounts the page but keeps the root, so the next test starts with fresh state
// and the effects are cleaned up.
afterEach(() => act(async () => root.render(null)));

test('selected stores are checked, and only those that did not pass are tried again', async () => {
  await show();
  // The cells' texts run together in column order. The code `STORE1` is shown as `ST1`.
  assert.match(row(0).textContent ?? '', /^ST1暖屿家居未分组11未检测上架前请核验登录是/);
  assert.match(row(2).textContent ?? '', /已登录（上次检测）/);
  assert.ok(row(1).classList.contains('store-disabled'));

  await selectAll();
  await click('核验', row(0));
  // All three are selected, but only a has been checked and it passed, so there is nothing to try
  // again.
  assert.ok(button('重试所选未通过店铺').disabled);
  await click('核验', row(1));
  await click('重试所选未通过店铺');
  // The retry took b alone: a had passed and c had not been checked yet.
  assert.deepEqual(checked(), ['a start', 'b start', 'b start']);
  await click('核验登录');
  assert.deepEqual(checked().slice(3), ['a start', 'b start', 'c start']);
  assert.match(
    document.querySelector('.ant-alert')?.textContent ?? '',
    /3\/3.*1 verified · 1 mismatch · 1 identity/,
  );
});

test('the shop that a check found is saved once the seller has looked at it', async () => {
  await show();
  await click('核验', row(1));
  // b is a `mismatch`, which offers nothing to save.
  assert.equal(button('保存身份'), undefined);
  await click('核验', row(2));
  await click('保存身份', row(2));
  assert.match(document.querySelector('.ant-modal')?.textContent ?? '', /云栖收纳（ST03）\n实际店铺：七号店/);
  await click('确认保存此身份');
  assert.deepEqual(checked(), ['b start', 'c start', 'c bind']);
  // The list still returns c with `last_checked` 1, so this text comes from the bind's receipt.
  assert.match(row(2).textContent ?? '', /verified/);
});

test('what a run has found since the last check of a login counts for more', async () => {
  await show();
  await click('核验', row(0));
  assert.match(row(0).textContent ?? '', /verified/);
  // 3 is later than the result's `checked_at` of 2, so the record counts again. Hiding and showing
  // the page makes it read the list anew.
  list = async () => [{ ...(STORES[0] as StoreRecord), login_status: '未登录', last_checked: 3 }];
  await show(false);
  await show();
  assert.match(row(0).textContent ?? '', /未登录（上次检测）/);
});

test('what the search takes away does not come back selected', async () => {
  await show();
  await selectAll();
  const search = document.querySelector('input[aria-label=搜索店铺]') as HTMLInputElement;
  // The first two texts find a by its written and its shown code, whatever the case or outer
  // spaces. The empty text brings back three rows, yet only a is still selected.
  for (const [text, found] of [
    [' store1 ', 1],
    ['st1', 1],
    ['', 3],
  ] as const) {
    await typeInto(search, text);
    assert.equal(rows().length, found, text);
  }
  assert.match(document.body.textContent ?? '', /已选 1 家店铺/);
});

test('a store is put into a group', async () => {
  await show();
  await click('分组', row(0));
  const name = document.querySelector('input[maxlength="30"]') as HTMLInputElement;
  await typeInto(name, ' 收纳 ');
  await click('保存');
  assert.equal(document.querySelector('.ant-modal'), null);
  // `list` still returns this store without a group, so the one shown comes from the change made
  // in place.
  assert.match(row(0).textContent ?? '', /收纳/);
  assert.deepEqual(toasts, ['店铺分组已保存']);
});

test('the list follows what the assistant writes', async t => {
  let watched = false;
  // A mock made through `t` is undone when this test ends, unlike the toast mocks above.
  t.mock.method(document, 'hasFocus', () => watched);
  await show();
  list = async () => STORES.map(store => ({ ...store, local_group: '清仓' }));
  watched = true;
  window.dispatchEvent(new Event('focus'));
  // This waits 20 ms, far less than the polling interval of 4000 ms, so it is the focus event that
  // brought the new groups.
  await settle();
  assert.match(row(0).textContent ?? '', /清仓/);
});

test('new stores appear, whatever the seller does until they are found', async () => {
  const table = Promise.withResolvers<StoreRecord[]>();
  // The sync stays open while a group is saved and the page is hidden and shown again. Its stores
  // must still arrive after that.
  syncedList = () => table.promise;
  await show();
  await click('刷新识别');
  await click('分组', row(0));
  await typeInto(document.querySelector('input[maxlength="30"]') as HTMLInputElement, '收纳');
  await click('保存');
  await show(false);
  await show();
  list = syncedList;
  table.resolve([...STORES, { record_id: 'd', name: '新店' }]);
  await settle();
  assert.equal(rows().length, 4);
});

test('the list is read when the page comes on show, and a missing connection is said in its place', async () => {
  const reads = () => sent.filter(([type]) => type === 'stores.list').length;
  await show();
  await show(false);
  assert.equal(reads(), 1);
  list = async () => Promise.reject(new Error('读取失败'));
  await show();
  // The failed read leaves the three rows in place and is told in a toast.
  assert.deepEqual([reads(), rows().length, toasts], [2, 3, ['读取失败']]);
  syncedList = async () => [...STORES, { record_id: 'd', name: '新店' }];
  await click('刷新识别');
  assert.equal(rows().length, 4);
  syncedList = async () => Promise.reject(new Error(SETUP_REQUIRED_PHRASE));
  await click('刷新识别');
  // A missing connection takes the rows away and adds no toast: the one counted is from the failed
  // read above.
  assert.deepEqual([rows().length, toasts.length], [0, 1]);
  assert.ok(button('去设置'));
  await act(async () => fireWindowEvent('feishu-settings-changed'));
  assert.equal(button('去设置'), undefined);

  syncedList = async () => Promise.reject(new Error('店铺表正忙'));
  await click('刷新识别');
  assert.equal(button('去设置'), undefined);
  // The four stores last read are in the table again, although both syncs since then have failed.
  assert.equal(rows().length, 4);
  // `list` still rejects, so the retry button can only succeed by syncing.
  syncedList = async () => STORES;
  await click('重新读取');
  assert.deepEqual([rows().length, document.querySelector('.ant-alert')], [3, null]);
});
