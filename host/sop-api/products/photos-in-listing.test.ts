/*
 * Follows a product's photos into its listing, through changes of their roles and out again.
 * openListed adopts the proposal with its photos first, so the tests start from a filled listing.
 * Choices go in through prepare, and images reads the draft back from the builder as file names,
 * which lets one comparison cover the main images, the detail images and the SKUs.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testPhoto } from '../../../workbench/preparation/files/test-photos.ts';
import { openProposal } from '../test-plan.ts';

const PHOTOS = { execution_policy: { ai_image_generation: false, uses_photos: true } };

/** A product whose listing has its photos as images. */
async function openListed(t: Parameters<typeof openProposal>[0]) {
  const product = await openProposal(t);
  const { invoke, builder_id: id, act, read, root } = product;
  // The plan revision is read anew for each call, since an earlier prepare may have changed it.
  // The choice comes last and could override it.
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
      const { assets, form } = await invoke('builder.get', { id });
      const names = (category: string) =>
        assets.filter(asset => asset.category === category).map(({ name }) => name);
      // A SKU without an image, or with one that is not among the assets, gives an empty name.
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
      // The builder is asked for its revision right before the images are added, because earlier
      // steps of a test have changed the draft.
      const { revision } = await invoke('builder.get', { id });
      await invoke('builder.add_images', { id, revision, paths: [path], category });
    },
  };
}

test('the photos go into the listing with the plan, follow what they show, and leave it again', async t => {
  const { images, act, read, prepare, addByHand } = await openListed(t);
  const all = ['商品.png', '白色.png', '蓝色.png'];
  assert.deepEqual(await images(), { main: all, detail: all, skus: ['白色.png', '蓝色.png'] });

  const { attachments = [] } = (await read()).preparation;
  // The first photo is skipped and also left out of the list below, so it keeps the role it has.
  const [, white, blue] = attachments.map(({ id }) => id);
  const state = [
    { attachment_id: white, role: 'product_detail', sku_ids: [] },
    { attachment_id: blue, role: 'product_primary', sku_ids: ['s1', 's2'] },
  ];
  await act('source_images_reclassify', { images: state });
  // White becomes a detail image and belongs to no SKU. Blue becomes a main image for s1 and s2,
  // so both SKUs now show it.
  const changed = { main: ['商品.png', '蓝色.png'], detail: ['白色.png'], skus: ['蓝色.png', '蓝色.png'] };
  assert.deepEqual(await images(), changed);
  // Nothing has to be adopted again.
  assert.equal((await read()).preparation.listing_handoff?.publish_ready, true);

  await addByHand('证明.png', 'detail');
  await prepare({ execution_policy: { uses_photos: false } });
  // Only the photos leave. The image that was added by hand stays, and the SKUs are left without
  // an image.
  assert.deepEqual(await images(), { main: [], detail: ['证明.png'], skus: ['', ''] });
  await prepare(PHOTOS);
  // The main images and SKUs come back as they were after the change of roles. The detail images
  // do not get 白色.png again, because one added by hand is already there.
  assert.deepEqual(await images(), { ...changed, detail: ['证明.png'] });
});

test('images that a program makes come too late once the seller has taken the photos', async t => {
  const { images, act, read, prepare } = await openListed(t);
  await prepare({ execution_policy: { uses_photos: false } });
  await act('plan_continue');
  // The request id is kept from before the photos are taken, so the late report below speaks of an
  // order that was valid when it was claimed.
  const { operation_plan: plan } = (await read()).preparation;
  await act('claim', { request_id: plan?.image_request_id, producer: 'studio' });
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
  // The claim did not hold the seller back: the photos did change the listing.
  assert.notDeepEqual(await images(), before);
});
