/*
 * Drives createLoginCheck against a fake bridge on `window` that records each request and leaves
 * it open until a test answers it. The mocked setTimeout lets a test step through the pause
 * between checks and the answer limit without waiting, while the real setImmediate lets promise
 * callbacks run between steps. The tests then compare the actions that were sent with the state
 * the check publishes. The helpers share `sent`, which is emptied before each test, so an answer
 * goes to the newest request unless a test kept an older one.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import type { LoginReceipt, LoginRequest, LoginState } from '../../contract/stores.ts';
import { STEP_LIMIT } from '../kit/time-limit.ts';
import { createLoginCheck } from './login-check.ts';

const STORES = ['a', 'b'].map(record_id => ({ record_id, name: `${record_id}店` }));

type Request = LoginRequest & { answer: PromiseWithResolvers<LoginReceipt> };

let sent: Request[];
const invoke = (_type: string, request: LoginRequest) => {
  const answer = Promise.withResolvers<LoginReceipt>();
  // The deferred is stored with its request, so a test can still settle it after newer requests
  // were sent.
  sent.push({ ...request, answer });
  return answer.promise;
};
Object.assign(window, { listingApp: { invoke } });

beforeEach(() => {
  sent = [];
  // Enabling timers that are already mocked throws, so those of the previous test are reset first.
  mock.timers.reset();
  mock.timers.enable({ apis: ['setTimeout'] });
});

/**
 * setImmediate fires after the pending microtasks, so chained awaits have got as far as they can
 * by then.
 */
const settle = () => new Promise(setImmediate);
const last = () => sent.at(-1) as Request;
const actions = () => sent.map(({ record_id, action }) => `${record_id} ${action}`);

/**
 * The ids default to those of the newest request, so the receipt passes the id match.
 */
function receipt(status: LoginState, { record_id, attempt_id }: Request = last()): LoginReceipt {
  const shop = { actual_id: '7', actual_name: '七号店', expected_id: '' };
  return { record_id, attempt_id, status, login_status: status, note: '', ...shop, checked_at: 1 };
}

async function answer(status: LoginState, changes: Partial<LoginReceipt> = {}): Promise<void> {
  last().answer.resolve({ ...receipt(status), ...changes });
  await settle();
}

async function pass(ms: number): Promise<void> {
  mock.timers.tick(ms);
  await settle();
}

const statuses = ({ state }: ReturnType<typeof createLoginCheck>) =>
  STORES.map(({ record_id }) => state().results[record_id]?.status);

test('stores are checked one after the other, every two seconds, and one run at a time', async () => {
  const login = createLoginCheck();
  // `run` works synchronously up to its first request, so its state can be compared without
  // settling.
  const run = login.run(STORES);
  assert.deepEqual(statuses(login), ['checking', 'queued']);
  assert.equal(login.state().progress, '正在处理 1/2：a店');
  // Returns at once because the first run is busy. The actions below have no second `a start`.
  await login.run(STORES);
  await answer('checking');
  await pass(1999);
  assert.deepEqual(actions(), ['a start']);
  await pass(1);
  await answer('waiting');
  await pass(2000);
  // `verified` is not under way, so a is finished and b's start goes out within the same settle.
  // The next answer is therefore b's.
  await answer('verified');
  await answer('mismatch');
  await run;
  assert.deepEqual(actions(), ['a start', 'a check', 'a check', 'b start']);
  assert.deepEqual(statuses(login), ['verified', 'mismatch']);
  assert.equal(login.state().busy, false);
});

test('a store whose check fails keeps its reason, and the next one has its turn', async () => {
  // The first two receipts carry a foreign id and are refused. The third has no ids but a failed
  // status and a note, so its own note is shown. Then come a rejected request and silence up to
  // the limit.
  const cases: [fail: () => Promise<void>, note: RegExp][] = [
    [() => answer('verified', { attempt_id: 'another' }), /^核验结果和这家店铺对不上/],
    [() => answer('verified', { record_id: 'b' }), /^核验结果和这家店铺对不上/],
    [
      () => answer('failed', { record_id: '', attempt_id: '', note: '店铺浏览器没有启动' }),
      /^店铺浏览器没有启动$/,
    ],
    [async () => last().answer.reject(new Error('店铺浏览器没有启动')), /^店铺浏览器没有启动$/],
    [() => pass(STEP_LIMIT.limitMs), /没有回应/],
  ];
  for (const [fail, note] of cases) {
    const login = createLoginCheck();
    const run = login.run(STORES);
    await fail();
    await settle();
    assert.match(login.state().results.a?.note ?? '', note);
    await answer('verified');
    await run;
    assert.deepEqual(statuses(login), ['failed', 'verified']);
  }
});

test('after a cancel nothing is asked, and whatever still comes changes nothing', async () => {
  const cases: [moment: string, before: () => Promise<void>][] = [
    ['during a request', async () => {}],
    ['during the wait', () => answer('waiting')],
    ['as the answer comes', async () => last().answer.resolve(receipt('verified'))],
  ];
  for (const [moment, before] of cases) {
    sent = [];
    const login = createLoginCheck();
    const run = login.run(STORES);
    // Kept here because the cancel becomes the newest request.
    const start = last();
    await before();
    login.cancel();
    await run;
    start.answer.resolve(receipt('verified', start));
    // Long enough to fire a pause timer, had one been left running.
    await pass(STEP_LIMIT.limitMs);
    assert.deepEqual(actions(), ['a start', 'a cancel'], moment);
    assert.equal(last().attempt_id, start.attempt_id);
    assert.deepEqual(statuses(login), ['cancelled', 'cancelled'], moment);
    assert.equal(login.state().results.b?.note, '本次核验已取消；浏览器保持打开');
    assert.deepEqual([login.state().busy, login.state().progress], [false, '已取消；可选择店铺重新核验']);

    // Results are merged by store, so a keeps its cancelled one while b runs again.
    const again = login.run(STORES.slice(1));
    await answer('verified');
    await again;
    assert.deepEqual(statuses(login), ['cancelled', 'verified'], moment);
  }
});

test('the shop that was found is saved as the store’s own, or the reason stands there', async () => {
  // The refused receipt comes first: a failed save keeps the found shop and attempt id, so the
  // second bind can still send them.
  const cases: [receipt: Partial<LoginReceipt>, status: LoginState, failure: RegExp | null][] = [
    [{ attempt_id: 'another' }, 'failed', /身份保存回执不匹配/],
    [{}, 'verified', null],
  ];
  const login = createLoginCheck();
  const [store] = STORES as [(typeof STORES)[0]];
  await login.bind(store);
  assert.deepEqual(actions(), []);
  const run = login.run([store]);
  await answer('identity_unbound');
  await run;
  for (const [changes, status, failure] of cases) {
    const bound = login.bind(store);
    const { answer: _, attempt_id, ...request } = last();
    assert.deepEqual(request, {
      record_id: 'a',
      action: 'bind',
      confirmed: true,
      platform_id: '7',
      platform_name: '七号店',
    });
    assert.equal(attempt_id, sent[0]?.attempt_id);
    // The rejection handler is attached before the answer arrives, so the failure is never
    // unhandled.
    const outcome = failure ? assert.rejects(bound, failure) : bound;
    await answer('verified', changes);
    await outcome;
    assert.deepEqual([login.state().results.a?.status, login.state().busy], [status, false]);
  }
});
