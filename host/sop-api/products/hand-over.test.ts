/*
 * Checks how an adopted plan takes its listing through the commit and the authorisation, and that
 * neither is sent twice when its outcome is unclear. `openHandOver` prepares a product that is
 * ready for both steps and records each time the service sends one. `progress` reads the two
 * handoff states, `handOver` lets the plan continue, and `byHand` does a step outside the plan.
 * The second test breaks the steps off in seven ways and follows each product to its publish
 * tasks.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { CommandType } from '../../../contract/commands/index.ts';
import type { ExecutionPolicy } from '../../../contract/product-plan.ts';
import { waitAtMost } from '../../../platform/wait.ts';
import { openProposal } from '../test-plan.ts';
import { type Between, PIXEL } from '../test-service.ts';
import { Unanswered } from '../time-limit.ts';

/** The listing keeps the images that are in its draft, and gets its publish tasks. */
const BY_ITSELF: ExecutionPolicy = {
  ai_image_generation: false,
  publish_mode: 'auto',
  auto_task_generation: true,
  retry_policy: { max_attempts: 1 },
  inventory_policy: { mode: 'frozen' },
  exception_policy: { mode: 'pause_for_review' },
};
/** Both may reach a store. */
const STEPS = ['builder.commit', 'builder.authorize'] as const;
/** Much shorter than the real one. */
const LIMIT_MS = 1_500;

/** A product whose whole plan can be adopted, and how often each step was sent for it. */
async function openHandOver(t: TestContext, around: Between = invoke => invoke as never) {
  const sent: CommandType[] = [];
  const product = await openProposal(t, {}, invoke => {
    const send = around(invoke);
    return async (type, payload) => {
      // Only the two steps pass through `around` and are counted. They are noted before they are
      // sent, so an attempt without an answer counts too.
      if (!STEPS.some(step => step === type)) return invoke(type, payload as never);
      sent.push(type);
      return send(type, payload);
    };
  });
  const { root, act, adopt, read, route, fill, invoke, builder_id: id } = product;
  await fill({ skus: (await read()).form?.skus?.map(sku => ({ ...sku, price: 37.5 })) });
  mkdirSync(join(root, 'chosen'));
  for (const [category, sku_id] of [['main'], ['detail'], ['sku', 's1'], ['sku', 's2']] as const) {
    const path = join(root, 'chosen', `${category}-${sku_id}.png`);
    // The path is added after the picture's bytes, so that the four images differ in content. For
    // the main and detail images `sku_id` is undefined, which only shows in the file name.
    writeFileSync(path, Buffer.concat([PIXEL, Buffer.from(path)]));
    // The revision is read anew for each image, since the one before it has changed the draft.
    const { revision } = await invoke('builder.get', { id });
    await invoke('builder.add_images', { id, revision, paths: [path], category, sku_id });
  }
  await act('category_rules');
  const rows = ['s1', 's2'].map(sku_id => ({ sku_id, sale_content: sku_id }));
  await act('plan_sku_refresh', { plan_revision: 1, rows });

  const progress = async () => {
    const { operation_plan: plan } = (await read()).preparation;
    return [plan?.builder_handoff?.status, plan?.task_handoff?.status];
  };
  return {
    ...product,
    sent,
    progress,
    // Adopts the plan without starting production, which leaves time to set up the interruption
    // before the first step is sent.
    adoptLater: () => adopt({ execution_policy: BY_ITSELF, defer_production: true }),
    /** The seller goes on, and sees how far the listing is. */
    async handOver() {
      // A broken step may reject here. What counts is the state that the job has noted, so the
      // error is dropped and the progress returned.
      await act('plan_continue').catch(() => {});
      return progress();
    },
    /** The seller does the step on the draft's own page. */
    async byHand(type: (typeof STEPS)[number]): Promise<void> {
      await route('POST', 'builder-publish-check', { builder_id: id });
      await invoke(type, { id });
    },
  };
}

test('a whole plan gets to its publish tasks by itself', async t => {
  const { adopt, progress, sent, read } = await openHandOver(t);
  await adopt({ execution_policy: BY_ITSELF });
  assert.deepEqual(await progress(), ['committed', 'synced']);
  assert.deepEqual(sent, STEPS);
  const { record_id, task_keys, preparation } = await read();
  assert.deepEqual(preparation.operation_plan?.task_handoff?.task_keys, task_keys);
  // A task's key joins the product record and the store, so one store gives one key.
  assert.deepEqual(task_keys, [`${record_id}:recstore01`]);
});

// `isDone` says whether the service can find out by itself that the broken step took effect. If
// so, one `handOver` gets through both steps; if not, the plan stops at an uncertain state.
test('however a commit or an authorisation ends, it is sent once, and what is uncertain waits for the seller', async t => {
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
    // The result is wrapped in an object, so that an empty answer isn't mistaken for running out
    // of time.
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
      // The delay is 1500 + 500 = 2000 ms, so a late answer comes after the limit of 1500 ms has
      // passed.
      const breakOff = (type: string) =>
        script({ rules: [{ type, do: end, message: '断开', delay_ms: LIMIT_MS + 500 }] });

      breakOff('builder.commit');
      if (!isDone) {
        assert.deepEqual(await handOver(), ['commit_uncertain', undefined], end);
        script({});
        // The connection works again, yet the state stays uncertain: the plan waits for the seller
        // and doesn't repeat the commit.
        assert.deepEqual(await handOver(), ['commit_uncertain', undefined], end);
        await byHand('builder.commit');
        breakOff('builder.authorize');
        // Once the commit is found done, the plan goes straight on to the authorisation, which
        // breaks off in the same way.
        assert.equal((await handOver())[0], 'committed', end);
        script({});
        assert.deepEqual(await handOver(), ['committed', 'authorize_uncertain'], end);
        await byHand('builder.authorize');
      }
      assert.deepEqual(await handOver(), ['committed', 'synced'], end);
      // Steps done by hand aren't in this list, so it shows one attempt of the service for each
      // step.
      assert.deepEqual(sent, STEPS, end);
      const { form } = await invoke('builder.get', { id: builder_id });
      // A repeated authorisation could show up here as a second task.
      assert.equal((await invoke('tasks.list', { publish_date: form.publish_date ?? '' })).length, 1);
    }),
  );
});
