/*
 * Plays through what can happen to a painted background while its image is made, with scripted
 * answers from the image service and the reviewer. One plan is first brought to the point where a
 * single image remains, and its files are copied. Each scenario starts from that copy, runs into
 * its trouble, then goes on until the plan is ready. Counting the submissions shows whether a task
 * was ordered again without need. The scenarios share the image service and its list of requests,
 * so counts are taken as differences.
 */
import assert from 'node:assert/strict';
import { cpSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ConnectorPlanView } from '../../../contract/images/making.ts';
import { JIMENG } from '../../../contract/service-addresses.ts';
import type { Rule } from '../../../sidecar/protocol/script.ts';
import { taskReply } from '../../../tests/setup/image-answers.ts';
import type { Answer } from '../../../tests/setup/image-service.ts';
import { PATIENCE } from '../../providers/multi-link-image-provider/wait-for-jimeng.ts';
import { orderPaintedParts } from './test-painted-parts.ts';

/**
 * The check whose replies the scripts below alter, for backgrounds as well as for whole images.
 */
const REVIEW = 'builder.sop_single_image_review';
const GENERATING = taskReply({ status: 'generating' });
const [ONE, OTHER] = ['https://a.example/1.png', 'https://a.example/2.png'];

/** What becomes of the background, and how many tasks it takes in all. A person settles what is open. */
interface Case {
  name: string;
  /** To the submission, and to the questions after it. */
  tasks?: (Answer | undefined)[];
  /** What is read on it, and how often. */
  written?: Partial<Rule>;
  /**
   * Where the plan stands after the first run, before anybody settles anything. The error is
   * matched at the same point.
   */
  state: ConnectorPlanView['state'];
  error: RegExp;
  /**
   * Covers the troubled run and the way on together. An expired task gives 2: itself and the one
   * ordered after settling. A slow task gives 1, because the next run asks about the same task.
   * Writing that comes back gives 3: the first, one repaint, and one after settling.
   */
  submitted: number;
}

/**
 * An undefined answer leaves the service's usual one in place, so the trouble starts with the
 * question after the submission.
 */
const CASES: Case[] = [
  {
    name: 'an expired task',
    tasks: [undefined, taskReply({ status: 'expired' })],
    state: 'manual_review',
    error: /第 5 张里背景：/,
    submitted: 2,
  },
  {
    name: 'two pictures',
    tasks: [undefined, taskReply({ status: 'done', image_urls: [ONE, OTHER] })],
    state: 'manual_review',
    error: /第 5 张里背景：/,
    submitted: 2,
  },
  { name: 'a lost answer', tasks: ['break-off'], state: 'uncertain', error: /结果未知/, submitted: 2 },
  { name: 'a refused key', tasks: [{ status: 401 }], state: 'paused', error: /密钥/, submitted: 2 },
  {
    name: 'a slow task',
    tasks: [undefined, ...Array(200).fill(GENERATING)],
    state: 'paused',
    error: /不会再次扣费/,
    submitted: 1,
  },
  { name: 'writing on it', written: { times: 1 }, state: 'ready', error: /^$/, submitted: 2 },
  {
    name: 'the same writing again',
    written: { times: 2 },
    state: 'manual_review',
    error: /第 5 张里背景：重画 1 次后仍没有通过检查/,
    submitted: 3,
  },
];

test('whatever becomes of a background, no task is paid twice, and there is a way on', async t => {
  const { images, open, wish, finish, settle, bringAnswer, root, script } = await orderPaintedParts(
    t,
    'jimeng46_cv',
  );
  // Shortens the wait for a task to 300 ms. The slow task then runs out of patience long before
  // its 200 answers are used up.
  t.mock.property(PATIENCE, 'task_ms', 300);
  const [files, copy] = [join(root, 'runtime/image-connector'), join(root, 'copy')];
  // Questions about a task go to the same address, so submissions are told apart by their Action.
  const submitted = () =>
    images.requests.tasks.filter(({ url }) => url.searchParams.get('Action') === JIMENG.submit).length;
  let suites = open();
  const planned = await suites.plan(wish);
  // Eight usual answers and then a refusal stop the run after three submissions, with one image
  // left. The assertion below guards this starting point: if the number of requests changed, the
  // cases would begin elsewhere.
  const done: (Answer | undefined)[] = Array(8).fill(undefined);
  images.next('tasks', ...done, { status: 400 });
  const first = await finish(suites, planned);
  assert.deepEqual([first.remaining, submitted()], [1, 3], first.error);
  await suites.close();
  // Copied after closing, so that nothing is written to the files meanwhile.
  cpSync(files, copy, { recursive: true });
  // Closes whichever suites were opened last, since the variable is assigned anew for each
  // scenario. They must be closed before their files are replaced.
  const beginAnew = async () => {
    await suites.close();
    rmSync(files, { recursive: true });
    cpSync(copy, files, { recursive: true });
  };

  for (const { name, tasks = [], written, state, error, submitted: expected } of CASES) {
    const earlier = submitted();
    images.next('tasks', ...tasks);
    const result = { checks: { observed_text: 'SALE' } };
    // Puts "SALE" into the reviewer's reply as text seen on the picture, as often as the case
    // says. Once leads to a repaint that passes; twice uses up the one repaint.
    script({ rules: written ? [{ type: REVIEW, do: 'merge', result, ...written }] : [] });
    suites = open();
    const plan = await finish(suites, planned);
    assert.equal(plan.state, state, `${name}: ${plan.error}`);
    assert.match(plan.error, error, name);
    script({ rules: [] });
    // Removes answers that weren't used, such as those left from the slow task. They would
    // otherwise go to the run that has to succeed.
    images.clear('tasks');
    // The other states need no decision by a person: paused and ready plans simply run on.
    const next = ['uncertain', 'manual_review'].includes(state) ? await settle(suites, plan) : plan;
    const end = await finish(suites, next);
    assert.equal(end.state, 'ready', `${name}: ${end.error}`);
    assert.equal(submitted() - earlier, expected, name);
    await beginAnew();
  }

  // The background has passed, but the image with it hasn't.
  suites = open();
  const result = { passed: false, checks: { issues: ['背景太花'] } };
  // The first review is that of the background and the second that of the image containing it, so
  // nth: 2 spoils the image alone.
  script({ rules: [{ type: REVIEW, do: 'merge', nth: 2, times: 1, result }] });
  const spoilt = await finish(suites, planned);
  assert.match(spoilt.error, /第 5 张没有通过检查.*或者重画里面的背景/);
  script({ rules: [] });
  const [{ id, asset } = assert.fail()] = spoilt.slots.flatMap(slot => slot.detail_visual ?? []);
  // Names the background by its id and the digest of its present picture, so the wish concerns
  // exactly the one that was seen.
  const better = await finish(suites, spoilt, [{ id, asset_sha256: asset?.sha256 ?? '', reason: '太花' }]);
  assert.equal(better.state, 'ready', better.error);
  await beginAnew();

  // The service's people have found the task, or only its picture, in the shape in which it paints.
  for (const isTask of [true, false]) {
    suites = open();
    let taken: object = {};
    // The usual reply is kept aside while the program gets a 500. The task thus has an answer that
    // the program never received.
    images.next('tasks', usual => {
      taken = { response: usual.body };
      return { status: 500 };
    });
    const lost = await finish(suites, planned);
    // Counted after the lost submission, so the comparison at the end demands that bringing the
    // answer orders nothing more.
    const earlier = submitted();
    const [background = assert.fail()] = lost.slots.flatMap(slot => slot.detail_visual ?? []);
    // Width to height is 3 to 4, as 1776 / 2368 = 0.75.
    const size = { width: 1776, height: 2368 };
    await bringAnswer(suites, lost, { ...background, ...size }, isTask ? taken : {});
    const end = await finish(suites, lost);
    assert.deepEqual([end.state, submitted()], ['ready', earlier], end.error);
    await beginAnew();
  }
});
