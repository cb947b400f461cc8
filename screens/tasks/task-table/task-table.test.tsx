/*
 * Tests TaskTable through the rendered page, on a board from createTaskBoard whose questions,
 * navigation and commands are answered here. Before each test a fresh board is rendered into the
 * shared root. The tests then feed facts to the board through change and read the result from the
 * document or from the board's state. Menus and tooltips appear with a delay, so appears polls for
 * them. The answer to the copy command is a promise that the test settles itself, which lets it
 * check the state in between.
 */
import assert from 'node:assert/strict';
import { after, beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { LiveStatus } from '../../../contract/task-phases.ts';
import type { LinkOfTask, ListingTaskRow, TaskExecutionStatus } from '../../../contract/tasks.ts';
import { readStored } from '../../kit/storage.ts';
import { SELECTED_DRAFT } from '../../kit/task-handoff.ts';
import { type BoardFacts, createTaskBoard, type TaskBoard } from '../board/index.ts';
import { BoardContext } from '../use-board.ts';
import { TaskTable } from './index.ts';

/**
 * A container takes one createRoot, so the tests share this root and unmount it at the end.
 */
const root = createRoot(document.getElementById('root') as HTMLElement);
let board: TaskBoard;
/**
 * Read when the command is invoked, so a test can put a new promise here before its next copy.
 */
let copy: PromiseWithResolvers<{ id: string }>;
let question: string;
let pages: string[];
let shown: boolean;

beforeEach(async () => {
  localStorage.clear();
  [copy, question, pages, shown] = [Promise.withResolvers(), '', [], true];
  mock.method(message, 'success', () => {});
  mock.method(message, 'error', () => {});
  // Every command but the copy is answered with a failed state.
  const invoke = async (type: string) => (type === 'builder.copy_task' ? copy.promise : { state: 'failed' });
  Object.assign(window, { listingApp: { invoke } });
  const created = createTaskBoard({
    ask: async ({ content }) => {
      question = content;
      return true;
    },
    // push returns the new length, so the page is recorded and navigation is reported as
    // successful.
    navigate: async page => pages.push(page) > 0,
  });
  // The closure reads the variable at each call, so a test that sets shown to false midway acts
  // like a seller leaving the page.
  board = { ...created, shown: () => shown };
  // The tree has the same shape each time, so React keeps the mounted table with its local state
  // and only the board in the context changes.
  await act(async () =>
    root.render(
      <BoardContext value={board}>
        <TaskTable />
      </BoardContext>,
    ),
  );
});
after(() => act(async () => root.unmount()));

/**
 * Builds a row with the fields these tests need, hence the double cast. For example, task('a', 1)
 * gets the key a:s1, under which its execution must be listed, and its STORE1 appears as ST1.
 */
function task(record_id: string, store: number, changes: Partial<ListingTaskRow> = {}) {
  return {
    record_id,
    store_record_id: `s${store}`,
    task_key: `${record_id}:s${store}`,
    status: '待上架',
    任务状态: '待上架',
    任务编号: `RW-${record_id}`,
    商品编码: `SP-${record_id}`,
    商品标题: '马克杯',
    店铺编号: `STORE${store}`,
    店铺后台名称: `暖屿${store}店`,
    store_name: `暖屿${store}店`,
    completion_store_ids: [],
    manual_state: null,
    sku_error: '',
    replacing: false,
    ...changes,
  } as unknown as ListingTaskRow;
}

/** A task whose store gets links, by the keys of their executions. */
const linked = (...keys: string[]) => ({
  multi_link: {
    items: keys.map(
      execution_key =>
        ({ execution_key, display_status: '待上架', status: '待上架', product_id: '' }) as LinkOfTask,
    ),
  },
});

type Live = Partial<TaskExecutionStatus>;

/**
 * Fills in the fields a case leaves out. The defaults come first, so values given by the case win,
 * and the map key becomes the task_key.
 */
function live(executions: Record<string, Live>): LiveStatus {
  return Object.fromEntries(
    Object.entries(executions).map(([key, execution]) => [
      key,
      {
        task_key: key,
        error: '',
        status: '',
        stage: '',
        manual_state: null,
        ...execution,
      } as TaskExecutionStatus,
    ]),
  );
}

/**
 * act waits for the render that the change causes, so the assertions after it see the new table.
 */
const change = (facts: Partial<BoardFacts>) => act(async () => board.change(facts));
const rows = () => [...document.querySelectorAll<HTMLElement>('tr[data-row-key]')];
/**
 * Gives the text of each cell, of the first row unless told otherwise, and an empty array when
 * there is no row.
 */
const cells = (row = rows()[0]) => [...(row?.querySelectorAll('td') ?? [])].map(cell => cell.textContent);

test('a product says in which stores it stands how', async () => {
  const marked = {
    completion_store_ids: ['s1', 's2'],
    manual_state: { status: '已完成（人工标记）', note: '', at: '' },
  };
  // The expected texts have no separators between lines, because textContent runs neighbouring
  // elements together: ST1 above ST2 reads ST1ST2.
  const cases: [
    tasks: ListingTaskRow[],
    live: Record<string, Live>,
    stores: string,
    phase: string,
    progress: string,
  ][] = [
    [[task('a', 1), task('a', 2)], {}, 'ST1ST2', '待上架', '尚未开始'],
    [[task('a', 1), task('a', 12, { 店铺编号: 'STORE1' })], {}, 'ST1', '待上架', '尚未开始'],
    [
      [task('a', 1, { completion_store_ids: ['s2'], sku_error: '第1条SKU没有图片' }), task('a', 2)],
      {},
      'ST2第1条SKU没有图片',
      '待上架',
      'ST2：待上架',
    ],
    [
      [task('a', 1), task('a', 2)],
      {
        'a:s1': { state: '等待', execution_live: true, status: '排队中' },
        'a:s2': { state: '运行中', execution_live: true, status: '保存中' },
      },
      'ST1ST2',
      '保存中',
      'ST1：等待执行ST2：进行中',
    ],
    [
      [task('a', 1, marked), task('a', 2, marked)],
      { 'a:s2': { state: '运行中', execution_live: true } },
      'ST1ST2',
      '进行中',
      'ST1：已上架（人工标记）ST2：进行中',
    ],
    [
      [task('a', 1, linked('k1', 'k2', 'k3')), task('a', 2, linked('k4', 'k5'))],
      {
        k1: { state: '已完成', execution_live: true, status: '已发布', finished_at: '1' },
        // Between two links, none is being worked on.
        k2: { state: '等待', execution_live: true },
        k3: { state: '等待', execution_live: true },
        k4: { state: '等待', execution_live: true },
        k5: { state: '等待', execution_live: true },
      },
      'ST1ST2',
      '进行中',
      'ST1：进行中（1/3 条）ST2：等待执行（0/2 条）',
    ],
    [
      [task('a', 1, { ...marked, ...linked('k1', 'k2') }), task('a', 2)],
      { k1: { state: '失败', finished_at: '1' }, k2: { state: '失败', finished_at: '1' } },
      'ST1ST2',
      '待上架',
      'ST1：已上架（人工标记）ST2：待上架',
    ],
  ];
  for (const [taskRows, executions, ...texts] of cases) {
    await change({ taskRows, liveStatus: live(executions) });
    // Picks the cells by position and skips the first, third and sixth, so moving a column means
    // changing this line.
    const [, number, , stores, phase, , progress] = cells();
    assert.equal(number, 'RW-aSP-a');
    assert.deepEqual([stores, phase, progress], texts);
  }
});

test('a store that failed gives its reason to the pointer', async () => {
  // The token in the message shows whether the tooltip goes through userErrorText, which masks its
  // value.
  const error = '店铺登录已过期 token=abc';
  await change({ taskRows: [task('a', 1)], liveStatus: live({ 'a:s1': { state: '失败', error } }) });
  await act(async () => {
    const line = document.querySelector('.stage-failed');
    // React derives its mouse enter events from mouseover, which bubbles up to the root; a
    // dispatched mouseenter would go unnoticed.
    line?.dispatchEvent(new window.MouseEvent('mouseover', { bubbles: true }));
  });
  await appears('[role=tooltip]');
  assert.equal(
    document.querySelector('[role=tooltip]')?.textContent,
    '暖屿1店：店铺登录已过期 token=[已隐藏]',
  );
});

test('ticking on one page keeps what is ticked on another, and a run locks the ticks', async () => {
  // Twelve rows spill onto a second page, whose first row is p10 at ten rows a page.
  const taskRows = Array.from({ length: 12 }, (_, index) => task(`p${index}`, 1));
  await change({ taskRows, selectedRecordIds: ['p1'], currentPage: 2 });
  // Looks the box up anew at each call, since a render may have replaced it.
  const tick = () => rows()[0]?.querySelector('input') as HTMLInputElement;
  await act(async () => tick().click());
  assert.deepEqual(board.state().selectedRecordIds, ['p1', 'p10']);
  // The running task is p0, on the other page, so this shows that a run locks every row and not
  // just its own.
  await change({ liveStatus: live({ 'p0:s1': { state: '运行中', execution_live: true } }) });
  assert.ok(tick().disabled);
});

test('the menu of a row offers what the product allows at the moment', async () => {
  const failed = live({ 'a:s1': { state: '失败' } });
  // The facts add up from case to case. The failed execution still holds in the last two, and the
  // last one has to clear copyingRecordId itself.
  const cases: [facts: Partial<BoardFacts>, disabled: string[]][] = [
    [{ liveStatus: {} }, ['移出列表']],
    [{ liveStatus: live({ 'a:s1': { state: '已取消' } }) }, []],
    [{ liveStatus: failed }, []],
    [{ copyingRecordId: 'b' }, ['复制为新任务']],
    [{ copyingRecordId: '', syncing: true }, ['移出列表', '只勾选此商品', '复制为新任务']],
  ];
  await change({ taskRows: [task('a', 1)] });
  await openMenu();
  for (const [facts, disabled] of cases) {
    await change(facts);
    const items = [...document.querySelectorAll('.ant-dropdown-menu-item-disabled')];
    assert.deepEqual(
      items.map(item => item.textContent),
      disabled,
    );
  }
});

test('the keyboard gets into the menu of a row and back to its button', async () => {
  await change({ taskRows: [task('a', 1)] });
  const button = document.querySelector<HTMLElement>('[aria-label="更多操作 RW-a"]');
  await openMenu();
  // Focus moves into the menu some time after it opens, so the test waits until the first entry
  // has it.
  while (document.activeElement?.textContent !== '生成多个链接')
    await act(() => new Promise<void>(resolve => setTimeout(resolve, 5)));
  // It must be cancelable, because preventDefault has no effect on other events and
  // defaultPrevented would stay false.
  const enter = new window.KeyboardEvent('keydown', {
    key: 'Enter',
    keyCode: 13,
    bubbles: true,
    cancelable: true,
  });
  await act(async () => document.activeElement?.dispatchEvent(enter));
  assert.equal(board.state().linksRecordId, 'a');
  assert.equal(document.activeElement, button);
  // Otherwise the key would press the button at once.
  assert.ok(enter.defaultPrevented);
});

test('a copy opens in the builder, unless the seller has gone elsewhere', async () => {
  await change({ taskRows: [task('a', 1)] });
  await chooseCopy();
  assert.match(question, /RW-a/);
  // The copy hasn't been answered yet, so the row still counts as being copied.
  assert.equal(board.state().copyingRecordId, 'a');
  await act(async () => copy.resolve({ id: 'draft1' }));
  assert.deepEqual(
    [readStored(SELECTED_DRAFT), pages, board.state().copyingRecordId],
    ['draft1', ['builder'], ''],
  );

  // A settled promise can't be settled again, so each further copy needs a new one before it is
  // chosen.
  copy = Promise.withResolvers();
  await chooseCopy();
  // The seller leaves after the command was sent but before its answer, which is when
  // copyAsNewTask asks board.shown().
  shown = false;
  await act(async () => copy.resolve({ id: 'draft2' }));
  // Both values are still those of the first copy: the second draft was created but not opened.
  assert.deepEqual([readStored(SELECTED_DRAFT), pages], ['draft1', ['builder']]);

  copy = Promise.withResolvers();
  shown = true;
  await chooseCopy();
  // A failed copy must clear copyingRecordId too, or the copy entry would stay disabled in the
  // menus.
  await act(async () => copy.reject(new Error('原任务资料不存在，不能复制')));
  assert.deepEqual([pages, board.state().copyingRecordId], [['builder'], '']);
});

/**
 * Bound to the product numbered RW-a. A closed dropdown can stay in the document with the hidden
 * class, so the selector leaves that one out.
 */
async function openMenu(): Promise<void> {
  await act(async () => document.querySelector<HTMLElement>('[aria-label="更多操作 RW-a"]')?.click());
  await appears('.ant-dropdown:not(.ant-dropdown-hidden)');
}

async function chooseCopy(): Promise<void> {
  await openMenu();
  const items = [...document.querySelectorAll<HTMLElement>('.ant-dropdown-menu-item')];
  await act(async () => items.find(item => item.textContent === '复制为新任务')?.click());
}

/**
 * Waits in short steps inside act, so that React can work off its updates between two looks. There
 * is no time limit: an element that doesn't come keeps the test waiting.
 */
async function appears(selector: string): Promise<void> {
  while (!document.querySelector(selector))
    await act(() => new Promise<void>(resolve => setTimeout(resolve, 5)));
}
