/*
 * Mounts the hand-off card, the toolbar, the list card and the start dialog on one real board, and
 * replaces the bridge to the app, the questions to the seller and antd's messages. A test puts
 * facts on the board or presses buttons by their text, then compares what the page shows, what the
 * board holds or which commands were sent. The variables that the tests share are made anew before
 * each one, and the page is unmounted after it.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { localDay } from '../../contract/days.ts';
import type { StoreRecord } from '../../contract/stores.ts';
import { type ListingTaskRow, type TaskExecutionStatus, taskKey } from '../../contract/tasks.ts';
import type { TaskHandoff } from '../kit/task-handoff.ts';
import { type BoardFacts, createTaskBoard, type TaskBoard } from './board/index.ts';
import { HandoffCard } from './handoff-card.tsx';
import { StartDialog } from './start-dialog.tsx';
import { TaskListCard } from './task-list-card.tsx';
import { Toolbar } from './toolbar.tsx';
import { BoardContext } from './use-board.ts';

/**
 * The facts are dated by the day of the run, because the day decides what is possible: with the
 * same selection, 启动 can be used today but not on 2099-01-01.
 */
const TODAY = localDay(new Date());
const KEY = taskKey('r1', 's1');

/**
 * The fields in `more` come last and so win over the defaults. The cast allows the fields that a
 * test doesn't need to be absent.
 */
const task = (product: string, store: string, more: Partial<ListingTaskRow> = {}) =>
  ({
    record_id: product,
    store_record_id: store,
    task_key: taskKey(product, store),
    status: '待上架',
    商品标题: `${product} 收纳箱`,
    店铺后台名称: `${store}旗舰店`,
    completion_store_ids: [],
    ...more,
  }) as ListingTaskRow;
/**
 * Three rows, but two products: r1 is planned in two stores, r2 in one.
 */
const TASKS = [task('r1', 's1'), task('r1', 's2'), task('r2', 's1')];
const LIVE = { [KEY]: { task_key: KEY, state: '运行中', execution_live: true } as TaskExecutionStatus };
const SELECTED = { selectedRecordIds: ['r1'], chosenStoreIds: ['s1', 's2'] };

let root: Root;
let board: TaskBoard;
let sent: string[];
/** Answers the command that waits for it. */
let answer: PromiseWithResolvers<unknown>;
/**
 * What the seller answers to any question of the board.
 */
let agreed: boolean;

beforeEach(async () => {
  // Commands left from an earlier test keep their own promise, so they can't be answered by the
  // new one.
  [sent, answer, agreed] = [[], Promise.withResolvers(), true];
  for (const kind of ['success', 'warning', 'error'] as const) mock.method(message, kind, () => {});
  // Pictures and the builder's list are answered at once and not recorded, so `sent` holds only
  // the commands that a test is about.
  const invoke = async (type: string) => {
    if (type === 'tasks.thumbnail') return null;
    if (type === 'builder.list') return [];
    sent.push(type);
    // The status is answered at once. Other commands share one promise that stays open until the
    // test settles it, so the page can be examined while a command is under way.
    return type === 'tasks.status' ? [] : answer.promise;
  };
  // The bridge is in place before the board is made and the page is drawn, so none of their calls
  // can miss it.
  Object.assign(window, { listingApp: { invoke } });
  board = createTaskBoard({ ask: async () => agreed, navigate: async () => true });
  root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () =>
    root.render(
      <BoardContext value={board}>
        <HandoffCard />
        <Toolbar />
        <TaskListCard />
        <StartDialog />
      </BoardContext>,
    ),
  );
  // Without `liveStatusRead`, the hand-off card would only say that the progress is still being
  // read, as its own test shows.
  await change({ taskDate: TODAY, taskRows: TASKS, liveStatusRead: true });
});

afterEach(async () => {
  // The page goes first, so the late answer below has nothing left to draw.
  await act(async () => root.unmount());
  // Otherwise the process waits until the time limits of the last commands are over.
  answer.resolve([]);
  mock.restoreAll();
  localStorage.clear();
});

/**
 * Wrapped in `act`, so React has drawn the new facts and run its effects before the next
 * assertion.
 */
const change = (facts: Partial<BoardFacts>) => act(async () => board.change(facts));
/**
 * Searches the whole document, since antd draws dialogs, menus and dropdowns outside the root
 * element.
 */
const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
const textOf = (element: Element) => element.textContent ?? '';
/**
 * The text must match exactly. When no button has it, nothing is pressed and nothing is thrown, so
 * the assertion after it has to show the effect.
 */
const press = (label: string, inside = 'section') =>
  act(async () =>
    all(`${inside} button`)
      .find(button => textOf(button) === label)
      ?.click(),
  );
/**
 * A button can be blocked by `disabled` or only by `aria-disabled`, and both count. The texts come
 * in document order, so the comparisons check the order of the buttons as well.
 */
const usable = (selector: string) =>
  all(selector)
    .filter(button => !button.matches(':disabled, [aria-disabled=true]'))
    .map(textOf);

test('buttons and the menu of the selection can be used when they would do something', async () => {
  const everything = ['数据预检', '定时启动', '启动'];
  // The facts of a case are laid over an empty selection. The two lists name what can still be
  // used in the toolbar and in the menu of the selection.
  const cases: [name: string, facts: Partial<BoardFacts>, buttons: string[], menu: string[]][] = [
    ['nothing selected', {}, [], []],
    ['no store', { selectedRecordIds: ['r1'] }, [], ['修改任务状态', '取消勾选']],
    ['ready', SELECTED, everything, ['修改任务状态', ...everything, '取消勾选']],
    [
      'a product that failed',
      { ...SELECTED, taskRows: [task('r1', 's1', { 任务状态: '上架失败', completion_store_ids: ['s1'] })] },
      everything,
      ['修改任务状态', '移出失败和已取消的商品', ...everything, '取消勾选'],
    ],
    ['running', { ...SELECTED, liveStatus: LIVE }, ['定时启动', '停止全部', '启动'], ['修改任务状态']],
    [
      'started from here',
      { ...SELECTED, liveStatus: LIVE, startInFlight: true },
      ['定时启动', '停止全部'],
      ['修改任务状态'],
    ],
    ['syncing', { ...SELECTED, syncing: true }, [], ['修改任务状态']],
    [
      'being checked',
      { ...SELECTED, prechecking: true },
      ['定时启动', '启动'],
      ['修改任务状态', '定时启动', '启动', '取消勾选'],
    ],
    [
      'a later day',
      { ...SELECTED, taskDate: '2099-01-01' },
      ['数据预检', '定时启动'],
      ['修改任务状态', '数据预检', '定时启动', '取消勾选'],
    ],
    [
      'no tables yet',
      { ...SELECTED, setupRequired: true },
      ['数据预检'],
      ['修改任务状态', '数据预检', '取消勾选'],
    ],
  ];
  // Each case starts from this state, so `liveStatus` or `syncing` from one case can't reach the
  // next.
  const before = board.state();
  for (const [name, facts, buttons, menu] of cases) {
    await change({ ...before, selectedRecordIds: [], chosenStoreIds: [], ...facts });
    // A loading button is left out of the count. While products are being checked, 数据预检 is
    // loading, and 定时启动 and 启动 remain.
    assert.deepEqual(usable('.task-toolbar .controls-end button:not(.ant-btn-loading)'), buttons, name);
    if (menu.length === 0) continue;
    await press('批量操作', '.task-footer');
    assert.deepEqual(usable('[role=menuitem]'), menu, name);
  }
});

test('the chosen stores stay for the next products and the next visit', async t => {
  // `open` runs right here. What it returns closes the board, and that is what runs after the
  // test.
  t.after(board.open());
  // r1 is published in s1 and still waiting in s2.
  const inR1 = task('r1', 's1', { status: '已发布', completion_store_ids: ['s1', 's2'] });
  await change({ taskRows: [inR1, ...TASKS.slice(1)], selectedRecordIds: ['r2'] });
  const select = document.querySelector('.store-select') as HTMLElement;
  // The select of antd opens on mousedown, so a plain click would not bring up its dropdown.
  await act(async () => select.dispatchEvent(new MouseEvent('mousedown', { bubbles: true })));
  await press('全选', '.ant-select-dropdown');
  // r2 has a row for s1 alone, yet both stores become its targets.
  assert.deepEqual(board.state().targetStoreIds, ['s1', 's2']);

  // The first store has this product already, and is left out as long as it is the only one.
  await change({ selectedRecordIds: ['r1'] });
  // The targets are the chosen stores without those that have the product: s1 and s2 were chosen,
  // r1 is done in s1, so s2 is left.
  assert.deepEqual(board.state().targetStoreIds, ['s2']);
  // Choosing all while s1 is left out must not forget s1. For r2, both stores are targets again.
  await press('全选', '.ant-select-dropdown');
  await change({ selectedRecordIds: ['r2'] });
  // Sorted, because only the set of stores matters here, not the order in which they were chosen.
  assert.deepEqual(board.state().targetStoreIds.toSorted(), ['s1', 's2']);
  // A second board stands for the next visit and starts with the stores chosen on the first.
  assert.deepEqual(createTaskBoard(board).state().chosenStoreIds.toSorted(), ['s1', 's2']);
});

test('the search waits for the word that an input method puts together', async () => {
  const field = document.querySelector('.task-search input') as HTMLInputElement;
  const compose = (text: string, event: Event) =>
    act(async () => {
      // React remembers the value set through the element's own property and would ignore an event
      // that brings nothing new. The setter of the prototype goes past that memory, so the event
      // counts as typing.
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text);
      field.dispatchEvent(event);
    });
  await change(SELECTED);
  // While the word is being put together, the field shows the letters, but the query stays empty
  // and the selection is kept.
  await compose('r2 shou', new window.InputEvent('input', { bubbles: true, isComposing: true }));
  assert.deepEqual([field.value, board.state().taskQuery], ['r2 shou', '']);
  assert.deepEqual(board.state().selectedRecordIds, ['r1']);

  // The end of the composition hands over the query. It also clears the selection, and of the
  // titles “r1 收纳箱” and “r2 收纳箱” only the second fits “r2 收”.
  await compose('r2 收', new window.CompositionEvent('compositionend', { bubbles: true }));
  const { taskQuery, selectedRecordIds, visibleRows } = board.state();
  assert.deepEqual([field.value, taskQuery, selectedRecordIds, visibleRows], ['r2 收', 'r2 收', [], ['r2']]);
});

test('an empty list says why it is empty, and what helps', async () => {
  const done = [task('r1', 's1', { status: '已发布', completion_store_ids: ['s1'] })];
  // The causes differ in their facts: an empty array is a day without tasks, `done` holds a
  // product that is published in its only store, and `null` goes with the missing setup. Where a
  // pattern has a second half, it is the way out that the list must offer.
  const cases: [facts: Partial<BoardFacts>, text: RegExp][] = [
    [{ taskRows: [] }, /今天没有待处理的任务.*同步任务/],
    [{ taskRows: [], taskDate: '2099-03-01' }, /3月1日没有待处理的任务.*看今天的任务/],
    [{ taskRows: done }, /商品都已处理完/],
    [{ taskRows: done, taskQuery: 'r9' }, /没有符合条件的商品.*重置筛选/],
    [{ taskRows: null, setupRequired: true }, /还没有连接飞书/],
  ];
  const before = board.state();
  for (const [facts, text] of cases) {
    await change({ ...before, ...facts });
    assert.match(textOf(all('.task-list-card')[0] as HTMLElement), text);
  }
});

test('earlier days with open products are named, and one can open each of them and come back', async () => {
  const day = (publish_date: string, waiting: number, uncertain: number, failed = 0) => ({
    publish_date,
    waiting,
    failed,
    uncertain,
  });
  // The latest day comes first, and the links keep this order.
  const openDays = [
    day('2024-03-06', 1, 1, 1),
    day('2024-03-05', 0, 1),
    day('2024-03-03', 4, 0),
    day('2024-02-27', 1, 0),
  ];
  const links = () => all('.task-days button').map(textOf);
  // A day with several kinds of open products gets their sum under a general word: 1 + 1 + 1 gives
  // 3 个待处理. A day with a single kind names it, as 待确认 does here.
  const [latest, second] = ['3月6日 3 个待处理', '3月5日 1 个待确认'];
  await change({ openDays });
  // Two days are named, and 更早 leads to the next one before them, here 3月3日.
  assert.deepEqual(links(), [latest, second, '更早']);
  await press('更早');
  assert.equal(board.state().taskDate, '2024-03-03');
  // 更早 stays because 2月27日 is still older than the open day. Once that one is open, nothing older
  // is left and the button goes.
  assert.deepEqual(links(), [latest, second, '更早', '今天']);
  await press('更早');
  assert.equal(board.state().taskDate, '2024-02-27');
  assert.deepEqual(links(), [latest, second, '今天']);
  await press(latest);
  // The open day is not offered itself, so 3月3日 moves up. It has four waiting products and no
  // others, hence 待上架.
  assert.deepEqual(links(), [second, '3月3日 4 个待上架', '更早', '今天']);
  await press('今天');

  // The list of an empty day names them itself.
  await change({ taskRows: [] });
  assert.deepEqual(links(), []);
  const list = () => textOf(all('.task-list-card .state')[0] as HTMLElement);
  // There is room here for each kind by itself, so the sum of 3月6日 is split up again.
  assert.match(list(), /3月6日还有 1 个商品待上架、1 个失败、1 个待确认，3月5日有 1 个待确认。/);
  await press('看3月5日');
  assert.equal(board.state().taskDate, '2024-03-05');
});

test('the card of a hand-off shows its steps, then its stores, and in their place what has stopped it', async () => {
  // Seven stores are one more than the first item of the card takes: S1 to S6 stand together under
  // the summary, and S7 has an item of its own.
  const stores = ['s1', 's2', 's3', 's4', 's5', 's6', 's7'];
  const taskRows = stores.map(store => task('r1', store, { 店铺编号: store.toUpperCase() }));
  const handoff = { product_record_id: 'r1', store_ids: stores, publish_date: TODAY, created_at: 0 };
  const refused = (key: string) =>
    ({
      task_key: key,
      batch_id: 'b1',
      publish_date: TODAY,
      state: '失败',
      error: '请先登录店铺',
      finished_at: `${TODAY}T09:05:00Z`,
    }) as TaskExecutionStatus;
  const liveStatus = Object.fromEntries(taskRows.map(({ task_key }) => [task_key, refused(task_key)]));
  // The login was checked at 09:10, five minutes after the failures at 09:05, so s7 may be tried
  // again. `last_checked` is in seconds, while `Date.parse` gives milliseconds.
  const loggedIn = {
    record_id: 's7',
    login_status: '已登录',
    last_checked: Date.parse(`${TODAY}T09:10:00Z`) / 1000,
  } as StoreRecord;
  // A case without lines expects an alert in place of the list.
  const cases: [state: string, facts: Partial<BoardFacts>, lines: RegExp[]][] = [
    ['consumed', { handoffNotice: '正在同步' }, [/^正在同步.*同步上架任务 进行中…数据预检 等待同步$/]],
    ['blocked', { handoffNotice: '没有主图' }, []],
    ['blocked', { handoffNotice: '' }, [/^未全部完成，0\/7 店铺已发布S1 未启动.*S6 未启动$/, /^S7 未启动$/]],
    // The seller has started one of the stores by hand.
    [
      'blocked',
      { handoffNotice: '有店铺已停用', liveStatus: { [KEY]: refused(KEY) } },
      [/^未全部完成，0\/7 店铺已发布S1 请先登录店铺S2 未启动/, /^S7 未启动$/],
    ],
    ['started', { liveStatus, storeLogins: [] }, [/S1 请先登录店铺S2/, /^S7 请先登录店铺去核验登录$/]],
    ['started', { storeLogins: [loggedIn] }, [/S6 请先登录店铺去核验登录$/, /^S7 已登录，可以再次上架$/]],
  ];
  for (const [state, facts, lines] of cases) {
    // The facts add up from case to case. The last one gives only `storeLogins` and relies on the
    // `liveStatus` of the one before it.
    await change({ taskRows, latestHandoff: { ...handoff, state } as TaskHandoff, ...facts });
    const shown = all('.handoff-card li').map(textOf);
    assert.equal(shown.length, lines.length, state);
    for (const [index, line] of lines.entries()) assert.match(shown[index] ?? '', line);
    assert.equal(all('.handoff-card [role=alert]').length, lines.length === 0 ? 1 : 0, state);
  }

  // The stores may have the product already.
  await change({ liveStatus: {}, liveStatusRead: false });
  assert.equal(textOf(all('.handoff-progress')[0] as HTMLElement), '正在读取上架进度…');
});

test('the result of the last batch is told once', async () => {
  const ended = (key: string) =>
    ({ task_key: key, batch_id: 'b1', publish_date: TODAY, state: '已完成' }) as TaskExecutionStatus;
  // The execution is still in doubt, but the seller has marked the task as cancelled, so there is
  // nothing left to tell.
  const settled = {
    ...ended(KEY),
    state: '待确认',
    manual_state: { status: '已取消', note: '', at: '' },
  } as const;
  const latestHandoff = {
    product_record_id: 'r1',
    store_ids: ['s1', 's2'],
    publish_date: TODAY,
  } as TaskHandoff;
  const lastRun = { batch_id: 'b1', finished_at: `${TODAY}T09:05:00Z`, result: '1 成功' };
  // The list tells the result unless the card already does. The card covers r1 on its own day
  // only: a batch that also ran r2, or a card of another day, brings the result back.
  const cases: [what: string, facts: Partial<BoardFacts>, told: boolean][] = [
    ['no card', { latestHandoff: null }, true],
    ['the product of the card', {}, false],
    ['another product, too', { liveStatus: { [KEY]: ended(KEY), 'r2:s1': ended('r2:s1') } }, true],
    ['a card of another day', { latestHandoff: { ...latestHandoff, publish_date: '2024-03-06' } }, true],
    ['settled by the seller', { latestHandoff: null, liveStatus: { [KEY]: settled } }, false],
  ];
  for (const [what, facts, told] of cases) {
    // The same base facts come first in each case, so a case names only what differs.
    await change({ lastRun, latestHandoff, liveStatus: { [KEY]: ended(KEY) }, ...facts });
    assert.equal(textOf(all('.task-list-card')[0] as HTMLElement).includes('上次上架'), told, what);
  }

  // One waiting and one failed product make the two that the button speaks of.
  const openDays = [{ publish_date: '2024-03-05', waiting: 1, failed: 1, uncertain: 0 }];
  await change({ latestHandoff: null, liveStatus: {}, openDays });
  assert.ok(all('.task-batch button').map(textOf).includes('前几天还有 2 个商品'));
  // With the result, its button disappears.
  await press('关闭');
  assert.ok(document.activeElement?.matches('.task-list-card'));
});

test('a start is sent after the seller has read what it is about', async t => {
  t.after(board.open());
  await change(SELECTED);
  // The button of the toolbar only opens the dialog. The one in its footer sends the command.
  await press('启动', '.task-toolbar');
  assert.match(textOf(all('.start-dialog')[0] as HTMLElement), /将在 .+、.+ 上架“.+”，共 2 条任务/);
  // The focus starts on 关闭, so a stray Enter doesn't start anything.
  assert.equal(textOf(document.activeElement as HTMLElement), '关闭');

  await press('启动', '.ant-modal-footer');
  // The answer is still open here, so a second start is not possible, and `tasks.run` was sent
  // once.
  assert.deepEqual(usable('.ant-modal-footer button'), ['关闭']);
  assert.equal(sent.filter(type => type === 'tasks.run').length, 1);
  assert.match(textOf(all('.start-dialog')[0] as HTMLElement), /任务正在启动/);

  // The dialog stays open when the start fails and keeps the line break between the two stores.
  await act(async () => answer.reject(new Error('店铺一没有登录\n店铺二没有登录')));
  assert.match(textOf(all('.start-dialog [role=alert]')[0] as HTMLElement), /店铺一没有登录\n店铺二没有登录/);
});

test('everything stops only when the seller says so', async () => {
  await change({ liveStatus: LIVE });
  // The seller declines, so not even a reading of the status may be sent.
  agreed = false;
  await press('停止全部');
  assert.deepEqual(sent, []);
  agreed = true;
  await press('停止全部');
  await act(async () => answer.resolve(undefined));
  // After the stop, the status is read again.
  assert.deepEqual(sent, ['tasks.stop', 'tasks.status']);
});
