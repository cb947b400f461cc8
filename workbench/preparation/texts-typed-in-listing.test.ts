/*
 * Checks which text wins when the seller writes both in the listing builder and in the product's
 * plan. Each test opens a product with a waiting proposal, changes texts on one or both sides,
 * adopts, and looks at the form and the preparation that come back. The helper `type` saves
 * through the builder's own command, so the product's preparation hears nothing of it until an
 * action opens the product and compares the listing with the texts noted before.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { isWaiting } from '../../contract/images/planned-image.ts';
import type { DraftForm, DraftSku } from '../../contract/listings/drafts.ts';
import { addChannel, openProposal } from './plan-stage/test-plan.ts';

/** What the seller has decided last counts, wherever it was. */

const TITLE = '折叠收纳箱家用大容量衣物整理箱带盖卧室床底玩具储物盒加厚新款';
/**
 * Gives s1 "白色 塑料" and s2 "蓝色 塑料". The ids have to be those of the proposal's SKUs, as texts are
 * matched by id.
 */
const LONGER_TEXTS = ['白色', '蓝色'].map((colour, index) => {
  return { id: `s${index + 1}`, value1: `${colour} 塑料`, value2: '大号', fact_ids: [] };
});

async function openListing(t: TestContext) {
  const product = await openProposal(t);
  const { invoke, builder_id: id, adopt, act } = product;
  return {
    ...product,
    /** Types in the listing builder, which knows nothing about plans. */
    async type(change: (form: DraftForm) => DraftForm) {
      // The draft is read anew for each change, so its revision is current even after an adoption
      // has saved the form. Fields that the change doesn't return keep their values.
      const { revision, form } = await invoke('builder.get', { id });
      await invoke('builder.save', { id, revision, form: { ...form, ...change(form) } });
    },
    adoptForListing: () => adopt({ product_plan_only: true, defer_production: true, listing_draft: true }),
    choose: (values: object) => act('plan_copy_bulk', { operation: 'save', values }),
  };
}

const skuTexts = (form?: DraftForm | null) => form?.skus?.map(({ value1 }) => value1);

// Only s1 is typed over after both SKUs got longer texts. So s1 ends as "白色", while s2 still takes
// "蓝色 塑料" from the plan.
test('texts that are typed in the listing builder while a plan waits stay when it is adopted', async t => {
  const { type, adoptForListing, act, read } = await openListing(t);
  await act('plan_copy_skill', { operation: 'manual', skill: 'sku_copy', value: LONGER_TEXTS });
  await type(({ skus = [] }) => ({
    title: TITLE,
    description: '自己写的描述',
    skus: skus.map(sku => (sku.id === 's1' ? { ...sku, value1: '白色' } : sku)),
  }));
  // Another change of the product comes between.
  await act('save', { data: { name: '收纳箱' } });
  // The save in between has already compared the listing with the noted texts. The typed ones must
  // have been taken over by then, or this adoption would bring the plan's texts back.
  const { form } = await adoptForListing();
  assert.deepEqual([form?.title, form?.description], [TITLE, '自己写的描述']);
  assert.deepEqual(skuTexts(form), ['白色', '蓝色 塑料']);
  assert.equal((await read()).preparation.operation_plan?.adopted?.title, TITLE);
});

test('texts that are chosen after an adoption come into the listing with the next one', async t => {
  const { type, adoptForListing, choose } = await openListing(t);
  await adoptForListing();
  await choose({ title: TITLE });
  assert.equal((await adoptForListing()).form?.title, TITLE);
  await choose({ description: '后来选的描述' });
  // Reversing gives another title with the same number of characters, so its length can't be what
  // decides. It is typed after the last choice and has to win over the chosen title, while the
  // chosen description still comes in.
  await type(() => ({ title: [...TITLE].toReversed().join('') }));
  const { form } = await adoptForListing();
  assert.deepEqual([form?.title, form?.description], [[...TITLE].toReversed().join(''), '后来选的描述']);
});

test('a listing whose texts were typed anew can go on as soon as they are adopted', async t => {
  const { type, adopt, read } = await openListing(t);
  await adopt({}, 'listing_prepare');
  const changes: ((form: DraftForm) => DraftForm)[] = [
    () => ({ title: TITLE }),
    ({ skus = [] }) => ({ skus: skus.map(sku => ({ ...sku, value1: `${sku.value1} 加厚` })) }),
  ];
  // The second change is typed on top of the first adoption. Each time the listing stops being
  // ready though no text blocks it, so adopting again is all that is needed.
  for (const change of changes) {
    await type(change);
    const { listing_handoff, copy_info } = (await read()).preparation;
    assert.deepEqual([listing_handoff?.ready, copy_info?.blocking_items], [false, []]);
    const { preparation } = await adopt({}, 'listing_prepare');
    assert.equal(preparation.listing_handoff?.ready, true);
  }
});

test('SKUs that are added or removed in the listing builder need no new texts for the next adoption', async t => {
  const { type, adopt, read, choose } = await openListing(t);
  await adopt({}, 'listing_prepare');
  await choose({ sku_copy: LONGER_TEXTS });
  // Drops s1 and adds s3, a copy of it with its own id, code and colour. s2 is sent back as it
  // was, so it still gets the chosen "蓝色 塑料", and s3 keeps the "红色" from the form.
  await type(({ skus = [] }) => ({
    skus: [...skus.slice(1), { ...skus[0], id: 's3', code: 'A1-03', value1: '红色' } as DraftSku],
  }));
  const { copy_info, listing_handoff } = (await read()).preparation;
  assert.deepEqual(copy_info?.blocking_items, []);
  assert.equal(listing_handoff?.ready, false, 'images are planned for the earlier SKUs');
  const { form, preparation } = await adopt({}, 'listing_prepare');
  assert.deepEqual(skuTexts(form), ['蓝色 塑料', '红色']);
  assert.equal(preparation.listing_handoff?.ready, true);

  const execution_policy = { ai_image_generation: false };
  await adopt({ execution_policy }, 'listing_prepare');
  // Drops s2, so that s3 is left alone. The SKUs change here as they did above, but this time the
  // listing has to stay ready.
  await type(({ skus = [] }) => ({ skus: skus.slice(1) }));
  assert.equal((await read()).preparation.listing_handoff?.ready, true, 'the seller has images of their own');
});

test('saving a form leaves chosen SKU texts and paid proposals', async t => {
  const { act, choose, read, save } = await openListing(t);
  await act('plan_copy_skill', { operation: 'generate', skill: 'title' });
  await choose({ sku_copy: LONGER_TEXTS });
  const { form, preparation } = await read();
  const [first] = form?.skus ?? [];
  const added = { ...first, id: 's3', code: 'A1-03', value1: '红色' };
  // The rows of s1 and s2 go back as they were read, so they don't count as typed and keep the
  // chosen texts. Only s3 brings a text of its own.
  const { copy_skills } = (await save({ title: TITLE, skus: [...(form?.skus ?? []), added] })).preparation;
  const texts = copy_skills?.sku_copy?.adopted?.value.map(({ value1 }) => value1);
  assert.deepEqual(texts, ['白色 塑料', '蓝色 塑料', '红色']);
  assert.equal(copy_skills?.title?.adopted?.value, TITLE);
  assert.ok(preparation.copy_skills?.title?.candidate);
  // Compares with the record read before the save: a typed title is adopted beside the model's
  // proposal and doesn't use it up.
  assert.deepEqual(copy_skills.title.candidate, preparation.copy_skills.title.candidate);
});

test('a direction that is written while a plan waits is the one that is adopted', async t => {
  const { adoptForListing, save } = await openListing(t);
  const own = {
    direction: '收纳大件衣物，方便搬运',
    direction_fields: { other: ['收纳大件衣物', '方便搬运'] },
  };
  // Changes only the preparation, not the form. The direction must then appear both in the
  // preparation and in the adopted plan.
  await save({}, own);
  const { direction, direction_fields, operation_plan } = (await adoptForListing()).preparation;
  assert.deepEqual({ direction, direction_fields }, own);
  assert.equal(operation_plan?.adopted?.direction, own.direction);
});

test('what happens with the finished listing stays decided when its images are ordered first', async t => {
  const { root, act, adopt, read } = await openListing(t);
  addChannel(root);
  const policy = { publish_mode: 'manual_review', auto_task_generation: false };
  await adopt({ execution_policy: { ...policy, ai_image_generation: false } }, 'plan_policy_save');
  await act('image_workbench', { operation: 'create', image_system_version: 2 });
  const planned = (await read()).preparation.operation_plan?.image_draft?.images ?? [];
  // Splits the planned images in two, with those to keep first. A waiting image that isn't for a
  // SKU is left out; SKU images and images that no longer wait are kept.
  const [images, deleted_images] = [false, true].map(isLeftOut =>
    planned.filter(image => (image.kind !== 'sku' && isWaiting(image)) === isLeftOut),
  );
  const patch = { images, deleted_images };
  const { preparation } = await act('image_workbench', {
    operation: 'start',
    profile_id: 'channel-1',
    patch,
  });
  const { execution_policy } = preparation.operation_plan?.adopted ?? {};
  // Ordering images turns their generation on, although the saved policy had it off. The
  // publishing mode and the task setting must survive that.
  assert.partialDeepStrictEqual(execution_policy, { ...policy, ai_image_generation: true });
});
