/*
 * Plays random fates of image requests through `queued`, `sent`, `stopped` and `afterFailure` on a
 * mocked clock. `outcome` holds what really became of the last order, `request` what the code
 * under test makes of it. Each turn sends the `next` line, then loses the answer or applies it,
 * and the two must agree at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OUT_OF_REACH } from '../../contract/images/single-image.ts';
import { afterFailure, type Failure, hasPassed, queued, sent, stopped } from './image-retries.ts';
import { NOTHING_ASKED, type StoredRequest } from './records.ts';

const REFUSED: Failure = { state: 'failed', error: '内容不合规' };
const OFFLINE: Failure = { state: 'failed_before_submit', error: OUT_OF_REACH };
const NEVER_LEFT: Failure = { state: 'failed_before_submit', error: '没有提交' };
const BUSY: Failure = {
  state: 'rate_limited_not_accepted',
  accepted: false,
  http_status: 429,
  rate_limit_count: 1,
  error: '图片服务繁忙',
};
const LOST: Failure = { state: 'unknown', error: '没有找到', not_found: true };
const LATE: Failure = { state: 'unknown', error: '没有这张图片', not_found: false };

test('whatever happens to a thousand images, none is paid twice, none that was paid is lost, and none waits for ever', t => {
  t.mock.timers.enable({ apis: ['Date'] });
  // The fixed seed gives the same fates in each run, so a failure can be repeated.
  let seed = 1;
  const chance = (share: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed / 2_147_483_647 < share;
  };
  // All choices are equally likely: of six, the first has 1/6, the second 1/5 of the rest, and the
  // last 1/1, which `chance` can't miss.
  const pick = <T>(choices: readonly T[]): T =>
    choices.find((_, index) => chance(1 / (choices.length - index))) as T;

  for (let image = 0; image < 1000; image += 1) {
    const isOffline = chance(0.1);
    /** What has become of the request that left last. */
    let outcome = NEVER_LEFT as 'made' | Failure;
    let request: StoredRequest = queued(NOTHING_ASKED);
    for (let lines = 0; request.next; lines += 1) {
      assert.ok(lines < 50, JSON.stringify(request));
      t.mock.timers.tick(request.wait_ms);
      assert.ok(hasPassed(request.wait_ms, request.heard_at));
      const line = request.next;
      request = sent(request, line);
      if (line === 'order') {
        assert.ok(outcome !== 'made' && outcome.state !== 'unknown', 'it is paid already');
        assert.ok(!request.given_up, 'the seller has stopped it');
        outcome = isOffline ? OFFLINE : pick(['made', LOST, REFUSED, OFFLINE, BUSY, NEVER_LEFT]);
      }
      // `sent` has just set `next` to `query`, so stopping only sets `given_up`, and the loop goes
      // on.
      if (!isOffline && chance(0.1)) request = stopped(request);
      // Host or sidecar ends, or the answer is lost: after a while, the next line asks.
      if (chance(0.3)) continue;
      // No wait is longer than 8 minutes, so 50 lines stay below the 24 hours after which `LATE`
      // would end as `not_found`.
      const answer: Failure | 'made' = outcome === 'made' && chance(0.5) ? LATE : outcome;
      request =
        answer === 'made'
          ? { ...request, state: 'completed', next: null }
          : afterFailure(request, answer, () => {
              outcome = NEVER_LEFT;
              return queued(NOTHING_ASKED);
            });
    }
    // `LOST` counts as paid, so it has to end as `not_found`, not as `failed` or `stopped`.
    const isPaid: boolean = outcome === 'made' || outcome === LOST;
    assert.equal(isPaid, request.state === 'completed' || request.state === 'not_found');
    assert.equal(outcome === 'made', request.state === 'completed');
  }
});
