/*
 * Tests the dispatch that sends image commands to a connector and other commands to a dispatcher,
 * and that starts a plan's images once it is adopted. `workbench` fakes both ends with fixed
 * answers and records what the connector receives. `adoptedJob` builds a job whose images are due,
 * from which the tests take away or change one thing at a time. They check the answer as well as
 * the commands sent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import type { ProductPlanRecord } from '../../contract/preparation.ts';
import { createWorkbenchDispatch } from './index.ts';

/**
 * Used both in the adopted plan and in the connector's answer, so the two match unless a test
 * changes one of them.
 */
const profile = { id: 'own-1', protocol: 'jimeng46_cv', model: 'm1' };
const ADOPTION = 'sop.preparation_plan_adopt';

/**
 * The planned profile has an extra `name`, which mustn't count as a changed channel.
 */
const answers: Record<string, unknown> = {
  'sop.image_plan': { id: 'plan-1', approval_digest: 'd1', profile: { ...profile, name: '即梦' } },
  'sop.image_run': { state: 'working' },
};

/** A workbench whose dispatcher always answers the same, with all that its connector was sent. */
function workbench(result: unknown, connected: Record<string, unknown> = answers) {
  const sent: [string, Payload][] = [];
  const dispatch = createWorkbenchDispatch({
    dispatcher: async () => result,
    imageConnector: () => ({
      async dispatch(type, payload) {
        // Recorded before an error can be thrown, so a command that fails counts as sent too.
        sent.push([type, payload]);
        // An Error in the table is thrown instead of returned, which lets a test make a single
        // command fail.
        if (connected[type] instanceof Error) throw connected[type];
        return connected[type];
      },
    }),
  });
  return { dispatch, sent };
}

/**
 * `plan` replaces whole fields of the operation plan: `{ adopted_version: {} }` leaves no image
 * profile. `state` is that of the request `r1`.
 */
function adoptedJob(plan: ProductPlanRecord = {}, state = 'pending') {
  const operation_plan = {
    adopted_version: { image_profile: profile },
    adopted: { execution_policy: { ai_image_generation: true } },
    image_request_id: 'r1',
    ...plan,
  };
  return { id: 'job-1', preparation: { operation_plan, requests: { r1: { id: 'r1', state } } } };
}

test('image commands go to the connector, all others and the image prompt to the dispatcher', async () => {
  const { dispatch, sent } = workbench('dispatcher');
  // Two of these sound like image commands, but `sop.image_prompt` is an exception by name, and
  // `sop.preparation_image_prepare` doesn't begin with `sop.image_`.
  for (const type of ['sop.image_prompt', 'sop.list', 'sop.preparation_image_prepare'])
    assert.equal(await dispatch(type, {}), 'dispatcher', type);
  for (const type of ['sop.image_run', 'sop.image_auxiliary_label_review']) await dispatch(type, { a: 1 });
  assert.deepEqual(sent, [
    ['sop.image_run', { a: 1 }],
    ['sop.image_auxiliary_label_review', { a: 1 }],
  ]);
});

test('an adoption starts the images of its plan', async () => {
  const job = adoptedJob();
  const { dispatch, sent } = workbench(job);
  const image_auto_start = { plan_id: 'plan-1', profile_id: 'own-1', state: 'working' };
  // The job comes back with the start added to it: the plan's id is from the first answer of the
  // connector, the state from the second.
  assert.deepEqual(await dispatch(ADOPTION, {}), { ...job, image_auto_start });
  assert.deepEqual(sent, [
    ['sop.image_plan', { id: 'job-1', request_id: 'r1', profile_id: 'own-1' }],
    ['sop.image_run', { plan_id: 'plan-1', approval_digest: 'd1' }],
  ]);
});

test('an adoption that asks for no images now is answered as it is', async () => {
  // Each case breaks one condition. The first is held back by its payload in the dispatch itself,
  // the others by the checks in `startBoundImages`.
  const cases: [string, ReturnType<typeof adoptedJob>, Payload?][] = [
    ['deferred', adoptedJob(), { defer_production: true }],
    ['not allowed', adoptedJob({ adopted: { execution_policy: { ai_image_generation: false } } })],
    ['no channel', adoptedJob({ adopted_version: {} })],
    ['request taken', adoptedJob({}, 'claimed')],
    ['no request', adoptedJob({ image_request_id: undefined })],
  ];
  for (const [name, job, payload = {}] of cases) {
    const { dispatch, sent } = workbench(job);
    assert.deepEqual(await dispatch(ADOPTION, payload), job, name);
    // Not even a plan may be requested, as the conditions come before the first command.
    assert.deepEqual(sent, [], name);
  }
});

test('an adoption stands when its images are declined or fail to start', async () => {
  const otherModel = { id: 'plan-1', approval_digest: 'd1', profile: { ...profile, model: 'm2' } };
  // The first case has both a state and the `cancelled` flag, and the flag must win. The other two
  // end as `blocked`, one through a changed model, the other through an error of the connector.
  const cases: [Record<string, unknown>, string, RegExp?][] = [
    [{ 'sop.image_run': { state: 'planned', cancelled: true } }, 'cancelled'],
    [{ 'sop.image_plan': otherModel }, 'blocked', /图片通道/],
    [{ 'sop.image_run': new Error('额度不足') }, 'blocked', /^额度不足$/],
  ];
  for (const [changed, state, error] of cases) {
    const { dispatch, sent } = workbench(adoptedJob(), { ...answers, ...changed });
    const answer = (await dispatch(ADOPTION, {})) as Payload;
    const start = answer.image_auto_start as { state: string; error?: string };
    assert.equal(answer.id, 'job-1');
    assert.equal(start.state, state);
    if (error) assert.match(start.error ?? '', error);
    // A changed channel is noticed in the answer to `sop.image_plan`, so one command was sent. In
    // the other cases the run was sent as well, which makes two.
    assert.equal(sent.length, changed['sop.image_plan'] ? 1 : 2);
  }
});
