/*
 * Checks how planned images react to the rest of the product: uploads for a place in the plan,
 * changed SKUs, photos that are classified anew, and orders. openImages attaches three different
 * photos, classifies them and has the images designed. Its helpers `plan` and `handOver` work on a
 * copy of the job and then store the result, so what they make counts only once `store` has run.
 * The tests keep the handed-over draft and compare it with what is stored later: an equal draft
 * means the change didn't matter to the images, and one without a state means that a new version
 * has begun.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ImageDraft, PhotoTarget } from '../../../contract/images/plan-draft.ts';
import type { ProductionRequest } from '../../../contract/products/orders.ts';
import type { ProductPlanRecord } from '../../../contract/products/plan.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { saveCurrent, switchTo } from '../../../images/plans/sop-image-plan-library/index.ts';
import { type DraftRequest, operate, promote } from '../../../images/plans/sop-image-workbench/index.ts';
import { planning } from '../../plan/current-skus.ts';
import { testPhoto } from '../files/test-photos.ts';
import { openFilledOrders } from '../orders/test-order.ts';
import { plannedProduct } from '../planned-images.ts';
import { normalizedDraft, type ProductJob } from '../record.ts';

/** A product with a photo of it, one of its first SKU and one that shows a style. Its images are designed. */
async function openImages(t: TestContext) {
  const product = await openFilledOrders(t);
  const { service, invoke, attachNew, act, read, store, id, builder_id } = product;
  const photo = async (shade: number) => Buffer.from((await testPhoto('a.png', { shade })).data, 'base64');
  const { preparation } = await attachNew({
    '主图.png': await photo(1),
    'SKU.png': await photo(2),
    '风格.png': await photo(3),
  });
  // The ids are taken in the order in which the files were given, so the names match the photos
  // only while attachNew keeps that order.
  const [main = '', sku = '', style = ''] = (preparation.attachments ?? []).map(({ id }) => id);
  const classify = (roles: object[]) => act('source_images_reclassify', { images: roles });
  const roles = [
    { attachment_id: main, role: 'product_primary', sku_ids: [] },
    { attachment_id: sku, role: 'product_primary', sku_ids: ['s1'] },
    { attachment_id: style, role: 'style_reference', sku_ids: [] },
  ];
  await classify(roles);

  // A clone, because planning writes into the product that it gets. Without it, a test would
  // change the job that the service holds.
  const planned = async () => {
    const job = structuredClone(service.get(id)) as ProductJob;
    return plannedProduct(job, normalizedDraft(await invoke('builder.get', { id: builder_id })));
  };
  /** Stores what is made of the images, as no command does it yet. */
  async function plan(request: DraftRequest): Promise<void> {
    await store({ operation_plan: operate(await planned(), request, planning).operation_plan });
  }
  // Adopts the current images without ordering them. promote and saveCurrent get the same
  // preparation object, so storing it at the end keeps the adopted plan together with the saved
  // version.
  async function handOver(): Promise<void> {
    const { preparation, ...rest } = await planned();
    const promoted = promote({ preparation, ...rest }, imagesOf(preparation), planning);
    // The photos are kept with the adopted plan as they are at this moment.
    const adopted = { ...promoted.proposed, source_images: rest.sources };
    preparation.operation_plan = { ...promoted, state: '已采用方案', adopted };
    // Runs after the plan was set and before `store`, so that the library of versions has the
    // promoted draft too.
    saveCurrent({ preparation, ...rest }, promoted.image_draft);
    await store(preparation);
  }
  await plan({ operation: 'create', image_system_version: 2 });
  const stored = async () => (await read()).preparation;
  return { ...product, photo, main, sku, style, roles, classify, planned, plan, handOver, stored };
}

function imagesOf({ operation_plan }: { operation_plan?: ProductPlanRecord }): ImageDraft {
  assert.ok(operation_plan?.image_draft);
  return operation_plan.image_draft;
}

test('a photo is uploaded for one place in the image plan, or nothing changes', async t => {
  const { service, root, id, photo, main, sku, style, read, stored } = await openImages(t);
  const folder = mkdtempSync(join(root, 'chosen-'));
  const inputs = join(root, 'runtime/sop-api/jobs', id, 'inputs');
  // Shades 1 to 3 belong to the photos from openImages. Counting on from 10 gives each upload its
  // own bytes, unless a test passes some.
  let shade = 10;
  async function bind(target: Partial<PhotoTarget>, changes: object = {}, bytes?: Buffer) {
    shade += 1;
    const file = join(folder, `${shade}.png`);
    writeFileSync(file, bytes ?? (await photo(shade)));
    // Read anew each time, because the upload before has changed the revisions. `changes` is
    // spread last, so a refused case can replace any of these values.
    const { revision, preparation } = await read();
    const draft = imagesOf(preparation);
    const seen = { revision, preparation_revision: preparation.revision, draft_revision: draft.revision };
    const view = await service.attach(id, { ...seen, target, draft, ...changes }, [file]);
    // The last attachment is the new photo. When the file was there already, this id says nothing
    // about it.
    const { attachments = [], operation_plan } = view.preparation as PreparationRecord;
    return { added: attachments.at(-1)?.id ?? '', draft: imagesOf({ operation_plan }) };
  }
  const selection = async () => imagesOf(await stored()).material_selection;

  const { added: front } = await bind({ kind: 'auxiliary' });
  const { added: back } = await bind({ kind: 'material_item', purpose: 'back', asset_id: front });
  // The photo in `asset_id` is replaced: `front` was the auxiliary photo, and afterwards only
  // `back` is.
  assert.deepEqual((await selection()).auxiliary_asset_ids, [back]);
  assert.deepEqual((await selection()).asset_roles[back], 'product_back');
  const { added: second } = await bind({ kind: 'sku_binding', sku_id: 's2' });
  // s1 has kept the photo that was classified for it, since the upload names s2 alone.
  assert.deepEqual((await selection()).sku_bindings, { s1: sku, s2: second });
  const { added: hero, draft } = await bind({ kind: 'style_primary', domain: 'hero' });
  assert.equal(draft.style_references.hero.primary_asset_id, hero);
  const slot = draft.images.find(({ kind }) => kind === 'main');
  const { added: reference, draft: last } = await bind({ kind: 'slot_reference', slot_id: slot?.id });
  assert.ok(last.images.find(({ id }) => id === slot?.id)?.reference_ids.includes(reference));
  const { added: primary } = await bind({ kind: 'global_primary', replace_asset_id: main });
  assert.equal((await selection()).primary_asset_id, primary);
  // The same file isn't added again.
  await bind({ kind: 'style_assets', domain: 'detail' }, {}, await photo(3));
  const { style_references } = imagesOf(await stored());
  // These bytes are those of 风格.png, so the attachment that exists is used for the detail images.
  assert.deepEqual(style_references.detail.asset_ids, [style]);

  const before = await stored();
  const files = readdirSync(inputs);
  // Each case has the expected message, the target, what else differs in the request, and the
  // file's bytes. Shade 2 is the photo that shows s1, so it can't serve s2, all SKUs or a style.
  const refused: [RegExp, Partial<PhotoTarget>, object?, Buffer?][] = [
    [/须携带完整图片草稿/, { kind: 'detail' }, { draft: undefined }],
    [/图片草稿版本已变化/, { kind: 'detail' }, { draft_revision: 1 }],
    [/这个SKU已经删除/, { kind: 'sku_binding', sku_id: 's9' }],
    [/风格素材域无效/, { kind: 'style_assets' }],
    [/详情素材用途无效/, { kind: 'detail', material_role: 'product_front' }],
    [/待替换素材不存在/, { kind: 'detail', replace_asset_id: 'none' }],
    [/目标图片槽位不存在/, { kind: 'slot_reference', slot_id: 'none' }],
    [/不是图片/, { kind: 'detail' }, {}, Buffer.from('x')],
    [/不属于目标SKU/, { kind: 'sku_binding', sku_id: 's2' }, {}, await photo(2)],
    [/已有SKU专属素材/, { kind: 'global_primary' }, {}, await photo(2)],
    [/已用作商品图/, { kind: 'style_assets', domain: 'hero' }, {}, await photo(2)],
  ];
  for (const [message, target, changes, bytes] of refused)
    await assert.rejects(bind(target, changes, bytes), { message });
  // Neither the product nor its folder of inputs has changed, so a refused upload leaves no copied
  // file behind.
  assert.deepEqual(await stored(), before);
  assert.deepEqual(readdirSync(inputs), files);
  // The upload reads the chosen file where it is and leaves that folder in place.
  assert.ok(existsSync(folder));
});

test('images that were handed over stay, and the seller goes on with a new version when the product changes', async t => {
  const { save, read, stored, planned, plan, handOver, act } = await openImages(t);
  await handOver();
  const ordered = imagesOf(await stored());
  const skus = (await read()).form?.skus ?? [];

  await save({ skus: skus.map(sku => ({ ...sku, price: 99 })), title: '折叠收纳箱大号' });
  assert.deepEqual(imagesOf(await stored()), ordered, 'no image shows a price or the title');

  await save({ skus: skus.map(sku => ({ ...sku, value1: `深${sku.value1}` })) });
  const next = imagesOf(await stored());
  // The new version has no state, as it isn't adopted yet, and its draft revision is one higher.
  assert.deepEqual([next.state, next.revision], [undefined, ordered.revision + 1]);
  // Images are compared by position. Only those of the SKUs have another text, as only the SKU
  // values changed.
  const changed = next.images.filter((slot, index) => slot.copy !== ordered.images[index]?.copy);
  assert.deepEqual([...new Set(changed.map(({ kind }) => kind))], ['sku']);
  await act('confirm');
  // The product is confirmed, but the new version of its images isn't adopted. That stops the
  // order for images and not the one for a title.
  await assert.rejects(act('request', { module: 'images' }), /图片规划已按新资料更新，请重新采用方案/);
  await act('request', { module: 'title' });

  await plan({ operation: 'save' });
  // From here on the test works on a clone, so neither saving nor switching is stored.
  const product = await planned();
  const { plan: version } = saveCurrent(product, imagesOf(product.preparation));
  assert.equal(version.readonly, false);
  const [first] = product.preparation.image_plans ?? [];
  // The handed-over version is still first in the library, and switching brings it back with the
  // same version id.
  assert.deepEqual(switchTo(product, first?.image_plan_id).image_draft.version_id, ordered.version_id);
});

test('words around the SKU texts make the images of the SKUs outdated', async t => {
  const { act, stored } = await openImages(t);
  const rule = { dimension: 'value1', prefix: '精选', suffix: '', conditions: '' };
  const { token } = await act<{ token: string }>('sku_copy_preview', { rules: [rule] });
  await act('sku_copy_apply', { token });
  const { images, stale_slot_ids } = imagesOf(await stored());
  const ofSkus = images.filter(({ kind }) => kind === 'sku').map(({ id }) => id);
  // Outdated images of other kinds may be listed too, so these are filtered out. Each image of a
  // SKU has to be there, in the order of the draft.
  assert.deepEqual(
    stale_slot_ids?.filter(id => ofSkus.includes(id)),
    ofSkus,
  );
});

test('the images follow what the seller says about the photos', async t => {
  const { service, roles, classify, stored, handOver, main, sku } = await openImages(t);
  const [first, second, third] = roles;
  await classify([first, { ...second, role: 'unused' }, third] as object[]);
  const own = imagesOf(await stored()).images.find(({ sku_ids }) => sku_ids.includes('s1'));
  // The image of s1 remains, but it no longer refers to the photo that is unused now.
  assert.ok(own && !own.reference_ids.includes(sku));
  await classify(roles);

  await handOver();
  const ordered = imagesOf(await stored());
  // Saying the same again must not begin a new version, so the draft stays equal, with its state.
  await classify(roles);
  assert.deepEqual(imagesOf(await stored()), ordered);
  // Two pieces on the main photo is news to the images. So a version with its own name begins
  // beside the adopted one, which makes two.
  const counted = [{ ...first, depicted_quantity: 2, depicted_unit: '个' }, second, third] as object[];
  const { preparation } = await classify(counted);
  const next = imagesOf(preparation);
  assert.deepEqual(
    [next.state, next.plan_name, preparation.status, preparation.image_plans?.length],
    [undefined, `${ordered.plan_name}-素材更新`, '待重新确认当前图片版本', 2],
  );
  assert.equal(next.material_selection.primary_asset_id, main);
  // The stored versions have no `config` key.
  assert.ok(preparation.image_plans?.every(plan => !('config' in plan)));
  const [row] = await service.rows();
  const listed = row?.preparation?.image_plans?.map(({ plan_name, product_name }) => [
    plan_name,
    product_name,
  ]);
  assert.deepEqual(listed?.[1], [next.plan_name, '折叠收纳箱']);
  // A row in the list of products names the versions but doesn't carry their images, so it stays
  // short.
  assert.ok(JSON.stringify(row).length < 2000);

  await handOver();
  // Only this photo is sent. Its binding to s1 goes, and because the images were handed over, that
  // again begins a new version.
  await classify([{ ...second, role: 'unused' }]);
  const { state, material_selection } = imagesOf(await stored());
  assert.deepEqual([state, material_selection.sku_bindings.s1], [undefined, undefined]);
});

test('the main photo stays it when it is chosen for the SKUs, and the last choice counts', async t => {
  const { roles, classify, plan, main, style } = await openImages(t);
  const [first, second, third] = roles;
  // Classifies the photos and returns the main photo, then those bound to s1 and s2.
  const selected = async (...photos: object[]) => {
    const { primary_asset_id, sku_bindings } = imagesOf(
      (await classify(photos)).preparation,
    ).material_selection;
    return [primary_asset_id, sku_bindings.s1, sku_bindings.s2];
  };
  // The main photo now takes s1 over from the second photo, which is left without a SKU.
  const forAll = { ...first, sku_ids: ['s1', 's2'] };
  const none = { ...second, role: 'product_front', sku_ids: [] };
  assert.deepEqual(await selected(forAll, none), [main, main, main]);
  // In the image plan, the seller can choose a photo that belongs to no SKU.
  await classify([first, none] as object[]);
  // These bindings are made in the plan and not by classifying the photo, which has no SKUs of its
  // own.
  await plan({ operation: 'save', material_selection: { sku_bindings: { s1: main, s2: main } } });
  // The photo classified for s2 replaces the binding made by hand there. s1 keeps its own, as
  // nothing newer was said about it.
  assert.deepEqual(await selected({ ...third, role: 'product_front', sku_ids: ['s2'] }), [main, main, style]);
});

test('planned images are ordered only for the product as it is, and with all that they have to be', async t => {
  const { handOver, confirm, act, main, read, fill, attachNew, photo, save, roles, classify } =
    await openImages(t);
  const order = () => act<ProductionRequest>('request', { module: 'images' });
  await handOver();
  // The seller has added the photo of a SKU since.
  await classify([...roles.slice(0, 2), { ...roles[2], role: 'product_primary', sku_ids: ['s2'] }]);
  // Confirming makes the product ready again but doesn't adopt the changed images, so the order is
  // still refused.
  await confirm();
  await assert.rejects(order(), /图片规划已按新资料更新，请重新采用方案/);
  await handOver();
  const skus = (await read()).form?.skus ?? [];
  // Copies of the SKUs become red ones, and slice drops the first. Of two SKUs that leaves one new
  // one, s3, with the second value of s2.
  await fill({ skus: [...skus, ...skus.map(sku => ({ ...sku, id: 's3', value1: '红色' })).slice(1)] });
  await assert.rejects(order(), /还没有SKU“红色 \/ 大号”的图片/);
  // With the former SKUs back, the adopted images fit again and needn't be handed over once more.
  await fill({ skus });
  await confirm();
  const { id, input } = await order();
  const { lineage_requirement, prompt_orchestrator_version, image_plan, image_content_version } = input;
  assert.ok(prompt_orchestrator_version && image_plan?.length);
  assert.equal(image_content_version, 3);
  // The main photo comes first among the sources that the order has frozen.
  assert.equal(lineage_requirement?.frozen_source_refs[0]?.id, main);

  // The new photo isn't classified, and neither the category nor the added fact is shown by an
  // image. So ordering again gives the order that exists.
  await attachNew({ '新图.png': await photo(9) });
  const { facts = [] } = (await read()).preparation;
  await save(
    { category3: '整理箱' },
    { facts: [...facts, { ...facts[0], id: 'f9', field: '保质期', value: '三年' }] },
  );
  await confirm();
  assert.equal((await order()).id, id, 'no image shows what is new');
  // The quantity on the main photo does matter to the images, so the adopted plan no longer fits,
  // even after confirming.
  await classify([{ ...roles[0], depicted_quantity: 2, depicted_unit: '个' }]);
  await confirm();
  await assert.rejects(order(), /图片规划已按新资料更新，请重新采用方案/);
});
