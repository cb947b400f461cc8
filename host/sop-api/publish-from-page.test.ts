/*
 * Checks when a draft that belongs to an adopted plan may be published from its page. The check
 * helper builds a service around one stored job and passes the draft id on to checkPublish. The
 * first test decides by the listing handoff of a plan without stores. The second decides by the
 * adopted version, its snapshot of the form, the state of the execution plan and the image order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import type { ProductionRequest } from '../../contract/products/orders.ts';
import type { AdoptedVersion, ListingHandoff, ProductPlan } from '../../contract/products/plan.ts';
import type { PreparationRecord } from '../../contract/products/preparation.ts';
import { takeSnapshot } from '../../workbench/plan/adopted-draft.ts';
import { executionReadyPlan } from '../../workbench/plan/sop-product-plan/index.ts';
import { checkPublish } from './publish-from-page.ts';
import type { Service } from './service.ts';
import { FORM } from './test-service.ts';

/** Checks the draft of a job whose product is read like this. */
function check(
  adopted_version: Partial<AdoptedVersion>,
  view: Partial<JobView>,
  builder_id = 'draft-1',
  gate = async () => {},
) {
  // The stored job keeps 'draft-1' whatever id is asked for, which is how a test asks about a
  // draft that no job has.
  const job = { builder_id: 'draft-1', preparation: { operation_plan: { adopted_version } } };
  // No job counts as being in work. The view is laid over the job, so a preparation given by a
  // test replaces the job's own completely.
  const service = {
    jobs: { all: () => [job], idsInWork: () => new Set() },
    preparation: { view: async () => ({ ...job, ...view }), gate },
    invoke: async () => ({ state: 'editing' }),
  };
  return checkPublish(service as unknown as Service, { builder_id });
}

test('the draft of a plan without stores can be published from its page only when the plan is ready', async () => {
  const adopted_version = { product_plan_only: true } as const;
  const checkWith = (listing_handoff?: ListingHandoff, builder_id?: string) => {
    const preparation: PreparationRecord = {
      operation_plan: { adopted_version: adopted_version as AdoptedVersion },
      listing_handoff,
    };
    return check(adopted_version, { preparation }, builder_id);
  };
  const ready = { ready: true, readiness: 'publish_ready', frozen_version_id: 'v1' } as const;
  await assert.rejects(checkWith({ ready: false, reason: '规格文案已变化' }), /^Error: 规格文案已变化$/);
  await assert.rejects(checkWith({ ...ready, publish_ready: false }), /方案还不能上架/);
  assert.deepEqual(await checkWith({ ...ready, publish_ready: true }), { linked: true, publish_ready: true });
  assert.deepEqual(await checkWith(undefined, 'draft-2'), { linked: false });
  // The handoff is ready in this case, so the gate alone is what refuses, and its own message has
  // to come through.
  const gate = () => Promise.reject(new Error('商品文件已改动'));
  const preparation = { operation_plan: { adopted_version: adopted_version as AdoptedVersion } };
  const view = { preparation: { ...preparation, listing_handoff: { ...ready, publish_ready: true } } };
  await assert.rejects(check(adopted_version, view, 'draft-1', gate), /商品文件已改动/);
});

test('a whole plan can be published by hand, but only as it was adopted and with all its images', async () => {
  const adopted: ProductPlan = { execution_policy: { ai_image_generation: true } };
  const withoutAi: ProductPlan = { execution_policy: { ai_image_generation: false } };
  // The snapshot is taken from FORM, so the unchanged form matches it and a form with another
  // title does not.
  const version = { builder_id: 'draft-1', builder_snapshot: takeSnapshot(adopted, FORM, true) };
  // The changes come last and replace whole fields: a case that passes its own operation_plan also
  // loses the image_request_id of the default one.
  const checkWith = (state: ProductionRequest['state'], changes: PreparationRecord = {}, form = FORM) => {
    const preparation: PreparationRecord = {
      operation_plan: { adopted, adopted_version: version as AdoptedVersion, image_request_id: 'r1' },
      execution_ready_plan: executionReadyPlan({ state: 'adopted' }),
      requests: { r1: { state } as ProductionRequest },
      ...changes,
    };
    return check(version, { form, preparation });
  };
  const operation_plan = { adopted: withoutAi, adopted_version: version as AdoptedVersion };
  assert.ok(await checkWith('completed'));
  // The adopted plan has no AI images and names no image request, so the pending order doesn't
  // hold it back. For the plan with AI images, the order has to be completed.
  assert.ok(await checkWith('pending', { operation_plan }));
  await assert.rejects(checkWith('claimed'), /商品图片还没有做好/);
  // The snapshot still matches the form here. The draft id in the adopted version is the only
  // difference, and it is enough for a refusal.
  const ofOther = { adopted, adopted_version: { ...version, builder_id: 'draft-2' } as AdoptedVersion };
  await assert.rejects(checkWith('completed', { operation_plan: ofOther }), /和已采用的方案不同/);
  await assert.rejects(checkWith('completed', {}, { ...FORM, title: '另一个标题' }), /和已采用的方案不同/);
  // The images are completed and the form is unchanged, so the refusal comes from the state alone:
  // 'execution_ready' is not yet 'adopted'.
  const execution_ready_plan = executionReadyPlan({ state: 'execution_ready' });
  await assert.rejects(checkWith('completed', { execution_ready_plan }), /方案还不能上架/);
});
