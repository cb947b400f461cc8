/*
 * Tests the steps of a start as plain functions from one state and one answer to the next state,
 * without a board, commands or timers. `everyRoad` tries all listed outcomes in all orders for
 * rules that must hold throughout, while `follow` walks a single road for an expected ending. Both
 * draw on `OUTCOMES`, where the first entry of a step has to be the good one. The small builders
 * make answers that succeed, and a case spoils them with a few changes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testDraft } from '../../../contract/listings/test-draft.ts';
import type {
  PrecheckResult,
  RunReply,
  RunRequest,
  TaskExecutionStatus,
  ValidationReply,
} from '../../../contract/tasks.ts';
import type { TakenHandoff } from '../../kit/task-handoff.ts';
import {
  failedStart,
  interruptedStart,
  isStarting,
  type LoadedDay,
  nextStart,
  type Start,
  type Step,
  type StepAnswer,
  seenStart,
  startOfHandoff,
  startOfSelection,
} from './steps-to-running.ts';

/**
 * Can be a fixed date, because the steps take the current day from the loaded data and not from
 * the clock.
 */
const TODAY = '2026-12-30';
const STORES = ['s1', 's2'];
const KEYS = ['rec1:s1', 'rec1:s2'];
/**
 * The id is the one that `entry` and `ran` use, which ties executions and answers to this start.
 * The time of creation is written without a zone and so read as local time, which keeps it on
 * `TODAY` wherever the test runs.
 */
const HANDOFF: TakenHandoff = {
  version: 1,
  item_id: 'd1',
  product_record_id: 'rec1',
  publish_date: TODAY,
  store_ids: STORES,
  auto_start: true,
  state: 'consumed',
  created_at: new Date(`${TODAY}T09:00`).getTime(),
  request_id: 'start-1',
};

/**
 * Everything agrees with `HANDOFF`: the product, both stores, the date, and one open task for each
 * store. Changing one of them is enough to stop or redirect the hand-off.
 */
function day(changes: Partial<LoadedDay> = {}): LoadedDay {
  const rows = KEYS.map((task_key, index) => ({
    task_key,
    record_id: 'rec1',
    store_record_id: STORES[index],
    status: '待上架',
  }));
  return {
    today: TODAY,
    storeIds: STORES,
    draft: testDraft({
      state: 'ready',
      steps: { product: { id: 'rec1' } },
      form: { store_ids: STORES, publish_date: TODAY },
    }),
    rows: rows as unknown as LoadedDay['rows'],
    live: [],
    ...changes,
  };
}

/**
 * By default the first task of this start, seen running.
 */
function entry(changes: Partial<TaskExecutionStatus>): TaskExecutionStatus {
  return {
    task_key: KEYS[0],
    state: '运行中',
    start_request_id: 'start-1',
    run_started: true,
    execution_live: true,
    ...changes,
  } as TaskExecutionStatus;
}

/**
 * One object for each result, matched to `KEYS` by position. So `checked([{}])` is a reply in
 * which the second task is missing, not one in which it has failed.
 */
function checked(
  results: Partial<PrecheckResult>[] = [{}, {}],
  reply: Partial<ValidationReply> = {},
): ValidationReply {
  const all = results.map((result, index) => ({
    task_key: KEYS[index] as string,
    ok: true,
    error: '',
    warnings: [],
    fingerprint: `f${index}`,
    ...result,
  }));
  // `ok` follows from the results, so a single failed one fails the whole reply unless `reply`
  // says otherwise.
  return {
    ok: all.every(({ ok }) => ok),
    error: '',
    warnings: [],
    results: all,
    ...reply,
  } as unknown as ValidationReply;
}

/**
 * By default an answer that confirms the start: its own id, and tasks that did run.
 */
function ran(changes: Partial<RunReply> = {}): RunReply {
  return {
    start_request_id: 'start-1',
    run_started: true,
    started: 2,
    results: KEYS.map(task_key => ({ task_key, ok: true })),
    error: '',
    message: '',
    ...changes,
  } as RunReply;
}

/**
 * The first task fails, but in a way that the seller may approve. That leads to a question, where
 * a plain error would block the start.
 */
const WARNED = checked([{ ok: false, requires_confirmation: true, warnings: ['价格低于3元'] }, {}]);
/**
 * Nothing has run yet. With the seller's consent the tasks are sent a second time, together with
 * this token.
 */
const DUPLICATE = ran({
  run_started: false,
  results: [],
  duplicate_pending: true,
  duplicate_token: 'again',
  error: '已发布',
});
const CANCELLED = ran({
  run_started: false,
  results: [],
  confirmation_required: true,
  confirmation_kind: 'restart',
});
/**
 * Cancelled before anything ran, which ends the start without a question.
 */
const STOPPED = ran({
  run_started: false,
  results: [{ ok: false, status: '已取消' }] as RunReply['results'],
});
/**
 * What it means depends on the step: before the sending nothing can have started, but afterwards
 * the outcome is unknown.
 */
const LOST = new Error('助手服务退出(代码 3)');

/** All possible results of a step. The good one is the first. */
const OUTCOMES: Record<Step['do'], (StepAnswer | Error)[]> = {
  load: [
    day(),
    day({ live: [entry({ task_key: KEYS[1], state: '已完成', status: '已发布' })] }),
    day({ storeIds: ['s1'] }),
    day({ live: [entry({ state: '等待' })] }),
    day({ today: '2026-12-31' }),
    LOST,
  ],
  precheck: [checked(), WARNED, checked([{ ok: false, error: '没有主图' }, {}]), checked([{}]), LOST],
  approve: [checked([{ warnings: ['价格低于3元'], warnings_approved: true }, {}]), WARNED, LOST],
  recheck: [
    day(),
    day({ rows: [] }),
    day({ live: [entry({ state: '等待' })] }),
    day({ today: '2026-12-31' }),
    LOST,
  ],
  claim: [true, false],
  run: [ran(), DUPLICATE, CANCELLED, ran({ run_started: false }), ran({ start_request_id: 'another' }), LOST],
  restart: [ran(), ran({ run_started: false }), LOST],
  ask: [true, false],
};

/** Everything that can happen to a start, in every order, up to a number of steps. */
function* everyRoad(start: Start, most: number, road: Start[] = [start]): Generator<Start[]> {
  // A road also ends when its steps are used up. Its last state may then still have a step, so a
  // check of endings has to look at that first.
  if (!start.step || most === 0) return yield road;
  // The page may be closed at each step, which ends the road there.
  const left = interruptedStart(start);
  yield* everyRoad(left, 0, [...road, left]);
  // The page may first see that the tasks are running, or even that they have ended.
  const sent = start.step.do === 'run' || start.step.do === 'restart';
  // One execution that isn't live any more is enough for an ending. Before anything was sent there
  // is none to see.
  const ended = seenStart(start, sent ? [entry({ execution_live: false })] : []);
  if (sent) yield* everyRoad(ended, 0, [...road, ended]);
  // Once a start is sent, its answer may come before or after the tasks were seen running, so each
  // outcome is tried from both states.
  for (const now of sent ? [start, seenStart(start, [entry({})])] : [start])
    for (const outcome of OUTCOMES[start.step.do]) {
      const next = outcome instanceof Error ? failedStart(now, outcome) : nextStart(now, outcome);
      yield* everyRoad(next, most - 1, [...road, next]);
    }
}

test('whatever happens, tasks are sent once, and once more only with the consent of the seller', () => {
  const manual = { taskKeys: KEYS, storeIds: STORES, publishDate: TODAY, tasks: 1 };
  let sent = 0;
  for (const first of [startOfHandoff(HANDOFF), startOfSelection(manual, 'start-1')])
    for (const road of everyRoad(first, 12)) {
      const sends = road.filter(({ step }) => step?.do === 'run' || step?.do === 'restart');
      // Counts consents that permit another sending: a question asked after the start was sent,
      // followed by exactly the step it had offered. A road of run, question and restart has two
      // sends and one consent, and 2 <= 1 + 1 holds.
      const agreed = road.filter(
        ({ step }, index) =>
          step?.do === 'ask' && isStarting(road[index] as Start) && road[index + 1]?.step === step.agreed,
      );
      assert.ok(sends.length <= 1 + agreed.length);
      for (const { step } of sends)
        if (step && 'payload' in step) {
          // A repeated sending keeps the id, so that executions and answers still belong to the
          // same start.
          assert.equal(step.payload.start_request_id, 'start-1');
          assert.ok(step.payload.task_keys.length > 0);
        }
      // A start that was sent never ends as if nothing had been sent.
      const last = road.at(-1) as Start;
      if (sends.length > 0 && !last.step)
        assert.ok(!['blocked', 'consumed'].includes(last.state), last.state);
      sent += Number(sends.length > 0);
    }
  // The rules above would also hold if no road ever sent anything, so this makes sure that many
  // do.
  assert.ok(sent > 100);
});

/** Carries out the steps of a start. A step without a given result succeeds. */
function follow(
  outcomes: Partial<Record<Step['do'], (StepAnswer | Error)[]>>,
  from = startOfHandoff(HANDOFF),
): [Start, Step[]] {
  // `shift` below uses the lists up, and several cases share the same ones.
  const left = structuredClone(outcomes);
  const steps: Step[] = [];
  let start = from;
  while (start.step) {
    steps.push(start.step);
    // Given results are used up in order, then the good one follows. With `run: [DUPLICATE]` the
    // first sending meets the duplicate, the question is answered with yes, and the second sending
    // succeeds: two sends.
    const outcome = left[start.step.do]?.shift() ?? OUTCOMES[start.step.do][0];
    start = outcome instanceof Error ? failedStart(start, outcome) : nextStart(start, outcome as StepAnswer);
  }
  return [start, steps];
}

/**
 * Both kinds of sending count, since each of them can set tasks running.
 */
function sentBy(steps: Step[]): RunRequest[] {
  return steps.flatMap(step => (step.do === 'run' || step.do === 'restart' ? [step.payload] : []));
}

test('a hand-off ends where what was found leaves it', () => {
  const warnings = { precheck: [WARNED] };
  const yesterday = { ...HANDOFF, created_at: HANDOFF.created_at - 24 * 3600_000 };
  const cases: [
    what: string,
    outcomes: Parameters<typeof follow>[0],
    state: string,
    sends: number,
    reason?: RegExp,
    handoff?: TakenHandoff,
  ][] = [
    ['all is well', {}, 'started', 1],
    ['for another day', { load: [day({ today: '2026-12-29' })] }, 'selection_only', 0],
    ['left over from yesterday', {}, 'selection_only', 0, undefined, yesterday],
    ['a store is gone', { load: [day({ storeIds: ['s2'] })] }, 'blocked', 0, /不在店铺列表/],
    ['a task is missing', { load: [day({ rows: day().rows.slice(1) })] }, 'blocked', 0, /未加载完整/],
    ['the draft changed', { load: [day({ draft: testDraft({ state: 'ready' }) })] }, 'blocked', 0, /有变化/],
    ['a task runs already', { load: [day({ live: [entry({ state: '等待' })] })] }, 'blocked', 0, /先核对/],
    [
      'a task began meanwhile',
      { recheck: [day({ live: [entry({ state: '运行中' })] })] },
      'blocked',
      0,
      /先核对/,
    ],
    ['the day has changed', { recheck: [day({ today: '2026-12-31' })] }, 'blocked', 0, /新的一天/],
    ['a fault', { precheck: [checked([{ ok: false, error: '没有主图' }, {}])] }, 'blocked', 0, /没有主图/],
    ['a task was not checked', { precheck: [checked([{}])] }, 'blocked', 0, /未全部通过/],
    ['warnings, not approved', { ...warnings, ask: [false] }, 'cancelled', 0, /^已返回修改，未启动任务。$/],
    ['warnings, approved', warnings, 'started', 1],
    ['warnings of another kind by then', { ...warnings, approve: [WARNED] }, 'blocked', 0, /还是没有通过/],
    ['another page took it', { claim: [false] }, 'consumed', 0],
    ['duplicates, approved', { run: [DUPLICATE] }, 'started', 2],
    ['duplicates, not approved', { run: [DUPLICATE], ask: [false] }, 'cancelled', 1],
    ['cancelled before, not wanted', { run: [CANCELLED], ask: [false] }, 'cancelled', 1],
    ['cancelled before, wanted', { run: [CANCELLED] }, 'started', 2],
    [
      'no word that it runs',
      { run: [ran({ run_started: false, results: [] })] },
      'unconfirmed',
      1,
      /未确认进入实际运行/,
    ],
    [
      'the answer to another start',
      { run: [ran({ start_request_id: 'another' })] },
      'unconfirmed',
      1,
      /未确认/,
    ],
    [
      'refused, in a word without its id',
      { run: [{ error: '店铺未登录' } as RunReply] },
      'unconfirmed',
      1,
      /^店铺未登录$/,
    ],
    ['stopped before the first step', { run: [STOPPED] }, 'cancelled', 1],
    ['no answer', { run: [LOST] }, 'uncertain', 1, /未知/],
  ];
  for (const [what, outcomes, state, sends, reason, handoff] of cases) {
    const [start, steps] = follow(outcomes, startOfHandoff(handoff ?? HANDOFF));
    assert.equal(start.state, state, what);
    assert.equal(sentBy(steps).length, sends, what);
    // A case without a `reason` demands that none is given, so an unexpected text fails it too.
    assert.match(start.progress.reason ?? '', reason ?? /^$/, what);
  }
});

test('an approval covers what was found, and goes with the start', () => {
  const duplicate = { duplicate_pending: true, duplicate_token: 'token', error: '已发布' };
  const [, steps] = follow({ precheck: [{ ...WARNED, ...duplicate }] });
  // The steps before it are loading, the check and the question.
  const [, , , approve] = steps;
  // The fingerprints are those of the check that the seller was shown, so the approval holds for
  // these findings. Warnings and duplicate are approved together in one question.
  assert.deepEqual(approve && 'payload' in approve && approve.payload, {
    task_keys: KEYS,
    store_ids: STORES,
    publish_date: TODAY,
    start_request_id: 'start-1',
    approve_duplicates: true,
    approve_low_prices: true,
    approval_fingerprints: { 'rec1:s1': 'f0', 'rec1:s2': 'f1' },
    duplicate_approval: 'token',
  });
  // The token goes along with the first sending, so the duplicate needn't be asked about again.
  assert.deepEqual(
    sentBy(steps).map(({ duplicate_approval }) => duplicate_approval),
    ['token'],
  );
});

test('only stores that lack the product are started', () => {
  // The first store has the product already. The execution is given to both `load` and `recheck`,
  // because the good outcome of a step reports none.
  const live = [entry({ task_key: KEYS[0], state: '已完成', status: '已发布' })];
  const [, steps] = follow({
    load: [day({ live })],
    precheck: [checked([{}, {}])],
    recheck: [day({ live })],
  });
  assert.deepEqual(
    sentBy(steps).map(({ task_keys }) => task_keys),
    [['rec1:s2']],
  );
});

test('a task that is seen running settles a start that nobody answered', () => {
  const [lost] = follow({ run: [LOST] });
  // Each entry misses in one point: it belongs to another start, has not really begun, or is for a
  // task outside this start.
  const others: Partial<TaskExecutionStatus>[] = [
    { start_request_id: 'another' },
    { run_started: false },
    { task_key: 'rec2:s1' },
  ];
  // The very same object has to come back, not an equal one: the board compares by identity to
  // tell whether anything has changed.
  for (const other of others) assert.equal(seenStart(lost, [entry(other)]), lost);
  const seen = seenStart(lost, [entry({})]);
  assert.deepEqual([seen.state, seen.progress.reason], ['started', '']);
  assert.equal(seenStart(seen, [entry({})]), seen);
});

test('a start that was seen running stays one when its answer is lost, and ends with its tasks', () => {
  const sent = startOfSelection(
    { taskKeys: KEYS, storeIds: STORES, publishDate: TODAY, tasks: 1 },
    'start-1',
  );
  // The tasks are known to run, so the lost answer no longer puts the start in doubt.
  assert.equal(failedStart(seenStart(sent, [entry({})]), LOST).state, 'started');

  const over = { execution_live: false, status: '已发布' };
  // A publication that awaits confirmation is neither a success nor a failure, so it is counted as
  // unclear.
  const other = { ...over, task_key: KEYS[1], status: '发布待确认' };
  assert.deepEqual(seenStart(sent, [entry(over), entry(other)]).ended, {
    published: 1,
    failed: 0,
    unclear: 1,
  });
  // One task that is still running keeps the whole start from being over.
  assert.equal(seenStart(sent, [entry(over), entry({ ...other, execution_live: true })]).ended, null);
  // With an empty status, the result of the last run decides how the task is counted.
  const planned = { ...over, status: '', last_run: { finished_at: '', result: '已发布' } };
  assert.equal(seenStart(sent, [entry(planned)]).ended?.published, 1);
});
