/*
 * Plays both the seller and the desktop to take an operation plan through its states. The seller's
 * side revises, confirms, executes and controls the plan. The desktop's side reads the step that
 * the sidecar sent unasked and answers it with that step's token. To test what outlasts the
 * program, a test ends the sidecar and opens another one on the same root. The clock comes from
 * the script file, so hours can pass at once.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { DesktopActionMessage, OperationPlan } from '../contract/operation-plans.ts';
import { startSidecar, testRoot, writeScript } from './test-process.ts';

/** A sidecar with the sample plan, and functions for what the seller and the desktop do with it. */
async function openPlan(t: TestContext, root = testRoot()) {
  // Without a root given, each call gets a new one. Passing the root of an earlier plan opens what
  // that sidecar has stored.
  const sidecar = startSidecar(t, root);
  const { invoke } = sidecar;
  const [sample] = await invoke('commander.list');
  assert.ok(sample);
  const { id } = sample;
  const read = () => invoke('commander.get', { id });
  const state = async () => (await read()).state;
  /** The last step that was sent to the desktop. */
  const asked = async (): Promise<DesktopActionMessage> => {
    // Steps arrive outside the answers to commands. Waiting for this answer gives a step that was
    // sent before it time to arrive.
    await invoke('system.ping');
    return JSON.parse(sidecar.unsolicited.at(-1) ?? '{}');
  };
  // Reads the plan anew for each command, because a copy from before a change can be refused as
  // outdated.
  const control = async (action: 'pause' | 'resume' | 'stop') =>
    invoke('commander.control', { ...(await read()), action });
  const revise = async (change: Partial<OperationPlan>) =>
    invoke('commander.revise', { ...(await read()), ...change });
  const execute = async () => {
    await invoke('commander.confirm', await read());
    await invoke('commander.execute', await read());
  };
  // Takes the token of the step sent last, so it can also answer the same step a second time.
  const settle = async (outcome: { result: unknown } | { error: string }) =>
    invoke('commander.desktop_result', { token: (await asked()).token, ...outcome });
  return { ...sidecar, root, read, state, asked, control, revise, execute, settle };
}

/**
 * Keeps a single step, so that the outcome of the update decides the outcome of the plan.
 */
const installation = (plan: OperationPlan) => ({
  steps: plan.steps.slice(0, 1).map(step => ({ ...step, action: 'updates.install', args: {} })),
});

test('a plan is changed, confirmed as the seller saw it, and run step by step', async t => {
  const plan = await openPlan(t);
  const seen = await plan.read();
  const [theme, page] = seen.steps;
  assert.ok(theme && page);
  // A faulty plan can be stored, and its errors are kept with it. They stop the seller only at the
  // attempt to run it.
  await plan.revise({ title: '', steps: [{ ...theme, action: 'tasks.run' }, page] });
  assert.equal((await plan.read()).validation.errors.length, 2);
  await assert.rejects(plan.execute(), /请填写任务名称/);
  await plan.revise({ title: '换颜色', steps: [{ ...theme, args: { theme: 'teal' } }, page] });
  // `seen` is from before two revisions, so the seller would confirm something other than what is
  // stored.
  await assert.rejects(plan.invoke('commander.confirm', seen), { code: 'revision_conflict' });
  // This copy is up to date, but nobody has confirmed it.
  await assert.rejects(plan.invoke('commander.execute', await plan.read()), { code: 'state_conflict' });

  await plan.execute();
  const first = await plan.asked();
  assert.deepEqual([first.action, first.args, first.task_id], ['appearance.set', { theme: 'teal' }, seen.id]);
  await plan.settle({ error: '软件窗口不可用' });
  const failed = await plan.read();
  assert.deepEqual([failed.state, failed.steps[0]?.error], ['failed', '软件窗口不可用']);

  // Resuming a failed plan sends the failed step again under a new token, so that answers to the
  // two attempts can be told apart.
  await plan.control('resume');
  const second = await plan.asked();
  assert.equal(second.action, 'appearance.set');
  assert.notEqual(second.token, first.token);
  // The pause comes while the step is running. Its result is still taken, but the last token stays
  // the same, which shows that the next step wasn't sent.
  await plan.control('pause');
  await plan.settle({ result: { applied: true } });
  assert.deepEqual([await plan.state(), (await plan.asked()).token], ['paused', second.token]);

  await plan.control('resume');
  assert.equal((await plan.asked()).action, 'page.open');
  await plan.settle({ result: { opened: true } });
  const done = await plan.read();
  assert.equal(done.state, 'completed');
  // The error of the first attempt is gone from the step that succeeded later.
  assert.deepEqual(
    done.steps.map(step => [step.state, step.error, step.result]),
    [
      ['completed', '', { applied: true }],
      ['completed', '', { opened: true }],
    ],
  );
});

test('a stopped plan waits for its running step and starts no other', async t => {
  const plan = await openPlan(t);
  await plan.execute();
  // The desktop already has the step, so the plan is `stopping` until the answer comes and
  // `cancelled` after it.
  await plan.control('stop');
  assert.equal(await plan.state(), 'stopping');
  await plan.settle({ result: {} });
  // The last step sent is still the first one, so the page was never asked for.
  assert.deepEqual([await plan.state(), (await plan.asked()).action], ['cancelled', 'appearance.set']);
  // Even a revision that changes nothing makes a cancelled plan fresh again, with all its steps
  // pending.
  await plan.revise({});
  assert.deepEqual(
    (await plan.read()).steps.map(({ state }) => state),
    ['pending', 'pending'],
  );
});

test('a step that was running when the program ended is uncertain, and its late answer changes nothing', async t => {
  const plan = await openPlan(t);
  await plan.execute();
  const { token } = await plan.asked();
  // Ends the sidecar while the desktop still owes an answer, so nobody can tell whether the step
  // was done.
  await plan.end();
  const next = await openPlan(t, plan.root);
  const left = await next.read();
  assert.deepEqual([left.state, left.steps[0]?.state], ['uncertain', 'uncertain']);
  // The token belongs to the earlier run. Its answer is turned down without an error, and the plan
  // stays as it was.
  assert.deepEqual(await next.invoke('commander.desktop_result', { token, result: {} }), { accepted: false });
  assert.deepEqual(await next.read(), left);
  // Opening the program doesn't send the uncertain step again, which might do it twice.
  assert.deepEqual(next.unsolicited, []);
});

test('an update ends the program, and the next version shows whether it was installed', async t => {
  const result = { install_requested: true, version: '1.2.0', previous_version: '1.1.0' };
  const cases: [running: string, state: string][] = [
    ['1.2.0.0', 'completed'],
    ['1.1.0', 'failed'],
  ];
  for (const [version, state] of cases) {
    const plan = await openPlan(t);
    await plan.revise(installation(await plan.read()));
    await plan.execute();
    await plan.settle({ result });
    assert.equal(await plan.state(), 'updating');
    await plan.end();
    const next = await openPlan(t, plan.root);
    // Opening the program again decides nothing yet. The plan waits to be told which version is
    // running.
    assert.equal(await next.state(), 'updating');
    await next.invoke('commander.install_reconcile', { version });
    assert.equal(await next.state(), state);
  }
});

test('a plan fails when the desktop could not start its update', async t => {
  const plan = await openPlan(t);
  await plan.revise(installation(await plan.read()));
  await plan.execute();
  await plan.settle({ result: { install_requested: true, version: '1.2.0' } });
  // A second answer to the same step. The first one only said that the installation was requested,
  // so the plan still has to accept a failure after it.
  await plan.settle({ error: '安装程序无法启动' });
  const { state, steps } = await plan.read();
  assert.deepEqual([state, steps[0]?.error], ['failed', '安装程序无法启动']);
});

test('a plan starts at its time, and is missed when the program opens much later', async t => {
  const plan = await openPlan(t);
  const at = (time: string) => writeScript(plan.root, { now: `2030-05-01T${time}` });
  at('09:00:00');
  // Two times are in play: the clock says 09:00, and the plan is to start at 08:00, which is
  // already past.
  await plan.revise({ run_at: '2030-05-01T08:00' });
  assert.deepEqual((await plan.read()).validation, { ok: false, errors: ['请选择将来的时间'] });

  await plan.revise({ run_at: '2030-05-01T10:00' });
  await plan.execute();
  assert.equal(await plan.state(), 'scheduled');
  // Before its time, a plan that is paused and resumed goes back to waiting and doesn't start at
  // once.
  await plan.control('pause');
  await plan.control('resume');
  assert.equal(await plan.state(), 'scheduled');
  at('10:00:01');
  // No command starts the plan. The sidecar notices the new time by itself, so the test asks until
  // the state changes.
  while ((await plan.state()) === 'scheduled') await new Promise(resolve => setTimeout(resolve, 50));
  assert.equal((await plan.asked()).action, 'appearance.set');

  // Brings the started plan to its end, so that it can be revised and scheduled once more.
  await plan.control('stop');
  await plan.settle({ result: {} });
  await plan.revise({ run_at: '2030-05-01T11:00' });
  await plan.execute();
  await plan.end();
  // Ten minutes and one second after the planned 11:00. One second late, as above, the plan still
  // started; this late, it doesn't.
  at('11:10:01');
  const next = await openPlan(t, plan.root);
  while ((await next.state()) === 'scheduled') await new Promise(resolve => setTimeout(resolve, 50));
  assert.equal(await next.state(), 'missed');
});
