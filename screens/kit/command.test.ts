/*
 * Checks how commands, action records and the read cache work together over a fake bridge. Before
 * each test the window gets a bridge that calls the current `answer`, so a test decides what comes
 * back by replacing that variable. The types announced by app-data-changed events collect in
 * `changed`, through one listener that serves all the tests.
 */
import assert from 'node:assert/strict';
import { after, beforeEach, test } from 'node:test';
import { getActionRecord, runTrackedAction } from './actions/action-records.ts';
import { cachedCommandResult, cachedInvoke } from './cache.ts';
import { invokeCommand, invokeInBackground } from './command.ts';
import { fireWindowEvent, onWindowEvent } from './window-events.ts';

type Answer = (type: string, payload: unknown) => unknown;
let answer: Answer;
const changed: string[] = [];
after(onWindowEvent('app-data-changed', type => changed.push(type)));

const shown = { id: 'job-1', revision: 1, preparation_revision: 1 };

beforeEach(() => {
  answer = () => ({});
  changed.length = 0;
  Object.assign(window, {
    listingApp: { invoke: (type: string, payload: unknown) => answer(type, payload) },
  });
});

test('only a command that changed data tells the other screens so', async () => {
  answer = async () => ({});
  await invokeCommand('builder.save', { id: '1', revision: 1, form: {} });
  // This type contains none of the verbs that `send` takes for a change, so it must not show up in
  // `changed`.
  await invokeCommand('sop.preparation_plan_generate', shown);
  const failure = new Error('资料版本冲突');
  answer = () => Promise.reject(failure);
  // The caller gets the very error object of the bridge, and a failed save announces nothing. That
  // leaves one entry from three commands.
  await assert.rejects(
    invokeCommand('builder.save', { id: '1', revision: 1, form: {} }),
    error => error === failure,
  );
  assert.deepEqual(changed, ['builder.save']);
});

test('a command that the bridge refuses fails like any other', async () => {
  // This throws at once instead of returning a rejected promise. It still becomes a rejection
  // because invokeBridge is an async function.
  answer = () => {
    throw new Error('不允许');
  };
  await assert.rejects(invokeCommand('settings.get'), /不允许/);
});

test('a command gives its action the product it works on, and an answer of null cancels it', async () => {
  answer = async type => (type === 'sop.sample' ? null : { ok: true });
  await runTrackedAction('plan', '生成方案', () => invokeCommand('sop.preparation_plan_generate', shown));
  const plan = getActionRecord('plan');
  assert.deepEqual(plan?.target, { page: 'sop', id: 'job-1' });
  assert.equal(plan?.assistant, true);

  // The caller still receives the null; only the record of the action turns to cancelled.
  assert.equal(await runTrackedAction('sample', '示例', () => invokeCommand('sop.sample', {})), null);
  assert.equal(getActionRecord('sample')?.status, 'cancelled');
});

test('no button waits for a command in the background; its page hears when no answer has come', async () => {
  // This promise never settles, so only the limit of 20 ms can end the command.
  answer = () => new Promise(() => {});
  let stop: Promise<unknown> | undefined;
  await runTrackedAction('stop', '停止全部', () => {
    stop = invokeInBackground('tasks.stop', {}, { limitMs: 20, unanswered: '请核对任务' });
  });
  // invokeInBackground doesn't attach its answer to the running action, so the click leaves no
  // record.
  assert.equal(getActionRecord('stop'), undefined);
  await assert.rejects(stop as Promise<unknown>, /^Error: 请核对任务$/);

  // This failure comes without any wait for a limit, yet the page's own text for a missing answer
  // takes its place.
  answer = () => Promise.reject(new Error('助手服务退出(代码 3)'));
  await assert.rejects(invokeInBackground('tasks.stop', {}, { unanswered: '请核对任务' }), /请核对任务/);
});

test('a read waits for no earlier one, and an answer that arrives after the data changed is not kept', async () => {
  const answers = [1, 2, 3].map(() => Promise.withResolvers());
  let sent = 0;
  answer = () => answers[sent++]?.promise;

  void cachedInvoke('settings.get');
  const early = cachedInvoke('settings.get');
  fireWindowEvent('feishu-settings-changed');
  // This is the third read, so it gets answers[2]. It is now the newest under its key, and the
  // early answer that arrives after it reaches its own caller but isn't kept.
  const late = cachedInvoke('settings.get');
  answers[2]?.resolve({ feishu_name: '新' });
  assert.deepEqual(await late, { feishu_name: '新' });
  answers[1]?.resolve({ feishu_name: '旧' });
  assert.deepEqual(await early, { feishu_name: '旧' });
  // An omitted payload and an empty one share a key, so this finds what the read without a payload
  // has kept.
  assert.deepEqual(cachedCommandResult('settings.get', {}), { feishu_name: '新' });
  assert.equal(sent, 3);
  answers[0]?.resolve(null);
});
