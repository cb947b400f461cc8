/*
 * Checks what a job looks like after the sidecar has carried out a request but its answer stays
 * away. A test arms `withhold` for one command type, starts a step, and lets a mocked clock run
 * past the time limit. It then releases the late answer and checks that it changes nothing. The
 * counts of requests that the sidecar got show that no critical one went out twice.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { CommandType } from '../../contract/commands/index.ts';
import type { JobState } from '../../contract/products/listing-jobs.ts';
import { messageOf } from '../../platform/failure.ts';
import type { Filling } from '../collaborators.ts';
import { type Between, deliver, openService } from './test-service.ts';

/**
 * Has to be at least the longest limit in `time-limit.ts`, which is 15 minutes for a step. One
 * tick of this size also ends the two-minute limit of reads such as `stores.list`.
 */
const LONGEST_LIMIT_MS = 15 * 60_000;

interface Withheld {
  reached: Promise<void>;
  release(): void;
}

/** A sidecar that carries out all requests. But it sends the answer to one of them only after `release`. */
function slowSidecar() {
  // Holds at most one armed request: a second `withhold` before the first is met replaces it.
  let held: { type: CommandType; reached: () => void; released: Promise<void> } | undefined;
  const between: Between = invoke => async (type, payload) => {
    // The request goes through before its type is compared, so the sidecar's work is done and only
    // the answer is late.
    const answer = await invoke(type, payload as never);
    if (type !== held?.type) return answer;
    const { reached, released } = held;
    // Disarmed before the wait, so that a later request of the same type gets its answer at once.
    // The repeated manifest import relies on this.
    held = undefined;
    reached();
    await released;
    return answer;
  };
  function withhold(type: CommandType): Withheld {
    const reached = Promise.withResolvers<void>();
    const release = Promise.withResolvers<void>();
    held = { type, reached: reached.resolve, released: release.promise };
    return { reached: reached.promise, release: release.resolve };
  }
  return { between, withhold };
}

/** Runs a step that gets no answer within its time limit. The answer comes after `release`. */
async function runUnanswered(t: TestContext, { reached, release }: Withheld, step: () => Promise<unknown>) {
  // Has to come before the step starts, because a timer that was set earlier would run in real
  // time.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // Success becomes an empty string and a failure its message, so a rejection is handled from the
  // start and a test can match the text.
  const failure = step().then(() => '', messageOf);
  // The clock may only move once the request is under way. A tick before that would pass without a
  // limit to end, and the step would hang.
  await reached;
  t.mock.timers.tick(LONGEST_LIMIT_MS);
  // Real timers have to be back before `settled` is called, since it pauses between its requests.
  t.mock.timers.reset();
  return { failure: await failure, release };
}

test('after a step without an answer, its job can be used again, and nothing is sent twice', async t => {
  const { between, withhold } = slowSidecar();
  const { service, route, invoke, checked, settled, sent } = await openService(t, between);
  // The last column is the state that the job is left in. After `editing` the materials can be
  // delivered again; after `needs_reconcile` the step is refused.
  const steps: [type: CommandType, action: string, left: JobState][] = [
    ['builder.import_folder', 'materials', 'editing'],
    ['builder.save', 'materials', 'editing'],
    ['builder.check', 'check', 'editing'],
    ['stores.list', 'execute', 'editing'],
    ['builder.sop_prepare_commit', 'prepare-bind', 'needs_reconcile'],
    ['builder.sop_commit', 'execute', 'needs_reconcile'],
    ['tasks.validate', 'execute', 'needs_reconcile'],
  ];
  for (const [type, action, left] of steps) {
    const job = await checked(`${action}-${type}`);
    const path = `listing-jobs/${job.id}`;
    const method = action === 'materials' ? 'PUT' : 'POST';
    // One body serves all three kinds of action. It keeps the revision from before the step, also
    // when the step is repeated below.
    const step = () => route(method, `${path}/${action}`, { ...deliver(job), confirmed: true });
    const { release } = await runUnanswered(t, withhold(type), step);
    // An execution goes on after its route has answered, so the outcome is read from the job and
    // not from the step.
    const given = await settled(job.id);
    assert.equal(given.state, left, type);
    assert.match(given.error ?? '', /结果未知.*没有回应/, type);
    assert.equal(service.openWork(), 0, type);

    release();
    // A full round trip to the sidecar gives the late answer time to arrive before the job is
    // compared.
    await invoke('system.ping');
    assert.deepEqual(await route('GET', path), given, type);
    if (left === 'editing') {
      const again = await route('PUT', `${path}/materials`, deliver(given));
      assert.deepEqual([again.state, again.error], [left, null], type);
      continue;
    }
    const before = sent(type);
    await assert.rejects(step(), /禁止/, type);
    assert.equal(sent(type), before, type);
  }
});

test('when there was no answer to the creation of a draft, the job creates no second one', async t => {
  const { between, withhold } = slowSidecar();
  const { route, invoke, sent } = await openService(t, between);
  const create = () => route('POST', 'listing-jobs', { external_request_id: 'silent', schema_version: 1 });
  const { failure, release } = await runUnanswered(t, withhold('builder.create'), create);
  assert.match(failure, /没有回应/);
  release();
  await invoke('system.ping');
  // The same `external_request_id` leads back to the failed job instead of a new draft.
  assert.equal((await create()).state, 'failed');
  assert.equal(sent('builder.create'), 1);
});

test('when the answer to a run is lost, the job waits for a person after its stores have finished', async t => {
  const { between, withhold } = slowSidecar();
  const { service, route, invoke, checked, settled, script, sent } = await openService(t, between);
  const { id, revision } = await checked('lost');
  // With this time in the sidecar, its run seems to have ended long ago.
  script({ now: '2026-01-01T00:00:00Z' });
  // `tasks.run` has no time limit, so this test needs no mocked clock and holds the answer until
  // the end.
  const { reached, release } = withhold('tasks.run');
  await route('POST', `listing-jobs/${id}/execute`, { revision });
  await reached;
  assert.equal(service.openWork(), 0, 'a run does not count, because the sidecar tells whether it goes on');
  const left = await settled(id);
  assert.equal(left.state, 'needs_reconcile');
  assert.match(left.error ?? '', /没有收到执行结果/);
  // The store has published, yet the job still needs a person, because the result of the run
  // itself never came.
  assert.equal(left.runtime?.[0]?.status, '已发布');
  assert.equal(service.openWork(), 0);
  release();
  await invoke('system.ping');
  assert.deepEqual(await route('GET', `listing-jobs/${id}`), left);
  assert.equal(sent('tasks.run'), 1);
});

test('a manifest import without an answer can be repeated with a new draft', async t => {
  const { between, withhold } = slowSidecar();
  const { service, questions } = await openService(t, between);
  const filling: Filling = {
    collect: async materials => void deliver({ materials_directory: materials }),
    async fill({ materials_directory: folder = '' }, { id }) {
      await service.invoke('builder.import_folder', { id, folder });
    },
  };
  const importIt = () => service.prepare('manifest', filling);
  const { failure } = await runUnanswered(t, withhold('builder.import_folder'), importIt);
  assert.match(failure, /没有回应/);
  const [first] = await service.list();
  assert.equal(first?.state, 'editing');
  const second = await importIt();
  // The four assets are the files that `deliver` writes. The seller was asked only once over both
  // attempts.
  assert.deepEqual([second.state, second.assets?.length, questions.length], ['editing', 4, 1]);
  assert.notEqual(second.builder_id, first?.builder_id);
});
