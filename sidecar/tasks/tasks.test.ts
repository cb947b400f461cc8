/*
 * Runs the task commands against a sidecar process with sample stores: checking, starting,
 * pausing, stopping, marking, removing and syncing. `withTasks` writes the stores, the draft and
 * the script into a test root, starts the sidecar and syncs, which creates one task for each of
 * the two stores. With a `step_ms` of 1 a run goes to its end by itself while the test awaits the
 * reply. With 0 the test moves it on through `readUntil`, so that it can act at a chosen stage.
 * Most expectations go by position: the first store's task comes first, the second store's after
 * it.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Draft, DraftSku } from '../../contract/listings/drafts.ts';
import { MARKED_CANCELLED, MARKED_DONE, type TaskExecutionStatus } from '../../contract/tasks.ts';
import { openRecords } from '../database.ts';
import { saveDraft } from '../drafts/records.ts';
import { attributeFields } from '../drafts/required-attributes.ts';
import { sampleStores } from '../sample-stores.ts';
import type { Store } from '../stores.ts';
import { startSidecar, testRoot, writeIn, writeScript } from '../test-process.ts';

const DAY = '2026-03-02';
const STORES = ['recstore01', 'recstore02'];
/**
 * A task key is the id of the product record and that of the store. The first half must match
 * `steps.product.id` of the draft below, or the sync would create other keys than the tests ask
 * for.
 */
const KEYS = STORES.map(store => `rec0001:${store}`);
const SELECTION = { task_keys: KEYS, store_ids: STORES, publish_date: DAY, product_code: 'SP-0001' };

/**
 * It is ready, dated and linked to a product record. Those are the conditions for the sync to give
 * it tasks. Tests spoil single fields of the form through `change`.
 */
const DRAFT: Draft = {
  id: 'b0001',
  code: 'SP-0001',
  revision: 3,
  state: 'ready',
  phase: 'ready',
  form: {
    title: '厨房置物架免打孔壁挂式多层收纳架',
    store_ids: STORES,
    publish_date: DAY,
    category1: '家居日用',
    category2: '收纳整理',
    category3: '收纳箱',
    spec1: '颜色分类',
    attributes: attributeFields(undefined).map(({ name }) => ({ name, value: '其他' })),
    skus: [{ id: 's1', code: 'A1', value1: '白色', value2: '', price: 19.9, stock: 50, image: 'a1' }],
  },
  assets: [{ id: 'a1', name: '1.png', category: 'main', file: 'a1.png', sha256: '0'.repeat(64) }],
  steps: { product: { id: 'rec0001' } },
  task_record: { 任务编号: 'T-0001', status: '待上架' },
};

/** A sidecar with one authorised draft and its tasks for two stores. */
async function withTasks(
  t: TestContext,
  step_ms: number,
  change: Partial<Draft['form']> = {},
  stores = sampleStores(new Date()),
) {
  const root = testRoot();
  // The stores and the draft are in place before the sidecar starts, and this connection to the
  // database is closed by then.
  writeIn(root, 'runtime/sidecar-fixtures/stores.json', stores);
  const records = await openRecords(join(root, 'runtime/app.db'));
  saveDraft(records, { ...DRAFT, form: { ...DRAFT.form, ...change } });
  records.close();
  writeScript(root, { step_ms });
  const sidecar = startSidecar(t, root);
  // Creates the tasks. The check of their order matters to the tests below, which pick tasks and
  // results by index.
  const { tasks } = await sidecar.invoke('tasks.sync', { publish_date: DAY, product_code: 'SP-0001' });
  assert.deepEqual(
    tasks.map(task => task.task_key),
    KEYS,
  );
  return { root, ...sidecar };
}

/** Reads the state until the condition is true. With `step_ms` 0, each read makes one step. */
async function readUntil(
  { invoke }: ReturnType<typeof startSidecar>,
  isThere: (statuses: TaskExecutionStatus[]) => boolean,
): Promise<TaskExecutionStatus[]> {
  // The limit turns a run that hangs or skips the wanted stage into a failed test, where an open
  // loop would never end.
  for (let reads = 0; reads < 20; reads += 1) {
    const statuses = await invoke('tasks.status');
    if (isThere(statuses)) return statuses;
  }
  assert.fail('The run never reached this state.');
}

test('a product is checked, published in its stores, and published again only after an approval', async t => {
  const { invoke, unsolicited } = await withTasks(t, 1);
  const checked = await invoke('tasks.validate', { ...SELECTION, approve_low_prices: true });
  assert.deepEqual([checked.ok, checked.validated], [true, KEYS]);

  const start = { ...SELECTION, start_request_id: 'start-1' };
  // Two requests with the same start id at the same moment share one run, and a later repeat gets
  // the same reply again. Without this, a request that is sent twice would publish twice.
  const [reply, joined] = await Promise.all([invoke('tasks.run', start), invoke('tasks.run', start)]);
  assert.deepEqual(joined, reply);
  assert.deepEqual(await invoke('tasks.run', start), reply);
  // A start id belongs to its selection. Using it again for fewer tasks is refused, since the
  // earlier reply wouldn't fit.
  await assert.rejects(invoke('tasks.run', { ...start, task_keys: KEYS.slice(1) }), {
    code: 'request_conflict',
  });
  assert.deepEqual([reply.run_started, reply.started], [true, 2]);
  for (const { run_id, ok, status, product_code, product_id } of reply.results) {
    assert.deepEqual([ok, status, product_code], [true, '已发布', 'SP-0001']);
    assert.match(product_id, /^\d{8,}$/);
    const run = await invoke('runs.get', { id: run_id });
    assert.deepEqual(
      [run?.product_code, run?.product_id, run?.stage, run?.status, run?.error],
      [product_code, product_id, '完成', '已发布', ''],
    );
  }

  // The sidecar sends these lines without being asked. Of the 12 for both tasks, 11 say that
  // something is live, and just the last says that nothing is.
  const events = unsolicited.map(line => JSON.parse(line));
  assert.equal(events.length, 12);
  assert.deepEqual(
    events.map(event => event.execution_live),
    [...Array(11).fill(true), false],
  );
  assert.deepEqual(
    [events[0].stage, events.at(-1).stage, events.at(-1).progress],
    ['打开店铺', '已发布', 100],
  );

  // A new start id makes this a new request, so the stored reply doesn't answer it. As the product
  // is published already, it starts nothing and asks for an approval.
  const again = await invoke('tasks.run', { ...SELECTION, start_request_id: 'start-2' });
  assert.deepEqual([again.duplicate_pending, again.started], [true, 0]);
  const { duplicate_token: duplicate_approval } = await invoke('tasks.validate', SELECTION);
  const second = await invoke('tasks.run', { ...SELECTION, duplicate_approval });
  // Two stores times two runs make four different product ids, so the approved run did publish
  // again.
  assert.equal(new Set([...reply.results, ...second.results].map(result => result.product_id)).size, 4);
  // The approval is used up by the run that it allowed. The same token a second time leads to the
  // question again.
  const third = await invoke('tasks.run', { ...SELECTION, duplicate_approval });
  assert.equal(third.duplicate_pending, true);
});

test('a product that waits or is in doubt stays known after its day, and its listing says the same', async t => {
  // The second store never answers.
  const [first, second, ...others] = sampleStores(new Date()) as [Store, Store, ...Store[]];
  const stores: Store[] = [first, { ...second, on_submission: 'never_answer' }, ...others];
  const { invoke } = await withTasks(t, 1, {}, stores);
  const open = (before: string) => invoke('tasks.open_days', { before });
  // The list and the single listing must tell the same about the publication, so each call
  // compares them before it returns one.
  const publication = async () => {
    const [listed] = await invoke('builder.list');
    const draft = await invoke('builder.get', { id: DRAFT.id });
    assert.deepEqual(listed?.publication, draft.publication);
    return draft.publication;
  };
  // `before` excludes the day itself: asked with the day of the tasks there is nothing, asked with
  // the next day they show up. The product counts once, although it waits in two stores.
  assert.deepEqual(await open(DAY), []);
  assert.deepEqual(await open('2026-03-03'), [{ publish_date: DAY, waiting: 1 }]);
  assert.deepEqual(await publication(), {
    phase: 'waiting',
    published_in: [],
    unclear_in: [],
    published_at: '',
    failed_in: [],
  });

  await invoke('tasks.run', SELECTION);
  // The first store has published and the second is in doubt. The day is then listed for the doubt
  // alone, and the listing names the stores apart.
  assert.deepEqual(await open('2026-03-03'), [{ publish_date: DAY, uncertain: 1 }]);
  const inDoubt = await publication();
  assert.deepEqual(
    [inDoubt?.phase, inDoubt?.published_in, inDoubt?.unclear_in],
    ['uncertain', ['ST01'], ['ST02']],
  );

  // The seller's word settles the doubt. The day is no longer open, the second store counts as
  // published, and `published_at` moves to a later time than that of the first store.
  await invoke('tasks.manual_status', { task_keys: KEYS.slice(1), status: MARKED_DONE, note: '' });
  assert.deepEqual(await open('2026-03-03'), []);
  const done = await publication();
  assert.deepEqual([done?.phase, done?.published_in], ['success', ['ST01', 'ST02']]);
  assert.ok((done?.published_at ?? '') > (inDoubt?.published_at ?? ''));
});

test('an approval of warnings counts only for the listing that was checked, and errors can never be approved', async t => {
  const { invoke } = await withTasks(t, 1, {
    skus: [{ id: 's1', code: 'A1', value1: '白色', value2: '', price: 1.5, stock: 50, image: 'a1' }],
  });
  // A price of 1.5 gives one warning. The check is then not ok, but not blocked either: an
  // approval can still let it pass.
  const first = await invoke('tasks.precheck', SELECTION);
  assert.deepEqual([first.ok, first.blocked, first.warnings.length], [false, false, 1]);
  const approve = (fingerprint: (own: string) => string) =>
    invoke('tasks.validate', {
      ...SELECTION,
      approve_low_prices: true,
      approval_fingerprints: Object.fromEntries(
        first.results.map(result => [result.task_key, fingerprint(result.fingerprint)]),
      ),
    });
  // The general approval of low prices is sent here too, and it isn't enough when the fingerprint
  // is that of something else. With the fingerprint from the first check, the warning is gone.
  assert.equal((await approve(() => 'of another listing')).ok, false);
  const approved = await approve(own => own);
  assert.deepEqual([approved.ok, approved.warnings], [true, []]);
  // The results of the latest check are kept and can be read again without another check.
  assert.deepEqual(Object.values(await invoke('tasks.prechecks')), approved.results);
});

test('a run of an incomplete listing fails, and its product stays known after its day', async t => {
  const { invoke } = await withTasks(t, 1, { title: '' });
  const { results } = await invoke('tasks.run', SELECTION);
  // Without a title both tasks end as failed, with an error and no product id, and the run still
  // replies normally.
  assert.deepEqual(
    results.map(result => [result.ok, result.status, result.product_id, result.error !== '']),
    Array(2).fill([false, '发布失败', '', true]),
  );
  const open = await invoke('tasks.open_days', { before: '2026-03-03' });
  assert.deepEqual(open, [{ publish_date: DAY, failed: 1 }]);
  const { publication } = await invoke('builder.get', { id: DRAFT.id });
  const reason = results[0]?.error;
  // Both stores fail for the same reason, so the error of the first result is expected for each of
  // them.
  assert.deepEqual(
    publication?.failed_in,
    ['ST01', 'ST02'].map(store => ({ store, reason })),
  );
});

test('a product that was created while one of its SKUs had no stock can still be published', async t => {
  const [sku] = DRAFT.form.skus ?? [];
  // The other SKU keeps its stock of 50. One that is sold out beside it must not stop the check in
  // either store.
  const soldOut = { ...sku, id: 's2', code: 'A2', value1: '黑色', stock: 0 } as DraftSku;
  const { invoke } = await withTasks(t, 1, { skus: [sku as DraftSku, soldOut] });
  assert.deepEqual((await invoke('tasks.validate', SELECTION)).validated, KEYS);
});

test('a store asks for a login, refuses a product, or never answers', async t => {
  // The third case has no login either, but also no `platform_identity`, and it is published. The
  // last two stop at the same stage with different results: a refusal is a failure, while silence
  // leaves open whether the store has the product.
  const cases: [store: Partial<Store>, stage: string, status: string, error: RegExp][] = [
    [{ logged_in: { platform_id: '1', platform_name: '别家店' } }, '打开店铺', '发布失败', /请先登录店铺/],
    [{ logged_in: null }, '打开店铺', '发布失败', /请先登录店铺/],
    [{ logged_in: null, platform_identity: null }, '完成', '已发布', /^$/],
    [{ on_submission: 'refuse' }, '提交上架', '发布失败', /店铺没有通过/],
    [{ on_submission: 'never_answer' }, '提交上架', '发布待确认', /店铺没有答复/],
  ];
  for (const [behaviour, stage, status, error] of cases) {
    const [first, ...others] = sampleStores(new Date());
    // Just the first store misbehaves. The second must publish in each case, which shows that
    // trouble in one store doesn't end the run for the other.
    const { invoke } = await withTasks(t, 1, {}, [{ ...first, ...behaviour } as Store, ...others]);
    const { results } = await invoke('tasks.run', SELECTION);
    const run = await invoke('runs.get', { id: results[0]?.run_id ?? '' });
    assert.deepEqual([run?.stage, results[0]?.status, results[1]?.status], [stage, status, '已发布']);
    assert.match(results[0]?.error ?? '', error);
  }
});

test('a store that asked for a login takes the product after a check', async t => {
  const [first, ...others] = sampleStores(new Date()) as [Store, ...Store[]];
  const { invoke } = await withTasks(t, 1, {}, [{ ...first, logged_in: null }, ...others]);
  const alone = { ...SELECTION, task_keys: KEYS.slice(0, 1) };
  const refused = await invoke('tasks.run', alone);
  const attempt = { record_id: first.record_id, attempt_id: 'a1' };
  let { status } = await invoke('stores.login_verify', { ...attempt, action: 'start' });
  // The login is confirmed in steps, so the check is repeated until it gives a final status.
  while (status === 'checking' || status === 'waiting')
    ({ status } = await invoke('stores.login_verify', { ...attempt, action: 'check' }));
  // The same request as before, and this time it publishes. After a plain failure no approval or
  // confirmation is needed.
  const { results } = await invoke('tasks.run', alone);
  assert.deepEqual(
    [refused.results[0]?.status, status, results[0]?.status],
    ['发布失败', 'verified', '已发布'],
  );
});

test('a run is paused, continued and stopped; a cancelled task starts again only after a confirmation', async t => {
  const sidecar = await withTasks(t, 0);
  const { invoke } = sidecar;
  const second = KEYS[1] as string;
  // Not awaited, because the reply comes only when both tasks have ended. The test acts on the run
  // in the meantime.
  const run = invoke('tasks.run', SELECTION);
  await readUntil(sidecar, ([, status]) => status?.stage === '上传图片');
  await invoke('tasks.pause', { task_key: second });
  // A pause takes effect after the current step. This read lets that step end, and the next one
  // shows the task as paused. It still counts as live.
  await invoke('tasks.status');
  const [, paused] = await invoke('tasks.status');
  assert.deepEqual([paused?.state, paused?.stage, paused?.execution_live], ['已暂停', '上传图片', true]);
  // Nobody else would remind the seller of it after midnight.
  const open = await invoke('tasks.open_days', { before: '2026-03-03' });
  assert.deepEqual(open, [{ publish_date: DAY, paused: 1 }]);
  await invoke('tasks.resume', { task_key: second });
  await readUntil(sidecar, ([, status]) => status?.stage === '保存草稿');
  // The first task is published by now, so the stop reaches the second one alone and the results
  // differ.
  await invoke('tasks.stop');
  assert.deepEqual(
    (await run).results.map(result => result.status),
    ['已发布', '已取消'],
  );

  const alone = { ...SELECTION, task_keys: [second] };
  // A cancelled task isn't started by a plain run. The reply asks for a confirmation, which
  // `tasks.restart` then brings.
  assert.equal((await invoke('tasks.run', alone)).confirmation_kind, 'restart');
  // Without any read of the state, the run still comes to its end.
  const { results } = await invoke('tasks.restart', { ...alone, restart_confirmed: true });
  assert.equal(results[0]?.status, '已发布');

  // The second confirmation doesn't repeat the approval of the first one.
  const { duplicate_token } = await invoke('tasks.run', alone);
  // Stopped right after its start, the task is now both published earlier and cancelled last. The
  // next start therefore has to get past two questions, one after the other: the duplicate first,
  // then the restart.
  const stopped = invoke('tasks.run', { ...alone, duplicate_approval: duplicate_token });
  await invoke('tasks.stop');
  assert.equal((await stopped).results[0]?.status, '已取消');
  const start = { ...alone, start_request_id: 'start-1' };
  const { duplicate_token: duplicate_approval } = await invoke('tasks.run', start);
  const asked = await invoke('tasks.run', { ...start, duplicate_approval });
  assert.equal(asked.confirmation_kind, 'restart');
  // No duplicate approval is sent here. The start id is the one under which it was given.
  const restarted = await invoke('tasks.restart', { ...start, restart_confirmed: true });
  assert.equal(restarted.results[0]?.status, '已发布');
});

test('a running task is not started a second time', async t => {
  // With a minute for a step, the first run is certainly still going when the second request
  // arrives.
  const { invoke } = await withTasks(t, 60_000);
  // Nobody waits for this run. The empty handler keeps a late rejection from failing the test.
  void invoke('tasks.run', SELECTION).catch(() => {});
  await assert.rejects(invoke('tasks.run', { ...SELECTION, start_request_id: 'start-2' }), {
    message: '所选任务中有正在执行或已暂停的，结束后才能再启动',
  });
});

test('of two runs at the same time, only the end of the last one reports that nothing is running', async t => {
  const sidecar = await withTasks(t, 0);
  // One run for each store, so there are two batches at once, unlike the single run with two tasks
  // further up.
  const runs = KEYS.map(key => sidecar.invoke('tasks.run', { ...SELECTION, task_keys: [key] }));
  await readUntil(sidecar, statuses => statuses.some(({ state }) => state === '已完成'));
  await Promise.all(runs);
  const live = sidecar.unsolicited.map(line => JSON.parse(line).execution_live);
  // The run that ends first must still report that something is live. If it spoke for itself
  // alone, a `false` would stand before the last place.
  assert.deepEqual(live, [...Array(11).fill(true), false]);
});

test('a product that a store may already have needs an approval until the store has taken one', async t => {
  const [first, ...others] = sampleStores(new Date()) as [Store, ...Store[]];
  const { invoke } = await withTasks(t, 1, {}, [{ ...first, on_submission: 'refuse' }, ...others]);
  const alone = { ...SELECTION, task_keys: KEYS.slice(0, 1) };
  // Nothing has been published from here yet. The mark alone is reason enough to ask before a run.
  await invoke('tasks.manual_status', { task_keys: alone.task_keys, status: MARKED_DONE, note: '' });
  const { duplicate_token: duplicate_approval } = await invoke('tasks.run', alone);
  const refused = await invoke('tasks.run', { ...alone, duplicate_approval });
  assert.equal(refused.results[0]?.status, '发布失败');
  // The refusal doesn't prove that the store lacks the product which the seller marked before. The
  // question comes back, and the used token doesn't count any longer.
  assert.equal((await invoke('tasks.run', alone)).duplicate_pending, true);
});

test('the other tasks run while one is paused, and it continues after the running one', async t => {
  const sidecar = await withTasks(t, 0);
  const { invoke } = sidecar;
  const task_key = KEYS[0] as string;
  const run = invoke('tasks.run', SELECTION);
  // The first task is paused in the middle of its work, and the second one gets its turn
  // meanwhile.
  await readUntil(sidecar, ([first]) => first?.stage === '填写资料');
  await invoke('tasks.pause', { task_key });
  await readUntil(sidecar, ([, second]) => second?.stage === '上传图片');
  await invoke('tasks.resume', { task_key });
  // After the resume, the first task queues behind the running one. It keeps its stage, so it is
  // waiting at 填写资料 and hasn't gone back to the beginning.
  const [waiting] = await readUntil(sidecar, ([, second]) => second?.state === '已完成');
  assert.deepEqual([waiting?.state, waiting?.stage], ['等待', '填写资料']);
  assert.deepEqual(
    (await run).results.map(result => result.status),
    ['已发布', '已发布'],
  );
});

test('a task that has ended can start again while another task of its batch is paused', async t => {
  const [first, ...others] = sampleStores(new Date()) as [Store, ...Store[]];
  const sidecar = await withTasks(t, 0, {}, [{ ...first, on_submission: 'refuse' }, ...others]);
  const { invoke } = sidecar;
  const [refused, paused] = KEYS as [string, string];
  const run = invoke('tasks.run', SELECTION);
  // It waits for its turn, so there is no step to end first.
  assert.deepEqual(await invoke('tasks.pause', { task_key: paused }), { note: '任务已暂停' });
  await readUntil(sidecar, ([status]) => status?.state === '失败');
  // The batch of the refused task is still open because of the paused one. That must not block a
  // new run of a task that has itself ended, nor may the new run wake the paused one.
  const again = await invoke('tasks.run', { ...SELECTION, task_keys: [refused] });
  assert.equal(again.results[0]?.status, '发布失败');
  assert.equal((await invoke('tasks.status'))[1]?.state, '已暂停');

  await invoke('tasks.resume', { task_key: paused });
  const { results } = await run;
  assert.deepEqual(
    results.map(result => result.status),
    ['发布失败', '已发布'],
  );
  // The first run replies with its own attempt, although the same task has been run again since. A
  // lookup of the latest attempt would give both replies the same run id.
  assert.notEqual(results[0]?.run_id, again.results[0]?.run_id);
});

test('a paused task that the seller marks as cancelled comes to its end', async t => {
  const sidecar = await withTasks(t, 0);
  const [first] = KEYS as [string];
  const run = sidecar.invoke('tasks.run', SELECTION);
  await readUntil(sidecar, ([status]) => status?.stage === '填写资料');
  await sidecar.invoke('tasks.pause', { task_key: first });
  await readUntil(sidecar, ([status]) => status?.state === '已暂停');
  // The mark ends the paused task as cancelled, and the other one goes on. If the task stayed
  // paused, the awaited run below would get no reply.
  await sidecar.invoke('tasks.manual_status', { task_keys: [first], status: MARKED_CANCELLED, note: '' });
  assert.deepEqual(
    (await run).results.map(result => result.status),
    ['已取消', '已发布'],
  );
});

test('a run that was interrupted by the end of the program is never continued by itself', async t => {
  // What counts is how far the first task had come. Before the submission it has surely failed.
  // During it the store may have the product, so the result stays in doubt and a new start has to
  // ask.
  const cases = [
    { stage: '填写资料', state: '失败', status: '发布失败', asks: false },
    { stage: '提交上架', state: '待确认', status: '发布待确认', asks: true },
  ];
  for (const { stage, state, status, asks } of cases) {
    const before = await withTasks(t, 0);
    const start = { ...SELECTION, start_request_id: 'start-1' };
    before.invoke('tasks.run', start);
    await readUntil(before, ([first]) => first?.stage === stage);
    // The new rule makes the next ping end the process in the middle of the run. The test waits
    // for the exit before it starts another sidecar on the same root.
    writeScript(before.root, { step_ms: 0, rules: [{ type: 'system.ping', do: 'exit' }] });
    before.invoke('system.ping');
    await before.exited;

    writeScript(before.root, { step_ms: 1 });
    const { invoke } = startSidecar(t, before.root);
    const statuses = await invoke('tasks.status');
    // Reading the state moves nothing on after the restart: neither task is live. The second one
    // had not had its turn, so it is failed in both cases.
    assert.deepEqual(
      statuses.map(each => [each.state, each.execution_live, each.error !== '']),
      [
        [state, false, true],
        ['失败', false, true],
      ],
    );
    // The start id is still known after the restart. The repeated request gets the result of the
    // interrupted run and publishes nothing.
    const { results } = await invoke('tasks.run', start);
    assert.deepEqual([results[0]?.status, results[0]?.product_id], [status, '']);
    const { duplicate_pending } = await invoke('tasks.run', { ...start, start_request_id: 'start-2' });
    assert.equal(duplicate_pending, asks);
  }
});

test('marking and removing tasks changes the table and starts nothing', async t => {
  const { invoke } = await withTasks(t, 1);
  const [first] = KEYS as [string, string];
  const marked = await invoke('tasks.manual_status', {
    task_keys: [first],
    status: MARKED_DONE,
    note: '后台已有',
  });
  assert.equal(marked.running, false);
  // Statuses come from runs and plans, and a mark is neither. It shows in the table row instead.
  assert.deepEqual(await invoke('tasks.status'), []);
  const [row] = await invoke('tasks.list', { publish_date: DAY });
  assert.equal(row?.manual_state?.note, '后台已有');
  const reply = await invoke('tasks.run', SELECTION);
  assert.equal(reply.duplicate_pending, true);
  // The question names the marked store and leaves out the other, although both are in the
  // selection.
  assert.match(reply.error, /暖屿家居/);
  assert.doesNotMatch(reply.error, /小满厨房/);

  // Removing goes by product and takes the rows of both stores. The next sync of the day brings
  // both back.
  await invoke('tasks.dismiss', { record_ids: ['rec0001'] });
  assert.deepEqual(await invoke('tasks.list', { publish_date: DAY }), []);
  assert.equal((await invoke('tasks.sync', { publish_date: DAY })).tasks.length, 2);
});
