/*
 * Drives the start logic through a complete task board whose commands are faked: `invoke` on
 * `window.listingApp` notes each command in `sent`, waits for `watch`, and takes the answer from
 * `answers`. A hand-off outlasts the board that took it, so opening a second board plays the
 * seller's next visit. Tests steer by replacing `run`, `watch` and `live`, which `beforeEach`
 * resets, and pause a few milliseconds while the promises settle. Replaced entries of `answers`
 * aren't reset there, so a test that changes one has to put it back.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { message } from 'antd';
import { localDay } from '../../../contract/days.ts';
import { testDraft } from '../../../contract/listings/test-draft.ts';
import type { TaskExecutionStatus } from '../../../contract/tasks.ts';
import { type HandoffState, readLatestTaskHandoff, writeTaskHandoff } from '../../kit/task-handoff.ts';
import { type BoardServices, createTaskBoard, type TaskBoard } from '../board/index.ts';

/**
 * A hand-off starts by itself only on its own day, and the board works out that day from the
 * clock. So the draft needs the real date, not a fixed one.
 */
const today = localDay(new Date());
const draft = testDraft({
  state: 'ready',
  steps: { product: { id: 'rec1' } },
  form: { store_ids: ['s1'], publish_date: today },
});
/**
 * Product and store have to match the draft: a hand-off is blocked when the tasks of its day don't
 * cover all its stores.
 */
const row = { task_key: 'rec1:s1', record_id: 'rec1', store_record_id: 's1', status: '待上架' };

/** What was sent, in its order. */
let sent: string[];
/** The pages that were opened. */
let opened: string[];
/**
 * What `tasks.status` answers. An entry counts for a start only when it carries the id of that
 * start.
 */
let live: Partial<TaskExecutionStatus>[];
/** Called for everything that is sent, before its answer comes. */
let watch: (type: string) => unknown;
let run: (id: string) => unknown;
/** Of the latest start. */
let lastId: string;

/**
 * Functions rather than values, so that each call sees what `live` and `run` are at that moment.
 */
const answers: Record<string, (payload: { start_request_id: string }) => unknown> = {
  'tasks.sync': () => ({ stores: [], store_options: [{ record_id: 's1' }] }),
  'tasks.list': () => [row],
  'builder.get': () => draft,
  'builder.list': () => [],
  'tasks.status': () => live,
  'tasks.prechecks': () => ({}),
  'tasks.schedule.list': () => [],
  'tasks.precheck': () => ({
    ok: true,
    results: [{ task_key: 'rec1:s1', ok: true, warnings: [] }],
    warnings: [],
  }),
  'tasks.run': ({ start_request_id }) => {
    // A start from the dialog gets a random id. Tests need it to make up executions that belong to
    // this start.
    lastId = start_request_id;
    return run(start_request_id);
  },
};
/**
 * The command is noted before `watch` runs, so `watch` already finds it counted in `sent`. The
 * answer waits until `watch` is done, which lets a test close the page or hold a command back in
 * between. A command that isn't in the table is answered with undefined.
 */
async function invoke(type: string, payload: { start_request_id: string }) {
  sent.push(type);
  await watch(type);
  return answers[type]?.(payload);
}
Object.assign(window, { listingApp: { invoke } });

const services: BoardServices = {
  // Declines each question, so a start that needs an approval ends here without one.
  ask: async () => false,
  // `push` returns the new length, which is at least 1, so navigating succeeds each time.
  navigate: async page => opened.push(page) > 0,
};

const runs = () => sent.filter(type => type === 'tasks.run').length;
const stateOf = (): HandoffState | undefined => readLatestTaskHandoff()?.state;

function open(): [TaskBoard, () => void] {
  const board = createTaskBoard(services);
  return [board, board.open()];
}

// Keeps messages from being rendered. Tests that listen to them lay their own mock over this one
// with `t.mock`, which ends with the test.
for (const kind of ['success', 'info', 'error', 'warning'] as const) mock.method(message, kind, () => {});

beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
  sent = [];
  opened = [];
  live = [];
  watch = () => {};
  // The id has to be echoed: an answer with another id doesn't confirm the start.
  run = start_request_id => ({ start_request_id, run_started: true, results: [{ ok: true }] });
});

test('a page that is closed at any moment starts a product once or not at all, and no later page starts it', async () => {
  writeTaskHandoff(draft);
  const [, closeFirst] = open();
  await pause(5);
  closeFirst();
  // The undisturbed visit gives the number of commands. Each of them then serves once as the
  // moment of closing.
  const commands = sent.length;
  assert.equal(runs(), 1);
  assert.equal(stateOf(), 'started');

  for (let moment = 1; moment <= commands; moment += 1) {
    sent = [];
    writeTaskHandoff(draft);
    let close = () => {};
    let sentByThen = 0;
    watch = async () => {
      if (sent.length !== moment) return;
      sentByThen = runs();
      // The first command may be sent while `open()` is still running, when `close` is still the
      // empty function. Waiting one turn lets the real one be assigned first.
      await null;
      close();
    };
    [, close] = open();
    await pause(5);
    const before = runs();
    // Nothing more may be sent after the closing. A start that was the very command at this moment
    // is included in `sentByThen`.
    assert.equal(before, sentByThen, `closed at ${moment}`);
    watch = () => {};
    const [, closeLater] = open();
    await pause(5);
    closeLater();
    assert.equal(runs(), before, `closed at ${moment}`);
    // Closed before the start was sent, the hand-off is cancelled and the later visit leaves it
    // alone. Closed afterwards, the answer still arrives and settles it as started.
    assert.equal(stateOf(), before === 0 ? 'cancelled' : 'started', `closed at ${moment}`);
  }
});

test('a start whose answer is lost is sent once, and believed as soon as its tasks are seen', async () => {
  writeTaskHandoff(draft);
  // A rejected command doesn't tell whether the tasks were started, so the state becomes
  // `uncertain` and nothing is sent again.
  run = () => Promise.reject(new Error('助手服务退出(代码 3)'));
  const [first, closeFirst] = open();
  await pause(5);
  assert.equal(stateOf(), 'uncertain');
  assert.match(first.state().handoffNotice, /不会自动重试/);
  closeFirst();

  const [second, closeSecond] = open();
  // The second board never sent this start. It knows it only by the id in the stored hand-off,
  // which the execution has to carry.
  live = [{ task_key: 'rec1:s1', start_request_id: readLatestTaskHandoff()?.request_id, run_started: true }];
  await second.reloadLiveStatus();
  assert.equal(stateOf(), 'started');
  assert.equal(runs(), 1);
  closeSecond();
});

test('a start whose answer never comes ends when its tasks have ended, or when none of them was seen', async t => {
  // Only `setInterval` is faked, for the check that runs every 60 seconds while an answer is
  // awaited. `pause` uses `setTimeout` and goes on in real time.
  t.mock.timers.enable({ apis: ['setInterval'] });
  run = () => new Promise(() => {});
  const [board, close] = open();
  const startAgain = async () => {
    board.change({ pendingStart: { taskKeys: ['rec1:s1'], storeIds: ['s1'], publishDate: today, tasks: 1 } });
    // Not awaited: the promise stays open until the start ends, and here no answer ends it.
    void board.startTasks();
    await pause(5);
    assert.equal(board.state().startInFlight, true);
  };
  await startAgain();
  // A final status without `execution_live` means that the task has ended. As it is the only one
  // of this start, the start is over without its answer.
  live = [{ task_key: 'rec1:s1', start_request_id: lastId, run_started: true, status: '已发布' }];
  await board.reloadLiveStatus();
  assert.equal(board.state().startInFlight, false);
  assert.equal(board.state().startError, '');

  // The answer is lost while the tasks are running.
  live = [];
  const lost = Promise.withResolvers<never>();
  run = () => lost.promise;
  await startAgain();
  const task = { task_key: 'rec1:s1', start_request_id: lastId, run_started: true };
  live = [{ ...task, execution_live: true }];
  await board.reloadLiveStatus();
  // The tasks were seen running before the answer failed. So the failure doesn't end the start,
  // which goes on until the executions show the end.
  lost.reject(new Error('助手服务退出(代码 3)'));
  await pause(5);
  assert.equal(board.state().startInFlight, true);
  live = [{ ...task, status: '发布失败' }];
  await board.reloadLiveStatus();
  assert.equal(board.state().startInFlight, false);

  run = () => new Promise(() => {});
  await startAgain();
  // Plays a seller who closes the dialog while the answer is awaited.
  board.change({ pendingStart: null });
  // Exactly one round of the check. `live` still holds the entry of the previous start, whose id
  // differs, so no execution belongs to this one and it counts as not arrived.
  t.mock.timers.tick(60_000);
  await pause(5);
  assert.equal(board.state().startInFlight, false);
  assert.match(board.state().startError, /任务可能已经启动/);
  assert.ok(board.state().pendingStart, 'the dialog opens again with the reason');
  close();
});

test('whoever was told that a start has failed hears when its tasks run after all, and how they end', async t => {
  const told: unknown[] = [];
  for (const kind of ['success', 'info', 'warning'] as const)
    t.mock.method(message, kind, (text: unknown) => told.push(text));
  const [board, close] = open();
  const task = () => ({ task_key: 'rec1:s1', start_request_id: lastId, run_started: true });
  const refused = async () => {
    live = [];
    // A refusal without the id of the start. It is shown as the error, yet the start stays open to
    // being seen running later.
    run = () => ({ error: '店铺未登录' });
    board.change({ pendingStart: { taskKeys: ['rec1:s1'], storeIds: ['s1'], publishDate: today, tasks: 1 } });
    await board.startTasks();
    assert.equal(board.state().startError, '店铺未登录');
    // The dialog shows the reason, so no message may repeat it.
    assert.deepEqual(told, []);
  };

  await refused();
  live = [{ ...task(), execution_live: true }];
  await board.reloadLiveStatus();
  assert.equal(board.state().pendingStart, null);
  // `splice(0)` empties the list, so the next check sees only what was told after this one.
  assert.match(String(told.splice(0)), /^任务已开始运行/);
  live = [{ ...task(), status: '已发布' }];
  await board.reloadLiveStatus();
  // Reading the same ending a second time must not tell it again.
  await board.reloadLiveStatus();
  assert.deepEqual(told.splice(0), ['已发布 1 条任务']);

  await refused();
  live = [{ ...task(), status: '发布失败' }];
  await board.reloadLiveStatus();
  // Seen for the first time when already over: only the ending is told, not that the tasks have
  // begun to run.
  assert.deepEqual(told, ['任务已结束：1 条失败']);
  close();
});

test('a page that was left does not bring back a doubt that is settled', async () => {
  writeTaskHandoff(draft);
  const answer = Promise.withResolvers<never>();
  run = () => answer.promise;
  const [, closeFirst] = open();
  await pause(5);
  closeFirst();
  // The first page still waits for its answer, so closing it changes nothing in the hand-off.
  assert.equal(stateOf(), 'starting');

  const [, closeSecond] = open();
  await pause(5);
  // The second visit finds a start that was sent, but no execution of it, and can only call it
  // uncertain.
  assert.equal(stateOf(), 'uncertain');
  closeSecond();
  live = [{ task_key: 'rec1:s1', start_request_id: lastId, run_started: true, execution_live: true }];
  const [, closeThird] = open();
  await pause(5);
  // The step of the first page fails only now, after the third visit has seen the tasks running.
  // This late failure must not overwrite `started`.
  answer.reject(new Error('助手服务退出(代码 3)'));
  await pause(5);
  assert.equal(stateOf(), 'started');
  closeThird();
});

test('the end of a start is told once, although the seller has left the page and come back', async t => {
  const told: unknown[] = [];
  t.mock.method(message, 'success', (text: unknown) => told.push(text));
  writeTaskHandoff(draft);
  const answer = Promise.withResolvers<object>();
  run = () => answer.promise;
  const [, closeFirst] = open();
  await pause(5);
  closeFirst();
  const [board, closeSecond] = open();
  await pause(5);
  live = [{ task_key: 'rec1:s1', start_request_id: lastId, run_started: true, status: '已发布' }];
  await board.reloadLiveStatus();
  // Now the first page learns of the same end, which the second has already told. Both share the
  // id of the start told last, so the first stays silent.
  answer.resolve({ start_request_id: lastId, run_started: true, results: [{ ok: true, status: '已发布' }] });
  await pause(5);
  assert.deepEqual(told, ['已发布 1 条任务']);
  closeSecond();
});

test('what is started while the last start is still being told goes its own way', async () => {
  const [board, close] = open();
  board.change({ pendingStart: { taskKeys: ['rec1:s1'], storeIds: ['s1'], publishDate: today, tasks: 1 } });
  const told = Promise.withResolvers<void>();
  // Holds back the reading of the executions that follows a failed start, so the first start is
  // still busy with its report.
  watch = type => (type === 'tasks.status' ? told.promise : undefined);
  run = () => Promise.reject(new Error('助手服务退出(代码 3)'));
  void board.startTasks();
  await pause(5);

  const answer = Promise.withResolvers<object>();
  run = () => answer.promise;
  // The failure has put `pendingStart` back and ended the start, so the same tasks can be sent
  // again under a new id.
  void board.startTasks();
  await pause(5);
  // The first start now finishes its report. It must return there and not go on with the steps of
  // the second, which is the current one by now.
  told.resolve();
  await pause(5);
  assert.equal(runs(), 2);
  answer.resolve({ start_request_id: lastId, run_started: true, results: [{ ok: true, status: '已发布' }] });
  close();
});

test('a product that is handed over again while the first hand-off is under way is started once', async () => {
  writeTaskHandoff(draft);
  const [, close] = open();
  // Replaces the stored hand-off while the first is being checked. A hand-off is sent only as long
  // as the stored one is still its own, so the first gives up and the next visit starts the
  // second.
  writeTaskHandoff(draft);
  await pause(5);
  assert.equal(runs(), 0);
  close();
  const [, closeNext] = open();
  await pause(5);
  assert.equal(runs(), 1);
  closeNext();
});

test('who does not approve the warnings of a product gets back to its listing, and nothing is started', async () => {
  writeTaskHandoff(draft);
  const usual = answers['tasks.precheck'] as () => object;
  const warned = { task_key: 'rec1:s1', ok: false, requires_confirmation: true, warnings: ['价格低于3元'] };
  answers['tasks.precheck'] = () => ({ ok: false, results: [warned], warnings: [] });
  const [board, close] = open();
  await pause(5);
  // Put back before the assertions, so that a failing one doesn't spoil the tests that follow.
  answers['tasks.precheck'] = usual;
  assert.equal(board.state().handoffNotice, '已返回修改，未启动任务。');
  assert.deepEqual([opened, localStorage.getItem('builder.selected')], [['builder'], draft.id]);
  assert.deepEqual([stateOf(), runs()], ['cancelled', 0]);
  close();
});

test('earlier checks are shown while a product is handed over, whose own check counts for more', async t => {
  writeTaskHandoff(draft);
  const earlier = Promise.withResolvers<object>();
  // Holds the earlier checks back until the hand-off has finished its own, the order in which they
  // could overwrite a newer result.
  t.mock.method(answers, 'tasks.prechecks', () => earlier.promise);
  const [board, close] = open();
  await pause(5);
  earlier.resolve({ 'rec1:s1': { ok: false }, 'rec2:s1': { ok: false } });
  await pause(1);
  const { precheckResults } = board.state();
  assert.deepEqual([precheckResults['rec1:s1']?.ok, precheckResults['rec2:s1']?.ok], [true, false]);
  close();
});

test('a product for another day is selected, and left to the seller', async () => {
  // 48 hours ahead is a later date even when the clocks change, where 24 hours might still fall on
  // today.
  const publish_date = localDay(new Date(Date.now() + 2 * 24 * 3600_000));
  writeTaskHandoff({ ...draft, form: { ...draft.form, publish_date } });
  answers['builder.get'] = () => ({ ...draft, form: { ...draft.form, publish_date } });
  // With a page size of 10, the product at index 10 stands on page floor(10 / 10) + 1 = 2, so the
  // list has to turn the page to show it.
  const others = Array.from({ length: 10 }, (_, index) => ({
    ...row,
    record_id: `o${index}`,
    task_key: `o${index}:s1`,
  }));
  answers['tasks.list'] = () => [...others, row];
  const [board, close] = open();
  await pause(5);
  answers['builder.get'] = () => draft;
  answers['tasks.list'] = () => [row];
  const { taskDate, startTaskKeys, handoffNotice, taskListBusy, pageRows } = board.state();
  assert.deepEqual(pageRows, ['rec1']);
  assert.deepEqual([taskDate, startTaskKeys, taskListBusy], [publish_date, ['rec1:s1'], false]);
  assert.match(handoffNotice, /请使用“定时启动”/);
  assert.deepEqual([stateOf(), sent.includes('tasks.precheck')], ['selection_only', false]);
  close();
});

test('the start dialog says when a store has the product already, as another listing', async t => {
  const [board, close] = open();
  const task = { ...row, 商品编码: 'SP-0001', 商品标题: '杯', 店铺编号: 'STORE01' };
  board.change({ taskRows: [task] as never, selectedRecordIds: ['rec1'], chosenStoreIds: ['s1'] });
  const usual = answers['builder.list'] as () => unknown;
  t.after(() => {
    answers['builder.list'] = usual;
  });
  // Another code with the same title, published in the store of the selected task: that makes it a
  // twin.
  answers['builder.list'] = () => [
    { code: 'SP-0002', title: '杯', publication: { published_in: ['STORE01'] } },
  ];
  await board.openStartDialog();
  assert.equal(board.state().pendingStart?.twins?.title, 'ST01 已经有这个商品');

  // What was found out about one selection says nothing about another.
  board.change({ pendingStart: null });
  // The selection changes while the twins are being looked up. The answer belongs to the old one,
  // so the dialog stays closed.
  const opening = board.openStartDialog();
  board.change({ selectedRecordIds: [] });
  await opening;
  assert.equal(board.state().pendingStart, null);
  close();
});

test('the start dialog sends once, however often it is pressed, and keeps what went wrong', async () => {
  const [board, close] = open();
  board.change({ taskRows: [row] as never, selectedRecordIds: ['rec1'], chosenStoreIds: ['s1'] });
  await board.openStartDialog();
  run = start_request_id => ({
    start_request_id,
    results: [{ ok: false, error: '店铺未登录' }],
  });
  // The first call marks the start as in flight before it waits for anything, so the second finds
  // it under way and does nothing.
  const pressed = [board.startTasks(), board.startTasks()];
  await board.openStartDialog();
  await Promise.all(pressed);
  assert.equal(runs(), 1);
  assert.equal(board.state().startError, '店铺未登录');
  assert.ok(board.state().pendingStart);

  // The only task is published already, so nothing is left to start and the dialog doesn't open.
  board.change({ taskRows: [{ ...row, status: '已发布' }] as never, pendingStart: null });
  await board.openStartDialog();
  assert.equal(board.state().pendingStart, null);
  close();
});
