/*
 * Runs the whole records page against a fake host and checks what the seller reads and which
 * requests go out. Each test changes the shared rows and failure, lets the page ask again by a
 * press, a tick or a focus event, and then looks at the document text or at the recorded requests.
 * The page is mounted anew for each test, and the interval clock is mocked, so a periodic read
 * happens only when a test calls tick.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { ConfigProvider } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { RunRecord } from '../../contract/runs.ts';
import { typeInto } from '../kit/test-typing.ts';
import { RunRecordsPage } from './runs-page.tsx';

/**
 * This run was saved but not submitted, has no draft ID and no title, and its error holds a token.
 * The tests on details, naming and hidden secrets rely on these values.
 */
const DOUBTFUL: RunRecord = {
  id: 'r0002',
  store: 'STORE05',
  product_code: 'WJ-4025',
  stage: '提交上架',
  status: '待确认',
  draft_id: '',
  product_id: '',
  save_clicked: true,
  submit_clicked: false,
  created_at: '2026-12-30T06:01:00Z',
  updated_at: '2026-12-30T06:05:09Z',
  error: '没有返回商品编号 token=abcdef',
};
const PUBLISHED = { ...DOUBTFUL, id: 'r0001', product_title: '彩色便利贴', status: '已发布', error: '' };

/**
 * The answers read these variables at the moment of a request, so a test can assign new rows or a
 * failure and the next read sees them.
 */
let rows: RunRecord[];
let failure: string;
/**
 * Holds the requests in the order they were made, so at(-1) is the latest one.
 */
let requests: [type: string, payload: object][];

const answers: Record<string, () => unknown> = {
  'runs.list': () => rows,
  'stores.list': () => [{ record_id: 's5', 店铺编号: 'ST05', name: '拾光文具' }],
  'runs.get': () => rows[0],
  'runs.export': () => ({ count: rows.length, path: '/exports/a.csv' }),
};
/**
 * The request is recorded before the failure is thrown, so failed requests count too. A type
 * without an answer resolves to undefined.
 */
const invoke = async (type: string, payload: object) => {
  requests.push([type, payload]);
  if (failure) throw new Error(failure);
  return answers[type]?.();
};
Object.assign(window, { listingApp: { invoke } });

const root = createRoot(document.getElementById('root') as HTMLElement);
/**
 * One real turn of the event loop lets pending promises finish and React draw their results. It
 * works under the mocked clock because setImmediate is not among the mocked functions.
 */
const settle = () => act(() => new Promise<void>(done => setImmediate(done)));
const text = () => document.body.textContent;
/**
 * The step of 1500 ms equals REFRESH_MS, so one tick makes exactly one periodic read due.
 */
const tick = async () => {
  act(() => mock.timers.tick(1500));
  await settle();
};
/**
 * Matches the beginning of the label and takes the first hit in the document, so "详情" presses the
 * button of the first row.
 */
const press = async (label: string) => {
  const button = document.querySelector(`[data-action-label^="${label}"]`) as HTMLButtonElement;
  await act(async () => button.click());
  await settle();
};

beforeEach(async () => {
  rows = [DOUBTFUL, PUBLISHED];
  failure = '';
  requests = [];
  mock.timers.enable({ apis: ['setInterval'] });
  await act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <RunRecordsPage navigate={async () => true} />
      </ConfigProvider>,
    ),
  );
  await settle();
});
afterEach(async () => {
  // Unmounting comes before the timers are reset, so that the page's cleanup still meets the
  // mocked interval that it started with.
  await act(async () => root.render(null));
  mock.timers.reset();
  mock.restoreAll();
});

test('the seller filters, exports what is on show, and starts over', async () => {
  const store = document.querySelector('[aria-label=筛选店铺]') as HTMLInputElement;
  // The spaces are there on purpose: the request further down must carry "st05", trimmed but with
  // its case kept.
  await typeInto(store, ' st05 ');
  await press('导出当前筛选CSV');
  // The payload is empty although a store has been typed in. The export follows the filter of the
  // last load, and nothing has been searched yet.
  assert.deepEqual(requests.at(-1), ['runs.export', {}]);
  assert.match(text(), /已导出 2 条记录\/exports\/a\.csv/);

  rows = [];
  await press('查询');
  const [, payload] = requests.at(-1) ?? [];
  assert.deepEqual(payload, { store: 'st05', product_code: '', limit: 100, offset: 0 });
  assert.match(text(), /没有符合筛选条件的记录/);
  // The note about the export must go once another list has been loaded.
  assert.doesNotMatch(text(), /已导出/);

  await press('重置筛选');
  assert.deepEqual(requests.at(-1), ['runs.list', { limit: 100, offset: 0 }]);
  assert.equal(store.value, '');
  assert.match(text(), /还没有运行记录/);
});

test('a run is named by its product, and by its code where the title is not known', async () => {
  const [untitled, titled] = document.querySelectorAll('tbody .ant-table-row');
  assert.match(untitled?.textContent ?? '', /WJ-4025待确认/);
  assert.match(titled?.textContent ?? '', /WJ-4025彩色便利贴已发布/);
  const named = () => document.querySelector('.ant-drawer-title')?.textContent;
  await press('详情');
  // The record says STORE05 and the store ST05. Both must come to the same normalized code, or the
  // name of the store would be missing here.
  assert.equal(named(), 'WJ-4025 · ST05 · 拾光文具');
  rows = [PUBLISHED];
  await tick();
  await press('详情');
  assert.equal(named(), '彩色便利贴 · ST05 · 拾光文具');
});

test('a run in doubt says so in its details, and no secret is shown', async () => {
  await press('详情');
  const drawer = document.querySelector('.ant-drawer')?.textContent ?? '';
  assert.match(drawer, /先到店铺后台核对/);
  assert.match(drawer, /店铺ST05 · 拾光文具.*草稿ID—.*保存标记已点保存提交标记没有点提交/);
  assert.match(text(), /token=\[已隐藏\]/);
  assert.doesNotMatch(text(), /abcdef/);
});

test('the list follows its records while the window has the focus; a failure shows until the next success', async () => {
  const focus = mock.method(document, 'hasFocus', () => false);
  // Without focus a due tick reads nothing, so the single runs.list request is the one made on
  // mounting.
  await tick();
  assert.equal(requests.filter(([type]) => type === 'runs.list').length, 1);
  focus.mock.mockImplementation(() => true);
  failure = '数据库正忙';
  // The focus event alone must start a read, as no tick lies between it and the failure text.
  await act(async () => window.dispatchEvent(new Event('focus')));
  await settle();
  assert.match(text(), /数据库正忙/);
  // The rows that were read before stay on show beside the failure.
  assert.match(text(), /WJ-4025/);
  failure = '';
  rows = [{ ...PUBLISHED, product_code: 'CF-1120' }];
  await tick();
  assert.doesNotMatch(text(), /数据库正忙/);
  assert.match(text(), /CF-1120/);
});

test('a request that gave no image names its product, and what was wrong with the answer', async () => {
  // These answers are added to the shared table and are not removed by afterEach, so a test placed
  // after this one would get them too.
  answers['sop.list'] = () => [{ id: 'p1', preparation: { name: '玻璃保鲜盒' } }];
  answers['sop.image_status'] = () => [
    {
      diagnostics: [
        {
          plan_id: 'i1',
          job_id: 'p1',
          plan_label: '我的火山方舟',
          slot_id: 's1',
          slot_label: '营销主图',
          diagnostic_status: 'not_recorded',
          error: '图片服务给出了 2 张图片',
          provider_diagnostic: { result_state: 'rejected', category_label: '历史诊断未记录' },
        },
      ],
    },
  ];
  mock.method(document, 'hasFocus', () => true);
  await act(async () => window.dispatchEvent(new Event('focus')));
  await settle();
  assert.match(text(), /玻璃保鲜盒 · 营销主图：图片服务给出了 2 张图片下一步：到“商品图片”/);
});
