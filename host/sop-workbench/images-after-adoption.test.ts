/*
 * Wraps an adopt function that returns a prepared job with startImagesAfter, and checks both the
 * answer and the commands sent to the host. adoptedJob builds a job that meets the conditions for
 * starting images, and each case then changes one thing. adoption makes a fresh list for each
 * call, so the order and number of commands can be compared exactly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import type { AdoptedImageProfile, AdoptedVersion, ProductPlanRecord } from '../../contract/products/plan.ts';
import type { Host } from '../collaborators.ts';
import { startImagesAfter } from './images-after-adoption.ts';

const answers: Record<string, unknown> = {
  'sop.image_plan': { id: 'plan-1', approval_digest: 'd1' },
  'sop.image_run': { state: 'working' },
};

/** An adoption with a fixed answer, and a list of the image commands that follow it. */
function adoption(job: unknown, answered: Record<string, unknown> = answers) {
  const sent: [string, Payload][] = [];
  const host = {
    async invoke(type: string, payload: Payload) {
      sent.push([type, payload]);
      // An Error as the answer makes the command fail. It is noted before that, so a failed
      // command still counts.
      if (answered[type] instanceof Error) throw answered[type];
      return answered[type];
    },
  } as unknown as Host;
  const adopt = startImagesAfter(async () => job as ProductView);
  return { adopt: (payload: Payload = {}) => adopt(payload, host), sent };
}

function adoptedJob(plan: ProductPlanRecord = {}, state = 'pending') {
  // Changes come last and replace whole fields, so an empty adopted_version loses the image
  // profile too.
  const operation_plan = {
    adopted_version: { image_profile: { id: 'own-1' } as AdoptedImageProfile },
    adopted: { execution_policy: { ai_image_generation: true } },
    image_request_id: 'r1',
    ...plan,
  };
  return { id: 'job-1', preparation: { operation_plan, requests: { r1: { id: 'r1', state } } } };
}

test('an adoption starts the images of its plan', async () => {
  const job = adoptedJob();
  const { adopt, sent } = adoption(job);
  const image_auto_start = { plan_id: 'plan-1', profile_id: 'own-1', state: 'working' };
  assert.deepEqual(await adopt(), { ...job, image_auto_start });
  assert.deepEqual(sent, [
    ['sop.image_plan', { id: 'job-1', request_id: 'r1', profile_id: 'own-1' }],
    ['sop.image_run', { plan_id: 'plan-1', approval_digest: 'd1' }],
  ]);
});

test('the answer stays unchanged when an adoption starts no images', async () => {
  // The deferred case is settled by the payload before the plan is looked at. The others fail a
  // condition in startImages, and the job must come back without an image_auto_start field.
  const cases: [string, ReturnType<typeof adoptedJob>, Payload?][] = [
    ['deferred', adoptedJob(), { defer_production: true }],
    ['not allowed', adoptedJob({ adopted: { execution_policy: { ai_image_generation: false } } })],
    ['no channel', adoptedJob({ adopted_version: {} as AdoptedVersion })],
    ['request taken', adoptedJob({}, 'claimed')],
    ['no request', adoptedJob({ image_request_id: undefined })],
  ];
  for (const [name, job, payload = {}] of cases) {
    const { adopt, sent } = adoption(job);
    assert.deepEqual(await adopt(payload), job, name);
    assert.deepEqual(sent, [], name);
  }
});

test('a plan stays adopted when the seller declines its images or they fail to start', async () => {
  // A cancelled run wins over the state that it reports, here planned. A thrown error becomes
  // blocked with its bare message, which the anchored patterns check.
  const cases: [Record<string, unknown>, string, RegExp?][] = [
    [{ 'sop.image_run': { state: 'planned', cancelled: true } }, 'cancelled'],
    [{ 'sop.image_plan': new Error('图片渠道已更换') }, 'blocked', /^图片渠道已更换$/],
    [{ 'sop.image_run': new Error('额度不足') }, 'blocked', /^额度不足$/],
  ];
  for (const [changed, state, error] of cases) {
    const { adopt, sent } = adoption(adoptedJob(), { ...answers, ...changed });
    const answer = await adopt();
    const start = answer.image_auto_start as { state: string; error?: string };
    assert.equal(answer.id, 'job-1');
    assert.equal(start.state, state);
    if (error) assert.match(start.error ?? '', error);
    // When the plan command fails, the run is never asked for, so one command is noted instead of
    // two.
    assert.equal(sent.length, changed['sop.image_plan'] ? 1 : 2);
  }
});
