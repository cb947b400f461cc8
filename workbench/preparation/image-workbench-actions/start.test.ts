/*
 * Drives the image workbench through its actions on a test product and checks which image orders
 * come out of it. Most tests adopt a plan in some way, start the images, change something the
 * order depends on (a theme, a photo, a fact, a SKU or the channel) and start again. The id of the
 * order then tells whether the earlier one was kept or replaced. Plans and orders are read anew
 * after an action, since each start may adopt another version and leave an earlier answer out of
 * date.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Payload, ResultOf } from '../../../contract/commands/index.ts';
import { channelProducer, type ProductionRequest } from '../../../contract/products/orders.ts';
import type { ProductPlan, ProductPlanRecord } from '../../../contract/products/plan.ts';
import { testPhoto } from '../files/test-photos.ts';
import { addChannel, openProposal, WHOLE_POLICY } from '../plan-stage/test-plan.ts';

type Answer = ResultOf<'sop.preparation_image_workbench'>;

/**
 * Starting the images overrides both values: the policy that it adopts has ai_image_generation
 * true and uses_photos false.
 */
const BY_HAND = { ai_image_generation: false, uses_photos: true };

/** A product whose whole plan can be adopted, while the seller works on its images. */
async function openPlanned(t: TestContext, changes: ProductPlan = {}) {
  const product = await openProposal(t, changes);
  const { act, read, root } = product;
  // The channel has to be there before any start, which is refused when its profile_id leads to no
  // channel.
  addChannel(root, 'own');
  await act('category_rules');
  await act('image_workbench', { operation: 'create', image_system_version: 2 });
  const work = (operation: string, changes: Payload = {}) =>
    act<Answer>('image_workbench', { operation, ...changes });
  return {
    ...product,
    work,
    // Uses the channel 'own' unless the changes name another profile_id, because they are spread
    // last.
    start: (changes: Payload = {}) => work('start', { profile_id: 'own', ...changes }),
    plan: async () => (await read()).preparation.operation_plan ?? {},
  };
}

/**
 * What has to survive a start. The version's id is left out, as a start with changed images adopts
 * a new version, while these three values are carried over. A freeze_mode of 'image_only' would
 * mean that the plan no longer counts as adopted as a whole.
 */
function marksOf({ adopted_version: version }: ProductPlanRecord): unknown[] {
  return [version?.freeze_mode, version?.product_plan_only, version?.listing_draft];
}

test('starting the images leaves a plan adopted as it was, with the way to its listing', async t => {
  const kinds: [string, string, Payload][] = [
    ['for a listing by hand', 'listing_prepare', { execution_policy: BY_HAND }],
    ['without stores', 'plan_adopt', { product_plan_only: true, execution_policy: BY_HAND }],
    ['whole', 'plan_adopt', { execution_policy: { ...WHOLE_POLICY, ...BY_HAND }, defer_production: true }],
  ];
  const picture = Buffer.from((await testPhoto('背面.png')).data, 'base64');
  for (const [name, action, body] of kinds) {
    const { root, act, adopt, attachNew, read, work, start, plan } = await openPlanned(t);
    await adopt(body, action);
    const before = await plan();
    // The first start has to note the channel in the adopted version, yet leave the state and the
    // marks as they were before.
    const first = await start();
    const started = await plan();
    assert.deepEqual([started.state, ...marksOf(started)], ['已采用方案', ...marksOf(before)], name);
    assert.equal(started.adopted_version?.image_profile?.id, 'own', name);
    // The whole plan is only read, whereas the other two go on to their listing here. That is why
    // the handoff is expected to be ready for these two and not for 'whole'.
    const { preparation, form } = name === 'whole' ? await read() : await adopt({}, 'listing_prepare');
    assert.equal(preparation.listing_handoff?.ready, name !== 'whole', name);
    assert.equal((await plan()).adopted_version?.id, started.adopted_version?.id, name);
    assert.equal(form?.title, started.adopted?.title, name);
    const { module, input } = preparation.requests?.[first.image_request_id ?? ''] ?? {};
    assert.deepEqual([module, input?.image_system_version], ['images', 2], name);

    // Nothing has changed since the first start: same images, same channel, no new word about the
    // photos. So no plan is adopted again, and both the order and the version keep their ids.
    const again = await start();
    assert.equal(again.image_request_id, first.image_request_id, name);
    assert.equal((await plan()).adopted_version?.id, started.adopted_version?.id, name);

    const { images = [] } = (await plan()).image_draft ?? {};
    // Only the image at index 0 gets a theme. One changed image is enough for another order.
    const themed = images.map((image, index) => (index ? image : { ...image, manual_theme: '放在木地板上' }));
    await work('save', { patch: { images: themed } });
    const changed = await start();
    assert.notEqual(changed.image_request_id, first.image_request_id, name);
    assert.deepEqual(marksOf(await plan()), marksOf(before), name);

    // A photo that none of the images shows keeps nobody from them.
    const { preparation: withPhoto } = await attachNew({ '背面.png': picture });
    // The photo attached last is the one to classify.
    const attachment_id = withPhoto.attachments?.at(-1)?.id;
    await act('source_images_reclassify', { images: [{ attachment_id, role: 'product_back', sku_ids: [] }] });
    await start();
    assert.deepEqual(marksOf(await plan()), marksOf(before), name);

    // From here on 'own' can't be used any more, which the refused start proves. The channel is
    // looked up before anything is adopted, so the start with 'other' finds the plan as it was.
    addChannel(root, 'other');
    await assert.rejects(start(), /请先设置图片渠道/);
    await start({ profile_id: 'other' });
    const moved = await plan();
    assert.deepEqual(
      [moved.adopted_version?.image_profile?.id, ...marksOf(moved)],
      ['other', ...marksOf(before)],
    );
  }
});

test('another channel gets an order of its own, and the first one can go on with its order', async t => {
  const { root, id, adopt, route, start } = await openPlanned(t);
  await adopt({ execution_policy: BY_HAND }, 'listing_prepare');
  const { image_request_id: first } = await start();
  // The order is claimed for 'own' before the other channel starts, so it is already in work when
  // a second order appears.
  await route('POST', `preparation-jobs/${id}/claim`, {
    request_id: first,
    producer: channelProducer('own'),
  });
  addChannel(root, 'other');
  assert.notEqual((await start({ profile_id: 'other' })).image_request_id, first);
  // Makes 'own' usable again. Its next start has to lead back to the claimed order instead of
  // making a third one.
  addChannel(root, 'own');
  assert.equal((await start()).image_request_id, first);
});

test('what images have waited for keeps no order from going on, and is in the next one', async t => {
  const { adopt, read, save, start, work } = await openPlanned(t);
  await adopt({ execution_policy: BY_HAND }, 'listing_prepare');
  const orderOf = async ({ image_request_id: id = '' }: Answer) => (await read()).preparation.requests?.[id];
  const started = await start();
  // Kept as it is now, before the new fact is saved, to compare it with the later order.
  const first = await orderOf(started);
  const { facts = [] } = (await read()).preparation;
  const use = { id: 'f9', field: '用途', value: '收纳衣物', source: '包装', status: 'confirmed' as const };
  await save({}, { facts: [...facts, use] });
  // The new fact alone doesn't make the order stale: it can still be carried out as it was placed.
  assert.equal((await orderOf(started))?.state, 'pending');

  // The images that are paid for are those that the seller has seen.
  await assert.rejects(start(), /正在自动更新规划/);
  // Brings the planned images up to date with the new fact. The start just before was refused for
  // want of this, and the next one goes through.
  await work('get');
  const next = await orderOf(await start());
  // Gives undefined for an order that doesn't exist, so the expected false also proves that the
  // first order was found.
  const shows = (order: typeof first) =>
    order?.input.image_plan?.some(({ copy }) => copy.includes('收纳衣物'));
  assert.deepEqual([shows(first), shows(next)], [false, true]);
});

test('a SKU that has changed in the listing builder since its image was made gets another one', async t => {
  const { start, work, plan, fill, read } = await openPlanned(t);
  await start();
  // No plan is adopted in this test beforehand: the start itself adopts the images, which leaves
  // their draft promoted.
  assert.equal((await plan()).image_draft?.state, 'promoted');
  const { form } = await read();
  // Each value1 gets a prefix that the first order can't have had, so a SKU image whose copy
  // starts with it must come from the changed listing.
  await fill({ skus: form?.skus?.map(sku => ({ ...sku, value1: `深${sku.value1}` })) });
  await work('get');
  const { image_request_id: id = '' } = await start();
  const { image_plan: images = [] } = (await read()).preparation.requests?.[id]?.input ?? {};
  assert.ok(images.some(({ kind, copy }) => kind === 'sku' && copy.startsWith('深')));
});

test('an order from before that nobody can make is given up for one without the images that wait', async t => {
  const { adopt, read, start, store, plan } = await openPlanned(t);
  await adopt({ execution_policy: BY_HAND }, 'listing_prepare');
  const { image_request_id: id = '' } = await start();
  const { requests = {} } = (await read()).preparation;
  const order = requests[id] as ProductionRequest;
  const input = { ...order.input, image_plan: (await plan()).adopted?.images };
  // Makes sure that the adopted images and the ordered ones differ in number. Otherwise the order
  // stored next would be the same as before and the test would prove nothing.
  assert.notEqual(input.image_plan?.length, order.input.image_plan?.length);
  // Replaces the input of this one order and keeps the other requests, as storing works on the
  // whole table.
  await store({ requests: { ...requests, [id]: { ...order, input } } });
  assert.equal((await read()).preparation.requests?.[id]?.state, 'stale');
  assert.notEqual((await start()).image_request_id, id);
});

test('words that the law forbids are confirmed before images show them', async t => {
  // Starts from the bare proposal, because the SKU names have to change before the workbench
  // creates its images.
  const { act, read, save, root } = await openProposal(t);
  addChannel(root, 'own');
  const { form } = await read();
  await save({ skus: form?.skus?.map(sku => ({ ...sku, value1: `最佳${sku.value1}` })) });
  const work = (operation: string, changes: Payload = {}) =>
    act<Answer>('image_workbench', { operation, profile_id: 'own', ...changes });
  await work('create');
  const { words_to_confirm: words } = await work('generate');
  // A refused start stores nothing, so the same draft can be started again with the confirmed ids.
  await assert.rejects(work('start'), /还有 2 处违禁词没有确认：SKU图/);
  const started = await work('start', { confirmed_rule_hits: words.map(({ id }) => id) });
  assert.ok(started.image_request_id);
  // Confirmed hits are adopted with the plan and filtered out from then on, so the two words
  // aren't asked about again.
  assert.deepEqual([words.length, started.words_to_confirm], [2, []]);
});
