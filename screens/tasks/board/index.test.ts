import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { SETUP_REQUIRED_PHRASE } from '../../../contract/recognized-messages.ts';
import type { ListingTaskRow, TaskExecutionStatus } from '../../../contract/tasks.ts';
import { type BoardServices, createTaskBoard, dismissLastRun, type TaskBoard } from './index.ts';

type Answer = (payload: { publish_date: string }) => unknown;

const TODAY = '2026-03-07';
const LAST_RUN = `tasks.last-run:${TODAY}`;

/** What was sent, in its order. */
let sent: string[];
/** Answers that differ from the usual ones. */
let answers: Record<string, Answer>;
let rows: ListingTaskRow[];
let executions: TaskExecutionStatus[];
let focused: boolean;
let close: () => void;

const usual: Record<string, Answer> = {
  'tasks.list': () => rows,
  'tasks.status': () => executions,
  'tasks.prechecks': () => ({}),
  'tasks.schedule.list': () => [],
  'tasks.sync': () => ({ stores: [{ record_id: 's1' }, { record_id: 's2' }] }),
};

async function invoke(type: string, payload: { publish_date: string }) {
  sent.push(type);
  return structuredClone(await (answers[type] ?? usual[type])?.(payload));
}
Object.assign(window, { listingApp: { invoke } });

const services: BoardServices = { ask: async () => true, navigate: async () => true };

function task(record_id: string, store: string, changes: Partial<ListingTaskRow> = {}) {
  return {
    record_id,
    store_record_id: store,
    task_key: `${record_id}:${store}`,
    status: '待上架',
    商品编码: record_id,
    店铺后台名称: `店铺${store}`,
    completion_store_ids: ['s1', 's2'],
    ...changes,
  } as ListingTaskRow;
}

function execution(task_key: string, changes: Partial<TaskExecutionStatus> = {}) {
  return {
    task_key,
    state: '运行中',
    execution_live: true,
    publish_date: TODAY,
    batch_id: 'b1',
    batch_label: '批次',
    ...changes,
  } as TaskExecutionStatus;
}

const ENDED = { execution_live: false, batch_finished_at: `${TODAY}T09:05:00Z` };

const times = (type: string) => sent.filter(command => command === type).length;
const never = () => new Promise(() => {});

/** Lets these seconds pass, and waits until everything that follows is done. */
async function pass(seconds = 0): Promise<void> {
  for (let second = 0; second <= seconds; second += 1) {
    if (second > 0) mock.timers.tick(1000);
    for (let turn = 0; turn < 20; turn += 1) await Promise.resolve();
  }
}

async function open(): Promise<TaskBoard> {
  const board = createTaskBoard(services);
  close = board.open();
  await pass();
  return board;
}

function setFocus(focus: boolean): void {
  focused = focus;
  window.dispatchEvent(new Event(focus ? 'focus' : 'blur'));
}

beforeEach(() => {
  mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'], now: new Date(`${TODAY}T09:00:00`) });
  mock.method(document, 'hasFocus', () => focused);
  localStorage.clear();
  sessionStorage.clear();
  sent = [];
  answers = {};
  rows = ['r1', 'r2', 'r3'].flatMap(id => [task(id, 's1'), task(id, 's2')]);
  executions = [];
  focused = true;
});

afterEach(() => {
  close();
  mock.reset();
  mock.timers.reset();
});

test('opens with what the builder has left, for one visit', async () => {
  localStorage.setItem('publish.taskdate', '2026-03-01');
  localStorage.setItem('selected-task-keys', '["r1:s1","r1:s2","r2","gone"]');
  sessionStorage.setItem('builder.taskdate', '2026-03-09');
  sessionStorage.setItem('builder.targets', '["s2"]');
  const board = createTaskBoard(services);
  assert.equal(board.state().taskDate, '2026-03-09');
  assert.deepEqual(board.state().chosenStoreIds, ['s2']);
  assert.deepEqual(board.state().selectedRecordIds, ['r1', 'r2', 'gone']);
  assert.equal(sessionStorage.length, 0);

  close = board.open();
  await pass();
  assert.deepEqual(board.state().selectedRecordIds, ['r1', 'r2']);
  assert.equal(localStorage.getItem('selected-task-keys'), '["r1","r2"]');
});

test('a day that is over is not opened again, a later one is', () => {
  for (const [left, opened] of [
    ['2026-03-06', TODAY],
    ['2026-03-08', '2026-03-08'],
  ] as const) {
    localStorage.setItem('publish.taskdate', left);
    assert.equal(createTaskBoard(services).state().taskDate, opened);
  }
});

test('what cannot be read in the storage opens today, with nothing selected', () => {
  for (const key of ['publish.taskdate', 'selected-task-keys', LAST_RUN]) localStorage.setItem(key, '{');
  sessionStorage.setItem('builder.targets', '{');
  const { taskDate, selectedRecordIds, chosenStoreIds, lastRun } = createTaskBoard(services).state();
  assert.deepEqual([taskDate, selectedRecordIds, chosenStoreIds, lastRun], [TODAY, [], [], null]);
});

test('reads only while the seller looks at the window, and at once when they come back', async () => {
  await open();
  assert.equal(times('tasks.list'), 1);
  await pass(10);
  assert.equal(times('tasks.list'), 3);
  assert.equal(times('tasks.status'), 3);

  setFocus(false);
  sent = [];
  await pass(60);
  assert.deepEqual(sent, []);
  setFocus(true);
  assert.deepEqual(sent.toSorted(), [
    'tasks.list',
    'tasks.open_days',
    'tasks.prechecks',
    'tasks.schedule.list',
    'tasks.status',
  ]);
});

test('follows a run every two seconds, a paused one with the tasks', async () => {
  executions = [execution('r1:s1')];
  await open();
  await pass(4);
  assert.equal(times('tasks.status'), 3);
  executions = [execution('r1:s1', { paused: true })];
  await pass(6);
  sent = [];
  await pass(10);
  assert.equal(times('tasks.status'), 2);
});

test('a product that was handed over has the tasks to itself until its start is sent', async () => {
  const board = await open();
  board.change({ autoStartPending: true });
  sent = [];
  await pass(10);
  assert.deepEqual(new Set(sent), new Set(['tasks.open_days', 'tasks.schedule.list']));
  board.change({ startInFlight: true });
  await pass(2);
  assert.equal(times('tasks.status'), 1);
});

test('nobody is told to wait for tasks that wait for the seller', async () => {
  const paused = execution('r1:s1', { state: '已暂停', paused: true });
  const cases: [other: Partial<TaskExecutionStatus>, reason: RegExp][] = [
    [{}, /请稍候/],
    [{ state: '失败', finished_at: `${TODAY}T09:01:00Z` }, /继续已暂停的任务/],
  ];
  const board = await open();
  for (const [other, reason] of cases) {
    executions = [paused, execution('r2:s1', other)];
    await pass(5);
    assert.match(board.state().startBlockedReason, reason);
  }
});

test('a slow answer is waited for, and a lost one given up', async () => {
  answers['tasks.list'] = never;
  await open();
  await pass(29);
  assert.equal(times('tasks.list'), 1);
  await pass(11);
  assert.equal(times('tasks.list'), 2);
});

test('a sidecar that does not know the earlier days holds nothing back, and is seldom asked again', async () => {
  answers['tasks.open_days'] = () => Promise.reject(new Error('未知命令'));
  const board = await open();
  await pass(50);
  const { openDays, taskRows, taskReadFailure } = board.state();
  assert.deepEqual([openDays, taskRows?.length, taskReadFailure], [[], 6, '']);
  assert.equal(times('tasks.open_days'), 1);

  const days = [{ publish_date: '2026-03-06', waiting: 1, failed: 0, uncertain: 0 }];
  answers = { 'tasks.open_days': () => days };
  await pass(10);
  assert.deepEqual(board.state().openDays, days);

  const unusable = [null, {}, { publish_date: '2026-03-05' }, { ...days[0], publish_date: '2026-03-08' }];
  for (const answer of [null, {}, unusable]) {
    answers = { 'tasks.open_days': () => answer };
    await pass(5);
    assert.deepEqual(board.state().openDays, []);
  }
});

test('a day that ends while the page is open is no longer today', async () => {
  const board = await open();
  mock.timers.setTime(Date.parse(`${TODAY}T23:59:58`));
  await pass(6);
  const { taskDate, today } = board.state();
  assert.deepEqual([taskDate, today], [TODAY, '2026-03-08']);
});

test('each part says why it could not be read, until it was read or belongs to another day', async () => {
  const fails = () => Promise.reject(new Error('表格读取失败'));
  const failures = ({ state }: TaskBoard) => {
    const { taskReadFailure, liveReadFailure, scheduleReadFailure } = state();
    return [taskReadFailure, liveReadFailure, scheduleReadFailure].map(Boolean);
  };
  answers = { 'tasks.list': fails, 'tasks.schedule.list': fails };
  const board = await open();
  assert.deepEqual([failures(board), board.state().liveStatusRead], [[true, false, true], true]);
  answers = { 'tasks.status': fails };
  await board.retryReads();
  assert.deepEqual([failures(board), board.state().taskRows?.length], [[false, true, true], 6]);

  const slow = Promise.withResolvers();
  answers = { 'tasks.list': ({ publish_date }) => (publish_date === TODAY ? slow.promise : rows) };
  await pass(5);
  board.changeTaskDate('2026-03-08');
  slow.reject(new Error('表格读取失败'));
  await pass();
  assert.deepEqual(failures(board), [false, false, false]);
});

test('polls that bring nothing new are not heard; a changed task changes its product only', async () => {
  executions = [execution('r1:s1'), execution('r2:s1')];
  const board = await open();
  const before = board.state();
  let heard = 0;
  board.subscribe(() => {
    heard += 1;
  });
  await pass(20);
  assert.equal(heard, 0);

  executions = [execution('r1:s1'), execution('r2:s1', { stage: '上传图片' })];
  await pass(2);
  const { products, pageRows, storeOptions } = board.state();
  assert.equal(heard, 1);
  assert.notEqual(products.r2, before.products.r2);
  assert.equal(products.r1, before.products.r1);
  assert.equal(pageRows, before.pageRows);
  assert.equal(storeOptions, before.storeOptions);
});

test('after two quick changes of the date, the last one stands, whoever answers first', async () => {
  const board = await open();
  const slow = Promise.withResolvers<void>();
  answers['tasks.list'] = async ({ publish_date }) => {
    if (publish_date === '2026-03-08') await slow.promise;
    return [task(publish_date, 's1')];
  };
  board.change({ selectedRecordIds: ['r1'] });
  board.changeTaskDate('2026-03-08');
  board.changeTaskDate('2026-03-09');
  await pass();
  slow.resolve();
  await pass();
  assert.deepEqual(board.state().visibleRows, ['2026-03-09']);
  assert.deepEqual(board.state().selectedRecordIds, []);
  assert.equal(localStorage.getItem('publish.taskdate'), '2026-03-09');
});

test('tasks that were still being read do not appear under another date', async () => {
  const board = await open();
  const slow = Promise.withResolvers<ListingTaskRow[]>();
  answers['tasks.list'] = ({ publish_date }) => (publish_date === TODAY ? slow.promise : never());
  await pass(5);
  board.changeTaskDate('2026-03-08');
  slow.resolve(rows);
  await pass();
  assert.equal(board.state().taskRows, null);
});

test('a read from before an action does not undo what was read after it', async () => {
  const board = await open();
  const slow = Promise.withResolvers<ListingTaskRow[]>();
  answers['tasks.list'] = () => slow.promise;
  await pass(5);
  answers = {};
  const old = rows;
  rows = [task('r1', 's1', { status: '已取消' })];
  await board.reloadTasks();
  slow.resolve(old);
  await pass();
  assert.deepEqual(board.state().visibleRows, ['r1']);
});

test('only existing tasks are started that are not published; stores that have everything are no targets', async () => {
  rows = [task('r1', 's1', { status: '已发布' }), task('r1', 's2'), task('r2', 's1'), task('r2', 's3')];
  rows.push(task('r3', 's1'));
  const board = await open();
  board.change({ selectedRecordIds: ['r1', 'r2'], chosenStoreIds: ['s1', 's2', 'gone'] });
  assert.deepEqual(board.state().startTaskKeys, ['r1:s2', 'r2:s1']);
  assert.deepEqual(board.state().targetStoreIds, ['s1', 's2']);

  executions = [execution('r2:s1', { ...ENDED, status: '已发布' })];
  await board.reloadLiveStatus();
  assert.deepEqual(board.state().publishedStoreIds, ['s1']);
  assert.deepEqual(board.state().targetStoreIds, ['s2']);
  board.change({ selectedRecordIds: ['r3'] });
  assert.deepEqual(board.state().targetStoreIds, ['s1', 's2']);
});

test('the selection stays while its tasks run, and then keeps what is still shown', async () => {
  const board = await open();
  board.change({ selectedRecordIds: ['r1', 'r2'] });
  rows = [task('r2', 's1')];
  executions = [execution('r1:s1')];
  await board.reloadTasks();
  assert.deepEqual(board.state().selectedRecordIds, ['r1', 'r2']);
  executions = [];
  await board.reloadLiveStatus();
  assert.deepEqual(board.state().selectedRecordIds, ['r2']);
});

test('a page that is not there any more gives way to the last one', async () => {
  rows = Array.from({ length: 21 }, (_, index) => task(`r${index}`, 's1'));
  const board = await open();
  board.change({ currentPage: 3 });
  assert.deepEqual(board.state().pageRows, ['r20']);
  rows = rows.slice(0, 12);
  await board.reloadTasks();
  assert.deepEqual(board.state().pageRows, ['r10', 'r11']);
  board.applyTaskFilter({ taskQuery: 'R1' });
  assert.deepEqual(board.state().pageRows, ['r1', 'r10', 'r11']);
});

test('a sync asks for the missing connection, and brings the tasks once it stands', async () => {
  const board = await open();
  board.change({ selectedRecordIds: ['r1'], chosenStoreIds: ['s2', 's3'] });
  answers['tasks.sync'] = () => Promise.reject(new Error(`${SETUP_REQUIRED_PHRASE}（tasks）`));
  await board.syncTaskList();
  assert.equal(board.state().setupRequired, true);
  assert.deepEqual(board.state().selectedRecordIds, ['r1']);

  // The tables are on another server, and may need some time.
  const slow = Promise.withResolvers<void>();
  answers = { 'tasks.sync': payload => slow.promise.then(() => usual['tasks.sync']?.(payload)) };
  const syncing = board.syncTaskList();
  assert.equal(board.state().taskListBusy, true);
  await pass(100);
  slow.resolve();
  await syncing;
  const { setupRequired, taskListBusy, selectedRecordIds, targetStoreIds } = board.state();
  assert.deepEqual(
    [setupRequired, taskListBusy, selectedRecordIds, targetStoreIds],
    [false, false, [], ['s2']],
  );
});

test('keeps the result of a batch that ends, once, in place of one that cannot be read', async () => {
  localStorage.setItem(LAST_RUN, '{"batch_id":1}');
  executions = [execution('r1:s1'), execution('r2:s1'), execution('r3:s1')];
  const board = await open();
  const ended = [
    execution('r1:s1', { ...ENDED, state: '已完成', stage: '已发布', status: '已发布', error: '改价失败' }),
    execution('r2:s1', { ...ENDED, state: '失败', stage: '已提交上架' }),
    execution('r3:s1', { ...ENDED, state: '待确认', stage: '已提交上架' }),
  ];

  // The seller looks at another day now. There is no result for it.
  board.changeTaskDate('2026-03-08');
  await pass(5);
  assert.equal(board.state().lastRun, null);
  board.changeTaskDate(TODAY);
  executions = ended;
  await pass(5);
  const lastRun = {
    batch_id: 'b1',
    finished_at: ENDED.batch_finished_at,
    result: '1 成功 · 1 失败 · 1 待确认',
  };
  assert.deepEqual(board.state().lastRun, lastRun);
  assert.deepEqual(JSON.parse(localStorage.getItem(LAST_RUN) ?? ''), lastRun);

  dismissLastRun(board);
  await pass(5);
  assert.equal(board.state().lastRun, null);
  assert.equal(createTaskBoard(services).state().lastRun, null);
});
