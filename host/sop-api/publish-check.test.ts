/*
 * Asks checkPublish about one job with an adopted plan, using stubs for the job list, the view and
 * the gate. Each case passes its own handoff or draft id.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ListingJob } from '../../contract/jobs.ts';
import type { AdoptedVersion, ListingHandoff } from '../../contract/product-plan.ts';
import { checkPublish } from './publish-check.ts';
import type { Service } from './service.ts';

test('the draft of an adopted plan can be published from its page only when the plan is ready', async () => {
  const job: ListingJob = {
    id: 'job-1',
    external_request_id: 'r1',
    state: 'editing',
    builder_id: 'draft-1',
    preparation: { operation_plan: { adopted_version: {} as AdoptedVersion } },
  };
  const check = (listing_handoff?: ListingHandoff, builder_id = 'draft-1') =>
    checkPublish(
      {
        jobs: { all: () => [job] },
        preparation: {
          // The handoff is added to the view and not to the stored job, so it can be found only by
          // reading the view.
          view: async () => ({ ...job, preparation: { ...job.preparation, listing_handoff } }),
          gate: async () => {},
        },
      } as unknown as Service,
      { builder_id },
    );

  const ready = { ready: true, readiness: 'publish_ready', frozen_version_id: 'v1' } as const;
  // The pattern is anchored at both ends: the seller has to see the handoff's own reason and
  // nothing around it.
  await assert.rejects(check({ ready: false, reason: '规格文案已变化' }), /^Error: 规格文案已变化$/);
  await assert.rejects(check({ ...ready, publish_ready: false }), /尚未准备好发布/);
  assert.deepEqual(await check({ ...ready, publish_ready: true }), { linked: true, publish_ready: true });
  // No job has this draft, so it is reported as not linked instead of being refused.
  assert.deepEqual(await check(undefined, 'draft-2'), { linked: false });
});
