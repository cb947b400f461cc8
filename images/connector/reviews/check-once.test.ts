/*
 * Plays one check through on a mocked clock: no answer in time, a refused second try, and an
 * answer that comes late. `write` appends to `stored`, and `record()` reads the last entry anew,
 * so each `askOnce` sees what the one before has left. Pending promises need turns of their own
 * between the ticks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ReviewJournal } from '../../../contract/images/reviews.ts';
import { askOnce, type Review } from './check-once.ts';
import { REVIEW_LIMIT_MS } from './wait-for-model.ts';

const QUESTION = { input_digest: 'question', schema_version: 2, asset_sha256: 'image' };

test('a check without an answer has an unknown end, until the answer comes after all', async t => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const stored: ReviewJournal[] = [];
  const record = () => ({
    last: stored.at(-1),
    earlier: [],
    write: async (journal: ReviewJournal) => void stored.push(journal),
  });
  const free = Promise.withResolvers<void>();
  const late = Promise.withResolvers<{ passed: boolean }>();
  let asked = 0;
  const review: Review<string, { passed: boolean }> = {
    prepare: async () => 'context',
    async ask(_, note) {
      asked += 1;
      // The model was busy until now.
      await free.promise;
      note();
      return late.promise;
    },
    hasVerdict: ({ passed }) => passed !== undefined,
  };

  const answer = askOnce(record(), QUESTION, review);
  while (asked === 0) await Promise.resolve();
  assert.equal(stored.at(-1)?.status, 'started');
  t.mock.timers.tick(REVIEW_LIMIT_MS - 1);
  free.resolve();
  const settle = async () => {
    for (let turn = 0; turn < 20; turn += 1) await Promise.resolve();
  };
  // `note` has to run before the clock moves on, or the limit would still count from the start.
  await settle();
  t.mock.timers.tick(2);
  await settle();
  assert.equal(stored.at(-1)?.status, 'started');
  // With a limit of 1000, the question went out at 999 and the clock stands at 1001. The limit
  // ends at 1999, and this tick passes it.
  t.mock.timers.tick(REVIEW_LIMIT_MS);
  await assert.rejects(answer, /结果未知/);
  await assert.rejects(askOnce(record(), QUESTION, review), /结果未知/);

  late.resolve({ passed: true });
  while (stored.at(-1)?.status !== 'completed') await Promise.resolve();
  assert.deepEqual(await askOnce(record(), QUESTION, review), { passed: true });
  assert.equal(asked, 1);
});
