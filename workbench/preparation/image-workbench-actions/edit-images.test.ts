/*
 * Runs the image workbench's operations one after the other on a product that openImages prepares,
 * and checks what they answer and what they store. openImages attaches the photos, says which SKUs
 * they show and has the images designed, so each test begins with a finished draft. The tests
 * share the `work` shorthand, and they compare the preparation's revision before and after a call
 * to tell whether it stored anything. Edits go through retyped, which changes one text in a copy
 * of the draft, so the draft that was read first stays as the value to compare with.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Payload, ResultOf } from '../../../contract/commands/index.ts';
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import { isWaiting } from '../../../contract/images/planned-image.ts';
import { testPlannedProduct } from '../../../images/plans/test-planned-product.ts';
import { nativeImage } from '../../../platform/images.ts';
import { testPhoto } from '../files/test-photos.ts';
import { openFilledOrders } from '../orders/test-order.ts';

type Answer = ResultOf<'sop.preparation_image_workbench'>;

/** A product with photos of single SKUs and one of all, whose images were designed. */
async function openImages(t: TestContext, shown = [[], ['s1'], ['s2']]) {
  const product = await openFilledOrders(t);
  const { act, attachNew, read, store } = product;
  const { facts, copy_skills } = testPlannedProduct().preparation;
  await store({ facts, copy_skills });
  // The index is the shade, so the files differ in their bytes. Equal files would be taken for one
  // photo.
  const photos = await Promise.all(shown.map((_, shade) => testPhoto('a.png', { shade })));
  const files = photos.map(({ data }, index) => [`${index}.png`, Buffer.from(data, 'base64')] as const);
  const { preparation } = await attachNew(Object.fromEntries(files));
  // Attachments are matched with `shown` by position: the first photo belongs to no single SKU,
  // the second to s1, the third to s2.
  const images = preparation.attachments?.map(({ id }, index) => {
    return { attachment_id: id, role: 'product_primary', sku_ids: shown[index] };
  });
  // This has to come before `create`, which plans the images from the photos as they are
  // classified then.
  await act('source_images_reclassify', { images });
  const work = (operation: string, body: Payload = {}) =>
    act<Answer>('image_workbench', { operation, ...body });
  await work('create', { image_system_version: 2 });
  const revision = async () => (await read()).preparation.revision;
  return { ...product, work, revision };
}

/**
 * Takes an answer as well as a product that was read, and fails the test when there is no draft.
 */
function draftOf({ preparation }: Pick<Answer, 'preparation'>): ImageDraft {
  const draft = preparation?.operation_plan?.image_draft;
  assert.ok(draft);
  return draft;
}

/** The draft with another text on its first main image, as a page sends it. */
function retyped(draft: ImageDraft, copy: string): ImageDraft {
  const [first, ...others] = structuredClone(draft.images);
  assert.ok(first);
  return { ...draft, images: [{ ...first, copy }, ...others] };
}

test('images follow the product when they are read, and only then something is stored', async t => {
  const { work, read, save, revision, confirm, service, id } = await openImages(t);
  const first = await work('get');
  // Taken after the first `get`, which may itself bring the images in line and store that.
  const before = await revision();
  assert.equal(draftOf(await work('get')).revision, draftOf(first).revision);
  assert.equal(await revision(), before);

  // The picture's bytes are the base64 text behind the comma of the data URL.
  const sizes = first.materials.map(async ({ data_url }) => {
    return nativeImage.size(Buffer.from(data_url.split(',')[1] ?? '', 'base64'));
  });
  assert.deepEqual(await Promise.all(sizes), Array(3).fill({ width: 240, height: 240 }));

  const { form, preparation } = await read();
  const facts = preparation.facts?.map(fact => ({ ...fact, value: `${fact.value}加厚` }));
  // Each SKU's first value gets a prefix, so 白色 becomes 深白色, the text that is looked for in the
  // images below.
  await save({ skus: form?.skus?.map(sku => ({ ...sku, value1: `深${sku.value1}` })) }, { facts });
  await confirm();
  const changed = await revision();
  const followed = await work('get');
  assert.ok(draftOf(followed).images.some(({ copy }) => copy.includes('深白色')));
  // One read stores the following images once. The next finds the same shown content, so the
  // revision stays.
  assert.equal(await revision(), Number(changed) + 1);
  assert.ok(followed.preparation?.confirmed, 'looking takes no confirmation back');
  await work('get');
  assert.equal(await revision(), Number(changed) + 1);

  await save({ skus: form?.skus });
  // In this state the product can't be edited. followProduct then returns before it plans
  // anything, so `get` still answers with the photos while the revision stays.
  await service.inTurn(id, store => store({ state: 'finished' }));
  const locked = await revision();
  assert.equal((await work('get')).materials.length, 3);
  assert.equal(await revision(), locked);
  await assert.rejects(work('save'), /任务已锁定/);
});

test('edits are stored once, and drop nothing that the seller has typed until all images are planned anew', async t => {
  const { work, revision } = await openImages(t);
  const draft = draftOf(await work('get'));
  const patch = retyped(draft, '折叠收纳箱\n衣物收纳');
  const saved = draftOf(await work('save', { patch, draft_revision: draft.revision }));
  assert.deepEqual([saved.images[0]?.manual, saved.revision], [true, draft.revision + 1]);
  const before = await revision();
  // The draft comes back as it was stored. editImages counts the revision up before it compares,
  // but without persist that is dropped.
  assert.deepEqual(draftOf(await work('save', { patch: saved })), saved);
  assert.equal(await revision(), before);
  // `patch` was made from the draft before the first save, so its draft revision is one behind.
  await assert.rejects(work('save', { patch, draft_revision: draft.revision }), /图片草稿版本已变化/);
  await assert.rejects(work('save', { preparation_revision: 1 }), /资料版本冲突/);
  await assert.rejects(work('refresh'), /这一步没有完成，请再试一次。仍不成功，请重新打开软件/);

  const { generate_summary, ...planned } = await work('generate', { patch: saved, image_system_version: 2 });
  assert.equal(generate_summary?.generated_count, draft.images.length);
  // Although the typed text is sent along in `patch`, the first image has its designed text again.
  assert.equal(draftOf(planned).images[0]?.copy, draft.images[0]?.copy);
});

test('a new version is made once, however often the request comes', async t => {
  const { work, read, revision } = await openImages(t);
  const first = draftOf(await work('get'));
  const patch = retyped(first, '折叠收纳箱');
  // These revisions are from before the new version. The repeated request sends them again
  // although they are outdated by then, and is answered all the same.
  const seen = { revision: (await read()).revision, preparation_revision: await revision() };
  const request = { ...seen, patch, plan_name: '新版 ', description: '', operation_id: 'op-1' };
  const saved = await work('save_as', request);
  // The space behind the name is cut off, and only a repeated answer is marked as idempotent.
  assert.deepEqual([draftOf(saved).plan_name, saved.idempotent], ['新版', undefined]);

  const again = await work('save_as', request);
  assert.deepEqual([again.idempotent, again.preparation?.image_plans?.length], [true, 2]);
  // Under the same operation_id, another name, description or edit is a different request, so it
  // is refused and not answered with the earlier version.
  for (const change of [{ plan_name: '别的' }, { description: '说明' }, { patch: first }])
    await assert.rejects(work('save_as', { ...request, ...change }), /本次另存内容已变化/);

  await assert.rejects(work('switch'), /请先选择/);
  const switched = draftOf(await work('switch', { image_plan_id: first.image_plan_id }));
  assert.equal(switched.image_plan_id, first.image_plan_id);
  // The first version is current now. The repeated request makes the saved one current again and
  // adds none.
  const back = await work('save_as', request);
  assert.equal(draftOf(back).image_plan_id, draftOf(saved).image_plan_id);
});

test('images are handed over and ordered in one step, or the seller goes on with them', async t => {
  // No photo is given for s2 here, so some images have to wait.
  const { work, read, store, fill, root, revision } = await openImages(t, [[], ['s1']]);
  const draft = draftOf(await work('get'));
  // The product has nothing to show on some of them, and one can't have this text.
  const patch = retyped(draft, '永不褪色');
  assert.ok(draft.images.some(isWaiting));
  const start = (changes: Payload = {}) =>
    work('start', { patch, profile_id: 'own', image_system_version: 2, ...changes });
  // A start that is refused leaves both the draft and the revision as they were, so the sent patch
  // isn't kept either.
  const refused = async (message: RegExp) => {
    const before = await revision();
    await assert.rejects(start(), message);
    assert.deepEqual([draftOf(await read()), await revision()], [draft, before]);
  };
  await refused(/请先设置图片渠道/);
  const channels = join(root, 'runtime/image-connector');
  mkdirSync(join(channels, 'keys'), { recursive: true });
  const channel = { id: 'own', name: '自有渠道', protocol: 'ark_seedream_5_flash', base_url: '', model: 'm' };
  writeFileSync(
    join(channels, 'profiles.json'),
    JSON.stringify([{ ...channel, key_revision: 1, revision: 1 }]),
  );
  // The channel is listed now, but it still has no key file. That file is named after the
  // channel's id.
  await refused(/请先设置图片渠道/);
  writeFileSync(join(channels, 'keys/own.dpapi'), 'key');

  const { form } = await read();
  await store({ qualification: { status: 'unknown', source: '' } });
  await fill({ category3: '' });
  // The plan can be adopted, but nobody would pay for its images yet.
  await refused(/三级类目/);
  await fill({ category3: form?.category3 });
  const started = await start();
  const { operation_plan: plan, requests = {} } = started.preparation ?? {};
  const order = requests[started.image_request_id ?? ''];
  assert.deepEqual([order?.module, order?.state], ['images', 'pending']);
  const ready = draftOf(started).images.filter(slot => !isWaiting(slot));
  // The order has just the images that aren't waiting, in the order of the draft.
  assert.deepEqual(
    order?.input.image_plan?.map(({ id }) => id),
    ready.map(({ id }) => id),
  );
  // The image with the text that can't be used is left out, but the others are ordered.
  assert.ok(!ready.some(({ copy }) => copy === '永不褪色'));
  assert.deepEqual([plan?.state, draftOf(started).state], ['已采用方案', 'promoted']);
  assert.deepEqual(
    [plan?.adopted_version?.freeze_mode, plan?.adopted_version?.image_profile?.id],
    ['image_only', 'own'],
  );

  // Starting again with the adopted draft leads to the same order and leaves the adopted version
  // alone. Another channel or another text is refused.
  const again = await start({ patch: draftOf(started) });
  assert.equal(again.image_request_id, started.image_request_id);
  assert.deepEqual(again.preparation?.operation_plan?.adopted_version, plan?.adopted_version);
  await assert.rejects(start({ profile_id: 'other' }), /已经选定图片渠道/);
  await assert.rejects(start({ patch: retyped(draftOf(started), '新文案') }), /本版已冻结/);
  const next = draftOf(await work('create'));
  // `create` leaves the frozen version behind: the new draft has no state, and as many images as
  // before.
  assert.deepEqual([next.state, next.images.length], [undefined, patch.images.length]);
});
