/*
 * Runs the readiness check as a client would and compares the codes of the blocking items that it
 * leaves in readiness_preview. One plan is written straight into the record, and its image channel
 * is changed on disk between checks. The other comes from a proposal, and its title and prices are
 * changed afterwards, which the next check has to notice.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { adoptedCopy } from '../../../../contract/products/listing-texts.ts';
import type { ProductPlanRecord } from '../../../../contract/products/plan.ts';
import type { ReadinessPreview } from '../../../../contract/products/plan-readiness.ts';
import { openFilledOrders } from '../../orders/test-order.ts';
import { openProposal } from '../test-plan.ts';

test("the seller learns what stands in a plan's way, its image channel included", async t => {
  const { root, act, store, read } = await openFilledOrders(t);
  const execution_policy = { ai_image_generation: true, image_profile_id: 'channel-1' };
  const operation_plan: ProductPlanRecord = {
    state: '待审核方案',
    revision: 3,
    proposed: { execution_policy },
  };
  await store({ operation_plan });
  const preview = async () => {
    const { preparation } = await act('plan_readiness_check', { plan_revision: 3 });
    return preparation.operation_plan?.readiness_preview;
  };
  // The plan has little more than a policy and may be blocked for other reasons, so just the codes
  // about the channel are compared.
  const channelItems = async () =>
    (await preview())?.blocking_items
      .map(({ code }) => code)
      .filter(code => code.startsWith('image_profile'));

  // The stored plan is at revision 3. A check that names 2 is refused before it stores a preview.
  await assert.rejects(act('plan_readiness_check', { plan_revision: 2 }), /经营方案已变化，请重新读取/);
  assert.equal((await read()).preparation.operation_plan?.readiness_preview, undefined);

  assert.deepEqual(await channelItems(), ['image_profile_not_found']);
  const channels = join(root, 'runtime/image-connector');
  mkdirSync(join(channels, 'keys'), { recursive: true });
  writeFileSync(join(channels, 'profiles.json'), JSON.stringify([{ id: 'channel-1' }]));
  assert.deepEqual(await channelItems(), ['image_profile_key_missing']);
  writeFileSync(join(channels, 'keys/channel-1.dpapi'), 'key');
  assert.deepEqual(await channelItems(), []);
  // The key file is still there, so the protocol alone decides: suits() accepts it just for images
  // that templates draw or that need painted parts.
  const jimeng = JSON.stringify([{ id: 'channel-1', protocol: 'jimeng46_cv' }]);
  writeFileSync(join(channels, 'profiles.json'), jimeng);
  assert.deepEqual(await channelItems(), ['image_profile_unsuited']);

  // A preview holds only for the revisions it was made from, so it has to name those that are
  // stored now.
  const { revision, preparation } = await read();
  const { builder_revision, preparation_revision, plan_revision, execution_ready } =
    preparation.operation_plan?.readiness_preview ?? ({} as Partial<ReadinessPreview>);
  assert.deepEqual(
    [builder_revision, preparation_revision, plan_revision, execution_ready],
    [revision, preparation.revision, 3, false],
  );
});

test('a plan is checked as it would be adopted', async t => {
  const { act, read, store, invoke, builder_id: id } = await openProposal(t, { title: '折叠收纳箱' });
  const found = async () => {
    const { preparation } = await act('plan_readiness_check', { plan_revision: 1 });
    return preparation.operation_plan?.readiness_preview?.blocking_items.map(({ code }) => code) ?? [];
  };
  assert.ok((await found()).includes('title_not_final'));
  const { copy_skills } = (await read()).preparation;
  const adopted = adoptedCopy('title', '折叠收纳箱'.repeat(6), 'manual');
  // The proposal itself isn't touched. The adopted title has 5 × 6 = 30 characters, and the item
  // goes away because the check takes over the seller's present texts.
  await store({ copy_skills: { ...copy_skills, title: { adopted, candidate: null } } });
  const open = await found();
  assert.deepEqual([open.includes('title_not_final'), open.includes('sku_plan_invalid')], [false, false]);

  const { revision, form } = await invoke('builder.get', { id });
  const skus = form.skus?.map(sku => ({ ...sku, price: 88 }));
  // The proposal keeps the earlier prices, so 88 in the draft is a price that the seller hasn't
  // seen in the plan.
  await invoke('builder.save', { id, revision, form: { ...form, skus } });
  assert.ok((await found()).includes('sku_plan_invalid'));
});
