/*
 * Checks what is accepted when designed images are handed in, and which planned images are ordered
 * at all. `orderSuite` attaches photos, builds a suite from them, stores it as the adopted plan
 * and claims the image order. Each test then draws the ordered images, reviews them and hands them
 * in. The first one spoils a good answer in one way after another before it hands in the good one.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import { isWaiting } from '../../contract/images/planned-image.ts';
import type { DeliveredAsset } from '../../contract/products/orders.ts';
import { freezeSources } from '../../images/design/photos/sop-source-images.ts';
import { build, resolveCountContract } from '../../images/design/sop-image-director/index.ts';
import { testPhoto } from './files/test-photos.ts';
import { drawImages, openFilledOrders, reviewImages } from './orders/test-order.ts';

/** A product with photos of all SKUs and of single ones, whose images were designed and ordered. */
async function orderSuite(t: TestContext, shown = [[], ['s1'], ['s2']]) {
  // Each entry of `shown` makes one photo and lists the SKUs on it; an empty list names none. The
  // position also gives the photo its shade and its file name.
  const product = await openFilledOrders(t);
  const { attachNew, act, read, store, claim, root, id } = product;
  const photos = await Promise.all(shown.map((_, shade) => testPhoto('photo.png', { shade })));
  const files = photos.map(({ data }, index) => [`${index}.png`, Buffer.from(data, 'base64')] as const);
  const { preparation } = await attachNew(Object.fromEntries(files));
  // Photos and SKUs are matched by position, so the attachments have to come back in the order in
  // which they were sent.
  const images = preparation.attachments?.map((attachment, index) => {
    return { attachment_id: attachment.id, role: 'product_primary', sku_ids: shown[index] };
  });
  await act('source_images_reclassify', { images });

  // The suite is built from the attachments as they are after their roles and SKUs were set.
  const { form, preparation: filled } = await read();
  const { facts = [], attachments = [] } = filled;
  const source_images = freezeSources(
    attachments,
    ({ relative = '' }) => `${root}/runtime/sop-api/jobs/${id}/${relative}`,
  );
  const suite = build({
    facts,
    skus: form?.skus,
    sources: source_images,
    count_contract: resolveCountContract({ skus: form?.skus, source: { kind: 'confirmed_product_plan' } }),
  });
  // Stored as adopted at once, without a review by the seller. The order is claimed afterwards,
  // because it takes its images from this plan.
  await store({ operation_plan: { adopted: { ...suite, source_images } } });
  return { ...product, suite, order: await claim('images') };
}

test('designed images are accepted only as they were designed, from the photos of the product', async t => {
  const { order, hand } = await orderSuite(t);
  const assets = await drawImages(order);
  // Complete and valid. Each case below replaces one or two of its fields and keeps the others, so
  // the refusal comes from that change.
  const good = reviewImages(order, assets);
  const [first, second, ...others] = assets as [DeliveredAsset, DeliveredAsset, ...DeliveredAsset[]];
  const [slot, ...slots] = good.planned_slots as [Payload, ...Payload[]];
  const skus = assets.filter(({ kind }) => kind === 'sku') as [DeliveredAsset, DeliveredAsset];
  const [white, blue] = skus;
  // The two SKU images trade their `sku_ids` and keep everything else, files included.
  const swapped = assets.map(image =>
    image.kind === 'sku' ? { ...image, sku_ids: (image === white ? blue : white).sku_ids } : image,
  );
  const { lineage } = first;
  // Has the form of a SHA-256 digest, 64 hex digits, so it is refused for not matching a photo and
  // not for its shape.
  const otherPhoto = { ...lineage, source_refs: [{ ...lineage?.source_refs[0], sha256: 'f'.repeat(64) }] };
  const review = slot.quality_review as Payload;

  // The patterns name the image as well where they can, such as the second main image when the
  // asset at index 1 is removed.
  const cases: [what: string, changes: Payload, message: RegExp][] = [
    ['another photo', { assets: [{ ...first, lineage: otherPhoto }, second, ...others] }, /来源或SHA/],
    ['no trace', { assets: [{ ...first, lineage: null }, second, ...others] }, /缺少lineage/],
    [
      'another design',
      { planned_slots: [{ ...slot, design_digest: 'd' }, ...slots] },
      /设计制作的：主图第1张/,
    ],
    ['a missing image', { assets: assets.toSpliced(1, 1) }, /缺少图片计划中的图片：主图第2张/],
    ['images of other SKUs', { assets: swapped }, /SKU与图片计划不一致：SKU图第1张/],
    // The review was of another file.
    [
      'another file',
      { assets: [{ ...second, order: 1 }, { ...first, order: 2 }, ...others] },
      /尚未通过复核/,
    ],
    [
      'an image that failed',
      { planned_slots: [{ ...slot, quality_review: { ...review, passed: false } }, ...slots] },
      /尚未通过复核：主图第1张/,
    ],
    [
      'an image that looks like another one',
      {
        planned_slots: [
          { ...slot, quality_review: { ...review, observed: [{ observed_role_id: 'notice' }] } },
          ...slots,
        ],
      },
      /复核看到的图片用途/,
    ],
    ['a suite that failed', { set_qa: { status: 'no_verdict' } }, /整套图片尚未通过复核/],
    ['another suite', { visual_dna: {} }, /视觉DNA/],
  ];
  for (const [what, changes, message] of cases)
    await assert.rejects(hand(order, { ...good, ...changes }), message, what);

  // The same order is still open after all those refusals, so a refused answer doesn't use it up.
  const { preparation, form, assets: shown = [] } = await hand(order, good);
  assert.equal(preparation.requests?.[order.id]?.state, 'completed');
  assert.equal(shown.length, assets.length);
  // A SKU holds the id of an asset. The digest behind it shows whether the file is the one drawn
  // for that SKU, in the order of the SKUs.
  const images = form?.skus?.map(({ image }) => shown.find(asset => asset.id === image)?.sha256);
  assert.deepEqual(images, [white.sha256, blue.sha256]);
});

test('images that wait are not ordered, and a SKU without its own image shows the main one', async t => {
  // No photo shows `s2`, so its image has to wait.
  const { order, suite, hand } = await orderSuite(t, [[], ['s1']]);
  const ready = suite.images.filter(image => !isWaiting(image));
  const plan = order.input.image_plan ?? [];
  // The order keeps the sequence of the suite and merely skips the images that wait.
  assert.deepEqual(
    plan.map(({ id }) => id),
    ready.map(({ id }) => id),
  );
  const { main, detail, sku, total } = order.input.count_contract?.final_delivery ?? {};
  assert.ok(ready.length < suite.images.length);
  // The 1 that is added is the SKU image of `s1`. The promised total therefore counts the ready
  // images, not the whole suite.
  assert.deepEqual([Number(main) + Number(detail) + 1, sku, total], [ready.length, 1, ready.length]);

  const made = await drawImages(order);
  const { preparation, form, assets = [] } = await hand(order, reviewImages(order, made));
  assert.equal(preparation.image_layers?.output.count, made.length);
  const digest = (wanted: DeliveredAsset['kind']) => made.find(({ kind }) => kind === wanted)?.sha256;
  const images = form?.skus?.map(({ image }) => assets.find(({ id }) => id === image));
  // The second SKU gets the file of the main image, but as an asset of the category `sku`.
  assert.deepEqual(
    images?.map(image => [image?.category, image?.sha256]),
    [
      ['sku', digest('sku')],
      ['sku', digest('main')],
    ],
  );
  // The images that were left waiting don't count as missing from the listing.
  assert.ok(!preparation.issues?.some(({ field }) => /^(images|main|detail|skus.*image)$/.test(field)));
});
