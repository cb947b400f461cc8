import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { MultiLinkStart, MultiLinkTaskRow, RoundPhase } from '../../../contract/rounds/publishing.ts';
import { MARKED_CANCELLED, MARKED_DONE, taskKey } from '../../../contract/tasks.ts';
import { LINKS, MORNING, NINE, STORES, withRounds } from './test-rounds-to-publish.ts';

test('each link gets into each store once, whatever the stores do and whenever the sidecar ends', async t => {
  const rounds = await withRounds(t, { on_submission: 'refuse' });
  const { act, row, request, reached, states, published, setStore, invoke, script } = rounds;
  script({ step_ms: 20 });
  const first = request();
  const replies = await Promise.all([act('v2_task_start', first), act('v2_task_start', first)]);
  assert.deepEqual(
    replies.map(({ start_confirmed }) => start_confirmed),
    [true, true],
  );
  const isOnItsWay = async () => (await row()).links[2]?.executions[0]?.state === 'running';
  while (!(await isOnItsWay()));
  await rounds.kill();
  assert.deepEqual(await states(), [
    ['success', 'failed', 'failed'],
    ['success', 'failed', 'failed'],
    ['failed', 'failed', 'failed'],
  ]);
  assert.equal((await act('v2_task_start', first)).start_confirmed, true);
  assert.equal((await row()).state, 'failed');

  assert.equal((await act('v2_task_start', request())).start_confirmed, true);
  await reached('uncertain');
  assert.deepEqual(await states(), Array(3).fill(['success', 'failed', 'uncertain']));
  await assert.rejects(act('v2_task_start', request()), { code: 'unclear' });

  setStore('recstore02', { on_submission: 'take' });
  await invoke('stores.sync');
  for (const [index, { executions }] of (await row()).links.entries()) {
    const [there, refused, unclear] = executions as [never, never, never];
    await Promise.all([act('v2_task_retry', refused), act('v2_task_retry', refused)]);
    const settle = (change: object) =>
      act('v2_task_reconcile', {
        ...(unclear as object),
        ...{ outcome: '成功', goods_id: `5500${index}`, note: '后台已有' },
        ...change,
      } as never);
    const { goods_id } = there as { goods_id: string };
    await assert.rejects(settle({ goods_id }), { code: 'known_id' });
    await assert.rejects(settle({ goods_id: ' ' }), { message: '请填写平台商品 ID' });
    await assert.rejects(settle({ note: ' ' }), { message: '请填写核对依据' });
    assert.deepEqual([await settle({}), await settle({})], [null, null]);
    await assert.rejects(settle({ outcome: '失败' }), { code: 'settled' });
  }
  await reached('success');
  const titles = (await row()).links.map(({ title }) => title);
  assert.deepEqual(
    await published(),
    ['ST01', 'ST02', 'ST05'].flatMap(store => titles.map(title => `${store} ${title}`)),
  );
  await assert.rejects(act('v2_task_start', request()), { code: 'published' });
});

test('what can’t be published as it is starts nothing, and says what is wrong', async t => {
  const rounds = await withRounds(t, { rounds: 2, title: link => `第${link}款杯子`.padEnd(30, '好') });
  const { act, request, plans, plan_id, root, row, setStore, invoke } = rounds;
  const [selection] = request().selections;
  const both = plans.map(plan => ({ plan_id: plan, link_ids: LINKS }));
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
    [{ selections: both }, 'SP-0001的链接 1标题一样，请改掉一个标题，或分开启动'],
  ];
  for (const [change, message] of cases)
    await assert.rejects(act('v2_task_start', request(change)), { message });

  setStore('recstore02', { fields: { 店铺后台名称: '小满厨房生活馆', 是否启用: '否' } });
  await invoke('stores.sync');
  await assert.rejects(act('v2_task_start', request()), {
    message: 'SP-0001还不能启动：店铺“小满厨房生活馆”：已停用',
  });
  const elsewhere = request({ store_record_ids: ['recstore01'], selections: selection ? [selection] : [] });
  const { images } = (await act('v2_state', { plan_id })).state;
  const { sha256 } = images.links['link-2'].slots[3].versions[1];
  rmSync(join(root, `runtime/multi-link/${sha256}.png`));
  await assert.rejects(act('v2_task_start', elsewhere), {
    message: 'SP-0001还不能启动：链接 2 的图片4的文件已不在电脑上，请重画或换图',
  });
  await act('v2_link_disable', { plan_id, link_id: 'link-2' });
  await assert.rejects(act('v2_task_start', elsewhere), { code: 'selection_changed' });
  assert.deepEqual([(await row()).state, (await row()).latest_task], ['waiting', null]);

  const left = { ...elsewhere, selections: [{ plan_id, link_ids: ['link-1'] }] };
  assert.equal((await act('v2_task_start', left)).start_confirmed, true);
  await assert.rejects(act('v2_link_restore', { plan_id, link_id: 'link-2' }), { code: 'frozen' });
  const { state } = await act('v2_state', { plan_id });
  assert.deepEqual(
    state.snapshot.links.map(({ link_id }: { link_id: string }) => link_id),
    ['link-1', 'link-3'],
  );
});

test('a title that no store takes leads to a copy, and whatever a store may have is asked about', async t => {
  const { act, request, plan_id, row, reached, invoke, parent_record_id, script } = await withRounds(t, {
    title: link => `第${link}款杯子`.padEnd(link === 3 ? 20 : 30, '好'),
  });
  const short = await act('v2_task_start', request({ selections: [{ plan_id, link_ids: ['link-1'] }] }));
  assert.deepEqual([short.start_confirmed, short.title_adjustments], [false, [{ plan_id }]]);
  assert.match(short.message, /链接 3：标题有 20 个字/);
  await act('v2_link_disable', { plan_id, link_id: 'link-3' });

  const links = ['link-1', 'link-2'];
  const started = request({ selections: [{ plan_id, link_ids: links }], store_record_ids: ['recstore01'] });
  const key = taskKey(parent_record_id, 'recstore01');
  await invoke('tasks.manual_status', { task_keys: [key], status: MARKED_DONE, note: '' });
  const asked = await act('v2_task_start', started);
  assert.deepEqual(asked.confirmation_kinds, { restart: false, duplicate: true });
  assert.match(asked.message, /SP-0001的链接 1、2在“暖屿家居旗舰店”可能已发布/);
  const unasked = { ...started, start_request_id: 'another', duplicate_confirmed: true };
  assert.equal((await act('v2_task_start', unasked)).confirmation_required, true);

  script({ step_ms: 60_000 });
  const confirmed = { ...started, duplicate_confirmed: true };
  assert.equal((await act('v2_task_start', confirmed)).start_confirmed, true);
  const { latest_task } = await row();
  await act('v2_task_cancel', latest_task as never);
  await act('v2_task_cancel', latest_task as never);
  assert.equal((await row()).state, 'cancelled');

  script();
  const again = { ...confirmed, start_request_id: 'again' };
  const both = await act('v2_task_start', again);
  assert.deepEqual(both.confirmation_kinds, { restart: true, duplicate: true });
  assert.equal((await act('v2_task_start', { ...again, restart_confirmed: true })).start_confirmed, true);
  await reached('waiting');

  const copy = await act('v2_clone_editable', { source_plan_id: plan_id, request_key: 'copy' });
  const ofCopy = { ...started, selections: [{ plan_id: copy.plan_id, link_ids: links }] };
  const repeated = await act('v2_task_start', { ...ofCopy, start_request_id: 'copy' });
  assert.match(repeated.message, /SP-0001的链接 1、2在“暖屿家居旗舰店”已有 2 个链接/);
});

test('a planned start begins once at its time, unless something speaks against it', async t => {
  type Rounds = Awaited<ReturnType<typeof withRounds>>;
  const mark = (status: typeof MARKED_DONE | typeof MARKED_CANCELLED, stores: string[]) => (rounds: Rounds) =>
    rounds.invoke('tasks.manual_status', {
      task_keys: stores.map(store => taskKey(rounds.parent_record_id, store)),
      ...{ status, note: '' },
    });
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
    { since: mark(MARKED_CANCELLED, STORES), at: '09:00:00', state: 'waiting', published: 0 },
    {
      since: ({ invoke, parent_record_id }) =>
        invoke('tasks.run', {
          task_keys: [taskKey(parent_record_id, 'recstore01')],
          ...{ store_ids: STORES, publish_date: NINE.slice(0, 10) },
        }),
      ...{ at: '09:00:00', state: 'pending', published: 1, blocker: /重复商品：\nSP-0001的链接 1在“暖屿/ },
    },
    {
      async since({ act, row }) {
        const { latest_task } = await row();
        await act('v2_task_cancel', latest_task as never);
      },
      ...{ at: '09:00:00', state: 'waiting', published: 0 },
    },
  ];
  for (const { since, at, state, published, blocker = /^$/ } of cases) {
    const rounds = await withRounds(t);
    const { act, plan_id, row, request, invoke } = rounds;
    const selections = [{ plan_id, link_ids: ['link-1'] }];
    const stores = { selections, store_record_ids: ['recstore01', 'recstore02'] };
    const planned = request({ ...stores, mode: '定时', scheduled_at: NINE });
    await act('v2_task_start', planned);
    assert.deepEqual([(await row()).state, (await row()).scheduled_at], ['planned', NINE]);
    const statuses = await invoke('tasks.status');
    assert.deepEqual(
      statuses.map(status => [status.state, status.execution_live]),
      Array(2).fill(['已计划', false]),
    );
    await assert.rejects(act('v2_task_start', request()), { code: 'already_planned' });
    await assert.rejects(act('v2_link_disable', { plan_id, link_id: 'link-1' }), { code: 'frozen' });

    rounds.script({ now: `${NINE.slice(0, 11)}08:30:00Z` });
    await since?.(rounds);
    await rounds.reopen({ now: `${NINE.slice(0, 11)}${at}Z` });
    const begun = async (): Promise<MultiLinkTaskRow> => {
      const now = await row();
      return now.state === 'planned' || now.state === 'running' ? begun() : now;
    };
    const ended = await begun();
    assert.deepEqual([ended.state, (await rounds.published()).length], [state, published]);
    assert.match(ended.blocker, blocker);
    assert.equal((await act('v2_task_start', planned)).start_confirmed, true);
    // Nothing was begun, so the round can be changed again.
    if (published === 0 || state === 'pending') await act('v2_link_disable', { plan_id, link_id: 'link-1' });
  }
});

test('a start is paused, continued and cancelled, alone or with its product', async t => {
  const { act, row, request, states, script, invoke, parent_record_id, reached } = await withRounds(t);
  script({ step_ms: 0 });
  const alone = request({ store_record_ids: ['recstore01'] });
  await act('v2_task_start', alone);
  const stage = async (wanted: string) => {
    for (;;) {
      const statuses = await invoke('tasks.status');
      if (statuses.some(({ stage }) => stage === wanted)) return;
    }
  };
  await stage('上传图片');
  const { latest_task } = await row();
  const task = latest_task as { task_id: string };
  await act('v2_task_pause', task);
  await invoke('tasks.status');
  assert.deepEqual([(await row()).state, (await row()).controllable], ['paused', true]);
  const product = { task_key: taskKey(parent_record_id, 'recstore01') };
  await invoke('tasks.resume', product);
  assert.equal((await row()).state, 'running');
  await stage('提交上架');
  await invoke('tasks.pause', product);
  assert.deepEqual(await states(), [['running'], ['paused'], ['paused']]);
  await act('v2_task_resume', task);

  await act('v2_task_cancel', task);
  // The store may have the first one.
  assert.deepEqual(await states(), [['uncertain'], ['cancelled'], ['cancelled']]);
  await assert.rejects(act('v2_task_pause', task), { code: 'not_running' });
  const [unclear] = (await row()).links[0]?.executions ?? [];
  await act('v2_task_reconcile', { ...unclear, outcome: '失败', goods_id: '', note: '没有' } as never);
  assert.deepEqual((await states())[0], ['failed']);

  script({ step_ms: 60_000 });
  await act('v2_task_start', { ...alone, start_request_id: 'again', restart_confirmed: true });
  script({ step_ms: 1 });
  await invoke('tasks.manual_status', { task_keys: [product.task_key], status: MARKED_CANCELLED, note: '' });
  await invoke('tasks.pause', product);
  await invoke('tasks.resume', product);
  await reached('cancelled');
});
