/*
 * Makes a set of ten images with the simulated provider and checks that it can be accepted. The
 * refusal is tested first, while nothing answers the simulated requests. The responder is opened
 * only after that, and the later runs depend on it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { config } from '../images/oneclick/config.ts';
import { create } from '../images/oneclick/index.ts';
import { JOB, testProject } from '../images/oneclick/test-sets.ts';
import { openResponder } from '../images/providers/image-provider-test-request/index.ts';
import { encryptWithoutPowerShell } from '../platform/test-system.ts';
import { prepareImageSimulation } from '../scripts/image-simulation/index.ts';
import { openImageServices } from './image-services.ts';

encryptWithoutPowerShell();

test('without an account, ten simulated images are planned, made and checked', async t => {
  const { root, product } = await testProject(t);
  prepareImageSimulation(root);
  const { channels, state, oneclickProvider } = openImageServices({
    root,
    resources: '',
    simulated: true,
    log: () => {},
    // Rejects, so that a call to it can't pass for a success.
    invoke: () => Promise.reject(new Error('not needed')),
  });
  const sets = create({
    root,
    state,
    channels,
    production: oneclickProvider,
    hasTextKey: async () => true,
    forbiddenIn: () => '',
  });
  const wish = { job_id: JOB };
  // Starts a run and waits for its set before it reads the status, which would otherwise show
  // slots still in work.
  const run = async (sent: object) => {
    const { set_id } = await sets.dispatch('run', wish, sent);
    await sets.wait(set_id);
    return sets.status(wish);
  };
  // Nobody answers yet, so nothing may look as if it had been sent.
  const { recovery_check, error } = await sets.dispatch('prepare', wish, sets.input(product));
  assert.deepEqual(
    [recovery_check, error],
    [null, '模拟一键主图需要用 npm start -- --image-simulation 启动'],
  );

  // `openResponder` resolves to the function that ends it, which is handed to `t.after`.
  t.after(await openResponder(root, config));
  process.env.SOP_TEXT_PROVIDER_SIMULATION = '1';
  await run({});
  const { slots, can_accept } = await run({ confirm_copy: false });
  assert.equal(can_accept, true);
  assert.ok(slots.every(({ state, review_warning }) => state === 'completed' && !review_warning));
  // Equal hashes fall together in the set, so two identical images among ten would give 9.
  assert.equal(new Set(slots.map(({ sha256 }) => sha256)).size, 10, 'a listing has each image once');
});
