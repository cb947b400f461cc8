/*
 * Checks in which order an open round sends its commands, which answers it accepts and how it
 * reports failures. `invoke` notes each command in `sent` and puts its open promise at the same
 * index in `answers`, so a test decides when and how each one ends. Both arrays are renewed before
 * each test. `settle` lets the waiting promise steps run before a test looks at what was sent or
 * answers the next command.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { testRound } from '../test-round.ts';
import { createOpenRound } from './index.ts';

interface Sent {
  action: string;
  operation?: string;
}

let sent: string[];
/** Answers the commands, one after the other. */
let answers: PromiseWithResolvers<unknown>[];

async function invoke(_: string, { action, operation }: Sent): Promise<unknown> {
  // A command without an operation is noted by its action alone, such as "v2_state".
  sent.push([action, operation].filter(Boolean).join(' '));
  const answer = Promise.withResolvers<unknown>();
  answers.push(answer);
  return answer.promise;
}
Object.assign(window, { listingApp: { invoke } });

beforeEach(() => {
  [sent, answers] = [[], []];
});

const atRevision = (revision: number) => ({ state: testRound([{}], { revision }) });
/**
 * `setImmediate` comes after all promise steps that are ready. It also works in the test with
 * mocked timers, where only `setTimeout` is replaced.
 */
const settle = () => new Promise(resolve => setImmediate(resolve));

test('an answer that is older than the round on screen changes nothing', async () => {
  const round = createOpenRound('plan', atRevision(3).state);
  // A read doesn't wait for its turn, so it is open beside the pause: answers[0] belongs to the
  // read, answers[1] to the pause.
  const read = round.read();
  const paused = round.act('v2_image', { operation: 'pause' });
  await settle();
  answers[1]?.resolve(atRevision(5));
  await paused;
  const shown = round.state().round;
  // Revision 4 comes after 5 was accepted, so it is dropped, and the state must still hold the
  // very same object.
  answers[0]?.resolve(atRevision(4));
  await read;
  assert.equal(round.state().round, shown);
});

test('what a click has failed with stays while the round is read, until the next click', async () => {
  const round = createOpenRound('plan', atRevision(1).state);
  const failed = round.act('v2_image', { operation: 'pause' });
  await settle();
  answers[0]?.reject(new Error('磁盘已满'));
  assert.equal(await failed, undefined);
  // It may have been done all the same.
  assert.deepEqual(sent, ['v2_image pause', 'v2_state']);
  // This answers the read that the failed click has started. It brings revision 2 but leaves
  // `failure` alone.
  answers[1]?.resolve(atRevision(2));
  await settle();
  assert.equal(round.state().round?.revision, 2);
  assert.equal(round.state().failure, '磁盘已满');
  const again = round.act('v2_image', { operation: 'pause' });
  // Checked before anything is awaited: the click itself clears the old failure, not its answer.
  assert.equal(round.state().failure, '');
  await settle();
  answers[2]?.resolve(atRevision(3));
  await again;
});

test('without an answer, nobody knows whether another image was paid, and the seller hears that', async t => {
  const round = createOpenRound('plan', atRevision(1).state);
  // The timers are replaced before the click, so that its waiting times run on the mocked clock.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const redraw = round.act('v2_image', { operation: 'redraw', link_id: 'link-1', slot_id: 'image-1' });
  await settle();
  // The next click doesn't wait for that.
  const next = round.act('v2_image', { operation: 'set_first', link_id: 'link-1', slot_id: 'image-2' });
  // After 5000 ms the redraw loses its turn, though it has no answer yet, and the next click is
  // sent.
  t.mock.timers.tick(5000);
  await settle();
  assert.deepEqual(sent, ['v2_image redraw', 'v2_image set_first']);
  answers[1]?.resolve(atRevision(2));
  await next;
  // Now the time limit of the redraw itself has passed as well. It ends as a failure whose text
  // must leave open whether the work was done.
  t.mock.timers.tick(30_000);
  assert.equal(await redraw, undefined);
  assert.ok(leavesDoubt(round.state().failure), round.state().failure);
});

test('a click that leaves the field of a title is carried out once the title is stored, also when that fails', async () => {
  for (const settleTitle of ['resolve', 'reject'] as const) {
    // `beforeEach` runs once for the whole test, so the second pass of the loop needs fresh arrays
    // here.
    [sent, answers] = [[], []];
    const round = createOpenRound('plan', atRevision(1).state);
    const typed = round.stageTitle('link-1', '新标题');
    // In the pass that rejects, nobody else handles this promise, and an unhandled rejection would
    // fail the test.
    typed.catch(() => {});
    const adopted = round.act('v2_manual_changes', {
      link_id: 'link-1',
      component: 'title',
      operation: 'save_and_adopt',
    });
    await settle();
    assert.deepEqual(sent, ['v2_manual_changes stage']);
    answers[0]?.[settleTitle](atRevision(2));
    await settle();
    assert.equal(sent[1], 'v2_manual_changes save_and_adopt');
    answers[1]?.resolve(atRevision(3));
    assert.ok(await adopted);
    assert.equal(round.state().running, null);
  }
});

test('a second click that depends on the round builds on what the first one has changed', async () => {
  const round = createOpenRound('plan', atRevision(1).state);
  const seen: unknown[] = [];
  const move = () =>
    round.act('v2_image', () => {
      seen.push(round.state().round?.revision);
      return { link_id: 'link-1', operation: 'reorder' as const, slot_order: [] };
    });
  const moves = [move(), move()];
  await settle();
  answers[0]?.resolve(atRevision(2));
  await settle();
  answers[1]?.resolve(atRevision(3));
  await Promise.all(moves);
  assert.deepEqual(seen, [1, 2]);
});

test('an image that could not be read is read again, and another one only once', async () => {
  const round = createOpenRound('plan');
  const read = () => round.thumbnail('link-1', { slot_id: 'image-1', version_id: 'version-1' });
  const first = read();
  answers[0]?.reject(new Error('busy'));
  await assert.rejects(first);
  // The failed promise was removed from the known images before `first` was seen to reject, so
  // this call sends a new command. The third call gets the stored promise, which leaves two
  // commands in all.
  const second = read();
  answers[1]?.resolve({ data_url: 'data:' });
  assert.equal(await second, 'data:');
  assert.equal(await read(), 'data:');
  assert.equal(sent.length, 2);
});
