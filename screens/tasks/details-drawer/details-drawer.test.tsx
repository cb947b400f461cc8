/*
 * Renders the details drawer on a board of its own for each test, with a fake command channel in
 * window.listingApp. Tests change the reported executions or the board's facts, let the board read
 * them, and then check the words, the buttons and the commands sent. The React root is shared by
 * all tests, and the recording arrays are replaced before each one. The execution is not reset
 * there, so a test that depends on it has to set it.
 */
import assert from 'node:assert/strict';
import { after, beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { LinkOfTask, ListingTaskRow, TaskExecutionStatus } from '../../../contract/tasks.ts';
import { createTaskBoard, type TaskBoard } from '../board/index.ts';
import { BoardContext } from '../use-board.ts';
import { TaskDetailsDrawer } from './index.ts';

const KEY = 'a:s1';
const root = createRoot(document.getElementById('root') as HTMLElement);
let board: TaskBoard;
let sent: string[];
let pages: string[];
let toasts: string[];
/** As the sidecar reports it. */
let execution: Partial<TaskExecutionStatus>;
let links: TaskExecutionStatus[];

beforeEach(async () => {
  [sent, pages, toasts, links] = [[], [], [], []];
  // The callback looks up toasts at each call, so it goes on working after toggle has put a new
  // array there.
  for (const kind of ['info', 'error'] as const)
    mock.method(message, kind, (text: string) => void toasts.push(text));
  const invoke = async (type: string) => {
    // Once a test fills links, they replace the single execution in the answer.
    if (type === 'tasks.status') return links.length > 0 ? links : [{ task_key: KEY, ...execution }];
    if (type === 'stores.list') return board.state().storeLogins;
    if (type === 'stores.samples') return { samples: false };
    sent.push(type);
    // What gets here is meant to be a pause or a resume. It was recorded in sent before this
    // check, so a refused command is counted there as well.
    if (!execution.execution_live) throw new Error('该任务没有在执行');
    // The next status read then reports the new value, which is what turns the button's label
    // around.
    execution.paused = type === 'tasks.pause';
    return { note: '' };
  };
  Object.assign(window, { listingApp: { invoke } });
  // push returns the new length, so navigate records the page and answers true.
  board = createTaskBoard({ ask: async () => true, navigate: async page => pages.push(page) > 0 });
  const task = { record_id: 'a', store_record_id: 's1', task_key: KEY, status: '待上架', store_name: '暖屿' };
  board.change({ taskRows: [task as ListingTaskRow], detailsRecordId: 'a' });
  await act(async () =>
    root.render(
      <BoardContext value={board}>
        <TaskDetailsDrawer />
      </BoardContext>,
    ),
  );
});
after(() => act(async () => root.unmount()));

/**
 * Replaces the whole execution, so nothing is left of an earlier report, and resolves after the
 * board has read it.
 */
function report(changes: Partial<TaskExecutionStatus>): Promise<void> {
  execution = { state: '运行中', execution_live: true, paused: false, error: '', ...changes };
  return act(() => board.reloadLiveStatus());
}

/**
 * The drawer is rendered in a portal outside the root element, so it is searched for in the whole
 * document.
 */
const button = (label: string) =>
  document.querySelector<HTMLButtonElement>(`.ant-drawer [data-action-label="${label}"]`);

/**
 * A missing button is passed over silently; the assertions afterwards have to notice it.
 */
const press = (label: string) => act(async () => button(label)?.click());

/** Presses a button, and waits for the message about the result. */
async function toggle(label: string): Promise<string | undefined> {
  // A message from an earlier press would end the wait below at once.
  toasts = [];
  await press(label);
  // The message appears before toggleTaskPause has read the live status again, so the loop also
  // waits until no button is loading. Each turn runs inside act, so that React applies the
  // updates.
  while (toasts.length === 0 || document.querySelector('.ant-drawer .ant-btn-loading'))
    await act(() => new Promise<void>(resolve => setTimeout(resolve, 1)));
  return toasts[0];
}

test('a task that goes on can be paused and continued', async () => {
  await report({});
  assert.equal(await toggle('暂停'), '当前步骤完成后暂停');
  assert.equal(button('暂停'), null);
  assert.equal(await toggle('继续'), '已继续执行');
  assert.deepEqual(sent, ['tasks.pause', 'tasks.resume']);

  // The task has ended, but the page doesn't know it yet.
  execution = { ...execution, execution_live: false };
  // A refused command skips the reload, so the page still believes in the running task and the
  // button stays enabled.
  assert.equal(await toggle('暂停'), '该任务没有在执行');
  assert.equal(button('暂停')?.disabled, false);

  // Each case changes one field of a running report: it is no longer live, or its state has ended
  // while it still counts as live. Either one disables the button.
  for (const ended of [{ execution_live: false }, { state: '已完成' as const }]) {
    await report(ended);
    assert.equal(button('暂停')?.disabled, true);
  }
});

test('each state is told in its words, with what a person said about it', async () => {
  const manual_state = { status: '已取消', note: '', at: '' };
  // The last two cases both carry a mark by hand. The suffix is left out where the text contains
  // 人工 already.
  const cases: [changes: Partial<TaskExecutionStatus>, text: string][] = [
    [{ display_status: '' }, '进行中'],
    [{ display_status: '上架中' }, '进行中'],
    [{ display_status: '', state: '等待' }, '等待执行'],
    [{ display_status: '暂停中' }, '暂停中'],
    [{ display_status: '失败', manual_state }, '失败（已处理）'],
    [{ display_status: '待人工核对', manual_state }, '待人工核对'],
  ];
  for (const [changes, text] of cases) {
    await report(changes);
    assert.equal(document.querySelector('.ant-drawer .status-tag')?.textContent, text);
  }
});

test('a store that asks for a login leads to the stores, until it was found logged in', async () => {
  const error = '店铺登录已过期，请重新登录后再上架';
  const finished_at = '2026-12-30T09:00:00Z';
  // The failure is from 09:00. A login found at 08:59 is older and proves nothing, while one found
  // at 09:01 takes the button away. The last case has an error that isn't about a login.
  const cases: [error: string, login: string, checked: string, leads: boolean][] = [
    [error, '已登录', '2026-12-30T08:59:00Z', true],
    [error, '未登录', '2026-12-30T09:01:00Z', true],
    [error, '已登录', '2026-12-30T09:01:00Z', false],
    ['标题超过60个字', '未登录', '2026-12-30T09:01:00Z', false],
  ];
  for (const [error, login_status, checked, leads] of cases) {
    // last_checked is in seconds, while Date.parse gives milliseconds.
    const store = { record_id: 's1', login_status, last_checked: Date.parse(checked) / 1000 };
    await act(async () => board.change({ storeLogins: [store] }));
    await report({ state: '失败', error, finished_at });
    assert.equal(button('去核验登录') !== null, leads, `${login_status} ${checked}`);
    if (leads) await press('去核验登录');
  }
  assert.deepEqual(pages, ['stores', 'stores']);
});

test('the links of a store stand below it, and are paused with it', async () => {
  // Only the third link, k2, gets an execution below. The other two show what their stored status
  // says.
  const items = ['已发布', '发布待确认', '待上架'].map(
    (status, index): LinkOfTask => ({
      plan_id: 'cup',
      display_index: index + 1,
      title: `链接${index + 1}`,
      status,
      display_status: status,
      first_image: { path: 'runtime/multi-link/1 号.png', name: '' },
      sync_pending: false,
      product_id: index === 0 ? '7602' : '',
      execution_key: `k${index}`,
    }),
  );
  const [row] = board.state().taskRows ?? [];
  await act(async () => board.change({ taskRows: [{ ...(row as ListingTaskRow), multi_link: { items } }] }));
  const stages = { state: '运行中', stage: '上传图片', execution_live: true } as const;
  links = [
    { task_key: 'k2', paused: false, error: '', manual_state: null, ...stages } as TaskExecutionStatus,
  ];
  await act(() => board.reloadLiveStatus());

  // The first line is the store's own row, and the rows of its links follow it.
  const lines = [...document.querySelectorAll('.ant-drawer tr[data-row-key]')].map(line => line.textContent);
  assert.match(lines[0] ?? '', /进行中（1\/3条已发布）/);
  assert.deepEqual(lines.slice(1), ['1链接1已上架7602', '2链接2待确认未记录', '3链接3进行中 上传图片未记录']);
  assert.match(document.querySelector('.ant-drawer')?.textContent ?? '', /已发布 1 条，共 3 条，待确认 1 条/);
  const image = document.querySelector<HTMLImageElement>('.ant-drawer img');
  // The space and the Chinese character are encoded, but the slashes of the path stay.
  assert.equal(image?.getAttribute('src'), '/local-image/runtime/multi-link/1%20%E5%8F%B7.png');

  // The fake looks at execution before it accepts a pause, though status reads still answer with
  // links. One command goes out for the whole store, not one for each link.
  execution = stages;
  assert.equal(await toggle('暂停'), '当前步骤完成后暂停');
  assert.deepEqual(sent, ['tasks.pause']);
});

test('a product that is gone says so', async () => {
  // detailsRecordId is still set, so the drawer stays open without a product.
  await act(async () => board.change({ taskRows: [] }));
  assert.match(document.querySelector('.ant-drawer')?.textContent ?? '', /当前列表已更新，请重新选择任务。/);
});
