/*
 * Drives the schedule card and the dialog together on a real board, with typed times and clicked
 * buttons, and looks at what is sent, what is told and what stays on screen. Replies are set per
 * command type, and an `Error` among them is thrown as a failure. Questions and toasts go into one
 * list, which also shows their order. The helpers wait for React and for busy buttons, so
 * assertions after a click see the settled page.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import type { ListingTaskRow, ScheduleState, TaskSchedule } from '../../../contract/tasks.ts';
import { typeInto } from '../../kit/test-typing.ts';
import { createTaskBoard, type TaskBoard } from '../board/index.ts';
import { BoardContext } from '../use-board.ts';
import { openScheduleDialog, ScheduleCard, ScheduleDialog } from './index.ts';
import { presetRunAt } from './run-time.ts';

/**
 * Far ahead, so that the real clock counts this day as neither past nor today.
 */
const DAY = '2099-03-02';
/**
 * One product in two stores, which makes two tasks.
 */
const TASKS = ['s1', 's2'].map(store => ({
  record_id: 'r1',
  store_record_id: store,
  task_key: `r1:${store}`,
  status: '待上架',
  店铺后台名称: store,
})) as ListingTaskRow[];

let root: Root;
let board: TaskBoard;
let sent: [type: string, payload: unknown][];
let toasts: string[];
/** The answers of the sidecar. A failure is thrown. */
let replies: Record<string, unknown>;
let agreed: boolean;

const plan = (id: string, state: ScheduleState, more: Partial<TaskSchedule> = {}): TaskSchedule => ({
  id,
  run_at: `${DAY}T09:00`,
  task_keys: [],
  product_codes: ['SP-0001'],
  stores: ['STORE12'],
  count: 2,
  state,
  error: '',
  started: 0,
  duplicate_token: '',
  ...more,
});

beforeEach(async () => {
  [sent, toasts, agreed] = [[], [], true];
  replies = { 'tasks.schedule.list': [] };
  for (const kind of ['success', 'info', 'warning', 'error'] as const)
    mock.method(message, kind, (text: string) => void toasts.push(text));
  const invoke = async (type: string, payload: unknown) => {
    // Answered without being recorded, so the tests can compare `sent` as a whole.
    if (type === 'builder.list') return [];
    sent.push([type, payload]);
    if (replies[type] instanceof Error) throw replies[type];
    return replies[type];
  };
  Object.assign(window, { listingApp: { invoke } });
  board = createTaskBoard({
    ask: async question => {
      // The text of a question counts as a toast here.
      toasts.push(question.content);
      return agreed;
    },
    navigate: async () => true,
  });
  root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () =>
    root.render(
      <BoardContext value={board}>
        <ScheduleCard />
        <ScheduleDialog />
      </BoardContext>,
    ),
  );
});

afterEach(async () => {
  // Unmounted while the mocks are still in place.
  await act(async () => root.unmount());
  mock.reset();
});

/**
 * The whole label must match. A row that doesn't exist gives undefined, as a missing button does.
 */
const button = (label: string, within: ParentNode | null = document) =>
  [...(within?.querySelectorAll('button') ?? [])].find(each => each.textContent === label);
const row = (id: string) => document.querySelector(`[data-row-key=${id}]`);
const settle = () => act(() => new Promise<void>(resolve => setTimeout(resolve, 5)));
/**
 * Waits at least once, then for as long as a button is loading, because a command and the reading
 * that follows it take several turns.
 */
async function click(element: HTMLElement | null | undefined): Promise<void> {
  await act(async () => element?.click());
  do await settle();
  while (document.querySelector('.ant-btn-loading'));
}
const show = (...taskSchedules: TaskSchedule[]) => {
  // The later reading must return the same plans, or a refresh would empty the table.
  replies['tasks.schedule.list'] = taskSchedules;
  return act(async () => board.change({ taskSchedules }));
};
const field = () => document.querySelector<HTMLInputElement>('#schedule-run-at');
/**
 * Leaves the field after typing, unlike the test that gives up with a half-typed time.
 */
async function enter(time: string): Promise<void> {
  await act(async () => field()?.focus());
  await typeInto(field() as HTMLInputElement, time);
  await act(async () => field()?.blur());
}
const select = () =>
  act(async () =>
    board.change({
      taskDate: DAY,
      taskRows: TASKS,
      selectedRecordIds: ['r1'],
      chosenStoreIds: ['s1', 's2'],
    }),
  );
const openDialog = () => act(async () => openScheduleDialog(board));

test('the time that is offered lies ahead, on the day itself', () => {
  // Ten minutes are added, then the time is rounded up to the half hour: 09:19:59 gives 09:29:59
  // and so 09:30, while 09:20:01 gives 09:30:01 and so 10:00. From 23:40 the result would be
  // midnight of the next day, so 23:59 is offered.
  const cases: [now: string, runAt: string][] = [
    ['2099-03-01T15:00:00', '2099-03-02T09:00'],
    ['2099-03-02T09:19:59', '2099-03-02T09:30'],
    ['2099-03-02T09:20:01', '2099-03-02T10:00'],
    ['2099-03-02T23:40:00', '2099-03-02T23:59'],
  ];
  for (const [now, runAt] of cases) assert.equal(presetRunAt(DAY, new Date(now)), runAt);
});

test('a plan is sent only for a time ahead on the day on show; a failure keeps the dialog', async () => {
  // Nothing is selected yet, so this only brings the first of the toasts compared below.
  await openDialog();
  assert.equal(field(), null);
  await select();
  await openDialog();
  assert.match(
    document.body.textContent ?? '',
    /已选择 1 个商品、2 家店铺，共 2 条任务，发布日期 2099-03-02。/,
  );
  for (const time of ['', '2099-03-03T09:00']) {
    await enter(time);
    await click(button('创建计划'));
  }
  // At 10:00 on the day itself, 09:59 has the right date but is past. Only `Date` is mocked,
  // because `settle` needs a working `setTimeout`.
  mock.timers.enable({ apis: ['Date'], now: new Date(`${DAY}T10:00`) });
  await enter(`${DAY}T09:59`);
  await click(button('创建计划'));
  // With the real clock back, the 09:59 still in the field lies ahead again and is accepted
  // further down.
  mock.timers.reset();
  assert.deepEqual(toasts, [
    '请先勾选任务并选择目标店铺',
    '请选择执行时间',
    '执行日期必须与当前加载的任务日期一致',
    '请选择将来的时间',
  ]);
  // None of the refused times reached the command.
  assert.deepEqual(sent, []);

  replies['tasks.schedule.create'] = new Error('请先选择任务');
  await click(button('创建计划'));
  // The failure leaves the time as entered; the field shows a space where the plan carries a T.
  assert.equal(field()?.value, `${DAY} 09:59`);
  assert.match(document.querySelector('.schedule-dialog')?.textContent ?? '', /请先选择任务/);
  replies['tasks.schedule.create'] = {};
  await click(button('创建计划'));
  assert.equal(field(), null);
  // Index 0 is the attempt that failed.
  assert.deepEqual(sent[1], [
    'tasks.schedule.create',
    { task_keys: ['r1:s1', 'r1:s2'], store_ids: ['s1', 's2'], run_at: `${DAY}T09:59` },
  ]);
  // Success empties the selection and ends with a new reading of the plans.
  assert.deepEqual([sent.at(-1)?.[0], board.state().selectedRecordIds], ['tasks.schedule.list', []]);
});

test('whoever gives up the plan owes no sound time for it', async () => {
  const cancel = {
    press: async () => {
      const back = button('返回');
      await act(async () => {
        // A real press also sends mousedown before the focus moves. The focus then leaves the
        // field while its text is incomplete.
        back?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, buttons: 1 }));
        back?.focus();
      });
      await click(back);
    },
    key: () =>
      act(async () => field()?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))),
  };
  for (const [way, giveUp] of Object.entries(cancel)) {
    await select();
    await openDialog();
    await act(async () => field()?.focus());
    // An unfinished time, which would be worth a complaint if the seller meant to keep it.
    await typeInto(field() as HTMLInputElement, '21:0');
    await giveUp();
    assert.equal(field(), null, way);
  }
  assert.deepEqual(toasts, []);
});

test('a plan says which of the tasks it leaves out', async () => {
  await select();
  const [first, second] = TASKS as [ListingTaskRow, ListingTaskRow];
  const manual_state = { status: '已取消', note: '', at: '' };
  // The second task is cancelled by hand but stays among the selected ones, so the message counts
  // one left out.
  await act(async () => board.change({ taskRows: [first, { ...second, manual_state }] }));
  await openDialog();
  replies['tasks.schedule.create'] = {};
  await click(button('创建计划'));
  assert.equal(toasts.at(-1), '定时上架计划已创建，不含 1 条已取消的任务');
});

test('products without an open task are never planned', async () => {
  await select();
  await openDialog();
  const published = TASKS.map(task => ({ ...task, status: '已发布' }));
  // The tasks are published while the dialog is open. Creating a plan looks at the board anew, so
  // it stops before sending.
  await act(async () => board.change({ taskRows: published }));
  await click(button('创建计划'));
  assert.equal(toasts.at(-1), '请先勾选任务并选择目标店铺');
  assert.deepEqual(sent, []);
});

test('only open plans are ticked and cancelled; a partly failed cancel tells what failed', async () => {
  await show(
    plan('a', '已计划'),
    plan('b', '已错过'),
    plan('c', '重复待确认'),
    plan('d', '失败', { error: '店铺未登录' }),
  );
  // The cells run together: ST122 is the store ST12 followed by the count 2.
  assert.match(row('a')?.textContent ?? '', /2099-03-02 09:00SP-0001ST122已计划0 条/);
  assert.match(row('d')?.textContent ?? '', /店铺未登录/);
  assert.equal(button('取消', row('b'))?.disabled, true);

  // Ticks a and c; b and d have ended.
  await click(button('全选当前页可取消计划'));
  replies['tasks.schedule.cancel'] = new Error('服务没有回应');
  await click(button('取消所选 2 项'));
  // After a thrown failure the two ticks are still there.
  assert.notEqual(button('取消所选 2 项'), undefined);
  // One of two fails: only its error is told, yet the cancel counts as done and the ticks go.
  replies['tasks.schedule.cancel'] = {
    results: [
      { ok: true, error: '' },
      { ok: false, error: '计划已结束' },
    ],
    schedules: [{ id: 'a', state: '已取消' }],
  };
  await click(button('取消所选 2 项'));
  assert.deepEqual(sent[1], ['tasks.schedule.cancel', { schedule_ids: ['a', 'c'] }]);
  assert.deepEqual(toasts, ['服务没有回应', '计划已结束']);
  assert.equal(button('取消所选 0 项')?.disabled, true);

  await click(button('取消', row('a')));
  // Two readings follow a cancel, the task states and the plans, so the cancel is third from the
  // end.
  assert.deepEqual(sent.at(-3), ['tasks.schedule.cancel', { schedule_ids: ['a'] }]);
});

test('another page of plans begins with nothing ticked', async () => {
  // Twelve plans make a page of ten and a page of two.
  await show(...Array.from({ length: 12 }, (_, index) => plan(`p${index}`, '已计划')));
  await click(button('全选当前页可取消计划'));
  assert.notEqual(button('取消所选 10 项'), undefined);
  await click(document.querySelector<HTMLElement>('.ant-pagination-item-2 a'));
  assert.notEqual(button('取消所选 0 项'), undefined);
  await click(button('全选当前页可取消计划'));
  assert.notEqual(button('取消所选 2 项'), undefined);
});

test('a product that is in the store already is published again only when the seller agrees', async () => {
  await show(plan('a', '重复待确认', { error: 'SP-0001已发布', duplicate_token: 'token-1' }));
  agreed = false;
  await click(button('确认重复上架'));
  // Declining sends nothing at all, not even a new reading.
  assert.deepEqual([sent, toasts], [[], ['SP-0001已发布']]);
  agreed = true;
  replies['tasks.schedule.confirm'] = new Error('商品的发布情况已变化');
  await click(button('确认重复上架'));
  // The confirmation is refused, and the states and plans are read again all the same.
  assert.deepEqual(sent, [
    ['tasks.schedule.confirm', { schedule_id: 'a', token: 'token-1' }],
    ['tasks.status', {}],
    ['tasks.schedule.list', {}],
  ]);
  assert.equal(toasts.at(-1), '商品的发布情况已变化');
});
