/*
 * Takes orders with locally drawn images the whole way: plan, agree to the run, draw, check,
 * accept. Each test sets up its own workspace with `orderImages`. Where the product or its photos
 * change, a new order and a new plan follow, and the slots that still have an asset show which
 * pictures were carried over. Besides the states, the tests look at what the seller was asked and
 * at how many pictures and checks were requested.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import sharp from 'sharp';
import type { DraftEdit } from '../../contract/images/plan-draft.ts';
import { DEFAULT_VISUAL } from '../../contract/images/store-styles.ts';
import { targetStores } from '../../contract/listings/drafts.ts';
import type { ProductionRequest } from '../../contract/products/orders.ts';
import { DrawingError } from '../../platform/desktop/drawing.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { openImageService } from '../../tests/setup/image-service.ts';
import { testPhoto } from '../../workbench/preparation/files/test-photos.ts';
import { createRegistry } from '../local/sop-store-style.ts';
import { openConnector, orderImages } from './test-images.ts';

/**
 * Acceptance is refused without these texts, as the first test shows. The replacement of a painted
 * image takes them as well.
 */
const EVIDENCE = { evidence: '逐张核对过', ai_label_evidence: '没有使用AI生成' };

test('images that templates draw cost only their checks, and stand in the listing like all others', async t => {
  const { open, wish, finish, questions, sent, act, read, order } = await orderImages(t, { drawn: true });
  const suites = open();
  const plan = await suites.plan(wish);
  // `paid` is a range from fewest to most, so [0, 0] promises that nothing is paid. The least
  // number of checks is one for each image.
  assert.deepEqual(
    [plan.state, plan.next_run.paid, plan.next_run.checks[0]],
    ['planned', [0, 0], plan.total],
  );
  const done = await finish(suites, plan);
  assert.equal(done.state, 'ready', done.error);
  assert.match(questions.at(-1)?.detail ?? '', /本机绘制 11 张\n不付费做图/);
  // Exactly one check for each image, so none was sent twice.
  assert.equal(sent('builder.sop_single_image_review'), plan.total);

  // The product would refuse any other picture in its place.
  const { id: plan_id, approval_digest, slots } = done;
  const { id: slot_id, asset } = slots.find(({ kind }) => kind === 'detail') ?? assert.fail();
  const texts = { copy: '文字', scene: '场景', evidence: '依据', ai_label_evidence: '没有' };
  // The old hash is the right one, while the new one is made up and the test writes no such file.
  // The message must speak of templates, so it is the way the image is made that rules out the
  // replacement.
  const digests = { expected_old_sha256: asset?.sha256 ?? '', new_sha256: 'a'.repeat(64) };
  const local_replacement = { decision_id: 'd1', slot_id, source_path: 'a.png', ...digests, ...texts };
  await assert.rejects(suites.run({ plan_id, approval_digest, local_replacement }), /模板绘制/);

  const accepted = { plan_id: done.id, visual_confirmed: true } as const;
  await assert.rejects(suites.accept(accepted), /请填写你核对了什么/);
  const { assets } = await suites.accept({ ...accepted, ...EVIDENCE });
  assert.equal(assets.length, plan.total);

  // Only what has changed is drawn and checked again.
  const { form } = await read();
  // Only the first SKU gets another value. The images of the others, and those without SKUs, must
  // come over with their assets.
  const [first, ...others] = form?.skus ?? [];
  await act('save', { form: { ...form, skus: [{ ...first, value1: '墨绿色' }, ...others] } });
  const next = await suites.plan(await order());
  assert.deepEqual(
    next.slots.flatMap(({ asset, sku_ids }) => (asset ? [] : [sku_ids])),
    [[first?.id]],
  );

  // Nobody is asked about images that are all there already.
  await act('save', { form: { ...form, skus: others } });
  // The first SKU is taken away and nothing new is needed, so the run ends 'ready' without a
  // further question.
  const asked = questions.length;
  const same = await finish(suites, await suites.plan(await order()));
  assert.deepEqual([same.state, questions.length], ['ready', asked], same.error);
  const renewed = await suites.accept({ plan_id: same.id, visual_confirmed: true, ...EVIDENCE });
  // One SKU less means one image less. The others are accepted again under the new plan.
  assert.equal(renewed.assets.length, plan.total - 1);
});

test('images that nobody has planned are painted, but not before those of the SKUs are drawn', async t => {
  const service = await openImageService();
  t.after(() => service.close());
  const { root, open, finish, questions, act, read, store, confirm, wish } = await orderImages(t, {
    drawn: true,
  });
  const suites = open();
  const { form, preparation } = await read();
  const { attachments = [] } = preparation;
  // Each SKU is to stand for 9 pieces. With photos that show just 1, the drawing would have to
  // repeat the product too often, and images 18 and 19 are stopped for it.
  const [white, blue] = (form.skus ?? []).map(sku => ({ ...sku, source_quantity: 9, source_unit: '个' }));
  await act('save', { form: { ...form, skus: [white, blue] } });

  // Spreads over the attachments as they were first read, so `depict({})` takes the quantities
  // back. The product is confirmed again after each change.
  async function depict(depicted: object) {
    await store({
      operation_plan: undefined,
      attachments: attachments.map(photo => ({ ...photo, ...depicted })),
    });
    await confirm();
  }
  await depict({ depicted_quantity: 1, depicted_unit: '个' });
  const { id: request_id } = await act<ProductionRequest>('request', { module: 'images' });
  const stopped = await finish(suites, await suites.plan({ ...wish, request_id, detail_count: 7 }));
  assert.match(stopped.error ?? '', /^第 18、19 张：SKU数量排版超出安全复制范围/);
  // Not one picture was requested, although most of the images are to be painted. Had the painting
  // come first, it would have been paid for an order that can't be finished.
  assert.deepEqual([stopped.state, service.requests.images.length], ['needs_review', 0]);

  // The product has changed, so the same images are ordered anew.
  await depict({});
  // The stopped plan itself is run again, with its own approval digest, instead of making another
  // plan.
  const { id: plan_id, approval_digest } = stopped;
  const done = await finish(suites, await suites.run({ plan_id, approval_digest }));
  assert.equal(done.state, 'ready', done.error);
  // Of 19 images 17 are painted, with up to 3 tries each: 17 to 51 payments. The 2 drawn ones add
  // one check each, which makes 19 to 53 checks.
  assert.match(questions.at(-1)?.detail ?? '', /付费 17 至 51 次[\s\S]*检查图片共 19 至 53 次，现在不收费/);
  const [{ id: slot_id = '', asset } = {}] = done.slots;
  const rejected = { id: slot_id, asset_sha256: asset?.sha256 ?? '', reason: '太暗' };
  const renewed = await finish(suites, done, [rejected]);
  // The rejected image has used one of its 3 tries, so 1 to 2 are left to pay.
  assert.match(questions.at(-1)?.detail ?? '', /付费 1 至 2 次/);

  // One that was made elsewhere is traced to the same photos.
  const detail = renewed.slots.find(({ kind }) => kind === 'detail');
  const picture = sharp({ create: { width: 750, height: 1000, channels: 3, background: '#484' } });
  const bytes = await picture.png().toBuffer();
  writeFileSync(join(root, 'better.png'), bytes);
  // This slot was painted, so a picture from elsewhere may take its place. The old hash says which
  // picture is replaced, the new one is that of the bytes just written.
  const local_replacement = {
    decision_id: 'd1',
    slot_id: detail?.id ?? '',
    source_path: 'better.png',
    ...EVIDENCE,
    expected_old_sha256: detail?.asset?.sha256 ?? '',
    new_sha256: bytesDigest(bytes),
    copy: '加厚塑料',
    scene: '材质近景',
  };
  const replaced = await suites.run({
    plan_id: renewed.id,
    approval_digest: renewed.approval_digest,
    local_replacement,
  });
  assert.equal(replaced.state, 'ready', replaced.error);
  const { assets } = await suites.accept({ plan_id: renewed.id, visual_confirmed: true, ...EVIDENCE });
  // The replacement fills the slot of the old picture, so the total stays the same.
  assert.equal(assets.length, done.total);
});

test('images follow the style of their stores, and are delivered with the proof of it', async t => {
  const { open, finish, read, root, order } = await orderImages(t, { drawn: true });
  const { form } = await read();
  const visual = { ...DEFAULT_VISUAL, background: '#f5f5f5' } as const;
  // Works in the same root as the connector, and its saved profiles are then handed to the order.
  const registry = createRegistry({ root });
  const suites = open();
  // A later revision looks the same. Its images need a proof of their own.
  for (const [base_revision, evidence] of ['已核对', '重新核对'].entries()) {
    // `entries()` counts from 0, and the count serves as the revision that each save builds on: 0
    // in the first round, 1 in the second.
    const saved = targetStores(form ?? {}).map(store_id =>
      registry.save({ store_id, base_revision, visual, evidence }),
    );
    const style_profiles = await Promise.all(saved);
    const plan = await finish(suites, await suites.plan(await order({ style_profiles })));
    assert.equal(plan.state, 'ready', plan.error);
    // In the second round the look is the same and only the evidence is new. The images must still
    // carry a passed style check and be accepted under the newer profiles.
    assert.ok(plan.slots.every(({ asset }) => asset?.style_review?.passed));
    const { assets } = await suites.accept({ plan_id: plan.id, visual_confirmed: true, ...EVIDENCE });
    assert.equal(assets.length, plan.total);
  }
});

test('an image that takes too long to draw does not lack anything, and the seller can go on', async t => {
  const { root, service, invoke, wish, finish } = await orderImages(t, { drawn: true });
  // Opened by hand instead of with `open`, because the drawing itself has to be replaced. Every
  // question is answered with yes.
  const suites = openConnector(root, {
    route: (method, path, body) => service.route(method, path, body as never),
    invoke: invoke as never,
    ask: async () => 1,
    draw: async () => {
      throw new DrawingError('图片绘制超时', { reason: 'timeout' });
    },
  });
  const { state, error, slots } = await finish(suites, await suites.plan(wish));
  // The plan pauses, but the first image is still 'queued' and not 'needs_review': `drawSlotImage`
  // doesn't touch a slot on a timeout.
  assert.deepEqual([state, slots[0]?.state], ['paused', 'queued']);
  assert.match(error, /没有画完.*继续做图/);
});

test('the images of SKUs stand in frames together, also when only one of them has a new photo', async t => {
  const { open, wish, finish, act, attachNew, order } = await orderImages(t, { drawn: true });
  const suites = open();
  // After this run both SKUs have their pictures, so an image without an asset further down has
  // lost it through the new photo.
  await finish(suites, await suites.plan(wish));
  // Nothing on it can be cut out.
  const { data } = await testPhoto('桌上.png', { shade: 90 });
  const { preparation } = await attachNew({ '桌上.png': Buffer.from(data, 'base64') });
  // The new photo goes to s2 alone, while s1 keeps the one it had. Photos not listed here belong
  // to no SKU.
  const shown: Record<string, string[]> = { '白色.png': ['s1'], '桌上.png': ['s2'] };
  const images = preparation.attachments?.map(({ id, name }) => {
    return { attachment_id: id, role: 'product_primary', sku_ids: shown[name] ?? [] };
  });
  await act('source_images_reclassify', { images });
  const { slots } = await suites.plan(await order());
  // The photo of s1 hasn't changed, yet its image is to be drawn anew too. One photo that can't be
  // cut out puts all SKUs into frames.
  const left = slots.filter(({ kind, asset }) => kind === 'sku' && !asset);
  assert.deepEqual(
    left.flatMap(({ sku_ids }) => sku_ids),
    ['s1', 's2'],
  );
});

test('images of SKUs are drawn anew when the seller chooses another photo for their colours', async t => {
  const { open, finish, act, attachNew, order } = await orderImages(t, { drawn: true });
  // The shades are 99 and 100, so the two photos differ.
  const files = ['黄色.png', '绿色.png'].map(async (name, place) => {
    return [name, Buffer.from((await testPhoto(name, { shade: 99 + place })).data, 'base64')] as const;
  });
  const { preparation } = await attachNew(Object.fromEntries(await Promise.all(files)));
  // Relies on new attachments standing at the end of the list.
  const styles = preparation.attachments?.slice(-2) ?? [];
  const images = styles.map(({ id }) => ({
    attachment_id: id,
    role: 'style_reference',
    style_domain: 'sku',
    sku_ids: [],
  }));
  await act('source_images_reclassify', { images });
  const suites = open();
  const planWith = async (place: number) => {
    const asset_ids = styles.map(({ id, asset_id }) => asset_id || id);
    // Only the SKUs get a style photo; hero and detail images have none. `place` picks which of
    // the two is the primary one.
    const [none, chosen = ''] = [{ asset_ids: [], primary_asset_id: null }, asset_ids[place]];
    const patch: DraftEdit = {
      reference_mode: 'reference',
      style_references: { hero: none, detail: none, sku: { asset_ids, primary_asset_id: chosen } },
      style_primary_edits: { sku: { action: 'set', asset_id: chosen, touched: true } },
    };
    return suites.plan(await order({}, patch));
  };
  // Both rounds offer the same two photos, and only the primary one changes. That alone sets the
  // second plan apart from the first, and it must still reach 'ready' and be accepted.
  await finish(suites, await planWith(0));
  const { id: plan_id, state, error } = await finish(suites, await planWith(1));
  assert.equal(state, 'ready', error);
  await suites.accept({ plan_id, visual_confirmed: true, ...EVIDENCE });
});
