/*
 * Runs the commander's commands against a started sidecar, with the test in the place of both the
 * seller and the desktop. `openTask` wraps the sample task in functions that read it afresh before
 * each command, because a command is refused when its revision or digest is outdated. A step goes
 * out as an unsolicited message, and the test answers it by its token. Opening a second sidecar on
 * the same root stands for a restart of the program.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { CommanderTask, DesktopActionMessage } from '../contract/commander.ts';
import { startSidecar, testRoot, writeScript } from './test-process.ts';

/** A sidecar with the sample task, and functions for what the seller and the desktop do with it. */
async function openTask(t: TestContext, root = testRoot()) {
  const sidecar = startSidecar(t, root);
  const { invoke } = sidecar;
  // The program proposes the sample when it first starts with no tasks. After a restart on the
  // same root, this finds the stored task again.
  const [sample] = await invoke('commander.list');
  assert.ok(sample);
  const { id } = sample;
  const read = () => invoke('commander.get', { id });
  const state = async () => (await read()).state;
  /** The last step that was sent to the desktop. */
  const asked = async (): Promise<DesktopActionMessage> => {
    // A step is emitted in a microtask and may come after the reply to its command. Another round
    // trip gives it time to arrive.
    await invoke('system.ping');
    // Without any message, the fields are undefined and a comparison fails, rather than the
    // parsing.
    return JSON.parse(sidecar.unsolicited.at(-1) ?? '{}');
  };
  const control = async (action: 'pause' | 'resume' | 'stop') =>
    invoke('commander.control', { ...(await read()), action });
  const revise = async (change: Partial<CommanderTask>) =>
    invoke('commander.revise', { ...(await read()), ...change });
  // Confirming changes the state, but neither the revision nor the digest.
  const execute = async () => {
    await invoke('commander.confirm', await read());
    await invoke('commander.execute', await read());
  };
  // Uses the token of the last message, so settling twice without a new step answers the same
  // attempt twice.
  const settle = async (outcome: { result: unknown } | { error: string }) =>
    invoke('commander.desktop_result', { token: (await asked()).token, ...outcome });
  return { ...sidecar, root, read, state, asked, control, revise, execute, settle };
}

/**
 * Keeps a single step, because an installation has to be the last one. The step keeps its id, by
 * which `commander.revise` finds it.
 */
const installation = (task: CommanderTask) => ({
  steps: task.steps.slice(0, 1).map(step => ({ ...step, action: 'updates.install', args: {} })),
});

test('a task is changed, confirmed as the seller saw it, and run step by step', async t => {
  const task = await openTask(t);
  const seen = await task.read();
  const [theme, page] = seen.steps;
  assert.ok(theme && page);
  await task.revise({ title: '', steps: [{ ...theme, action: 'tasks.run' }, page] });
  // One error is for the empty title, the other for `tasks.run`, which isn't a desktop action.
  assert.equal((await task.read()).validation.errors.length, 2);
  await assert.rejects(task.execute(), /请填写任务名称/);
  await task.revise({ title: '换颜色', steps: [{ ...theme, args: { theme: 'teal' } }, page] });
  // `seen` has revision 1, and two changes have made it 3.
  await assert.rejects(task.invoke('commander.confirm', seen), { code: 'revision_conflict' });
  // This copy is up to date, but the task is still a draft: each change takes back a confirmation.
  await assert.rejects(task.invoke('commander.execute', await task.read()), { code: 'state_conflict' });

  await task.execute();
  const first = await task.asked();
  assert.deepEqual([first.action, first.args, first.task_id], ['appearance.set', { theme: 'teal' }, seen.id]);
  await task.settle({ error: '软件窗口不可用' });
  const failed = await task.read();
  assert.deepEqual([failed.state, failed.steps[0]?.error], ['failed', '软件窗口不可用']);

  // The failed step is the first one not completed, so resuming tries it again. The error has
  // removed the sent step, which is why a new message with a new token goes out.
  await task.control('resume');
  const second = await task.asked();
  assert.equal(second.action, 'appearance.set');
  assert.notEqual(second.token, first.token);
  // Pausing doesn't call back the step that was sent. Its result is still taken, but the next step
  // isn't sent, so the last token stays the same.
  await task.control('pause');
  await task.settle({ result: { applied: true } });
  assert.deepEqual([await task.state(), (await task.asked()).token], ['paused', second.token]);

  await task.control('resume');
  assert.equal((await task.asked()).action, 'page.open');
  await task.settle({ result: { opened: true } });
  const done = await task.read();
  assert.equal(done.state, 'completed');
  // The first step's error is empty again, because running a step clears it.
  assert.deepEqual(
    done.steps.map(step => [step.state, step.error, step.result]),
    [
      ['completed', '', { applied: true }],
      ['completed', '', { opened: true }],
    ],
  );
});

test('a stopped task waits for its running step and starts no other', async t => {
  const task = await openTask(t);
  await task.execute();
  // The first step is still without an answer, so the task can't be cancelled at once.
  await task.control('stop');
  assert.equal(await task.state(), 'stopping');
  await task.settle({ result: {} });
  // The last message is still the first step: `page.open` was not sent.
  assert.deepEqual([await task.state(), (await task.asked()).action], ['cancelled', 'appearance.set']);
  // Even a change without any new values makes a new draft, in which the completed step is pending
  // again.
  await task.revise({});
  assert.deepEqual(
    (await task.read()).steps.map(({ state }) => state),
    ['pending', 'pending'],
  );
});

test('a step that was running when the program ended is uncertain, and its late answer changes nothing', async t => {
  const task = await openTask(t);
  await task.execute();
  const { token } = await task.asked();
  await task.end();
  // Starting removes the unanswered step from the records, so the old token below finds nothing.
  const next = await openTask(t, task.root);
  const left = await next.read();
  assert.deepEqual([left.state, left.steps[0]?.state], ['uncertain', 'uncertain']);
  assert.deepEqual(await next.invoke('commander.desktop_result', { token, result: {} }), { accepted: false });
  assert.deepEqual(await next.read(), left);
  // The new program doesn't send the uncertain step again by itself.
  assert.deepEqual(next.unsolicited, []);
});

test('an update ends the program, and the next version shows whether it was installed', async t => {
  const result = { install_requested: true, version: '1.2.0', previous_version: '1.1.0' };
  // The first version has one more part than the requested 1.2.0 and still counts as the same. The
  // second is the version from before the update.
  const cases: [running: string, state: string][] = [
    ['1.2.0.0', 'completed'],
    ['1.1.0', 'failed'],
  ];
  for (const [version, state] of cases) {
    const task = await openTask(t);
    await task.revise(installation(await task.read()));
    await task.execute();
    await task.settle({ result });
    // The desktop's answer only says that the installation was requested, so the step isn't
    // completed yet.
    assert.equal(await task.state(), 'updating');
    await task.end();
    const next = await openTask(t, task.root);
    // Unlike other open steps, one that is updating doesn't become uncertain at the start. It
    // waits for the version to be reported.
    assert.equal(await next.state(), 'updating');
    await next.invoke('commander.install_reconcile', { version });
    assert.equal(await next.state(), state);
  }
});

test('a task fails when the desktop could not start its update', async t => {
  const task = await openTask(t);
  await task.revise(installation(await task.read()));
  await task.execute();
  await task.settle({ result: { install_requested: true, version: '1.2.0' } });
  // A result for an installation keeps the sent step, so the same token can still report a failure
  // afterwards.
  await task.settle({ error: '安装程序无法启动' });
  const { state, steps } = await task.read();
  assert.deepEqual([state, steps[0]?.error], ['failed', '安装程序无法启动']);
});

test('a task starts at its time, and is missed when the program opens much later', async t => {
  const task = await openTask(t);
  // Fixes the time that the sidecar takes for now, so that the test doesn't wait for hours.
  const at = (time: string) => writeScript(task.root, { now: `2030-05-01T${time}` });
  at('09:00:00');
  await task.revise({ run_at: '2030-05-01T08:00' });
  assert.deepEqual((await task.read()).validation, { ok: false, errors: ['请选择将来的时间'] });

  await task.revise({ run_at: '2030-05-01T10:00' });
  await task.execute();
  assert.equal(await task.state(), 'scheduled');
  // Resuming compares the time again, so a task that isn't due goes back to its schedule and
  // doesn't run early.
  await task.control('pause');
  await task.control('resume');
  assert.equal(await task.state(), 'scheduled');
  at('10:00:01');
  // No command starts the task when its time comes, so the test asks until the state changes.
  while ((await task.state()) === 'scheduled') await new Promise(resolve => setTimeout(resolve, 50));
  assert.equal((await task.asked()).action, 'appearance.set');

  // Stopping and answering the open step lead to `cancelled`, from where the task can be revised.
  await task.control('stop');
  await task.settle({ result: {} });
  await task.revise({ run_at: '2030-05-01T11:00' });
  await task.execute();
  await task.end();
  // The time moves on while no program runs. One second late, the task above still started; ten
  // minutes and one second late, this one is missed.
  at('11:10:01');
  const next = await openTask(t, task.root);
  while ((await next.state()) === 'scheduled') await new Promise(resolve => setTimeout(resolve, 50));
  assert.equal(await next.state(), 'missed');
});
