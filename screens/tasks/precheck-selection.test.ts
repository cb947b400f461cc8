/*
 * Runs the check of selected tasks against a real task board whose way out,
 * `window.listingApp.invoke`, is replaced by a recorder with answers set by each test. Calls,
 * questions and toasts are collected in order, and the assertions compare these lists with what
 * the seller should have been asked and told. The shared variables are replaced before each test,
 * and the closures read them when they are called, so a test may change an answer at any moment.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import { message } from 'antd';
import type { ListingTaskRow, PrecheckResult } from '../../contract/tasks.ts';
import type { Question } from '../kit/actions/index.ts';
import { createTaskBoard, type TaskBoard } from './board/index.ts';
import { validateSelection } from './precheck-selection.ts';

type Answer = (payload: Record<string, unknown>) => unknown;

const DAY = '2026-03-07';
/**
 * What the ticks set in `beforeEach` lead to: r1 and r2 in store s1.
 */
const CHECK = { task_keys: ['r1:s1', 'r2:s1'], store_ids: ['s1'], publish_date: DAY };

let answers: Record<string, Answer>;
let sent: [type: string, payload: unknown][];
let questions: Question[];
/**
 * Called for each question, so a test can replace it after the board has been made.
 */
let agree: () => boolean;
let toasts: string[];
let board: TaskBoard;

const task = (record_id: string, status = '待上架') =>
  ({ record_id, store_record_id: 's1', task_key: `${record_id}:s1`, status }) as ListingTaskRow;
const result = (record_id: string, fields: Partial<PrecheckResult> = {}) =>
  ({
    task_key: `${record_id}:s1`,
    product_label: record_id,
    店铺后台名称: '小满厨房',
    ok: true,
    warnings: [],
    fingerprint: `${record_id} as shown`,
    ...fields,
  }) as unknown as PrecheckResult;
/**
 * As a whole the reply is ok only when each result is, and `validated` holds the keys of those
 * that passed.
 */
const reply = (...results: PrecheckResult[]) => ({
  ok: results.every(({ ok }) => ok),
  validated: results.filter(({ ok }) => ok).map(({ task_key }) => task_key),
  results,
});
/**
 * Not ok, yet without an error: only the seller's confirmation is missing.
 */
const LOW_PRICE = result('r2', {
  ok: false,
  requires_confirmation: true,
  warnings: ['价格偏低', '编码重复'],
});

beforeEach(() => {
  // Takes the previous test's mocks off `message` before new ones are put on.
  mock.reset();
  for (const kind of ['success', 'info', 'warning', 'error'] as const)
    mock.method(message, kind, (text: string) => void toasts.push(`${kind} ${text}`));
  [answers, sent, questions, toasts, agree] = [{}, [], [], [], () => true];
  const invoke = async (type: string, payload: Record<string, unknown>) => {
    // Recorded before the answer runs, so an answer that counts the calls already includes its
    // own, and a rejected call is recorded too.
    sent.push([type, payload]);
    return answers[type]?.(payload) ?? {};
  };
  Object.assign(window, { listingApp: { invoke } });
  const created = createTaskBoard({
    ask: async question => {
      questions.push(question);
      return agree();
    },
    navigate: async () => true,
  });
  // A check drops its reply when the board isn't shown, so this is fixed to true.
  board = { ...created, shown: () => true };
  // r3 is published already, and r4 is open but not ticked, so neither may turn up in a check.
  board.change({
    taskDate: DAY,
    taskRows: [task('r1'), task('r2'), task('r3', '已发布'), task('r4')],
    selectedRecordIds: ['r1', 'r2'],
    chosenStoreIds: ['s1'],
  });
});

const checks = () => sent.filter(([type]) => type === 'tasks.validate').map(([, payload]) => payload);

test('warnings are approved for exactly the listings that were shown, and asked about anew when one has changed', async () => {
  answers['tasks.prechecks'] = () => ({ 'r1:s1': result('r1') });
  // Checks one and two return the warning that needs confirmation. The third returns a warning
  // that doesn't need it, which ends the loop.
  answers['tasks.validate'] = () =>
    reply(result('r1'), checks().length < 3 ? LOW_PRICE : result('r2', { warnings: ['价格偏低'] }));
  await validateSelection(board);
  const approved = {
    ...CHECK,
    approve_duplicates: true,
    approve_low_prices: true,
    approval_fingerprints: { 'r1:s1': 'r1 as shown', 'r2:s1': 'r2 as shown' },
  };
  const first = { ...CHECK, approve_duplicates: false, approve_low_prices: false };
  // The first check approves nothing. The second carries the fingerprints from the first reply and
  // still meets a warning, so the seller is asked again and a third check follows.
  assert.deepEqual(checks(), [first, approved, approved]);
  assert.equal(questions.length, 2);
  assert.equal(questions[0]?.content.split('\n')[0], 'r2 · 小满厨房：价格偏低；编码重复');
  assert.deepEqual(toasts, ['success 已通过 2 条任务的预检']);
  // The board keeps what `tasks.prechecks` returned, here only r1, and not the results in the
  // reply.
  assert.deepEqual(Object.keys(board.state().precheckResults), ['r1:s1']);
  assert.equal(board.state().prechecking, false);
});

test('a warning that many stores share is asked about once', async () => {
  // Four results agree in product and warnings and become one line with a count. The fifth has
  // other warnings and keeps its own line with the store name.
  answers['tasks.validate'] = () =>
    reply(LOW_PRICE, LOW_PRICE, LOW_PRICE, LOW_PRICE, { ...LOW_PRICE, warnings: ['编码重复'] });
  agree = () => false;
  await validateSelection(board);
  assert.deepEqual(questions[0]?.content.split('\n').slice(0, 3), [
    'r2 · 4 家店铺：价格偏低；编码重复',
    'r2 · 小满厨房：编码重复',
    '',
  ]);
});

test('nothing is approved when the seller declines or has gone on to another day', async () => {
  answers['tasks.validate'] = () => reply(LOW_PRICE);
  agree = () => false;
  await validateSelection(board);
  assert.deepEqual([checks().length, questions.length], [1, 1]);

  // Changes the day while the check is still running, after its reply has come in.
  answers['tasks.prechecks'] = () => {
    board.changeTaskDate('2026-03-08');
    return {};
  };
  await validateSelection(board);
  // The second check was sent, but its reply was dropped: no further question and no toast.
  assert.deepEqual([checks().length, questions.length, toasts], [2, 1, []]);
});

test('a check is only sent for tasks, and says how it ended', async () => {
  const cases: [selected: string[], validate: Answer, toast: RegExp, checks: number][] = [
    [[], () => reply(), /^warning 请先勾选任务并选择目标店铺$/, 0],
    [['r3'], () => reply(), /没有待上架的任务/, 0],
    [['r1'], () => reply(result('r1', { ok: false, error: '缺少主图' })), /^error .*未通过/, 1],
    [['r1'], () => Promise.reject(new Error('助手正忙')), /^error 助手正忙$/, 1],
  ];
  for (const [selectedRecordIds, validate, toast, sentChecks] of cases) {
    [sent, toasts] = [[], []];
    answers['tasks.validate'] = validate;
    // A store that has every selected product isn't a target any more. In this test, it still is one.
    const state = {
      ...board.state(),
      selectedRecordIds,
      startTaskKeys: selectedRecordIds.filter(id => id !== 'r3'),
    };
    await validateSelection({ ...board, state: () => state });
    // The toasts are joined first, so a pattern with both ^ and $ also proves that there was only
    // one.
    assert.match(toasts.join(), toast);
    assert.equal(checks().length, sentChecks);
  }
});
