/*
 * Checks, through the commands that the workbench itself takes, how the images of a listing follow
 * the photos of its product. Each test but the last starts from openListed, which opens a proposal
 * and prepares its listing with the photos, so they are in the draft before the first check. After
 * that, the tests change the product, the draft or the policy and compare the names of the images
 * by their use. Both the product's actions and the builder's commands write to the same draft, so
 * revisions are read anew or taken from the last answer.
 */
import assert from 'node:assert/strict';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ProductionRequest } from '../../contract/products/orders.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { testPhoto } from './files/test-photos.ts';
import { drawImages } from './orders/test-order.ts';
import { openProposal } from './plan-stage/test-plan.ts';

/**
 * Both fields are needed: wantsPhotos looks at uses_photos only when ai_image_generation is
 * exactly false, and otherwise takes the photos out.
 */
const PHOTOS = { execution_policy: { ai_image_generation: false, uses_photos: true } };

/** A product whose listing has its photos as images. */
async function openListed(t: Parameters<typeof openProposal>[0]) {
  const product = await openProposal(t);
  const { invoke, builder_id: id, act, read, root } = product;
  // Reads the plan's revision for each call, since the tests prepare the listing several times and
  // change the product in between.
  const prepare = async (choice: object) =>
    act('listing_prepare', {
      plan_revision: (await read()).preparation.operation_plan?.revision,
      ...choice,
    });
  await prepare(PHOTOS);
  return {
    ...product,
    prepare,
    /** The names of the images by their use, and those of the SKUs. */
    async images() {
      // Asks the builder and not the product, so the checks see what is in the draft. The names
      // keep the order of its assets, which makes each comparison a check of the order, too.
      const { assets, form } = await invoke('builder.get', { id });
      const names = (category: string) =>
        assets.filter(asset => asset.category === category).map(({ name }) => name);
      // Gives an empty name both for a SKU without an image and for one whose image is no longer
      // among the assets.
      const nameOf = (image: string) => assets.find(asset => asset.id === image)?.name ?? '';
      return {
        main: names('main'),
        detail: names('detail'),
        skus: form.skus?.map(({ image }) => nameOf(image)),
      };
    },
    async addByHand(name: string, category: 'main' | 'detail') {
      const path = join(root, name);
      writeFileSync(path, Buffer.from((await testPhoto(name, { shade: 9 })).data, 'base64'));
      // The revision is read just before the images are added, because earlier steps of a test may
      // have changed the draft. The answer holds the next revision, for callers that go on from
      // there.
      const { revision } = await invoke('builder.get', { id });
      return invoke('builder.add_images', { id, revision, paths: [path], category });
    },
  };
}

test('the photos go into the listing with the plan, follow what they show, and leave it again', async t => {
  const { images, act, read, prepare, addByHand } = await openListed(t);
  const all = ['商品.png', '白色.png', '蓝色.png'];
  assert.deepEqual(await images(), { main: all, detail: all, skus: ['白色.png', '蓝色.png'] });

  const { attachments = [] } = (await read()).preparation;
  const [, white, blue] = attachments.map(({ id }) => id);
  // White now shows a detail and belongs to no SKU, while blue is a main photo for both SKUs. So
  // white leaves the main images, the other two leave the detail images, and s1 changes from white
  // to blue.
  const state = [
    { attachment_id: white, role: 'product_detail', sku_ids: [] },
    { attachment_id: blue, role: 'product_primary', sku_ids: ['s1', 's2'] },
  ];
  await act('source_images_reclassify', { images: state });
  const changed = { main: ['商品.png', '蓝色.png'], detail: ['白色.png'], skus: ['蓝色.png', '蓝色.png'] };
  assert.deepEqual(await images(), changed);
  // Nothing has to be adopted again.
  assert.equal((await read()).preparation.listing_handoff?.publish_ready, true);

  await addByHand('证明.png', 'detail');
  await prepare({ execution_policy: { uses_photos: false } });
  // Taking the photos out clears the SKUs as well, but leaves the proof, which is not among the
  // photos noted in listed_photos.
  assert.deepEqual(await images(), { main: [], detail: ['证明.png'], skus: ['', ''] });
  await prepare(PHOTOS);
  // White doesn't come back as a detail image: nothing was listed any more, so the proof counts as
  // the seller's own choice for that category and isFree turns the photo down. The main images
  // have none of the seller's, so both photos return there.
  assert.deepEqual(await images(), { ...changed, detail: ['证明.png'] });
});

test('images that a program makes come too late once the seller has taken the photos', async t => {
  const { images, act, read, prepare } = await openListed(t);
  await prepare({ execution_policy: { uses_photos: false } });
  await act('plan_continue');
  const { operation_plan: plan } = (await read()).preparation;
  await act('claim', { request_id: plan?.image_request_id, producer: 'studio' });
  // Taken while the photos are out, so that the last check shows that they are back, and not only
  // that the program was refused.
  const before = await images();
  await prepare(PHOTOS);
  await assert.rejects(
    act('progress', {
      request_id: plan?.image_request_id,
      producer: 'studio',
      status: 'working',
      evidence: '1/3',
    }),
    /请求版本或执行方不匹配/,
  );
  assert.notDeepEqual(await images(), before);
});

test('the listing follows a SKU more, a SKU less, another photo and another price without a new plan', async t => {
  const { images, act, read, invoke, builder_id: id, attachNew } = await openListed(t);
  const isReady = async () => (await read()).preparation.listing_handoff?.publish_ready;
  const { form: before } = await read();
  const red = { ...emptySku('s3'), value1: '红色', price: 45, stock: 5 };
  await act('save', { form: { ...before, skus: [...(before.skus ?? []), red] } });
  // Red has no photo of its own yet and gets the general one.
  assert.deepEqual((await images()).skus, ['白色.png', '蓝色.png', '商品.png']);
  assert.equal(await isReady(), true);

  const photo = Buffer.from((await testPhoto('红色.png', { shade: 7 })).data, 'base64');
  const { preparation } = await attachNew({ '红色.png': photo });
  const added = preparation.attachments?.find(({ name }) => name === '红色.png');
  await act('source_images_reclassify', {
    images: [{ attachment_id: added?.id, role: 'product_front', sku_ids: ['s3'] }],
  });
  // Only s3 changes. Its earlier image was the one noted for it in listed_photos, so it doesn't
  // count as the seller's choice and may be replaced.
  assert.deepEqual((await images()).skus, ['白色.png', '蓝色.png', '红色.png']);

  // On the page of the listing, the seller changes the draft itself.
  const { form, revision } = await invoke('builder.get', { id });
  // Drops s1 and adds s4, which leaves s2, s3 and s4 in this order. The new one has no photo and
  // gets the general one, as red did at first.
  const others = form.skus?.filter(sku => sku.id !== 's1') ?? [];
  const green = { ...red, id: 's4', value1: '绿色' };
  await invoke('builder.save', { id, revision, form: { ...form, skus: [...others, green] } });
  await act('plan_continue');
  assert.deepEqual((await images()).skus, ['蓝色.png', '红色.png', '商品.png']);
  assert.equal(await isReady(), true);
});

test('photos take the place of images that were made for the listing', async t => {
  const { images, act, read, prepare, hand } = await openListed(t);
  const photos = await images();
  await prepare({ execution_policy: { uses_photos: false } });
  await act('plan_continue');
  const { image_request_id: request_id } = (await read()).preparation.operation_plan ?? {};
  const order = await act<ProductionRequest>('claim', { request_id, producer: 'studio' });
  await hand(order, { assets: await drawImages(order) });
  assert.deepEqual((await images()).skus, ['001.png', '002.png']);
  // The delivered images are found by the digests in the receipts and set aside before isFree
  // looks for images of the seller's own. Otherwise, they would keep the photos out.
  await prepare(PHOTOS);
  assert.deepEqual(await images(), photos);
});

test('what the seller has changed about the images stays, also when a program leaves the images to the draft', async t => {
  const { images, act, read, prepare, addByHand, invoke, builder_id: id } = await openListed(t);
  const { assets, revision } = await addByHand('自己拍的.png', 'main');
  // Expects the added image to be the last main one. From a, b, c, own, the reversed list yields
  // own first, and reversing the rest again gives the order own, a, b, c.
  const [own = '', ...others] = assets
    .filter(({ category }) => category === 'main')
    .map(asset => asset.id)
    .toReversed();
  const order = [own, ...others.toReversed()];
  const ordered = await invoke('builder.reorder_images', { id, revision, order });
  // Clears the image of the first SKU only. Its photo stays the same in the product, by which
  // withSkuImages knows that the seller wants none there.
  const skus = ordered.form.skus?.map((sku, index) => (index === 0 ? { ...sku, image: '' } : sku));
  await invoke('builder.save', { id, revision: ordered.revision, form: { ...ordered.form, skus } });
  const { form } = await read();
  const red = { ...emptySku('s3'), value1: '红色', price: 45, stock: 5 };
  await act('save', { form: { ...form, skus: [...(form.skus ?? []), red] } });
  const all = ['商品.png', '白色.png', '蓝色.png'];
  // The seller's image keeps the first place and the cleared SKU stays empty, while the new SKU
  // still gets a photo.
  const listed = { main: ['自己拍的.png', ...all], detail: all, skus: ['', '蓝色.png', '商品.png'] };
  assert.deepEqual(await images(), listed);
  // Without uses_photos, the policy neither asks for the photos nor takes them out.
  await prepare({ execution_policy: { ai_image_generation: false } });
  assert.deepEqual(await images(), listed);
});

test('a lost photo keeps nobody from saving the product', async t => {
  const { act, read, root, id } = await openListed(t);
  const { form, preparation } = await read();
  const lost = preparation.attachments?.find(({ name }) => name === '商品.png')?.relative ?? '';
  rmSync(join(root, 'runtime/sop-api/jobs', id, lost));
  // A SKU without a photo would get the general one, whose file has just been removed. So this
  // save needs exactly what is lost, and must succeed nevertheless. Continuing the plan then tells
  // the seller what to do.
  const red = { ...emptySku('s3'), value1: '红色', price: 45, stock: 5 };
  const saved = await act('save', { form: { ...form, skus: [...(form.skus ?? []), red] } });
  assert.equal(saved.form.skus?.length, 3);
  await assert.rejects(act('plan_continue'), /用“添加照片”重新添加这个文件/);
});

test('a lost answer keeps nobody waiting once the photos are in the listing', async t => {
  const sent = Promise.withResolvers<void>();
  let isLost = false;
  const {
    act,
    invoke,
    builder_id: id,
  } = await openProposal(t, {}, invoke => async (type, payload) => {
    // The command is carried out before its answer is held back, so the images are in the draft
    // although the caller never hears of it. Only the first such call is lost; later ones are
    // answered.
    const answer = await invoke(type, payload as never);
    if (type !== 'builder.add_images' || isLost) return answer;
    isLost = true;
    sent.resolve();
    return new Promise(() => {}) as never;
  });
  // Turned on only after the product is open, so that opening it runs on real time.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const prepared = act('listing_prepare', { plan_revision: 1, ...PHOTOS });
  // Time may move on only when the images have been added. The ten seconds then pass at once, and
  // the real timers return for the rest.
  await sent.promise;
  t.mock.timers.tick(10_000);
  t.mock.timers.reset();
  assert.equal((await prepared).preparation.listing_handoff?.ready, true);
  const { assets } = await invoke('builder.get', { id });
  // Had the images of the lost answer been added once more, a category would hold more than its
  // three photos, or more than the two of the SKUs.
  assert.deepEqual(
    ['main', 'detail', 'sku'].map(category => assets.filter(asset => asset.category === category).length),
    [3, 3, 2],
  );
});
