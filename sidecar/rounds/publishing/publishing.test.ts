/*
 * Plays whole starts through the sidecar's commands, and compares the states it reports with what
 * has arrived in the stores. `act` sends the actions on rounds and `invoke` the other commands,
 * while `script` and `setStore` change the pace, the clock and how a store answers. Steps within a
 * test build on what the earlier ones left behind, so their order matters. The tests cover
 * refusals, questions to the seller, planned times, pausing, retries and results that stay
 * unclear, as well as what a frozen round keeps.
 */
import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { localDay } from '../../../contract/days.ts';
import type { MultiLinkStart, RoundPhase } from '../../../contract/rounds/publishing.ts';
import { COLUMN_TOUCHED } from '../../../contract/rounds/sku-texts.ts';
import { byTask, taskItemStatus } from '../../../contract/task-phases.ts';
import { type ListingTaskRow, MARKED_CANCELLED, MARKED_DONE, taskKey } from '../../../contract/tasks.ts';
import { openRecords } from '../../database.ts';
import { png } from '../../drafts/test-draft.ts';
import { until } from '../../test-process.ts';
import { findRound, readLink, type StoredLink, saveRound } from '../records.ts';
import { writeFinishedRound } from '../test-finished-round.ts';
import { type ImageLine, withProduct } from '../test-round.ts';
import { DAY, LINKS, MORNING, NINE, STORES, withRounds } from './test-rounds-to-publish.ts';

test('each link gets into each store once, whatever the stores do and whenever the sidecar ends', async t => {
  const rounds = await withRounds(t, { on_submission: 'refuse' });
  const { act, row, request, reached, states, published, setStore, invoke, script } = rounds;
  script({ step_ms: 0 });
  const first = request();
  // Both calls carry the very same request. Each has to be confirmed, though only one start may
  // come of them.
  const replies = await Promise.all([act('v2_task_start', first), act('v2_task_start', first)]);
  assert.deepEqual(
    replies.map(({ start_confirmed }) => start_confirmed),
    [true, true],
  );
  // The third link is on its way into the first store. The first two are through by then, so the
  // kill hits finished, running and waiting places at once.
  const isOnItsWay = async () => (await row()).links[2]?.executions[0]?.state === 'running';
  while (!(await isOnItsWay())) await invoke('tasks.status');
  await rounds.kill();
  // Rows are links and columns are stores. Of the 9 places 2 had succeeded, and the other 7 count
  // as failed, whether they were running or hadn't begun.
  assert.deepEqual(await states(), [
    ['success', 'failed', 'failed'],
    ['success', 'failed', 'failed'],
    ['failed', 'failed', 'failed'],
  ]);
  const cleanup = async () => (await act('v2_task_list', { publish_date: DAY })).cleanup_summary;
  // The count is 9 - 2 = 7. The comparison is partial, so the one entry given here is the one that
  // was really running.
  assert.partialDeepStrictEqual(await cleanup(), {
    count: 7,
    entries: [{ label: 'SP-0001的链接 3在“暖屿家居旗舰店”', old_state: 'running', new_state: 'failed' }],
  });
  await act('v2_cleanup_ack', {});
  assert.equal(await cleanup(), undefined);
  // The old request is known, so it is confirmed again but begins nothing: the round still shows
  // as failed below.
  assert.equal((await act('v2_task_start', first)).start_confirmed, true);
  const { state, latest_task } = await row();
  assert.equal(state, 'failed');

  // A new request takes up the places that failed. The three stores now end differently: one takes
  // the links, one refuses them, and one leaves the result open.
  assert.equal((await act('v2_task_start', request())).start_confirmed, true);
  await reached('uncertain');
  assert.deepEqual(await states(), Array(3).fill(['success', 'failed', 'uncertain']));
  // A single unclear place is enough to refuse the whole request, since another try could put the
  // link into that store twice.
  await assert.rejects(act('v2_task_start', request()), { code: 'unclear' });

  // The store's new behaviour counts for the sidecar only after a sync, so this comes before the
  // retries.
  setStore('recstore02', { on_submission: 'take' });
  await invoke('stores.sync');
  for (const [index, { executions }] of (await row()).links.entries()) {
    // Executions are in the order of the stores, as in the states above: success, failed,
    // uncertain.
    const [there, refused, unclear] = executions as [never, never, never];
    // Two retries at once must lead to one listing. The list of what was published, checked
    // further down, would show a second one.
    await Promise.all([act('v2_task_retry', refused), act('v2_task_retry', refused)]);
    // Starts from a complete answer, and each call below spoils one part of it. The id contains
    // the link's index, so that no two links claim the same product.
    const settle = (change: object) =>
      act('v2_task_reconcile', {
        ...(unclear as object),
        outcome: '成功',
        goods_id: `5500${index}`,
        note: '后台已有',
        ...change,
      } as never);
    const { goods_id } = there as { goods_id: string };
    // This id already belongs to the same link's product in the first store, so it can't also be
    // the one in the third.
    await assert.rejects(settle({ goods_id }), { code: 'known_id' });
    // A page may still show the earlier start.
    await assert.rejects(settle({ task_id: latest_task?.task_id }), { code: 'not_found' });
    // Blanks count as empty, for the id as well as for the note on the next line.
    await assert.rejects(settle({ goods_id: ' ' }), { message: '请填写平台商品 ID' });
    await assert.rejects(settle({ note: ' ' }), { message: '请填写核对依据' });
    // The same answer twice is accepted, for a page that sends it again. A different outcome
    // afterwards is refused as settled.
    assert.deepEqual([await settle({}), await settle({})], [null, null]);
    await assert.rejects(settle({ outcome: '失败' }), { code: 'settled' });
  }
  await reached('success');
  const titles = (await row()).links.map(({ title }) => title);
  // 3 stores by 3 titles make 9 entries, each there exactly once, in spite of the kill, the
  // doubled requests and the retries.
  assert.deepEqual(
    await published(),
    ['ST01', 'ST02', 'ST05'].flatMap(store => titles.map(title => `${store} ${title}`)),
  );
  // Nothing is left to publish, which is a refusal of its own and not an empty start.
  await assert.rejects(act('v2_task_start', request()), { code: 'published' });

  // The product itself would be a duplicate of its links.
  const product = { store_ids: STORES, publish_date: DAY };
  // These are keys of the product itself, without a link. They lead to the same stores, so
  // publishing them has to count as a duplicate.
  const task_keys = STORES.map(store => taskKey(rounds.parent_record_id, store));
  const { error } = await invoke('tasks.validate', { ...product, task_keys });
  assert.match(error, /在“暖屿家居旗舰店”的链接 1、2、3 已发布/);
  const { publication } = await invoke('builder.get', { id: rounds.draft_id });
  assert.deepEqual([publication?.phase, publication?.published_in], ['success', ['ST01', 'ST02', 'ST05']]);
  // The key of a link's task isn't one of the product's own, so the command for whole products
  // doesn't take it.
  const link = (await row()).links[0]?.executions[0]?.execution_id ?? '';
  await assert.rejects(invoke('tasks.run', { ...product, task_keys: [link] }), { code: 'selection_changed' });
});

test('what can’t be published as it is starts nothing, and says what is wrong', async t => {
  // Titles depend on the link's number only, so link 1 has the same title in both rounds. The last
  // case below needs that.
  const rounds = await withRounds(t, { rounds: 2, title: link => `第${link}款杯子`.padEnd(30, '好') });
  const { act, request, plans, plan_id, root, row, setStore, invoke, script } = rounds;
  const [selection] = request().selections;
  const both = plans.map(plan => ({ plan_id: plan, link_ids: LINKS }));
  // Each case changes one part of a request that would otherwise be accepted. A planned start
  // without a time gets the same message as one in the past, because an invalid date is not later
  // than now either.
  const cases: [change: Partial<MultiLinkStart>, message: string | RegExp][] = [
    [{ selections: [] }, '请先勾选商品和链接并选择店铺'],
    [{ selections: 'all' as never }, '请先勾选商品和链接并选择店铺'],
    [{ store_record_ids: [] }, '请先勾选商品和链接并选择店铺'],
    [{ selections: [{ plan_id, link_ids: ['link-9'] }] }, '所选链接有变化，请重新勾选'],
    [{ mode: '定时', scheduled_at: MORNING }, '请选择将来的时间'],
    [{ mode: '定时' }, '请选择将来的时间'],
    [
      { store_record_ids: ['recstore01', 'recstore03'] },
      '云栖收纳专营店不在本轮生成范围内，请重新生成时把这家店也勾上',
    ],
    [{ selections: both }, '有链接标题一样（SP-0001的链接 1），请改掉一个标题，或分开启动'],
  ];
  for (const [change, message] of cases)
    await assert.rejects(act('v2_task_start', request(change)), { message });

  // The new title would come after the round was frozen.
  script({ model_ms: 1000 });
  const other = { plan_id: String(plans[1]), link_id: 'link-1' };
  // Only the second round is affected, so the first one stays usable for the steps below.
  await act('v2_title', { ...other, operation: 'regenerate' });
  await assert.rejects(act('v2_task_start', request({ selections: [{ ...other, link_ids: LINKS }] })), {
    message: 'SP-0001还不能启动：链接 1 标题还在重写',
  });

  // Switches the second store off. The sidecar learns of it by the sync, and then names the store
  // in its refusal.
  setStore('recstore02', { fields: { 店铺后台名称: '小满厨房生活馆', 是否启用: '否' } });
  await invoke('stores.sync');
  await assert.rejects(act('v2_task_start', request()), {
    message: 'SP-0001还不能启动：店铺“小满厨房生活馆”：已停用',
  });
  // Leaves that store out, so that the refusals from here on come from the links and not from the
  // store.
  const elsewhere = request({ store_record_ids: ['recstore01'], selections: selection ? [selection] : [] });
  const { images } = (await act('v2_state', { plan_id })).state;
  // Slots count from 0, so `slots[3]` is the image that the message calls 图片4. Only its file is
  // removed, while the records still name it.
  const { sha256 } = images.links['link-2'].slots[3].versions[1];
  rmSync(join(root, `runtime/multi-link/${sha256}.png`));
  await assert.rejects(act('v2_task_start', elsewhere), {
    message: 'SP-0001还不能启动：链接 2 的图片4的文件已不在电脑上，请在“详情”里重画或换图',
  });
  // The broken link no longer stands in the way, but the request still names it. So the refusal
  // changes from a faulty image to a changed selection.
  await act('v2_link_disable', { plan_id, link_id: 'link-2' });
  await assert.rejects(act('v2_task_start', elsewhere), { code: 'selection_changed' });
  // After all these refusals the round is as it was, without any start.
  assert.deepEqual([(await row()).state, (await row()).latest_task], ['waiting', null]);

  // Link 1 alone is started, and yet the whole round is frozen by it. Link 2, switched off before,
  // can't come back.
  const left = { ...elsewhere, selections: [{ plan_id, link_ids: ['link-1'] }] };
  assert.equal((await act('v2_task_start', left)).start_confirmed, true);
  const restore = { plan_id, link_id: 'link-2', operation: 'get' };
  await assert.rejects(act('v2_link_restore', restore), { code: 'frozen' });
  const { state } = await act('v2_state', { plan_id });
  // The snapshot holds the links that were active at the start, so link 3 is in it although it
  // wasn't selected.
  assert.deepEqual(
    state.snapshot.links.map(({ link_id }: { link_id: string }) => link_id),
    ['link-1', 'link-3'],
  );
});

test('a title that no store takes leads to a copy, and whatever a store may have is asked about', async t => {
  const { act, request, plan_id, row, reached, invoke, parent_record_id, script } = await withRounds(t, {
    // Only link 3 is too short: its 5 characters are filled up to 20, those of the others to 30.
    title: link => `第${link}款杯子`.padEnd(link === 3 ? 20 : 30, '好'),
  });
  // Only link 1 is asked for, but titles of all active links are checked, since all of them would
  // be frozen. The answer is no error: it names the round that needs other titles.
  const short = await act('v2_task_start', request({ selections: [{ plan_id, link_ids: ['link-1'] }] }));
  assert.deepEqual([short.start_confirmed, short.title_adjustments], [false, [{ plan_id }]]);
  assert.match(short.message, /链接 3：标题有 20 个字/);
  // Without link 3 the remaining titles fit, and the same round can be used further on.
  await act('v2_link_disable', { plan_id, link_id: 'link-3' });

  const links = ['link-1', 'link-2'];
  const started = request({ selections: [{ plan_id, link_ids: links }], store_record_ids: ['recstore01'] });
  const key = taskKey(parent_record_id, 'recstore01');
  // Marks the product itself as done in the first store. From then on its links might be
  // duplicates there.
  await invoke('tasks.manual_status', { task_keys: [key], status: MARKED_DONE, note: '' });
  await act('v2_task_start', started);
  // When the question was lost, the same request comes again. That is no yes.
  const asked = await act('v2_task_start', started);
  assert.deepEqual(asked.confirmation_kinds, { restart: false, duplicate: true });
  assert.match(asked.message, /SP-0001在“暖屿家居旗舰店”可能已发布/);
  // Another program can't ask. So it is refused, and the seller isn't asked in vain.
  const { store_record_ids } = started;
  const content = { plan_id, participating_link_ids: links, store_record_ids } as const;
  // Preparing the task is allowed, as it publishes nothing. The duplicate only matters once the
  // task is to be started or reviewed.
  const task = await act('v2_pending_create', { ...content, mode: '立即', scheduled_at: null });
  const start = { ...task, request: 'v2_pending_start' } as const;
  for (const action of ['v2_pending_start', 'v2_pending_review'] as const)
    await assert.rejects(act(action, start), { code: 'duplicate' });
  // The confirmation comes with an id under which nothing was asked, so it doesn't count, and the
  // question is put first.
  const unasked = { ...started, start_request_id: 'another', duplicate_confirmed: true };
  assert.equal((await act('v2_task_start', unasked)).confirmation_required, true);

  script({ step_ms: 60_000 });
  // Here the id is the one that was asked about, so the confirmation is taken.
  const confirmed = { ...started, duplicate_confirmed: true };
  assert.equal((await act('v2_task_start', confirmed)).start_confirmed, true);
  const { latest_task } = await row();
  // Cancelling twice is no error, and the second call changes nothing.
  await act('v2_task_cancel', latest_task as never);
  await act('v2_task_cancel', latest_task as never);
  assert.equal((await row()).state, 'cancelled');

  script();
  // A cancelled start makes this one a restart. The confirmation of the duplicate is sent along,
  // but under a new id, so both questions come up.
  const again = { ...confirmed, start_request_id: 'again' };
  const both = await act('v2_task_start', again);
  assert.deepEqual(both.confirmation_kinds, { restart: true, duplicate: true });
  assert.equal((await act('v2_task_start', { ...again, restart_confirmed: true })).start_confirmed, true);
  await reached('waiting');

  // The copy is another round of the same product. Its links are compared with those of the first
  // one, which the store has by now.
  const copy = await act('v2_clone_editable', { source_plan_id: plan_id, request_key: 'copy' });
  const ofCopy = { ...started, selections: [{ plan_id: copy.plan_id, link_ids: links }] };
  const repeated = await act('v2_task_start', { ...ofCopy, start_request_id: 'copy' });
  assert.match(repeated.message, /SP-0001在“暖屿家居旗舰店”的链接 1、2 已发布/);
});

test('a planned start begins once at its time, unless something speaks against it', async t => {
  type Rounds = Awaited<ReturnType<typeof withRounds>>;
  // Returns a step to run between planning and the planned time. It marks the product itself in
  // the given stores, not its links.
  const mark = (status: typeof MARKED_DONE | typeof MARKED_CANCELLED, stores: string[]) => (rounds: Rounds) =>
    rounds.invoke('tasks.manual_status', {
      task_keys: stores.map(store => taskKey(rounds.parent_record_id, store)),
      status,
      note: '',
    });
  // `since` happens after planning, `at` is the time at which the sidecar opens again, and the
  // rest is expected afterwards. 9 minutes 59 seconds late still begins, while 10 minutes and 1
  // second counts as missed.
  const cases: {
    since?(rounds: Rounds): Promise<unknown>;
    at: string;
    state: RoundPhase;
    published: number;
    blocker?: RegExp;
  }[] = [
    { at: '09:00:00', state: 'waiting', published: 2 },
    { at: '09:09:59', state: 'waiting', published: 2 },
    { at: '09:10:01', state: 'missed', published: 0, blocker: /没有打开/ },
    { since: mark(MARKED_DONE, ['recstore01']), at: '09:00:00', state: 'waiting', published: 1 },
    {
      since: mark(MARKED_CANCELLED, STORES),
      at: '09:00:00',
      state: 'waiting',
      published: 0,
      blocker: /已标记/,
    },
    {
      // The product itself goes into the first store before the planned time. That is the one
      // listing in `published`: the plan is then refused for the whole start, also in the second
      // store.
      since: ({ invoke, parent_record_id }) =>
        invoke('tasks.run', {
          task_keys: [taskKey(parent_record_id, 'recstore01')],
          store_ids: STORES,
          publish_date: NINE.slice(0, 10),
        }),
      at: '09:00:00',
      state: 'pending',
      published: 1,
      blocker: /重复商品.*\nSP-0001在“暖屿/,
    },
    {
      // Cancels the plan before its time, so opening at nine has nothing to begin.
      async since({ act, row }) {
        const { latest_task } = await row();
        await act('v2_task_cancel', latest_task as never);
      },
      at: '09:00:00',
      state: 'waiting',
      published: 0,
    },
  ];
  // Without a `blocker` in the case, the pattern matches only an empty text, so the row must show
  // no reason at all.
  const tryCase = async ({ since, at, state, published, blocker = /^$/ }: (typeof cases)[number]) => {
    const rounds = await withRounds(t);
    const { act, plan_id, row, request, invoke } = rounds;
    const selections = [{ plan_id, link_ids: ['link-1'] }];
    const stores = { selections, store_record_ids: ['recstore01', 'recstore02'] };
    const planned = request({ ...stores, mode: '定时', scheduled_at: NINE });
    await act('v2_task_start', planned);
    assert.deepEqual([(await row()).state, (await row()).scheduled_at], ['planned', NINE]);
    const { record_id: parent_record_id } = await row();
    assert.equal((await act('v2_round_list', { parent_record_id })).rounds[0]?.copyable, false);
    const places = (await row()).links.map(({ executions }) => executions.map(({ state }) => state));
    // One link in two stores gives two planned places. The statuses below show the same two,
    // neither of them live.
    assert.deepEqual(places[0], ['planned', 'planned']);
    const statuses = await invoke('tasks.status');
    assert.deepEqual(
      statuses.map(status => [status.state, status.execution_live]),
      Array(2).fill(['已计划', false]),
    );
    // A plan already holds its links: a second start is refused, and link 1 can't be switched off,
    // though nothing has been published yet.
    await assert.rejects(act('v2_task_start', request()), { code: 'already_planned' });
    await assert.rejects(act('v2_link_disable', { plan_id, link_id: 'link-1' }), { code: 'frozen' });

    // The first 11 characters of the time are the date and the "T", so only the time of day is
    // replaced. Half past eight leaves room for `since` before nine.
    rounds.script({ now: `${NINE.slice(0, 11)}08:30:00Z` });
    await since?.(rounds);
    // Duplicates and marks can be seen ahead, so the row warns of them before the time comes. That
    // the program won't be open can't be known yet, so that case must show no such warning. The
    // test reads this from the text of the expected pattern.
    assert.equal((await row()).blocker.startsWith('到点不会启动'), /重复|标记/.test(blocker.source));
    // Ends the sidecar and opens it again with the clock at `at`, so the plan has to come from the
    // records.
    await rounds.reopen({ now: `${NINE.slice(0, 11)}${at}Z` });
    await until(async () => !['planned', 'running'].includes((await row()).state));
    const ended = await row();
    assert.deepEqual([ended.state, (await rounds.published()).length], [state, published]);
    assert.match(ended.blocker, blocker);
    // The first request once more is still confirmed, also where its plan was missed, refused or
    // cancelled.
    assert.equal((await act('v2_task_start', planned)).start_confirmed, true);
    // Nothing was begun, so the round can be changed again.
    if (published === 0 || state === 'pending') await act('v2_link_disable', { plan_id, link_id: 'link-1' });
  };
  // The cases run side by side, which works because each one sets up rounds of its own.
  await Promise.all(cases.map(tryCase));
});

test('a planned start can be cancelled, also when another program has started other links since', async t => {
  const { act, row, request, plan_id } = await withRounds(t);
  const selections = [{ plan_id, link_ids: ['link-1'] }];
  // Plans link 1. The task prepared below is for link 2, so the two don't get in each other's way.
  await act('v2_task_start', request({ selections, mode: '定时', scheduled_at: NINE }));
  const content = { plan_id, participating_link_ids: ['link-2'], store_record_ids: ['recstore01'] };
  const task = await act('v2_pending_create', { ...content, mode: '立即', scheduled_at: null });
  await act('v2_pending_start', task);
  await until(async () => (await row()).state !== 'running');
  // The row still shows the plan, not the later start that is already over. Otherwise the
  // cancelling below would reach the wrong one.
  const { state, scheduled_at, latest_task } = await row();
  assert.deepEqual([state, scheduled_at], ['planned', NINE]);
  await act('v2_task_cancel', latest_task as never);
  assert.equal((await row()).state, 'waiting');
});

test('a start is paused, continued and cancelled, alone or with its product', async t => {
  const { act, row, request, states, script, invoke, parent_record_id, reached } = await withRounds(t);
  script({ step_ms: 0 });
  const alone = request({ store_record_ids: ['recstore01'] });
  await act('v2_task_start', alone);
  // Asks for the statuses again and again until one of them shows the wanted stage, so that the
  // next command comes right in it.
  const stage = async (wanted: string) => {
    for (;;) {
      const statuses = await invoke('tasks.status');
      if (statuses.some(({ stage }) => stage === wanted)) return;
    }
  };
  await stage('上传图片');
  const { latest_task } = await row();
  const task = latest_task as { task_id: string };
  // Pausing the start holds all three links, also the one that is uploading.
  await act('v2_task_pause', task);
  assert.deepEqual(await states(), [['paused'], ['paused'], ['paused']]);
  // Asking for the statuses must not move a paused start on. It also stays controllable, so it can
  // be continued.
  await invoke('tasks.status');
  assert.deepEqual([(await row()).state, (await row()).controllable], ['paused', true]);
  const product = { task_key: taskKey(parent_record_id, 'recstore01') };
  // The key of the product in this store stands for its links there, so the start goes on without
  // being named.
  await invoke('tasks.resume', product);
  assert.equal((await row()).state, 'running');
  // A submission can't be held back any more. So the first link goes on running, and the pause
  // only holds the two behind it.
  await stage('提交上架');
  await invoke('tasks.pause', product);
  assert.deepEqual(await states(), [['running'], ['paused'], ['paused']]);
  await act('v2_task_resume', task);

  await act('v2_task_cancel', task);
  // The store may have the first one.
  assert.deepEqual(await states(), [['uncertain'], ['cancelled'], ['cancelled']]);
  // A cancelled start can't be paused, even with one result still unclear.
  await assert.rejects(act('v2_task_pause', task), { code: 'not_running' });
  const [unclear] = (await row()).links[0]?.executions ?? [];
  // A failure is settled without a product id, which only a success needs.
  await act('v2_task_reconcile', { ...unclear, outcome: '失败', goods_id: '', note: '没有' } as never);
  assert.deepEqual((await states())[0], ['failed']);

  script({ step_ms: 60_000 });
  // The links were cancelled or failed before, so this start needs the confirmation of a restart.
  await act('v2_task_start', { ...alone, start_request_id: 'again', restart_confirmed: true });
  script({ step_ms: 1 });
  // The mark is set while the links are under way. Pausing and resuming afterwards must not bring
  // them back: the round ends as cancelled.
  await invoke('tasks.manual_status', { task_keys: [product.task_key], status: MARKED_CANCELLED, note: '' });
  await invoke('tasks.pause', product);
  await invoke('tasks.resume', product);
  await reached('cancelled');
});

test('a mark of the product is about its links until one is tried again, and its listing counts them', async t => {
  const rounds = await withRounds(t, { on_submission: 'refuse' });
  const { act, row, request, reached, setStore, invoke, parent_record_id, draft_id } = rounds;
  const task_key = taskKey(parent_record_id, 'recstore02');
  const task = async () => {
    const tasks = await invoke('tasks.list', { publish_date: DAY });
    return tasks.find(task => task.task_key === task_key) as ListingTaskRow;
  };
  // The phase of the product's row is worked out from its task and all statuses, in the same way
  // for marks and for executions.
  const phase = async () => taskItemStatus(await task(), byTask(await invoke('tasks.status')));
  await act('v2_task_start', request({ store_record_ids: ['recstore02'] }));
  await reached('failed');
  await invoke('tasks.manual_status', { task_keys: [task_key], status: MARKED_CANCELLED, note: '' });
  assert.equal(await phase(), 'cancelled');
  // One mark on the product shows on all three links, although none of them was named.
  const settled = (await invoke('tasks.status')).map(({ manual_state }) => manual_state?.status);
  assert.deepEqual(settled, Array(3).fill(MARKED_CANCELLED));

  await invoke('tasks.dismiss', { record_ids: [parent_record_id] });
  const [first, ...others] = (await row()).links.flatMap(({ executions }) => executions);
  // Trying one link again ends the mark: when it fails once more, the product shows as failed and
  // not as cancelled. The other two links still count in its row, which makes 3.
  await act('v2_task_retry', first as never);
  await reached('failed');
  assert.equal(await phase(), 'failed');
  assert.equal((await task()).multi_link?.items?.length, 3);
  setStore('recstore02', { on_submission: 'take' });
  await invoke('stores.sync');
  // All three are tried again, and the product counts as a success only when none of them is left
  // over.
  for (const refused of [first, ...others]) await act('v2_task_retry', refused as never);
  await until(async () => (await phase()) === 'success');
  const { publication } = await invoke('builder.get', { id: draft_id });
  // Only one store has the links, so the phase is 'waiting', unlike at the end of the first test,
  // where all three have them. The earlier refusals are gone from `failed_in`.
  assert.deepEqual(publication, {
    phase: 'waiting',
    published_in: ['ST02'],
    published_at: MORNING,
    unclear_in: [],
    failed_in: [],
  });
});

test('a refused link isn’t tried again where the store may have its product since', async t => {
  const { act, row, request, reached, invoke, parent_record_id } = await withRounds(t, {
    on_submission: 'refuse',
  });
  await act('v2_task_start', request({ store_record_ids: ['recstore02'] }));
  await reached('failed');
  const task_keys = [taskKey(parent_record_id, 'recstore02')];
  // The mark comes after the refusal. So a retry has to look for duplicates anew and can't rely on
  // what was clear when the start began.
  await invoke('tasks.manual_status', { task_keys, status: MARKED_DONE, note: '' });
  const [refused] = (await row()).links[0]?.executions ?? [];
  await assert.rejects(act('v2_task_retry', refused as never), { code: 'duplicate' });
});

test('rounds are started together, also in a store that their product isn’t for, and after its listing was deleted', async t => {
  const { act, row, request, plans, plan_id, invoke, parent_record_id, reached, draft_id, published } =
    await withRounds(t, { rounds: 2, target_stores: ['recstore01'] });
  // Gives each row as a store with the states of its links there. The second part is undefined
  // where the row has no links.
  const stores = async () =>
    (await invoke('tasks.list', { publish_date: DAY })).map(row => [
      row.store_record_id,
      row.multi_link?.items?.map(({ display_status }) => display_status),
    ]);
  const scheduled_at = '2027-01-07T09:00:00.000Z';
  const ofLaterDay = async () =>
    (await act('v2_task_list', { publish_date: localDay(new Date(scheduled_at)) })).rows.length;
  // The plan shows up under two days: the one on which it was made and the one on which it begins.
  // After cancelling, only the row of the first day stays, without links.
  await act('v2_task_start', request({ mode: '定时', scheduled_at }));
  assert.deepEqual(await stores(), [['recstore01', Array(3).fill('待上架')]]);
  assert.equal(await ofLaterDay(), 1);
  await act('v2_task_cancel', (await row()).latest_task as never);
  assert.equal(await ofLaterDay(), 0);
  assert.deepEqual(await stores(), [['recstore01', undefined]]);

  // One request starts one link from each of two rounds. The second store isn't among the
  // product's own, but it is in the rounds' range, so it gets a row too.
  const selections = plans.map(plan => ({ plan_id: plan, link_ids: ['link-1'] }));
  await act('v2_task_start', request({ selections, store_record_ids: ['recstore01', 'recstore02'] }));
  await reached('waiting');
  await reached('waiting', plans[1]);
  assert.deepEqual(await stores(), [
    ['recstore01', ['已发布', '已发布']],
    ['recstore02', ['已发布', '已发布']],
  ]);
  // Only the second round has one left for this store.
  const second = { plan_id: String(plans[1]), link_ids: ['link-1', 'link-2'] };
  // Link 1 of both rounds is already in this store, so the one thing left to start is link 2 of
  // the second round.
  await act(
    'v2_task_start',
    request({ selections: [...selections.slice(0, 1), second], store_record_ids: ['recstore01'] }),
  );
  await reached('waiting', plans[1]);
  // The total is still 1 link by 2 stores = 2, so the request above made no new start for the
  // first round.
  assert.equal((await row()).latest_task?.total, 2);

  // The round was frozen by its first start and so has listings of its own. It can still go into
  // another store once the product's listing is deleted.
  await invoke('builder.delete', { id: draft_id });
  const last = request({ selections: [{ plan_id, link_ids: LINKS }], store_record_ids: ['recstore05'] });
  await act('v2_task_start', last);
  await reached('uncertain');
  // 2 links in 2 stores and the one that followed make 5. The three unclear results of the last
  // start aren't among them.
  assert.equal((await published()).length, 5);
  const { items } = (await invoke('tasks.list', { publish_date: DAY }))[2]?.multi_link ?? {};
  assert.deepEqual([items?.length, parent_record_id], [3, (await row()).record_id]);
});

test('other programs prepare starts, which publish nothing before they are started', async t => {
  const { act, row, plan_id, request, reached, published, script, states } = await withRounds(t, {
    on_submission: 'refuse',
  });
  const content = {
    plan_id,
    participating_link_ids: ['link-1'],
    store_record_ids: ['recstore01', 'recstore02'],
    ...({ mode: '立即', scheduled_at: null } as const),
  };
  await assert.rejects(act('v2_pending_create', { ...content, store_record_ids: ['recstore03'] }), {
    code: 'foreign_store',
  });
  const task = await act('v2_pending_create', content);
  // A prepared task has no executions and doesn't hold the round, which can still be started by
  // the seller.
  assert.deepEqual([task.state, task.executions, (await row()).startable], ['waiting', [], true]);
  // The seller can still change the round. What is asked about is seen by its digest.
  await act('v2_link_disable', { plan_id, link_id: 'link-3' });
  assert.equal((await act('v2_pending_state', task)).snapshot_digest, task.snapshot_digest);
  await act('v2_image', { plan_id, link_id: 'link-1', slot_id: 'image-3', operation: 'set_first' });
  assert.notEqual((await act('v2_pending_state', task)).snapshot_digest, task.snapshot_digest);

  // Giving a time plans the start at once, without a separate command. It also raises the
  // revision, so the task as first read is out of date.
  const { revision } = await act('v2_pending_update', { ...task, mode: '定时', scheduled_at: NINE });
  assert.deepEqual([(await row()).state, (await row()).scheduled_at], ['planned', NINE]);
  await assert.rejects(act('v2_pending_start', { ...task, revision: task.revision }), {
    code: 'revision_conflict',
  });
  // Only the mode is sent. Links and stores stay as stored, while the time goes, since it belongs
  // to planned starts only.
  const reopened = await act('v2_pending_update', { task_id: task.task_id, revision, mode: '立即' });
  assert.deepEqual([(await row()).state, reopened.scheduled_at], ['waiting', null]);
  await act('v2_pending_start', reopened);
  await reached('failed');
  // The task holds link 1 and two stores, so the other links have no executions. The first store
  // has taken it, and the second has refused.
  assert.deepEqual(await states(), [['success', 'failed'], [], []]);

  // The seller starts the refused link again in the window, and the program still learns how it does.
  const again = { selections: [{ plan_id, link_ids: ['link-1'] }], store_record_ids: ['recstore02'] };
  await act('v2_task_start', request(again));
  await reached('failed');
  const failed = await act('v2_pending_state', task);
  // Still two executions, one for each store: the seller's new attempt is about the same place and
  // adds none to the task.
  assert.deepEqual([failed.state, failed.executions.length], ['failed', 2]);
  await assert.rejects(act('v2_pending_start', failed), { code: 'started' });
  // Long steps keep the retry running while the rest of the test looks at it.
  script({ step_ms: 60_000 });
  assert.equal((await act('v2_pending_retry', failed)).state, 'running');
  script();
  const copy = await act('v2_pending_clone', task).catch((error: { code: string }) => error.code);
  assert.equal(copy, 'running');
  // The task and the seller's own start make 2. The refused copy has left nothing in the list.
  assert.equal((await act('v2_pending_list', {})).length, 2);
  assert.equal((await published()).length, 1);
  await assert.rejects(act('v2_task_start', request({ selections: [{ plan_id, link_ids: ['link-1'] }] })), {
    code: 'running',
  });
});

test('a paid image that comes after the start is kept, and changes nothing of what is published', async t => {
  const { root, parent_record_id, act, orders, deliver, answer, later, state } = await withProduct(t);
  const records = await openRecords(join(root, 'runtime/app.db'));
  const plan_id = await writeFinishedRound(root, records, {
    parent_record_id,
    store_record_ids: ['recstore01', 'recstore02'],
    link_count: 1,
    photo: async shade => png(`image ${shade}`),
  });
  records.close();
  const slot = { plan_id, link_id: 'link-1', slot_id: 'image-2' };
  // Orders a new image, whose answer is held back as `late` until the round has been published.
  await act('v2_image', { ...slot, operation: 'redraw' });
  const [late] = (await orders()) as [ImageLine];
  const start = (store: string): MultiLinkStart => ({
    selections: [{ plan_id, link_ids: ['link-1'] }],
    store_record_ids: [store],
    start_request_id: store,
    mode: '立即',
    scheduled_at: null,
    restart_confirmed: false,
    duplicate_confirmed: false,
  });
  // While the image is on order, the round has a change that nobody has adopted, and a start would
  // freeze it without that.
  await assert.rejects(act('v2_task_start', start('recstore01')), /有修改还没有采用/);
  // After six minutes the sidecar asks what has become of the image. The answer that it can't be
  // found ends the waiting, so the round can be started.
  later(6 * 60_000);
  const [question] = (await orders()) as [ImageLine];
  await answer(question, { state: 'unknown', error: '没有这张图片', not_found: false });
  assert.equal((await act('v2_task_start', start('recstore01'))).start_confirmed, true);
  const { snapshot } = await state(plan_id);

  // The image arrives after all. It is kept as a third version of its slot, but the snapshot stays
  // the same.
  await deliver(late);
  const after = await state(plan_id);
  assert.equal(after.images.links['link-1']?.slots[1]?.versions.length, 3);
  assert.deepEqual(after.snapshot, snapshot);
  // The second store can still be started, as the late image doesn't count as a change that waits.
  assert.equal((await act('v2_task_start', start('recstore02'))).start_confirmed, true);
});

test('a copy publishes what was adopted, while other texts wait for the seller in the first round', async t => {
  const { act, request, row, plan_id, root } = await withRounds(t);
  const link = { plan_id, link_id: 'link-1' };
  const { job } = await act('v2_sku_shared', { ...link, operation: 'get' });
  const { form, preparation, revision } = job;
  // Every SKU gets the same first value, so the new texts can't be mistaken for the adopted ones
  // at the end.
  const skus = form.skus.map((sku: object) => ({ ...sku, value1: '另一款' }));
  const result = { kind: 'replace', form: { ...form, skus }, preparation };
  const shown = { revision, preparation_revision: revision };
  await act('v2_sku_shared', {
    ...link,
    ...shown,
    operation: 'shared_commit',
    _trusted_shared_result: result,
  } as never);
  const waits = async () => /有修改还没有采用/.test((await row()).content_blocker);
  assert.ok(await waits());

  // They still wait after an update of the program, and after other words were asked for.
  const records = await openRecords(join(root, 'runtime/app.db'));
  const stored = () => readLink(records, plan_id, link.link_id) as StoredLink;
  // Takes the staged texts out of the stored link and the summaries out of the round, so both have
  // to be worked out anew from what is left. The texts must still be seen as waiting.
  const { staged: _, ...sku } = stored().sku;
  records.write({ name: 'round_links' }, `${plan_id}:${link.link_id}`, { ...stored(), sku });
  saveRound(records, { ...findRound(records, link), summaries: undefined });
  assert.ok(await waits());
  await act('v2_generate', { ...link, component: 'sku' });
  await until(() => stored().sku.asked !== null);
  const { token = '', request_id = '' } = stored().sku.asked ?? {};
  records.close();
  // Reports the request as failed. That must not drop the waiting texts, so the round has to be
  // blocked again afterwards.
  const touched = { state: 'failed', error: COLUMN_TOUCHED } as const;
  await act('v2_provider_result', { token, request_id, result: touched });
  await until(waits);

  const copy = await act('v2_clone_editable', { source_plan_id: plan_id, request_key: 'copy' });
  const selections = [{ plan_id: copy.plan_id, link_ids: ['link-1'] }];
  assert.equal((await act('v2_task_start', request({ selections }))).start_confirmed, true);
  const { snapshot } = (await act('v2_state', { plan_id: copy.plan_id })).state;
  // `form` was read before the other texts were committed. Its values in the snapshot show that
  // the copy took the adopted texts.
  assert.deepEqual(
    snapshot.links[0].sku_rows.map(({ value1 }: { value1: string }) => value1),
    form.skus.map(({ value1 }: { value1: string }) => value1),
  );
});
