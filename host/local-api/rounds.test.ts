/*
 * Tests how another program publishes links of a finished round, and when the seller is asked
 * first. Each test opens its own service and round. Requests go through `routeProgram`, as from a
 * local client, while `invoke` sets up data and acts beside that client. `ask` sends an action
 * with the revision of the task it is given, so each step must pass on the task that the step
 * before returned.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Payload } from '../../contract/commands/index.ts';
import type { PendingTask } from '../../contract/rounds/publishing.ts';
import { openRecords } from '../../sidecar/database.ts';
import { png } from '../../sidecar/drafts/test-draft.ts';
import { writeFinishedRound } from '../../sidecar/rounds/test-finished-round.ts';
import { sampleStores } from '../../sidecar/sample-stores.ts';
import { writeIn } from '../../sidecar/test-process.ts';
import { openService } from '../sop-api/test-service.ts';

const STORES = ['recstore01', 'recstore02'];
const LINKS = ['link-1', 'link-2'];
/**
 * Far enough ahead that a planned start doesn't come due during a test.
 */
const LATER = '2099-01-05T12:00:00.000Z';

/** Another program, and a finished round whose second store refuses everything. */
async function openRound(t: TestContext) {
  const service = await openService(t);
  const { root, routeProgram, imported, invoke, questions } = service;
  const [first, second, ...others] = sampleStores(new Date());
  // The refusal makes a run end with one success and one failure, which gives the retry something
  // to do.
  const stores = [first, { ...second, on_submission: 'refuse' }, ...others];
  writeIn(root, 'runtime/sidecar-fixtures/stores.json', stores);
  const { builder_id: id = '' } = await imported('product');
  const { revision, form } = await invoke('builder.get', { id });
  // Gives every SKU the price 45.5 in the second store. The question to the seller must then show
  // 45.50 there and 39.90 in the first store.
  const ofSecond = Object.fromEntries(form.skus?.map(sku => [sku.id, { price: 45.5 }]) ?? []);
  const store_overrides = { [String(second?.record_id)]: ofSecond };
  await invoke('builder.save', { id, revision, form: { ...form, store_overrides } });
  await invoke('builder.commit', { id });
  const { steps } = await invoke('builder.authorize', { id });
  // The round is written straight into the service's database, with the product that was just
  // authorized as its parent, so no images have to be generated for it.
  const records = await openRecords(join(root, 'runtime/app.db'));
  const plan_id = await writeFinishedRound(root, records, {
    parent_record_id: steps?.product?.id ?? '',
    store_record_ids: STORES,
    link_count: 2,
    photo: async shade => png(`image ${shade}`),
  });
  records.close();

  const send = (action: string, body: Payload = {}) =>
    routeProgram<PendingTask>('POST', 'multi-link', { action, ...body });
  return {
    ...service,
    send,
    // `content` is spread last, so a test can replace any of these defaults.
    create: (content: Payload = {}) =>
      send('v2_pending_create', {
        plan_id,
        participating_link_ids: LINKS,
        store_record_ids: STORES,
        mode: '立即',
        scheduled_at: null,
        ...content,
      }),
    read: ({ task_id }: PendingTask) => send('v2_pending_state', { task_id }),
    /** Sends a request for a task as the client has read it, and returns what the seller was asked. */
    async ask(action: string, { task_id, revision }: PendingTask, changes: Payload = {}) {
      // Drops what was asked before, so that `asked` holds only the questions of this request.
      questions.length = 0;
      const task = await send(action, { task_id, revision, ...changes });
      // `splice(0)` also empties the shared list, so a question that comes later stands out.
      return { task, asked: questions.splice(0) };
    },
  };
}

test('the seller confirms what another program starts now or later, and nothing else', async t => {
  const { create, read, ask, questions, script } = await openRound(t);
  const open = await create();
  // The task isn't planned before or after this change, so the seller isn't asked.
  const changed = await ask('v2_pending_update', open, { participating_link_ids: ['link-1'] });
  assert.deepEqual(changed.asked, []);
  const planned = await ask('v2_pending_update', changed.task, { mode: '定时', scheduled_at: LATER });
  // The question shows at most the first 30 characters here, so the expected title is cut to the
  // same length.
  const title = '第1款加厚陶瓷马克杯带盖勺大容量办公室家用早餐牛奶咖啡水杯子'.slice(0, 30);
  const parts = [
    {
      store_names: ['ST01 · 暖屿家居旗舰店（39.90 元）', 'ST02 · 小满厨房生活馆（45.50 元）'],
      links: [{ display_index: 1, title }],
    },
  ];
  assert.partialDeepStrictEqual(planned.asked, [{ scheduled_at: LATER, parts }]);
  assert.equal(planned.task.state, 'planned');

  // The plan is off again. That is asked, too, because the seller relies on it.
  const unplanned = await ask('v2_pending_update', planned.task, { mode: '立即', store_record_ids: STORES });
  assert.partialDeepStrictEqual(unplanned.asked, [{ scheduled_at: null, parts }]);
  assert.equal(unplanned.task.state, 'waiting');

  const scheduled_at = new Date(Date.now() + 60_000).toISOString();
  // Planned a second time, now for a start that the test lets happen.
  const { task, asked } = await ask('v2_pending_update', unplanned.task, { mode: '定时', scheduled_at });
  assert.partialDeepStrictEqual(asked, [{ scheduled_at, parts }]);
  // The clock is given the planned time, so the test needn't wait a minute for it.
  script({ now: scheduled_at });
  // Both states must be waited for, because a planned task is running before it ends.
  while (['planned', 'running'].includes((await read(task)).state)) await pause(20);
  const ended = await read(task);
  assert.deepEqual(
    ended.executions.map(({ state }) => state),
    ['success', 'failed'],
  );
  // Only the failed store may be asked about and tried again, not the one that succeeded.
  const again = await ask('v2_pending_retry', ended);
  assert.partialDeepStrictEqual(again.asked, [
    {
      scheduled_at: null,
      parts: [{ store_names: ['ST02 · 小满厨房生活馆（45.50 元）'], links: [{ display_index: 1 }] }],
    },
  ]);
  assert.equal(questions.length, 0);
});

test('nothing is started without consent, from old data, in the past, or when something changes meanwhile', async t => {
  const { create, read, ask, invoke, seller, questions } = await openRound(t);
  const task = await create();
  const { task_id, revision } = task;
  // Each of these must fail before the seller sees a question: an old revision, a time that is
  // past or missing, a link or store outside the round, and a retry with nothing failed.
  const cases: [action: string, changes: Payload, refusal: RegExp][] = [
    ['v2_pending_start', { revision: revision - 1 }, /版本已变化/],
    ['v2_pending_update', { mode: '定时', scheduled_at: '2020-01-01T00:00:00Z' }, /将来的时间/],
    ['v2_pending_update', { mode: '定时' }, /将来的时间/],
    [
      'v2_pending_update',
      { mode: '定时', scheduled_at: LATER, participating_link_ids: ['link-9'] },
      /所选链接有变化/,
    ],
    [
      'v2_pending_update',
      { mode: '定时', scheduled_at: LATER, store_record_ids: ['recstore05'] },
      /不在本轮生成范围内/,
    ],
    ['v2_pending_retry', {}, /没有失败的链接/],
  ];
  for (const [action, changes, refusal] of cases)
    await assert.rejects(ask(action, task, changes), refusal, action);
  assert.deepEqual(questions, []);

  seller.answer = async () => false;
  await assert.rejects(ask('v2_pending_start', task), { status: 403 });
  // They cancel it in the window, and then agree.
  seller.answer = async () => {
    await invoke('tasks.multi_link', { action: 'v2_task_cancel', task_id });
    return true;
  };
  await assert.rejects(ask('v2_pending_start', task), /已经启动或取消/);
  const left = await read(task);
  assert.deepEqual([left.state, left.executions], ['cancelled', []]);

  seller.answer = async () => true;
  // Needs a new task, because the first one is cancelled and can't be started.
  const started = await ask('v2_pending_start', await create());
  assert.partialDeepStrictEqual(started, { asked: [{ scheduled_at: null }], task: { state: 'running' } });
});

test('another program can do with rounds only what is listed', async t => {
  const { send, routeProgram } = await openRound(t);
  for (const action of ['v2_provider_result', 'v2_task_start', 'v2_clone_frozen'])
    await assert.rejects(send(action), { status: 400, message: /不支持的多链接操作/ });
  // The action itself is listed, but the body is an array and not an object.
  await assert.rejects(routeProgram('POST', 'multi-link', [{ action: 'v2_pending_list' }]), { status: 400 });
  // A listed action that needs consent also needs a task id, since requests take turns by task.
  await assert.rejects(send('v2_pending_start'), { status: 400, message: /任务编号/ });
});
