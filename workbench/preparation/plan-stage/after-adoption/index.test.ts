/*
 * Runs adopted plans against a scripted sidecar and checks how a listing gets from its commit over
 * the authorisation to its publish tasks. The tests open a product, adopt its plan at once or put
 * off what follows, let a step fail by a rule, and then hand the listing over again. The pairs
 * they compare, such as committed and synced, are the states of the plan's builder_handoff and
 * task_handoff, and `sent` shows which publishing steps really went out. Throughout, a step whose
 * outcome is unknown must not be repeated by the program; only the seller may send it again.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import type { ExecutionPolicy } from '../../../../contract/products/plan.ts';
import { type Between, sidecarRequests, startService } from '../../../../host/sop-api/test-service.ts';
import { Unanswered } from '../../../../host/sop-api/time-limit.ts';
import { waitAtMost } from '../../../../platform/wait.ts';
import type { Rule } from '../../../../sidecar/protocol/script.ts';
import { drawImages } from '../../orders/test-order.ts';
import type { ProductView } from '../../test-opened-product.ts';
import { BY_ITSELF, openHandOver, STEPS } from '../test-hand-over.ts';
import { addChannel } from '../test-plan.ts';

/** Much shorter than the real one. */
const LIMIT_MS = 1_500;
/** The listing waits for its images. */
const WITH_IMAGES: ExecutionPolicy = {
  ...BY_ITSELF,
  ai_image_generation: true,
  image_profile_id: 'channel-1',
  image_types: ['main'],
};

test('a whole plan gets to its publish tasks by itself', async t => {
  // The wrapper below needs `byHand`, which exists only once openHandOver has returned, so it
  // calls through this variable. Until that is replaced, a request through the wrapper would fail,
  // because assert.rejects doesn't accept a promise that is fulfilled.
  let publishByHand = async () => {};
  const product = await openHandOver(t, invoke => async (type, payload) => {
    // Tried before each wrapped request, so the seller's commit is refused at every such point of
    // the hand-over and not just at its start.
    await assert.rejects(publishByHand(), /商品正在处理中/);
    return invoke(type, payload as never);
  });
  const { act, adopt, progress, sent, read, store, byHand } = product;
  publishByHand = () => byHand('builder.commit');
  await adopt({ execution_policy: BY_ITSELF });
  assert.deepEqual(await progress(), ['committed', 'synced']);
  assert.deepEqual(sent, STEPS);
  await store({ plan_source: { kind: 'materials', pending: [] } });
  await assert.rejects(act('plan_generate', { content: '换一个' }), /商品记录已经创建/);
  const { record_id, task_keys, preparation } = await read();
  assert.deepEqual(preparation.operation_plan?.task_handoff?.task_keys, task_keys);
  // One key for the one store, made of the record and the store. The plan's hand-over and the
  // product have to hold the same keys.
  assert.deepEqual(task_keys, [`${record_id}:recstore01`]);
});

test('however a commit or an authorisation ends, it is sent once, and what is uncertain waits for the seller', async t => {
  // `isDone` tells whether the step took effect although its answer was lost or came too late.
  // Then the next look finds it done and goes on; otherwise it stays uncertain.
  const ends: [end: string, isDone: boolean][] = [
    ['error', false],
    ['half', false],
    ['hang', false],
    ['exit', false],
    ['late', true],
    ['lose', true],
    ['exit_after', true],
  ];
  const impatient: Between = invoke => async (type, payload) => {
    // The result is wrapped in an object so that a step which answers with nothing isn't taken for
    // one that ran out of time.
    const answer = invoke(type, payload as never).then(result => ({ result }));
    const answered = await waitAtMost(LIMIT_MS, answer);
    if (!answered) throw new Unanswered();
    return answered.result;
  };
  await Promise.all(
    ends.map(async ([end, isDone]) => {
      const product = await openHandOver(t, impatient);
      const { script, sent, adoptLater, handOver, byHand, invoke, builder_id } = product;
      await adoptLater();
      // The delay is 1,500 + 500 = 2,000 ms, so an answer held back that long misses the limit of
      // `impatient` by half a second.
      const breakOff = (type: string) =>
        script({ rules: [{ type, do: end, message: '断开', delay_ms: LIMIT_MS + 500 }] });

      breakOff('builder.commit');
      // With a step that wasn't done, the second hand-over meets a sidecar that works again and
      // must still report the commit as uncertain. Only the seller's commit clears that, and then
      // the same is played through for the authorisation.
      if (!isDone) {
        assert.deepEqual(await handOver(), ['commit_uncertain', undefined], end);
        script({});
        assert.deepEqual(await handOver(), ['commit_uncertain', undefined], end);
        await byHand('builder.commit');
        breakOff('builder.authorize');
        assert.equal((await handOver())[0], 'committed', end);
        script({});
        assert.deepEqual(await handOver(), ['committed', 'authorize_uncertain'], end);
        await byHand('builder.authorize');
      }
      assert.deepEqual(await handOver(), ['committed', 'synced'], end);
      // What isn't done is sent once more: by the seller.
      assert.deepEqual(sent, isDone ? STEPS : STEPS.flatMap(step => [step, step]), end);
      const { form } = await invoke('builder.get', { id: builder_id });
      // Even where both steps were sent twice, the listing has a single task on its publish date.
      assert.equal((await invoke('tasks.list', { publish_date: form.publish_date ?? '' })).length, 1);
    }),
  );
});

test('when the program ends around a commit or an authorisation, the next start sends it no second time', async () => {
  // When the program ends before the step, nothing was sent, yet the next start has to call it
  // uncertain: it can't tell this from a request whose answer was lost. When it ends after the
  // answer, the next start finds the step done and completes the rest.
  const ends = [
    ['builder.commit', 'before', ['commit_uncertain', undefined]],
    ['builder.commit', 'after', ['committed', 'synced']],
    ['builder.authorize', 'before', ['committed', 'authorize_uncertain']],
    ['builder.authorize', 'after', ['committed', 'synced']],
  ] as const;
  await Promise.all(
    ends.map(async ([step, moment, expected]) => {
      // The path is resolved here because a script given with -e has no file of its own from which
      // a relative import could start.
      const parameters = [import.meta.resolve('../test-hand-over.ts'), step, moment];
      const script = `(${handOverAndDie})(${JSON.stringify(parameters)})`;
      const program = spawn(process.execPath, ['-e', script], {
        stdio: ['ignore', 'pipe', 'inherit'],
      });
      // The output is read while waiting for the end, and both begin together, so neither the text
      // nor the close event can be missed.
      const [printed, [code]] = await Promise.all([text(program.stdout), once(program, 'close')]);
      // The code 7 proves that the process ended at the chosen step. Had it run through without
      // sending that step, it would have ended with 0.
      assert.equal(code, 7);
      const { root, id } = JSON.parse(printed);

      const { route, end } = await startService(root);
      const path = `preparation-jobs/${id}`;
      const { revision, preparation } = await route<ProductView>('GET', path);
      const request = { revision, preparation_revision: preparation.revision };
      const { operation_plan: plan } = (await route<ProductView>('POST', `${path}/plan_continue`, request))
        .preparation;
      assert.deepEqual([plan?.builder_handoff?.status, plan?.task_handoff?.status], expected);
      // Counts the requests of both processes, as they share the directory. After a commit that
      // was answered there is 1, from the first process; before it there are 0, so the new start
      // has added none.
      const sent = sidecarRequests(root, step).length;
      assert.equal(sent, moment === 'after' ? 1 : 0, step);
      await end();
      // Removed here, after the service has ended, since the first process never runs its own
      // clean-up.
      rmSync(root, { recursive: true, force: true, maxRetries: 5 });
    }),
  );
});

test('after an uncertain commit, nothing else publishes the listing, whatever becomes of the plan', async t => {
  const product = await openHandOver(t);
  const { id, service, route, read, script, sent, fill, store, adoptLater, handOver, byHand } = product;
  await adoptLater();
  script({ rules: [{ type: 'builder.commit', do: 'error', message: '断开' }] });
  assert.deepEqual(await handOver(), ['commit_uncertain', undefined]);
  const request = { revision: (await read()).revision, confirmed: true };
  // The listing job has its own ways to publish, and they must respect the uncertain commit of the
  // plan as well.
  for (const action of ['execute', 'prepare-bind'])
    await assert.rejects(route('POST', `listing-jobs/${id}/${action}`, request), /禁止重复提交/);

  // Another date makes the draft differ from what was adopted, which is reported first. With the
  // former date back, the uncertain commit shows again: a detour through the form doesn't clear
  // it.
  await fill({ publish_date: '2099-12-30' });
  assert.deepEqual(await handOver(), ['snapshot_drift', undefined]);
  await fill({ publish_date: '2099-12-31' });
  // What was noted in the plan is kept elsewhere while the seller works on other images.
  const { builder_handoff, ...plan } = (await read()).preparation.operation_plan ?? {};
  await store({ operation_plan: plan });
  assert.deepEqual(await handOver(), ['commit_uncertain', undefined]);
  // The record was found, but then the drafts were restored from a backup.
  await service.inTurn(id, save => save({ record_id: 'rec1' }));
  await assert.rejects(byHand('builder.commit'), /可能是恢复了旧备份/);
  assert.deepEqual(sent, ['builder.commit']);
});

test('what the seller begins on the page of the draft is finished there, and the plan never repeats it', async t => {
  const { read, script, sent, store, adoptLater, handOver, byHand } = await openHandOver(t);
  await adoptLater();
  await assert.rejects(byHand('builder.commit'), /请先在商品方案里补齐/);
  script({ rules: [{ type: 'builder.check', do: 'error', message: '断开' }] });
  await handOver();
  // Puts the plan back under review, as if a new one had been made, and returns a function that
  // restores the plan as it was read.
  const review = async () => {
    const { operation_plan: plan } = (await read()).preparation;
    await store({ operation_plan: { ...plan, state: '待审核方案', execution_ready_plan: undefined } });
    return () => store({ operation_plan: plan });
  };
  const takeBack = await review();
  await assert.rejects(byHand('builder.commit'), /有新的方案，还没有采用/);
  await takeBack();

  script({ rules: [{ type: 'builder.commit', do: 'error', message: '断开' }] });
  await assert.rejects(byHand('builder.commit'), /断开/);
  assert.deepEqual(await handOver(), ['commit_uncertain', undefined]);
  // This time the plan stays under review. A new plan bars a commit that hasn't begun, as above,
  // but not the end of one that has.
  await review();
  await byHand('builder.commit');
  assert.ok((await read()).record_id);

  script({ rules: [{ type: 'builder.authorize', do: 'error', message: '断开' }] });
  await assert.rejects(byHand('builder.authorize'), /断开/);
  assert.deepEqual(await handOver(), ['committed', 'authorize_uncertain']);
  await byHand('builder.authorize');
  assert.deepEqual(await handOver(), ['committed', 'synced']);
  // Each step was sent twice, both times by the seller: once broken off and once completed. The
  // hand-overs in between sent neither.
  assert.deepEqual(
    sent,
    STEPS.flatMap(step => [step, step]),
  );
});

test('the stores of a listing are known also when the seller has got no answer to any step', async t => {
  const { read, script, adoptLater, handOver, byHand } = await openHandOver(t);
  await adoptLater();
  // The failed check lets the plan get far enough for publishing by hand; straight after the
  // adoption, the test before this one sees the commit refused.
  script({ rules: [{ type: 'builder.check', do: 'error', message: '断开' }] });
  await handOver();
  for (const type of STEPS) {
    script({ rules: [{ type, do: 'exit_after' }] });
    // Any rejection passes here. That the steps did take effect is proved only by the task key at
    // the end.
    await assert.rejects(byHand(type));
  }
  assert.equal((await read()).task_keys?.length, 1);
});

test('a listing waits for its images, nothing is made twice, and only one side publishes it', async t => {
  for (const isPublishedByJob of [false, true]) {
    const product = await openHandOver(t);
    const { root, id, route, act, adopt, read, claim, hand, progress, handOver, settled, sent } = product;
    addChannel(root);
    await adopt({ execution_policy: WITH_IMAGES });
    const orders = async () =>
      Object.values((await read()).preparation.requests ?? {}).map(
        ({ module, state }) => `${module} ${state}`,
      );
    // The title and the SKUs come from the adopted plan, so only the images are left to make.
    // While they are pending, a hand-over begins neither step.
    assert.deepEqual((await orders()).sort(), ['images pending', 'skus completed', 'title completed']);
    assert.deepEqual(await handOver(), [undefined, undefined]);

    const order = await claim('images');
    await hand(order, { assets: await drawImages(order) });
    if (isPublishedByJob) {
      const { revision } = await read();
      await route('POST', `listing-jobs/${id}/check`, { revision });
      await route('POST', `listing-jobs/${id}/execute`, { revision });
      await settled(id);
      // Once the listing job has published, the plan can't go on, and its own states stay empty.
      // In the other round the plan publishes and sends both steps itself.
      await assert.rejects(act('plan_continue'), /任务已锁定/);
      assert.deepEqual([await progress(), sent], [[undefined, undefined], ['builder.authorize']]);
    } else assert.deepEqual([await handOver(), sent], [['committed', 'synced'], STEPS]);
    // The same three orders as before, so publishing has not ordered anything anew on either side.
    assert.deepEqual((await orders()).sort(), ['images completed', 'skus completed', 'title completed']);
  }
});

test('the last result of an adopted plan has its listing checked, and stays whatever comes of that', async t => {
  const ends: [rule: Partial<Rule>, state: string, status: string, told: RegExp][] = [
    [{ do: 'late' }, 'checked', '预检通过', /^预检通过$/],
    [
      { do: 'merge', result: { ok: false, errors: ['类目已停用'] } },
      'editing',
      '预检需处理',
      /^预检需处理类目已停用$/,
    ],
    [{ do: 'error', message: '断开' }, 'editing', '预检未完成', /断开$/],
  ];
  for (const [rule, state, status, told] of ends) {
    const { root, adopt, claim, hand, read, script, handOver } = await openHandOver(t);
    addChannel(root);
    await adopt({ execution_policy: WITH_IMAGES });
    const order = await claim('images');
    const receipt = { assets: await drawImages(order) };
    const checks = () => sidecarRequests(root, 'builder.check').length;
    // The adoption may have asked for checks already, so only those after this point count.
    const before = checks();
    script({ rules: [{ type: 'builder.check', times: 0, ...rule } as Rule] });
    await hand(order, receipt);
    script({});
    // The same receipt once more, now with a sidecar that works. It must not start another check,
    // which would raise the count below and could turn a failed state into a passed one.
    await hand(order, receipt);
    const { state: after, preparation } = await read();
    const { execution_status, error = '' } = preparation.operation_plan ?? {};
    assert.deepEqual([after, preparation.status], [state, status]);
    // Status and error are matched as one text, so the pattern anchored at both ends also proves
    // that a passed check leaves no error behind.
    assert.match(`${execution_status}${error}`, told);
    // A check asks twice, unless the first question has failed.
    assert.equal(checks() - before, rule.do === 'error' ? 1 : 2);
    assert.deepEqual(await handOver(), ['committed', 'synced']);
  }
});

test('the adopted title counts, whether another producer has delivered it or still writes one', async t => {
  for (const isDelivered of [true, false]) {
    const { read, claim, hand, adoptLater, handOver } = await openHandOver(t);
    await adoptLater();
    const order = await claim('title');
    const { title } = (await read()).form ?? {};
    // Delivers the title that the adoption has put into the form. In the other round the order
    // stays claimed and open, and the listing must not wait for it.
    if (isDelivered) await hand(order, { title, facts_confirmed: true });
    assert.deepEqual(await handOver(), ['committed', 'synced']);
  }
});

test('a listing is finished only when each store has its task, and the SKUs arrived', async t => {
  const { script, read, adoptLater, handOver } = await openHandOver(t);
  await adoptLater();
  // Each case changes one answer of the sync: no tasks, no stores, or no SKU rows. The last gives
  // 0 / 2, none found for the two SKUs adopted. The commit stands in all of them.
  const cases: [type: string, result: unknown, reason: RegExp][] = [
    ['tasks.list', [], /目标店铺或任务未完整同步/],
    ['tasks.sync', { stores: [] }, /目标店铺或任务未完整同步/],
    ['tasks.sku_details', { rows: [] }, /^SKU数量与采用版本不一致：0 \/ 2$/],
  ];
  for (const [type, result, reason] of cases) {
    script({ rules: [{ type, do: 'merge', result }] });
    assert.deepEqual(await handOver(), ['committed', 'sync_blocked']);
    assert.match((await read()).preparation.operation_plan?.task_handoff?.reason ?? '', reason);
  }
  script({});
  // A blocked sync isn't final: the next hand-over asks again and finishes when the answers are
  // complete.
  assert.deepEqual(await handOver(), ['committed', 'synced']);
});

/** Runs in another process, which gets only the text of this function. The process ends right before or after the step. */
async function handOverAndDie([module, step, moment]: [string, string, string]) {
  const { openHandOver }: typeof import('../test-hand-over.ts') = await import(module);
  // The test context given here ignores what is registered with `after`, so the directory outlives
  // this process and the next start can open it.
  const { root, id, adoptLater, handOver } = await openHandOver({ after() {} } as never, invoke => {
    return async (type, payload) => {
      if (type === step && moment === 'before') process.exit(7);
      const answer = await invoke(type, payload as never);
      // The sidecar has answered, but the program hasn't received the answer yet, so it can't have
      // stored it.
      if (type === step) process.exit(7);
      return answer;
    };
  });
  // Printed before the adoption, because nothing after the chosen step runs any more.
  process.stdout.write(JSON.stringify({ root, id }));
  await adoptLater();
  await handOver();
  // The step was never sent.
  process.exit();
}
