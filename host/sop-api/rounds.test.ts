/*
 * Checks when a request for a multi-link task asks the seller, and what is sent on afterwards.
 * Each call of send builds a small service of its own, which records questions and requests in two
 * arrays, so the cases share no state. The first test goes through requests that should or
 * shouldn't ask; the second expects a refusal with its status and nothing sent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import { createTurns } from '../../platform/turns.ts';
import type { Confirmation } from '../collaborators.ts';
import { createRoundAccess } from './rounds.ts';
import type { Service } from './service.ts';

const TASK = {
  task_id: 't1',
  snapshot_digest: 'd',
  participating_link_ids: ['l1'],
  stores: [{ store_record_id: 's1' }],
  mode: '立即',
  scheduled_at: null as string | null,
  revision: 3,
};

type Task = typeof TASK;

/** Sends one request for a pending task. Returns the questions to the seller and the requests to the sidecar. */
async function send(
  body: Payload,
  { task = TASK, agrees = true, after = task }: { task?: Task; agrees?: boolean; after?: Task } = {},
) {
  const asked: Confirmation[] = [];
  const sent: Payload[] = [];
  // Only what the requests use is here, hence the cast. The turns are the real ones.
  const service = {
    jobs: { inTurn: createTurns() },
    async invoke(type: string, payload: Payload) {
      if (type === 'stores.list') return [{ record_id: 's1', name: '暖屿家居' }];
      // The number of questions so far tells the two readings apart: before the question the task
      // is as given, after it as in after. So a test can change the task while the seller decides.
      if (payload.action === 'v2_pending_state') return asked.length > 0 ? after : task;
      // Whatever is not one of the two readings above counts as sent.
      sent.push(payload);
    },
    async confirm(question: Confirmation) {
      asked.push(question);
      return agrees;
    },
  } as unknown as Service;
  // A refusal becomes a value, so a test can look at it together with what was asked and sent.
  const failure = await createRoundAccess(service)({ task_id: 't1', ...body }).then(
    () => undefined,
    error => error,
  );
  return { asked, sent, failure };
}

test('the seller confirms each request that publishes, now or later, and no other', async () => {
  // The time is far ahead because a scheduled time that has passed is refused.
  const scheduled = { ...TASK, mode: '定时', scheduled_at: '2099-01-01T00:00:00Z' };
  const cases: [body: Payload, task: Task, asked: boolean][] = [
    [{ action: 'v2_state' }, TASK, false],
    [{ action: 'v2_pending_start' }, TASK, true],
    [{ action: 'v2_pending_retry' }, TASK, true],
    [{ action: 'v2_pending_update', participating_link_ids: ['l2'] }, TASK, false],
    [{ action: 'v2_pending_update', mode: '定时' }, TASK, true],
    [{ action: 'v2_pending_update', participating_link_ids: ['l2'] }, scheduled, true],
    [{ action: 'v2_pending_update', mode: '立即', participating_link_ids: ['l2'] }, scheduled, true],
  ];
  for (const [body, task, expected] of cases) {
    const { asked, sent } = await send(body, { task });
    assert.equal(asked.length === 1, expected, JSON.stringify(body));
    assert.equal(sent.length, 1);
    // None of these bodies names a revision. A 3 can only come from the task that was read for the
    // question.
    assert.equal(sent[0]?.revision, expected ? 3 : undefined);
  }
  const { asked } = await send(
    { action: 'v2_pending_update', mode: '立即', participating_link_ids: ['l2'] },
    { task: scheduled },
  );
  assert.partialDeepStrictEqual(asked, [
    { participating_link_ids: ['l2'], store_names: ['暖屿家居'], mode_value: '立即' },
  ]);
});

test('nothing is sent without consent, for an old revision, or when the task changes meanwhile', async () => {
  const start = { action: 'v2_pending_start' };
  // In order: the seller says no; the body names revision 2 where the task has 3; the task moves
  // to 4 during the question; the action is not on the list.
  const refusals: [Awaited<ReturnType<typeof send>>, status: number][] = [
    [await send(start, { agrees: false }), 403],
    [await send({ ...start, revision: 2 }), 409],
    [await send(start, { after: { ...TASK, revision: 4 } }), 409],
    [await send({ action: 'v2_provider_result' }), 400],
  ];
  for (const [{ sent, failure }, status] of refusals) {
    // A request that goes through has no failure, so its status is undefined and the check fails
    // here.
    assert.equal(failure?.status, status);
    assert.deepEqual(sent, []);
  }
});
