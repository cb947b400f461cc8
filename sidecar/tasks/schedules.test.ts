/*
 * Drives a started sidecar through its commands and checks what becomes of planned publish tasks.
 * planTasks seeds a database with one ready product, starts the program at 08:00 and plans the
 * product's two store tasks for 09:00. A test then moves the scripted clock with at, polls with
 * becomes until the schedule reaches a state, and counts the published runs per store. The script
 * and the database share one root directory, so reopen can end the program and start another on
 * the same records.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Draft } from '../../contract/listings/drafts.ts';
import {
  MARKED_CANCELLED,
  MARKED_DONE,
  type ScheduleState,
  type TaskSchedule,
} from '../../contract/tasks.ts';
import { openRecords } from '../database.ts';
import { saveDraft } from '../drafts/records.ts';
import { attributeFields } from '../drafts/required-attributes.ts';
import { FORM, STORES, TODAY } from '../drafts/test-draft.ts';
import { startSidecar, testRoot, writeScript } from '../test-process.ts';

/**
 * The part before the colon has to equal the product id in DRAFT's steps, or the requests would
 * name tasks that don't exist.
 */
const KEYS = STORES.map(store => `rec0001:${store}`);
const [FIRST, SECOND] = KEYS as [string, string];
/**
 * It has no publish_date, because the schedule takes the day from the first ten characters of
 * run_at. BY_HAND starts tasks directly and has to give the day itself.
 */
const REQUEST = { task_keys: KEYS, store_ids: STORES, run_at: `${TODAY}T09:00` };
const BY_HAND = { task_keys: [FIRST], store_ids: STORES, publish_date: TODAY };

const DRAFT: Draft = {
  id: 'b0001',
  code: 'SP-0001',
  revision: 1,
  state: 'ready',
  phase: 'ready',
  form: { ...FORM, attributes: attributeFields(undefined).map(({ name }) => ({ name, value: '其他' })) },
  assets: [
    { id: 'img0001', name: '1.png', category: 'main', file: 'main.png', sha256: '0'.repeat(64) },
    { id: 'img0002', name: '2.png', category: 'sku', file: 'sku.png', sha256: '1'.repeat(64) },
  ],
  steps: { product: { id: 'rec0001' } },
};

/** At 8:00, the seller plans two tasks for 9:00. */
async function planTasks(t: TestContext) {
  const root = testRoot();
  // The draft is written straight into the database and the connection closed before the sidecar
  // starts on the same root.
  const records = await openRecords(join(root, 'runtime/app.db'));
  saveDraft(records, DRAFT);
  records.close();
  const before = open(t, root, '08:00:00');
  await before.invoke('tasks.sync', { publish_date: TODAY });
  await before.invoke('tasks.schedule.create', REQUEST);
  return before;
}

function open(t: TestContext, root: string, time: string, step_ms = 1) {
  const at = (time: string, step_ms = 1) => writeScript(root, { now: `${TODAY}T${time}`, step_ms });
  // The clock has to be written before the start, because the program checks for due schedules by
  // it.
  at(time, step_ms);
  const sidecar = startSidecar(t, root);
  const latest = async () => (await sidecar.invoke('tasks.schedule.list'))[0] as TaskSchedule;
  return {
    ...sidecar,
    at,
    latest,
    // The old process ends first, so that two never work on one database. The steps are back at 1
    // ms afterwards, whatever the test had set.
    reopen: async (time: string) => {
      await sidecar.end();
      return open(t, root, time);
    },
    /** Waits until the first schedule in the list has this state. */
    async becomes(state: ScheduleState): Promise<TaskSchedule> {
      // Gives up after 100 pauses of 50 ms, about five seconds. The reads matter too: listing a
      // running schedule whose batch has ended is what saves its final state.
      for (let reads = 0; reads < 100; reads += 1) {
        const schedule = await latest();
        if (schedule.state === state) return schedule;
        await new Promise(resolve => setTimeout(resolve, 50));
      }
      assert.fail(`The schedule is ${(await latest()).state}, not ${state}.`);
    },
    /** How many times the product was published in each store. */
    published: async () => {
      // Counts runs instead of looking at the task's status, so a product published twice in a
      // store would show as 2.
      const runs = await sidecar.invoke('runs.list', { product_code: 'SP-0001', status: '已发布' });
      return ['ST01', 'ST02'].map(store => runs.filter(run => run.store === store).length);
    },
    planned: async () => {
      const statuses = await sidecar.invoke('tasks.status');
      return statuses.filter(status => status.state === '已计划').map(({ task_key }) => task_key);
    },
  };
}

test('planned tasks are published at their time, and only once', async t => {
  const sidecar = await planTasks(t);
  const { state, count, product_codes, stores } = await sidecar.latest();
  assert.deepEqual([state, count, product_codes, stores], ['已计划', 2, ['SP-0001'], ['ST01', 'ST02']]);
  assert.deepEqual(await sidecar.planned(), KEYS);

  sidecar.at('09:00:00');
  const done = await sidecar.becomes('已执行');
  // The error is empty only because the published results equal the schedule's count, here 2 of 2.
  assert.deepEqual([done.started, done.error], [2, '']);
  assert.deepEqual(await sidecar.planned(), []);
  const { results } = await sidecar.invoke('tasks.schedule.cancel', { schedule_ids: [done.id] });
  assert.deepEqual(results, [{ ok: false, error: `${TODAY} 09:00 的计划已结束，不能取消` }]);

  const next = await sidecar.reopen('09:01:00');
  assert.deepEqual(await next.latest(), done);
  assert.deepEqual(await next.published(), [1, 1]);
});

test('a schedule that could not run is refused', async t => {
  const { invoke } = await planTasks(t);
  // The first time equals the clock, and only a later one is accepted. The last case shares just
  // one task with the existing schedule and has another time, yet one shared task is enough for a
  // refusal.
  const cases = [
    { change: { run_at: `${TODAY}T08:00` }, message: '请选择将来的时间' },
    { change: { run_at: '2026-03-03T09:00' }, message: '任务列表有变化，请点“同步任务”，再选一次' },
    { change: { task_keys: [] }, message: '请先选择任务' },
    {
      change: { task_keys: [SECOND], run_at: `${TODAY}T09:05` },
      message: 'SP-0001在“小满厨房生活馆”已有定时计划，请先取消原计划',
    },
  ];
  for (const { change, message } of cases)
    await assert.rejects(invoke('tasks.schedule.create', { ...REQUEST, ...change }), { message });
  assert.equal((await invoke('tasks.schedule.list')).length, 1);
});

test('a schedule whose time passed while the program was closed runs up to ten minutes late', async t => {
  // The limit is inclusive: 600 seconds late still runs, 601 is missed.
  const cases = [
    { time: '09:10:00', state: '已执行', published: [1, 1] },
    { time: '09:10:01', state: '已错过', published: [0, 0] },
  ] as const;
  for (const { time, state, published } of cases) {
    const next = await (await planTasks(t)).reopen(time);
    await next.becomes(state);
    assert.deepEqual(await next.published(), published);
  }
});

test('a schedule leaves out tasks that the seller has started or marked before its time', async t => {
  const sidecar = await planTasks(t);
  await sidecar.invoke('tasks.run', BY_HAND);
  assert.deepEqual(await sidecar.planned(), [SECOND]);
  sidecar.at('09:00:00');
  // Of 2 tasks, 1 is left to start and none is live, so 2 - 1 - 0 = 1 counts as dealt with.
  assert.match((await sidecar.becomes('已执行')).error, /1 条任务已在计划时间前处理/);
  assert.deepEqual(await sidecar.published(), [1, 1]);

  const busy = await planTasks(t);
  // Steps of a minute keep the first task live when the schedule comes due. The run isn't awaited,
  // since its answer would take as long.
  busy.at('08:59:59', 60_000);
  void busy.invoke('tasks.run', BY_HAND).catch(() => {});
  assert.equal((await busy.latest()).error, '1 条任务正在执行，不会重复启动');
  busy.at('09:00:00');
  await busy.becomes('已执行');
  assert.deepEqual(await busy.published(), [0, 1]);

  const marked = await planTasks(t);
  await marked.invoke('tasks.manual_status', { task_keys: [FIRST], status: MARKED_DONE, note: '' });
  marked.at('09:00:00');
  await marked.becomes('已执行');
  assert.deepEqual(await marked.published(), [0, 1]);

  const other = await planTasks(t);
  await other.invoke('tasks.run', { ...BY_HAND, task_keys: KEYS });
  other.at('09:00:00');
  // With nothing left to start, the schedule ends as executed without a batch, so started stays 0.
  assert.deepEqual([(await other.becomes('已执行')).started, await other.published()], [0, [1, 1]]);
});

test('a schedule says that only the seller can continue a paused task', async t => {
  const cases = [
    { paused: [FIRST], state: '已执行', published: [0, 1] },
    { paused: KEYS, state: '失败', published: [0, 0] },
  ] as const;
  // With one task paused, the other still starts and the schedule counts as executed. With both
  // paused, nothing can start and it fails.
  for (const { paused, state, published } of cases) {
    const sidecar = await planTasks(t);
    sidecar.at('08:59:00', 60_000);
    void sidecar.invoke('tasks.run', { ...BY_HAND, task_keys: [...paused] }).catch(() => {});
    for (const task_key of paused) await sidecar.invoke('tasks.pause', { task_key });
    sidecar.at('09:00:00');
    const { error } = await sidecar.becomes(state);
    assert.match(error, new RegExp(`${paused.length} 条任务已暂停`));
    // Paused tasks are live, so they must not also be counted among those already dealt with.
    assert.doesNotMatch(error, /处理/);
    assert.deepEqual(await sidecar.published(), published);
  }
});

test('a product that a store may already have waits until the seller approves the duplicate', async t => {
  const sidecar = await planTasks(t);
  const { invoke } = sidecar;
  // The first schedule has to go, because its tasks can't be planned twice.
  await invoke('tasks.schedule.cancel', { schedule_ids: [(await sidecar.latest()).id] });
  await invoke('tasks.manual_status', { task_keys: [FIRST], status: MARKED_DONE, note: '' });
  // The new schedule must be younger than the mark. A mark at or after the schedule's creation
  // would drop the task silently instead of asking about a duplicate.
  sidecar.at('08:00:01');
  await invoke('tasks.schedule.create', REQUEST);
  sidecar.at('09:00:00');
  const { id: schedule_id, duplicate_token: token, error } = await sidecar.becomes('重复待确认');
  assert.match(error, /SP-0001在“暖屿家居旗舰店”可能已发布/);
  assert.deepEqual(await sidecar.published(), [0, 0]);

  // A wrong token leaves the schedule waiting, so the right one still works below.
  await assert.rejects(invoke('tasks.schedule.confirm', { schedule_id, token: 'earlier' }), {
    message: '商品的发布情况刚才有变化，请再确认一次',
  });
  await invoke('tasks.schedule.confirm', { schedule_id, token });
  await sidecar.becomes('已执行');
  assert.deepEqual(await sidecar.published(), [1, 1]);
  await assert.rejects(invoke('tasks.schedule.confirm', { schedule_id, token }));
});

test('a cancelled schedule never starts, and one that runs is stopped', async t => {
  const sidecar = await planTasks(t);
  const { id } = await sidecar.latest();
  const cancelled = await sidecar.invoke('tasks.schedule.cancel', { schedule_ids: [id, 'schedule0009'] });
  assert.deepEqual(cancelled, {
    results: [
      { ok: true, error: '' },
      { ok: false, error: '记录不存在' },
    ],
    schedules: [{ id, state: '已取消' }],
  });
  // Repeating the request gives the same answer, as after a double click.
  assert.deepEqual(
    await sidecar.invoke('tasks.schedule.cancel', { schedule_ids: [id, 'schedule0009'] }),
    cancelled,
  );
  assert.deepEqual(await sidecar.planned(), []);

  await sidecar.invoke('tasks.schedule.create', REQUEST);
  sidecar.at('09:00:00', 60_000);
  const running = await sidecar.becomes('执行中');
  const stopped = await sidecar.invoke('tasks.schedule.cancel', { schedule_ids: [running.id] });
  assert.deepEqual(stopped.schedules, [{ id: running.id, state: '已停止' }]);
  assert.ok((await sidecar.invoke('tasks.status')).every(({ execution_live }) => !execution_live));
  assert.deepEqual(await sidecar.published(), [0, 0]);
  // Both schedules have the same run_at. Ended ones are listed in reverse, so the one cancelled
  // first comes second.
  const [, first] = await sidecar.invoke('tasks.schedule.list');
  assert.equal(first?.state, '已取消');
});

test('tasks that the seller cancels before their time are left out', async t => {
  // When all tasks are cancelled, the start is refused and the schedule keeps the refusal's
  // message as its error.
  const cases = [
    { left: [SECOND], state: '已执行', published: [0, 1], error: /1 条任务已在计划时间前处理/ },
    { left: [], state: '失败', published: [0, 0], error: /之前已取消/ },
  ] as const;
  for (const { left, state, published, error } of cases) {
    const sidecar = await planTasks(t);
    const task_keys = KEYS.filter(key => !left.some(other => other === key));
    await sidecar.invoke('tasks.manual_status', { task_keys, status: MARKED_CANCELLED, note: '' });
    assert.deepEqual(await sidecar.planned(), left);
    sidecar.at('09:00:00');
    assert.match((await sidecar.becomes(state)).error, error);
    assert.deepEqual(await sidecar.published(), published);
  }
});

test('a schedule that was interrupted by the end of the program is not continued', async t => {
  const sidecar = await planTasks(t);
  sidecar.at('09:00:00', 60_000);
  await sidecar.becomes('执行中');
  const next = await sidecar.reopen('09:00:05');
  const { error } = await next.becomes('失败');
  assert.match(error, /中断过/);
  // Steps now take 1 ms, so a batch that was wrongly continued would have time to publish before
  // the count.
  await new Promise(resolve => setTimeout(resolve, 1200));
  assert.deepEqual(await next.published(), [0, 0]);
  assert.equal((await next.latest()).state, '失败');
});
