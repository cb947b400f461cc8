/*
 * Runs the rounds table against a fake host and checks what it sends, tells and keeps in its
 * state. The fake invoke records each order in sent, then answers from the queue in answers or,
 * when that is empty, from HOST, whose list comes from rows. A test therefore changes rows or
 * queues answers before it lets the table act. These shared variables are reset before each test,
 * but the links left out outlast a table, so a test that leaves one out has to take it in again.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import type {
  MultiLinkExecution,
  MultiLinkStart,
  MultiLinkStartReply,
  MultiLinkTaskRow,
  RoundPhase,
} from '../../../contract/rounds/publishing.ts';
import type { Question } from '../../kit/actions/index.ts';
import { chosenStart, commonStores } from './links-to-start.ts';
import { storeProgress } from './state-labels.ts';
import { createRoundsTable } from './table.ts';

/**
 * One flat type for the orders of all actions, so that a test can look at a field without
 * narrowing first. An order holds just the fields of its own action.
 */
interface Sent extends MultiLinkStart {
  action: string;
  source_plan_id: string;
  request_key: string;
}

let sent: Sent[];
let rows: MultiLinkTaskRow[];
/** Takes the place of the usual answers to an action, one after the other. */
let answers: Record<string, (() => unknown)[]>;
let questions: string[];
let told: string[];
let agrees: boolean;

const STARTED: MultiLinkStartReply = {
  start_confirmed: true,
  message: '',
  confirmation_required: false,
  title_adjustments: [],
  confirmation_kinds: { restart: false, duplicate: false },
};
const HOST: Record<string, () => unknown> = {
  // The copy keeps the table's state from sharing objects with rows.
  v2_task_list: () => ({ rows: structuredClone(rows) }),
  v2_task_start: () => STARTED,
  v2_clone_editable: () => ({ plan_id: 'copy' }),
};

async function invoke(_: string, order: Sent): Promise<unknown> {
  sent.push(order);
  // Each queued answer serves one order. With [lose] queued, the first order fails and the second
  // gets the usual answer from HOST. An action that is in neither gets undefined, which passes for
  // success where the answer isn't used.
  const planned = answers[order.action]?.shift();
  return planned ? planned() : HOST[order.action]?.();
}
Object.assign(window, { listingApp: { invoke } });
// The callback looks up told when it is called, so it writes into the new array that beforeEach
// has put there.
for (const kind of ['success', 'warning', 'error'] as const)
  mock.method(message, kind, (text: string) => void told.push(text));

beforeEach(() => {
  [sent, answers, questions, told, agrees] = [[], {}, [], [], true];
  rows = [row('mug'), row('box', { stores: stores('a', 'b') })];
});

const stores = (...ids: string[]) =>
  ids.map(id => ({ store_record_id: id, code: id, store_name: `${id}旗舰店` }));
/**
 * The execution id equals the store id, so 'a' names both in the tests below.
 */
const published = (store_record_id: string): MultiLinkExecution => ({
  task_id: 't',
  execution_id: store_record_id,
  goods_id: '1',
  error: '',
  state: 'success',
  store_record_id,
});

/**
 * Waiting, startable and with two links that were started nowhere. Entries in more replace whole
 * fields: a test that passes links has to give complete ones. The link ids are the same in every
 * round.
 */
function row(plan_id: string, more: Partial<MultiLinkTaskRow> = {}): MultiLinkTaskRow {
  return {
    plan_id,
    record_id: `${plan_id}-product`,
    product_code: plan_id,
    title: '',
    created_at: '',
    copied: false,
    state: 'waiting',
    startable: true,
    content_blocker: '',
    blocker: '',
    scheduled_at: '',
    controllable: false,
    cancellable: false,
    latest_task: null,
    last_run: null,
    stores: stores('a', 'b', 'c'),
    links: [1, 2].map(display_index => ({
      link_id: `link-${display_index}`,
      display_index,
      title: '',
      active: true,
      startable: true,
      content_blocker: '',
      executions: [],
    })),
    ...more,
  };
}

/**
 * As a queued answer it throws after the order has been recorded: the host has got the order, but
 * the table doesn't learn what came of it.
 */
const lose = () => {
  throw new Error('服务退出(1)');
};
const starts = () => sent.filter(({ action }) => action === 'v2_task_start');

/**
 * Gives a table that has read the list once. It isn't opened, so no polling adds reads of its own,
 * and a test decides when the list is read.
 */
async function openTable() {
  const table = createRoundsTable('2027-01-05', async ({ title }: Question) => {
    questions.push(title);
    return agrees;
  });
  await table.read();
  return table;
}

test('ticks and chosen links stay while the rounds are read, as long as the round can be started', async () => {
  const table = await openTable();
  table.tick('mug', true);
  table.chooseLink('mug', 'link-2', false);
  table.tick('box', true);
  // mug comes back with another title and keeps its tick. box can't be started any more and loses
  // its tick.
  rows = [row('mug', { title: '新标题' }), row('box', { state: 'running', startable: false })];
  await table.read();
  assert.deepEqual(table.state().ticked, ['mug']);
  assert.deepEqual(chosenStart(table.state(), ['a']).selections, [{ plan_id: 'mug', link_ids: ['link-1'] }]);

  // Taking the tick away and setting it again doesn't bring link-2 back, so one link is left for
  // store a.
  for (const isTicked of [false, true]) table.tick('mug', isTicked);
  assert.equal(chosenStart(table.state(), ['a']).links, 1);

  // A round that is gone from the list loses its tick, and doesn't get it back when it returns.
  rows = [];
  await table.read();
  rows = [row('mug')];
  await table.read();
  assert.deepEqual(table.state().ticked, []);
  table.tick('mug', true);
  // Otherwise a link that the seller doesn't want is published when the round is started once more.
  await table.start('立即', ['a']);
  // A second table starts with the links left out in the first, as after leaving the page and
  // coming back.
  const later = await openTable();
  for (const { tick, state } of [table, later]) {
    tick('mug', true);
    assert.equal(chosenStart(state(), ['b']).links, 1);
  }
  // Undoes the choice for the tests that follow: they tick mug too and expect link-2 to be sent.
  later.chooseLink('mug', 'link-2', true);
});

test('what nobody knows is settled until the list knows it, also when the answer was lost', async () => {
  const unclear = { ...published('a'), state: 'uncertain' } as const;
  const [link] = row('mug').links as [MultiLinkTaskRow['links'][0]];
  const inStore = (execution: MultiLinkExecution) => [
    row('mug', { links: [{ ...link, executions: [execution] }] }),
  ];
  rows = inStore(unclear);
  const table = await openTable();
  table.change({ settling: { plan_id: 'mug', execution_id: 'a' } });
  // Both answers are lost, so what closes the dialog in the end can only be the list.
  answers.v2_task_reconcile = [lose, lose];
  const found = { task_id: 't', execution_id: 'a', outcome: '失败', goods_id: '', note: '没有' } as const;
  assert.match(await table.settle(found), /结果未知。请再保存/);
  // The list still says uncertain, so the link stays open for settling.
  assert.ok(table.state().settling);
  rows = inStore({ ...unclear, state: 'failed' });
  await table.settle(found);
  // Otherwise the dialog would open by itself when the link is unclear once more.
  assert.equal(table.state().settling, null);
});

test('only what the stores don’t have yet counts and is sent', async () => {
  const [first, second] = row('mug').links as [MultiLinkTaskRow['links'][0], MultiLinkTaskRow['links'][0]];
  rows = [
    row('mug', { links: [{ ...first, executions: [published('a'), published('b')] }, second] }),
    row('box', {
      stores: stores('a', 'b'),
      links: [{ ...first, executions: [published('a'), published('b')] }],
    }),
  ];
  const table = await openTable();
  for (const id of ['box', 'mug']) table.tick(id, true);
  // For a and b, box has nothing left and mug has link-2, which makes 1 link and 2 tasks. For a
  // and c, link-1 of mug goes to c, link-2 to both, and the link of box to c: 3 links and 4 tasks.
  // The obstacle comes from box, which has no store c.
  const cases: [chosen: string[], links: number, tasks: number, obstacle: RegExp][] = [
    [['a', 'b'], 1, 2, /^$/],
    [[], 0, 0, /选择发布店铺/],
    [['a', 'c'], 3, 4, /^box：c旗舰店不在本轮生成范围内，请重新生成时把这家店也勾上，或先不选这家店$/],
  ];
  for (const [chosen, links, tasks, obstacle] of cases) {
    const start = chosenStart(table.state(), chosen);
    assert.deepEqual([start.links, start.tasks], [links, tasks]);
    assert.match(start.obstacle, obstacle);
  }
  assert.deepEqual(commonStores(table.state()), ['a', 'b']);
  // The obstacle stops this start before anything is sent.
  await table.start('立即', ['a', 'c']);
  assert.deepEqual(starts(), []);
  await table.start('立即', ['a', 'b']);
  assert.deepEqual(starts()[0]?.selections, [{ plan_id: 'mug', link_ids: ['link-2'] }]);

  // The start took the tick from mug alone, as box wasn't among the selections. Now box is the
  // only one ticked, and store a has its link already.
  table.tick('box', true);
  assert.match(chosenStart(table.state(), ['a']).obstacle, /都已上架/);
});

test('a start whose answer was lost is the same one at the next click, until the list shows it', async () => {
  const table = await openTable();
  table.tick('mug', true);
  answers.v2_task_start = [lose, lose, lose, lose];
  await table.start('立即', ['a']);
  assert.match(table.state().failure?.reason ?? '', /不会重复启动/);
  // Other stores make it another start with its own id, while their order makes no difference: the
  // third click repeats the id of the second.
  await table.start('立即', ['b', 'a']);
  await table.start('立即', ['a', 'b']);
  // The seller has left the page meanwhile.
  const again = await openTable();
  again.tick('mug', true);
  await again.start('立即', ['a']);
  // In the order of the clicks: a, then b and a, then a and b, then a again from the second table.
  // The first and the last share an id although the tables differ.
  const [first, other, turned, second] = starts().map(({ start_request_id }) => start_request_id);
  assert.deepEqual([second, turned], [first, other]);
  assert.notEqual(other, first);
  assert.deepEqual(again.state().ticked, ['mug']);

  const latest_task = { task_id: 't', start_request_id: String(first), started_at: '', total: 2, handled: 2 };
  // It has ended already, and could be started again.
  rows = [row('mug', { state: 'failed', latest_task })];
  await again.read();
  assert.deepEqual([again.state().ticked, again.state().failure], [[], null]);
  assert.deepEqual(told.slice(-1), ['刚才的启动已收到，结果见列表']);
  again.tick('mug', true);
  await again.start('立即', ['a']);
  // Once the list has shown the start, the same choice is a new one and gets a new id.
  assert.notEqual(starts().at(-1)?.start_request_id, first);
});

test('a start that the list shows isn’t waited for any longer', async () => {
  const table = await openTable();
  table.tick('mug', true);
  const late = Promise.withResolvers();
  answers.v2_task_start = [() => late.promise];
  const started = table.start('立即', ['a']);
  // start has sent its order before it first waits, so the id can be read here without awaiting
  // anything.
  const latest_task = {
    task_id: 't',
    started_at: '',
    total: 2,
    handled: 0,
    start_request_id: String(starts()[0]?.start_request_id),
  };
  rows = [row('mug', { latest_task })];
  await table.read();
  // This ends while late is still pending: the read that found the id has ended the wait.
  await started;
  // The answer that comes after all must not tell the seller a second time.
  late.resolve(STARTED);
  assert.deepEqual([table.state().starting, table.state().ticked, told], [null, [], ['已启动']]);
});

test('a start asks as often as the stores give cause, and sends nothing after a no', async () => {
  const question = (restart: boolean, duplicate: boolean) => () => ({
    ...STARTED,
    start_confirmed: false,
    confirmation_required: true,
    confirmation_kinds: { restart, duplicate },
  });
  const table = await openTable();
  table.tick('mug', true);
  // Two questions are queued, so the third order gets the confirmed start from HOST.
  answers.v2_task_start = [question(true, false), question(false, true)];
  await table.start('立即', ['a']);
  // A yes is carried along: the last order still has the confirmation of the restart beside that
  // of the duplicate.
  assert.deepEqual(
    starts().map(({ restart_confirmed, duplicate_confirmed }) => [restart_confirmed, duplicate_confirmed]),
    [
      [false, false],
      [true, false],
      [true, true],
    ],
  );
  // All three orders are one start, so they share their id.
  assert.equal(new Set(starts().map(({ start_request_id }) => start_request_id)).size, 1);
  assert.deepEqual([questions.length, table.state().ticked], [2, []]);

  agrees = false;
  table.tick('mug', true);
  answers.v2_task_start = [question(true, false)];
  await table.start('立即', ['a']);
  // Three orders from before and the one that raised the question. After the no, none follows.
  assert.equal(starts().length, 4);
  assert.deepEqual([table.state().ticked, table.state().failure], [['mug'], null]);
});

test('a round whose titles no store takes opens as a copy that can be changed', async () => {
  const table = await openTable();
  for (const id of ['mug', 'box']) table.tick(id, true);
  const adjust = () => ({ ...STARTED, start_confirmed: false, title_adjustments: [{ plan_id: 'box' }] });
  // The first copy fails and the second falls through to HOST, which answers with the id 'copy'.
  answers = { v2_task_start: [adjust, adjust], v2_clone_editable: [lose] };
  await table.start('立即', ['a']);
  assert.match(table.state().failure?.reason ?? '', /不会重复复制/);
  await table.start('立即', ['a']);
  assert.deepEqual(table.state().openRound, { planId: 'copy', parentRecordId: 'box-product' });
  // The round itself can't be started as it is.
  assert.deepEqual(table.state().ticked, ['mug']);
  const copies = sent.filter(({ action }) => action === 'v2_clone_editable');
  // The same key on both orders marks the second as a repetition of the first, not as a wish for
  // another copy.
  assert.equal(copies[0]?.request_key, copies[1]?.request_key);
});

test('a planned start needs its time, and sends the moment that the seller means', async () => {
  const table = await openTable();
  table.tick('mug', true);
  await table.start('定时', ['a']);
  assert.deepEqual([told, starts()], [['请先填写定时启动时间'], []]);
  table.change({ startTime: '2027-01-06T09:00' });
  await table.start('定时', ['a']);
  // A time without a zone is read as local time. The expected value is built from local parts too,
  // with 0 for January, so this holds in any zone.
  assert.equal(starts()[0]?.scheduled_at, new Date(2027, 0, 6, 9).toISOString());
  // The planned start has cleared both the tick and the time. The time is filled in again to show
  // that an immediate start sends null all the same.
  table.tick('mug', true);
  table.change({ startTime: '2027-01-06T09:00' });
  await table.start('立即', ['a']);
  assert.equal(starts()[1]?.scheduled_at, null);
});

test('the reason of a failed read goes with the next good one, that of an action with the next action', async () => {
  const table = await openTable();
  const full = () => {
    throw new Error('磁盘已满');
  };
  answers = { v2_task_list: [full], v2_task_retry: [full] };
  await table.read();
  assert.equal(table.state().readFailure, '磁盘已满');
  // A failed read leaves the two rounds of the last good one in place.
  assert.equal(table.state().order.length, 2);
  // The retry fails, then reads the list. That read succeeds and clears readFailure, but leaves
  // the failure of the retry.
  await table.retry(published('a'));
  assert.deepEqual([table.state().readFailure, table.state().failure?.reason], ['', '磁盘已满']);
  await table.read();
  assert.equal(table.state().failure?.reason, '磁盘已满');
  await table.cancel(row('mug'));
  assert.equal(table.state().failure, null);
});

test('rounds stay where they are while their state changes, and what needs the seller comes first after 刷新', async () => {
  rows = [row('old', { state: 'success' }), row('mug'), row('box', { state: 'uncertain' })];
  const table = await openTable();
  assert.deepEqual(table.state().order, ['box', 'mug', 'old']);
  const before = table.state().rounds;
  rows = [row('old', { state: 'failed' }), row('mug'), row('box', { state: 'success' }), row('new')];
  // box was uncertain and is now done, old has failed, yet both keep their places. Only the round
  // that wasn't there before is put on top.
  await table.read();
  assert.deepEqual(table.state().order, ['new', 'box', 'mug', 'old']);
  // The row is a new object with equal content. The state keeps the old object, so whoever
  // compares by identity sees no change.
  assert.equal(table.state().rounds?.mug, before?.mug);
  await table.refresh();
  // Now the states count again: old has failed and moves to the front, box is published and goes
  // to the end.
  assert.deepEqual(table.state().order, ['old', 'new', 'mug', 'box']);
});

test('the result of a run that the seller has closed stays closed until the next run', async () => {
  const last_run = { at: '2027-01-05T01:00:00.000Z', result: '2 成功' };
  rows = [row('mug', { last_run })];
  (await openTable()).closeLastRun('mug');
  // What is kept is the time at which the run ended, and a table made later has it too.
  assert.equal((await openTable()).state().closedRuns.mug, last_run.at);
});

test('each interruption is told, also when the seller has closed the notice of the last one', async () => {
  const cleanup_summary = { count: 1, entries: [] };
  const interrupted = () => ({ rows, cleanup_summary });
  // The first answer is for the read in openTable, the second for the one that is still open when
  // the notice is closed.
  answers.v2_task_list = [interrupted, interrupted];
  const table = await openTable();
  const late = table.read();
  table.closeCleanup();
  await late;
  assert.equal(table.state().cleanup, null);
  // HOST answers without a summary, so this read has no notice. The next one brings it again, and
  // it shows despite the earlier closing.
  await table.read();
  answers.v2_task_list = [interrupted];
  await table.read();
  assert.deepEqual(table.state().cleanup, cleanup_summary);
});

test('a round that the seller wants to publish is ticked in place of others of its product', async () => {
  // It shares the record id of box, so both are rounds of one product.
  const earlier = row('earlier', { record_id: 'box-product' });
  rows = [row('mug'), earlier, row('box', { state: 'generating', startable: false })];
  const table = await openTable();
  for (const id of ['mug', 'earlier']) table.tick(id, true);
  table.change({ openRound: { planId: 'box', parentRecordId: 'box-product' } });
  rows = [row('mug'), earlier, row('box')];
  // This read finds box startable: it unticks the rounds with its record id, which takes out
  // earlier, and then ticks box. mug belongs to another product and stays.
  await table.leadToStart('box');
  const { ticked, wanted, openRound } = table.state();
  assert.deepEqual([ticked, wanted, openRound], [['mug', 'box'], 'box', null]);
});

test('what was settled is shown when its dialog closes, also while another read is open', async () => {
  const table = await openTable();
  const [late, later] = [Promise.withResolvers(), Promise.withResolvers()];
  answers.v2_task_list = [() => late.promise, () => later.promise];
  const settled = table.settle({
    task_id: 't',
    execution_id: 'e',
    outcome: '失败',
    goods_id: '',
    note: '看过',
  });
  // Lets settle get past its action and begin its read, so that this read takes late and the one
  // below takes later.
  await new Promise(resolve => setTimeout(resolve));
  const other = table.read();
  rows = [row('mug', { state: 'failed' })];
  // The older read is answered while the newer one is still open, and its answer has to count.
  // Otherwise settle would return with the old state on show.
  late.resolve({ rows });
  assert.equal(await settled, '');
  assert.equal(table.state().rounds?.mug?.state, 'failed');
  later.resolve({ rows });
  await other;
});

test('a store counts the links that were started there, and all that is left of them', () => {
  const cases: [states: RoundPhase[], says: string][] = [
    [['running', 'waiting'], '0/2 进行中'],
    [['success', 'planned', 'success'], '2/3 · 1 已计划'],
    [['failed', 'success', 'uncertain'], '1/3 · 1 需核对 · 1 失败'],
    [['success'], '1/1 已上架'],
  ];
  for (const [states, says] of cases) {
    // A link without executions adds nothing to the total: one success beside it reads 1/1, not
    // 1/2.
    const [unstarted] = row('mug').links as [MultiLinkTaskRow['links'][0]];
    const started = states.map(state => ({ ...unstarted, executions: [{ ...published('a'), state }] }));
    const links = [...started, unstarted];
    // The row has the stores a, b and c, but nothing was started in b and c, so a single text is
    // expected.
    assert.deepEqual(
      storeProgress(row('mug', { links })).map(({ text }) => text),
      [says],
    );
  }
});
