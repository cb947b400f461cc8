/*
 * Kills a program that makes a sample at one chosen step after another, then opens the same files
 * in this process and finishes the sample. For each kill it compares three things: whether the
 * seller is asked about an unclear request, how many requests have reached the service, and how
 * many entries the ledger has. The first round starts from an empty project, the second from a
 * planned set, where just the image remains to be paid.
 */
import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { KILLED } from '../../platform/test-killed.ts';
import { encryptWithoutPowerShell } from '../../platform/test-system.ts';
import { openImageService } from '../../tests/setup/image-service.ts';
import { JOB, makeSample, openSetsOf, testProject } from './test-sets.ts';

const MAKER = fileURLToPath(new URL('./test-set-maker.ts', import.meta.url));
const [SET, LEDGER, RECORD, PICTURE] = ['/sets/', 'ledger.json', '/requests/', '/assets/'];

/**
 * The program is killed before the last of these steps. The next one goes on where it has left the set. Only between the moment
 * when a request may have left and the moment when its answer is recorded does nobody know whether it was paid.
 */
const KILLS: [before: string, steps: string[], isUnclear?: 'unclear'][] = [
  ['the costs are reserved', [LEDGER]],
  ['the request is noted as sent', [LEDGER, SET]],
  ['the request is recorded', [LEDGER, SET, RECORD]],
  ['the request is sent', ['POST'], 'unclear'],
  ['the answer is recorded', ['POST', RECORD], 'unclear'],
];
/**
 * A text arrives with the answer to its POST, so its costs are settled right after that is
 * recorded. An image needs a GET and a stored file first.
 */
const OF_TEXT: typeof KILLS = [
  ['the request is noted', [SET, SET]],
  ...KILLS,
  ['the costs are settled', ['POST', RECORD, LEDGER]],
  ['the text is noted as there', ['POST', RECORD, LEDGER, SET]],
];
const OF_IMAGE: typeof KILLS = [
  ...KILLS,
  ['the picture is fetched', ['GET']],
  ['the picture is stored', ['GET', PICTURE]],
  ['the costs are settled', ['GET', PICTURE, LEDGER]],
  ['the image is noted as there', ['GET', PICTURE, LEDGER, SET]],
];

encryptWithoutPowerShell();

test('wherever the program is killed, nothing is sent twice without a yes, and the ledger knows all that was sent', async t => {
  const service = await openImageService();
  t.after(() => service.close());
  const { root, product, entries } = await testProject(t);
  const [files, copy] = [join(root, 'runtime'), join(root, 'copy')];
  // Checks and readings aren't counted, since a sample has none.
  const sent = () => {
    const { images, plans, texts } = service.requests;
    return images.length + plans.length + texts.length;
  };

  // `needed` is the number of requests that finish the sample from the saved state when nothing is
  // lost.
  async function killEach(kills: typeof KILLS, needed: number): Promise<void> {
    cpSync(files, copy, { recursive: true });
    for (const [before, steps, unclear] of kills) {
      const earlier = sent();
      const maker = fork(MAKER, [root, ...steps], { env: { ...process.env, ...service.environment } });
      // A maker that comes to its own end fails here, so a step that is no longer reached can't go
      // unnoticed.
      assert.deepEqual(await once(maker, 'close'), KILLED, before);

      const sets = openSetsOf(root);
      const { recovery_check: question, working } = await sets.status({ job_id: JOB });
      // `unclear && 1` is 1 after an unclear kill and otherwise undefined, just as the length is
      // without a question.
      assert.deepEqual([question?.calls.length, working], [unclear && 1, false], before);
      const killed = sent();
      if (question) {
        await assert.rejects(makeSample(sets, root), /结果未知/, before);
        assert.equal(sent(), killed, before);
      }
      const agreement = question && {
        retry_unknown_check_attempt_id: question.attempt_id,
        settle_attempt_ids: question.calls.map(({ attempt_id }) => attempt_id),
      };
      const set = await makeSample(sets, root, agreement ?? {});
      assert.equal(set.sample_done, true, `${before}: ${set.error}`);
      // One more is sent when the first request had arrived but its answer was lost. Before 'the
      // request is sent' nothing had left, so the count stays at `needed`.
      assert.equal(sent() - earlier, needed + (before === 'the answer is recorded' ? 1 : 0), before);
      // The ledger counts both unclear kills. In the first round, a kill just before the POST
      // gives 4 entries for 3 requests.
      assert.equal(entries().length, entriesBefore + needed + (unclear ? 1 : 0), before);
      await sets.close();
      // Copying over the folder would leave files there that this kill has added.
      rmSync(files, { recursive: true });
      cpSync(copy, files, { recursive: true });
    }
    rmSync(copy, { recursive: true });
  }

  // `killEach` reads this while it runs, so it has to be set before each call.
  let entriesBefore = 0;
  await killEach(OF_TEXT, 3);
  const sets = openSetsOf(root);
  const planned = await sets.dispatch(
    'prepare',
    { job_id: JOB, sample_requested: true },
    sets.input(product),
  );
  assert.equal(planned.slots.length, 10);
  entriesBefore = entries().length;
  await killEach(OF_IMAGE, 1);
});
