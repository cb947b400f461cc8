/*
 * Tests the dialog for marking tasks by hand and the SKU drawer together on one real board, with
 * the app bridge replaced by a stub. The stub records each command in `sent` and leaves its reply
 * open until the test settles it, so a test can look at the page while a command is under way and
 * choose the order of the replies. Toasts are recorded as text instead of being shown. The setup
 * before each test builds all of this anew, and the teardown settles whatever is still open.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import type { ProductTaskRow } from '../../contract/task-phases.ts';
import type { ListingTaskRow } from '../../contract/tasks.ts';
import { createTaskBoard, type TaskBoard } from './board/index.ts';
import { TaskStatusDialog } from './manual-mark-dialog.tsx';
import { TaskSkuDetailsDrawer } from './sku-drawer.tsx';
import { BoardContext } from './use-board.ts';

let root: Root;
let board: TaskBoard;
let sent: { type: string; payload: unknown; reply: PromiseWithResolvers<unknown> }[];
let toasts: string[];

const product = (record_id: string, ...stores: string[]): ProductTaskRow => {
  const items = stores.map(
    store =>
      ({
        record_id,
        store_record_id: store,
        task_key: `${record_id}:${store}`,
        status: '发布失败',
        商品标题: `商品${record_id}`,
        店铺后台名称: `店铺${store}`,
      }) as ListingTaskRow,
  );
  // The row carries the fields of its first task as well as the whole list, as the board's product
  // rows do.
  return { ...(items[0] as ListingTaskRow), items };
};

beforeEach(async () => {
  [sent, toasts] = [[], []];
  // Each toast is kept with its kind in front, as in "info …", so one pattern can check the kind,
  // the text and the order.
  for (const kind of ['info', 'error'] as const)
    mock.method(message, kind, (text: string) => void toasts.push(`${kind} ${text}`));
  const invoke = (type: string, payload: unknown) => {
    const reply = Promise.withResolvers<unknown>();
    sent.push({ type, payload, reply });
    return reply.promise;
  };
  Object.assign(window, { listingApp: { invoke } });
  board = createTaskBoard({ ask: async () => true, navigate: async () => true });
  root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () =>
    root.render(
      <BoardContext value={board}>
        <TaskStatusDialog />
        <TaskSkuDetailsDrawer />
      </BoardContext>,
    ),
  );
});

afterEach(async () => {
  // Unmounting comes first, so the late replies no longer reach a page on show; they only end
  // promises that would otherwise stay pending.
  await act(async () => {
    root.unmount();
    for (const { reply } of sent) reply.resolve([]);
  });
  // Gives message.info and message.error back their own code, since the next test replaces them
  // again.
  mock.reset();
});

const mark = (...statusRows: ProductTaskRow[]) => act(async () => board.change({ statusRows }));
const button = (label: string) =>
  [...document.querySelectorAll('button')].find(each =>
    each.textContent?.startsWith(label),
  ) as HTMLButtonElement;
const click = (element: HTMLElement | null | undefined) => act(async () => element?.click());
const choice = (label: string) =>
  [...document.querySelectorAll('label')].find(each => each.textContent === label)?.querySelector('input');
const ticks = () => [...document.querySelectorAll<HTMLInputElement>('.ant-table-wrapper [type=checkbox]')];
const answer = (type: string, reply: unknown) =>
  act(async () => {
    // Takes the command out of the list, so a second answer of the same type goes to the next one
    // sent.
    const [command] = sent.splice(
      sent.findIndex(each => each.type === type),
      1,
    );
    if (reply instanceof Error) command?.reply.reject(reply);
    else command?.reply.resolve(reply);
  });

test('the one task of a product is marked at once; a failure keeps the dialog and hides secrets', async () => {
  // A single listed task is ticked from the start, which is why the mark can be sent without
  // choosing anything.
  await mark(product('r1', 's1'));
  await click(button('标记为已取消'));
  assert.deepEqual(sent[0]?.payload, { task_keys: ['r1:s1'], status: '已取消', note: '' });
  // The reply is still open here. Neither the button nor the cross may close the dialog before the
  // outcome is known.
  await click(button('关闭'));
  await click(document.querySelector<HTMLElement>('.ant-modal-close'));
  assert.notEqual(board.state().statusRows, null);

  // The message carries a token on purpose: the alert has to keep the readable part and drop the
  // rest.
  await answer('tasks.manual_status', new Error('写入失败 token=abcdef123456'));
  const alert = document.querySelector('.ant-alert-error')?.textContent ?? '';
  assert.match(alert, /写入失败/);
  assert.doesNotMatch(alert, /abcdef/);
  await click(button('关闭'));
  assert.equal(board.state().statusRows, null);
});

test('all listed tasks are marked in one go; a list that fails to reload does not ask for the mark again', async () => {
  // Of r1, only s1 and s2 are in the chosen stores. The task of r2 is listed although s4 isn't
  // chosen, because it is that product's only one. That makes three rows.
  await act(async () => board.change({ chosenStoreIds: ['s1', 's2'] }));
  await mark(product('r1', 's1', 's2', 's3'), product('r2', 's4'));
  assert.equal(button('标记为已完成').disabled, true);
  await click(choice('全部列出的店铺任务'));
  assert.deepEqual(
    ticks().map(tick => tick.checked),
    [true, true, true],
  );
  // The second row is r1:s2. Unticking it leaves r1:s1 and r2:s4, and the scope must fall back
  // from all to chosen.
  await click(ticks()[1]);
  assert.equal(choice('选择具体店铺')?.checked, true);
  await click(button('标记为已完成'));
  const chosen = { task_keys: ['r1:s1', 'r2:s4'], status: '已完成（人工标记）', note: '' };
  assert.deepEqual(sent[0]?.payload, chosen);

  // The mark succeeds and the reload after it fails. The dialog closes all the same, and the error
  // toast says that the status is saved.
  await answer('tasks.manual_status', { running: true });
  await answer('tasks.list', new Error('读取失败'));
  assert.equal(board.state().statusRows, null);
  assert.match(toasts.join('\n'), /^info .*正在执行.*\nerror 状态已保存，.*读取失败$/);
});

test('what still waits for a person comes first', async () => {
  await act(async () => board.change({ chosenStoreIds: ['s1', 's2'] }));
  const { items, ...row } = product('r1', 's1', 's2');
  const [first, second] = items as [ListingTaskRow, ListingTaskRow];
  // Both tasks start as failed. Making the first one published settles it, so it has to move
  // behind the second.
  await mark({ ...row, items: [{ ...first, status: '已发布' }, second] });
  const listed = [...document.querySelectorAll<HTMLElement>('.ant-modal [data-row-key]')];
  assert.deepEqual(
    listed.map(({ dataset }) => dataset.rowKey),
    ['r1:s2', 'r1:s1'],
  );
});

test('without a store to go by nothing can be marked', async () => {
  // With two tasks and no chosen store, neither becomes a candidate.
  await mark(product('r1', 's1', 's2'));
  assert.match(document.body.textContent ?? '', /尚未确定目标店铺，请先在列表中选择本次店铺范围。/);
  assert.equal(button('标记为已取消').disabled, true);
});

test('the SKUs on show are those of the product that was opened last', async () => {
  const drawer = () => document.querySelector('.ant-drawer-body')?.textContent ?? '';
  const sku = {
    id: '1',
    code: 'A1',
    source_text: '白',
    wording: '奶白色',
    price: 19.9,
    stock: null,
    shared: false,
  };
  await act(async () => board.change({ skuRecordId: 'r1' }));
  await act(async () => board.change({ skuRecordId: 'r2' }));
  // The replies arrive in reverse order: r2, the product on show, is answered before r1. The late
  // reply must not replace what the drawer shows.
  const [first, second] = sent;
  await act(async () => second?.reply.resolve({ title: '马克杯', skus: [sku] }));
  await act(async () => first?.reply.resolve({ title: '置物架', skus: [] }));
  assert.match(drawer(), /马克杯共 1 个SKU.*奶白色19\.90 元—部分店铺另有价格或库存/);

  // A failed read shows its message together with a button to read again.
  await act(async () => board.change({ skuRecordId: 'r3' }));
  await act(async () => sent[2]?.reply.reject(new Error('任务不存在')));
  assert.match(drawer(), /任务不存在重新读取/);
});
