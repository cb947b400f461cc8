/*
 * Kills a program again and again while it paints one scene, each time just before a later step,
 * and checks what the next start makes of the records. All rounds work on the same plan under one
 * `root`, so each begins where the one before it was cut off, and the order of the table matters.
 * A kill around the submission leaves it open whether a task was paid for, and the plan then waits
 * for a person.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ConnectorPlanView, ImageSlotState } from '../../../contract/images/making.ts';
import { partsOf } from '../../../contract/images/painted-parts.ts';
import { JIMENG } from '../../../contract/service-addresses.ts';
import { KILLED } from '../../../platform/test-killed.ts';
import { makeUntilKilled } from '../test-killed-maker.ts';
import { orderPaintedParts } from './test-painted-parts.ts';

/** One after the other, the program is killed before the last of these steps. All concern the first scene. */
const KILLS: [before: string, steps: string[], plan: ConnectorPlanView['state'], part: ImageSlotState][] = [
  ['its photo is stored for the service', ['PUT'], 'paused', 'queued'],
  ['its request is recorded', ['/requests/'], 'paused', 'queued'],
  ['its task is submitted', [JIMENG.submit], 'uncertain', 'submitting'],
  ['its task is recorded', [JIMENG.submit, '/requests/'], 'uncertain', 'submitting'],
  ['its task is asked for', [JIMENG.query], 'paused', 'received'],
  ['its answer is recorded', [JIMENG.query, '/requests/'], 'paused', 'received'],
  ['its picture is fetched', ['GET https://finished'], 'paused', 'received'],
  ['it is stored', ['--scene--card-1.png'], 'paused', 'received'],
];

test('wherever the program is killed while a scene is painted, no task is submitted twice', async t => {
  const { images, open, wish, finish, settle, root, answers } = await orderPaintedParts(t, 'jimeng46_cv');
  const { environment } = images;
  let suites = open();
  let plan = await suites.plan(wish);
  const plan_id = plan.id;
  for (const [before, steps, state, part] of KILLS) {
    // Closed before the maker starts, because it works on the same `root` and the same plan.
    await suites.close();
    assert.deepEqual(await makeUntilKilled({ root, plan_id, steps, environment, answers }), KILLED, before);
    suites = open();
    plan = (await suites.status({ plan_id })) as ConnectorPlanView;
    assert.deepEqual([plan.state, plan.slots.flatMap(partsOf)[0]?.state], [state, part], before);
    // In the paused cases, the next round can simply go on from the records.
    if (state !== 'uncertain') continue;
    await assert.rejects(finish(suites, plan), /结果未知/, before);
    plan = await settle(suites, plan);
  }
  // The last round is finished without a kill, together with the two parts that no round was
  // about.
  const done = await finish(suites, plan);
  assert.equal(done.state, 'ready', done.error);
  const submitted = images.requests.tasks.filter(
    ({ url }) => url.searchParams.get('Action') === JIMENG.submit,
  );
  // Of one, a person has said that it never ran.
  assert.equal(submitted.length, 3 + 1);
});
