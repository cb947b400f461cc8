/*
 * Runs the open plan against a sidecar started for each test, with failures put in between. The
 * plan sends its commands through `window.listingApp`, where `send` can delay a command, refuse it
 * unsent, or carry it out and lose the answer. The tests set `lost`, `held` and `agrees` to choose
 * what happens, and then compare the state of the plan with what the sidecar has stored. For that
 * they use the `invoke` from `openProgram`, which goes around those failures.
 */
import assert from 'node:assert/strict';
import { beforeEach, type TestContext, test } from 'node:test';
import type { MarketingItem } from '../../contract/marketing.ts';
import { SIDECAR_ENDED } from '../../contract/recognized-messages.ts';
import { startSidecar, testRoot, writeScript } from '../../sidecar/test-process.ts';
import { newMarketingItem } from './new-item.ts';
import { createOpenPlan } from './open-plan.ts';

type Invoke = ReturnType<typeof startSidecar>['invoke'];

/** Commands, or actions of one, that are carried out without an answer. */
let lost: string[];
/** Commands that wait until this has ended. */
let held: { type: string; until: Promise<unknown> } | undefined;
/**
 * The titles of the questions the plan has asked, in order. `agrees` is the answer that each of
 * them gets.
 */
let questions: string[];
let agrees: boolean;

beforeEach(() => {
  // These variables are shared by the tests, so a loss that was never used up would otherwise
  // strike in the next one.
  [lost, held, questions, agrees] = [[], undefined, [], false];
  localStorage.clear();
});

/** The open plan above the real sidecar. */
async function openProgram(t: TestContext) {
  const root = testRoot();
  // The sidecar's clock stands at 2 January 2027, so a start on 1 January is past and one in
  // February lies ahead.
  writeScript(root, { now: '2027-01-02T00:00:00Z', step_ms: 10, marketing_executor: 'done' });
  const { invoke } = startSidecar(t, root);
  const send = async (type: string, payload: { action?: string }) => {
    // Holds back each command of this type for as long as `held` is set. A promise that has
    // resolved no longer delays anything, and one that rejects makes the command fail before it
    // reaches the sidecar.
    if (held?.type === type) await held.until;
    // Fails without reaching the sidecar. The entry isn't used up, so a repeated attempt fails as
    // well until `lost` is set anew.
    if (lost[0] === `unsent ${payload.action}`) throw new Error(`${SIDECAR_ENDED}(1)`);
    // The sidecar has carried the command out by the time its answer is thrown away below, so the
    // plan sees a failure although the change is stored.
    const answer = await invoke(type as 'marketing.get', payload as { id: string });
    // A command with an action is matched by that action, one without by its type. The entry is
    // then removed, so only one answer is lost and the next attempt gets through.
    const index = lost.indexOf(payload.action ?? type);
    if (index < 0) return answer;
    lost.splice(index, 1);
    throw new Error(`${SIDECAR_ENDED}(1)`);
  };
  Object.assign(window, { listingApp: { invoke: send } });
  return { invoke, plan: newPlan() };
}

/**
 * A second call stands for the page being opened again: the sidecar and the local storage are the
 * same, but the new plan remembers nothing.
 */
function newPlan() {
  return createOpenPlan(async ({ title }) => {
    questions.push(title);
    return agrees;
  });
}

async function products(invoke: Invoke, reduction: number): Promise<MarketingItem[]> {
  const [store] = await invoke('stores.list');
  if (!store) throw new Error('no store');
  const { items } = await invoke('marketing.catalog', { store_id: store.record_id });
  // Creates a plan only to borrow its form. Its template discount gives each item and SKU the same
  // reduction in a single tier.
  const { form } = await invoke('marketing.create');
  const discount = { mode: 'reduction', values: [reduction] } as const;
  return items.map(item =>
    newMarketingItem(item, store, {
      ...form,
      kind: 'promotion',
      template_discount: { ...discount },
    } as never),
  );
}

const stored = async (invoke: Invoke, id = '') => (await invoke('marketing.get', { id })).form.name;

test('a save without an answer is no conflict, but a change from elsewhere is', async t => {
  const { invoke, plan } = await openProgram(t);
  await plan.open();
  const id = plan.state().plan?.id ?? '';
  plan.patch({ name: '元旦' });
  // This save arrives, so the sidecar already has 元旦 while the plan knows of no success. The next
  // save carries another name and must still not count as a conflict.
  lost = ['marketing.save'];
  assert.equal(await plan.save(), false);
  assert.match(plan.state().failure, /结果未知。请再保存/);
  plan.patch({ name: '元旦限时' });
  assert.equal(await plan.save(), true);
  assert.equal(await stored(invoke, id), '元旦限时');

  const latest = await invoke('marketing.get', { id });
  // Saved past the plan with the latest revision, which leaves the plan with an older one.
  await invoke('marketing.save', { ...latest, form: { ...latest.form, name: '别处' } });
  await plan.check();
  assert.deepEqual([plan.state().isOutdated, plan.state().check], [true, null]);
  // A further edit doesn't get around the conflict: the save is refused and 别处 stays stored until
  // the plan is reloaded.
  plan.patch({ note: '我的' });
  assert.equal(await plan.save(), false);
  assert.deepEqual([plan.state().isOutdated, await stored(invoke, id)], [true, '别处']);
  await plan.reload();
  assert.deepEqual([plan.state().form?.name, plan.state().isOutdated], ['别处', false]);

  const reopened = newPlan();
  await reopened.start();
  assert.equal(reopened.state().plan?.id, id);
});

test('what the seller takes back after a save without an answer is taken back in the stored plan, too', async t => {
  const { invoke, plan } = await openProgram(t);
  await plan.open();
  const id = plan.state().plan?.id;
  // The sidecar now has 减 50, though the plan was told of a failure.
  lost = ['marketing.save'];
  plan.patch({ name: '减 50' });
  assert.equal(await plan.save(), false);
  // The second one is refused, because the first has arrived. Nobody learns that either.
  lost = ['marketing.get'];
  plan.patch({ name: '减 5' });
  assert.equal(await plan.save(), false);
  // This is the name from before both saves, yet it counts as unsaved, because the stored plan may
  // hold something else. Leaving therefore saves it, without a question.
  plan.patch({ name: '' });
  assert.equal(plan.hasUnsavedEdits(), true);
  assert.equal(await plan.leave(), true);
  assert.deepEqual([await stored(invoke, id), questions], ['', []]);
});

test('a hand-over that arrives late is no failure any more', async t => {
  const { invoke, plan } = await openProgram(t);
  const items = await products(invoke, 5);
  await plan.open();
  plan.patch({ kind: 'promotion', name: '元旦', times: ['2027-02-01 08:00', '2027-02-04 23:59'], items });
  await plan.save();
  // The hand-over never reaches the sidecar, so there is no task to find and the plan offers
  // another attempt.
  lost = ['unsent dispatch'];
  assert.equal(await plan.handOver(), undefined);
  assert.match(plan.state().failure, /可以再交一次/);
  const { id = '', revision = 0 } = plan.state().plan ?? {};
  // The same revision is dispatched directly, as if the first hand-over had only been slow.
  // Reading the tasks then finds it and clears the failure.
  await invoke('marketing.manage', { action: 'dispatch', id, revision });
  await plan.readTasks();
  assert.deepEqual([plan.state().failure, plan.state().wasFound], ['', true]);
});

test('a plan is handed over once, also when its answer is lost', async t => {
  const { invoke, plan } = await openProgram(t);
  const items = await products(invoke, 5);
  await plan.open();
  // The start lies a day before the sidecar's clock, so the check stops the hand-over with this
  // one error.
  plan.patch({ kind: 'promotion', name: '元旦', times: ['2027-01-01 08:00', '2027-02-04 23:59'], items });
  assert.equal(await plan.handOver(), undefined);
  assert.deepEqual(plan.state().check?.errors, ['开始时间已经过去']);

  plan.patch({ times: ['2027-02-01 08:00', '2027-02-04 23:59'] });
  // The task is created but its answer is lost. `handOver` still returns it, marked as found
  // rather than as answered.
  lost = ['dispatch'];
  const task = await plan.handOver();
  assert.deepEqual([plan.state().task?.id, plan.state().wasFound], [task?.id, true]);
  // Reads on until the scripted assistant is done. Handing over the unchanged plan after that
  // returns the same task and adds none.
  while (plan.state().task?.status !== '已完成') await plan.readTasks();
  assert.equal((await plan.handOver())?.id, task?.id);
  assert.equal((await plan.readTasks()).length, 1);

  // Who comes back sees what has become of it, until they change the plan.
  const reopened = newPlan();
  await reopened.start();
  await reopened.readTasks();
  assert.equal(reopened.state().task?.submitted, true);
  // The task belongs to the contents it was handed over with. Another name hides it, and the old
  // name brings it back with nothing left to save.
  reopened.patch({ name: '第二版' });
  assert.equal(reopened.state().task, null);
  reopened.patch({ name: '元旦' });
  assert.deepEqual([reopened.state().task?.submitted, reopened.hasUnsavedEdits()], [true, false]);

  // With a change, the stores would get a second activity.
  reopened.patch({ name: '第二版' });
  // `agrees` is still false, so the question is declined and no second task appears. Once it is
  // true, the same call creates a task with another id.
  assert.equal(await reopened.handOver(), undefined);
  assert.equal((await reopened.readTasks()).length, 1);
  agrees = true;
  assert.notEqual((await reopened.handOver())?.id, task?.id);
  assert.deepEqual(questions, ['会再报名一个活动', '会再报名一个活动']);
});

test('a price that may be a typing error, or was not applied, is held back', async t => {
  // The reduction of 29 is what raises the question here. It is declined at first, so no task may
  // exist afterwards.
  const { invoke, plan } = await openProgram(t);
  const items = await products(invoke, 29);
  await plan.open();
  plan.patch({ kind: 'promotion', name: '元旦', times: ['2027-02-01 08:00', '2027-02-04 23:59'], items });
  assert.equal(await plan.handOver(), undefined);
  assert.equal((await plan.readTasks()).length, 0);
  agrees = true;
  // A bulk discount that was typed but not applied stops the hand-over even though the seller
  // would agree. Emptying it with null lets the hand-over through.
  plan.changeBulk({ mode: 'reduction', values: [8] });
  assert.equal(await plan.handOver(), undefined);
  assert.match(plan.state().failure, /还没有应用/);
  plan.changeBulk({ mode: 'reduction', values: [null] });
  assert.ok(await plan.handOver());
});

test('leaving saves, and never traps the seller', async t => {
  const { invoke, plan } = await openProgram(t);
  await plan.open();
  const id = plan.state().plan?.id ?? '';
  plan.patch({ name: '一' });
  const saving = Promise.withResolvers<void>();
  // Keeps the save running until `saving` is resolved, so that leaving falls into the middle of
  // it.
  held = { type: 'marketing.save', until: saving.promise };
  const saved = plan.save();
  // Within the program `leave` rejects during a save, while `mayLeave` waits for the save and then
  // answers true.
  await assert.rejects(plan.leave(), /请等待当前保存完成/);
  // The window can't be told to wait, so it waits by itself.
  const closing = plan.mayLeave();
  saving.resolve();
  assert.deepEqual(await Promise.all([saved, closing]), [true, true]);

  plan.patch({ name: '二' });
  // Two attempts at once both succeed, and the edit is stored.
  assert.deepEqual(await Promise.all([plan.leave(), plan.leave()]), [true, true]);
  assert.equal(await stored(invoke, id), '二');

  plan.patch({ name: '三' });
  // The save now fails before it reaches the sidecar, so 二 stays stored. The seller first declines
  // to give up the edit, and the plan keeps 三.
  held = { type: 'marketing.save', until: Promise.reject(new Error('磁盘已满')) };
  assert.deepEqual([await plan.leave(), plan.state().form?.name], [false, '三']);
  agrees = true;
  assert.equal(await plan.leave(), true);
  assert.deepEqual(questions, ['离开并放弃修改？', '离开并放弃修改？']);
  // After the seller has agreed, 三 is given up and no longer counts as unsaved.
  assert.deepEqual([plan.hasUnsavedEdits(), await stored(invoke, id)], [false, '二']);
});
