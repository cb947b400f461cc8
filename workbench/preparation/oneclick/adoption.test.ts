/*
 * Follows accepted one-click images into a product's listing and checks which main images, details
 * and form values are there afterwards. `finishSet` prepares a set through the real commands,
 * fills it with three finished slots and returns the product with helpers that read the draft
 * back. The commands sent to the builder and the engine's `markAccepted` pass through one counter,
 * so a test can break an acceptance off at a chosen command and then repeat it. The later tests
 * combine accepted images with the seller's photos, with delivered images and with image orders.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Payload, ResultOf } from '../../../contract/commands/index.ts';
import type { AssetCategory, Draft } from '../../../contract/listings/drafts.ts';
import { channelProducer, type ProductionRequest } from '../../../contract/products/orders.ts';
import type { Between, Modules } from '../../../host/sop-api/test-service.ts';
import { nativeImage } from '../../../platform/images.ts';
import { testPhoto } from '../files/test-photos.ts';
import { drawImages, OFFERS, openFilledOrders, reviewImages, TITLE } from '../orders/test-order.ts';
import { addChannel, openProposal, WHOLE_POLICY } from '../plan-stage/test-plan.ts';
import { completeInputs, finishedSlot, testEngine } from './test-oneclick.ts';

type Answer = ResultOf<'sop.preparation_oneclick_accept'>;

/** Ends an acceptance before or after one of the commands that it sends to others. */
function createCut() {
  // With `at` at infinity nothing is cut. A test that sets it must empty `sent` too, because the
  // position is the length of that list.
  const cut = { at: Infinity, isAfter: false, sent: [] as string[] };
  async function pass<T>(type: string, send: () => Promise<T>): Promise<T> {
    cut.sent.push(type);
    const isCut = cut.sent.length >= cut.at;
    // With `at` 3 and `isAfter` false, the third command isn't sent. With `isAfter` true, it is
    // carried out and its answer is lost, while a fourth one fails before it is sent. So nothing
    // gets through after the cut, as if the program had ended.
    if (isCut && !(cut.isAfter && cut.sent.length === cut.at)) throw new Error('cut off');
    const answer = await send();
    if (isCut) throw new Error('cut off');
    return answer;
  }
  const between: Between = invoke => (type, payload) => pass(type, () => invoke(type, payload));
  return { cut, pass, between };
}

/** A product with a finished set of three images, two of which are wanted. */
async function finishSet<Product extends Awaited<ReturnType<typeof openFilledOrders>>>(
  open: (between: Between, modules: Modules) => Promise<Product>,
) {
  const { cut, pass, between } = createCut();
  const { engine, calls, state } = testEngine();
  // Marking the set as accepted goes to the engine and not through `invoke`. It needs its own
  // wrapper to be counted and cut like the builder's commands.
  const markAccepted: typeof engine.markAccepted = id => pass('markAccepted', () => engine.markAccepted(id));
  const product = await open(between, { oneclick: { ...engine, markAccepted } });
  const { root, id: job_id, builder_id: id, act, invoke } = product;
  await completeInputs(product);
  const send = (action: string, body: Payload = {}) => act<Answer>(`oneclick_${action}`, { job_id, ...body });
  await send('prepare');
  const slots = await Promise.all([1, 2, 3].map(order => finishedSlot(root, order)));
  const set = state.set as NonNullable<typeof state.set>;
  // Orders 1 and 3 are selected and 2 is left out, which is why the accepted names below skip 02.
  set.slots = slots.map(slot => ({ ...slot, selected: slot.order !== 2 }));

  const draft = () => invoke('builder.get', { id });
  // Each image is another one.
  let width = 400;
  // Drops a dash followed by eight hex digits, so that names can be compared without knowing the
  // digest: `x-1a2b3c4d.png` becomes `x.png`. Names like `000-001.png` stay whole, as three digits
  // are too few to match.
  const namesOf = ({ assets }: Pick<Draft, 'assets'>, category: AssetCategory) =>
    assets.filter(asset => asset.category === category).map(({ name }) => name.replace(/-[\da-f]{8}/, ''));
  return {
    ...product,
    set,
    cut,
    calls,
    draft,
    namesOf,
    accept: (body?: Payload) => send('accept', body),
    mainImages: async () => namesOf(await draft(), 'main'),
    async addByHand(name: string, category: AssetCategory) {
      // Another width gives other bytes and so another digest. Accepted images are recognised by
      // their digest, so two equal files couldn't be told apart.
      width += 1;
      const path = join(root, name);
      writeFileSync(path, Buffer.from((await testPhoto(name, { shade: 10, width })).data, 'base64'));
      return invoke('builder.add_images', {
        id,
        revision: (await draft()).revision,
        paths: [path],
        category,
      });
    },
  };
}

function openFinishedSet(t: TestContext) {
  return finishSet((between, modules) => openFilledOrders(t, between, modules));
}

/**
 * The names that orders 1 and 3 get in the listing, in the order in which they must stand there.
 */
const ACCEPTED = ['一键主图-01.png', '一键主图-03.png'];

test('accepted images become the first main images of the listing, once', async t => {
  const { accept, addByHand, mainImages, draft, calls, sent, root, set } = await openFinishedSet(t);
  await addByHand('自己的.png', 'main');
  const { job } = await accept();
  assert.deepEqual(await mainImages(), [...ACCEPTED, '自己的.png']);
  const { assets, id } = await draft();
  const path = join(
    root,
    'runtime/task-builder',
    id,
    assets.find(({ category }) => category === 'main')?.file ?? '',
  );
  assert.deepEqual(await nativeImage.size(path), { width: 1024, height: 1024 });
  assert.equal(job.preparation?.oneclick_main_receipt?.completion_recorded, true);
  // Details and the images of the SKUs are still missing.
  assert.deepEqual(job.preparation?.image_layers?.output.state, 'pending');

  // Accepting the same set again must add no images and must not mark it a second time, though the
  // answer still succeeds.
  const before = sent('builder.add_images');
  await accept();
  assert.equal(sent('builder.add_images'), before);
  assert.equal(calls.filter(call => call === 'markAccepted').length, 1);

  // The seller makes another set, after the product has changed.
  set.set_id = 'set-2';
  // The new set has a single image. It takes the place of both earlier ones, while the image added
  // by hand stays.
  set.slots = [await finishedSlot(root, 1, 50)];
  await accept();
  assert.deepEqual(await mainImages(), ['一键主图-01.png', '自己的.png']);
});

test('whatever cuts an acceptance off, the next one finishes it, and nothing else changes', async t => {
  const { cut, accept, addByHand, draft, mainImages, set, root, service, id } = await openFinishedSet(t);
  await addByHand('自己的.png', 'main');
  await addByHand('详情.png', 'detail');
  const others = async () => {
    const { assets, form } = await draft();
    return [assets.filter(({ category }) => category === 'detail'), form];
  };
  // Taken after both images were added by hand. Details and form must equal this after every
  // round, whatever was cut.
  const before = await others();
  let round = 0;
  // Each pass cuts one command later than the one before. The inner loop ends when an acceptance
  // has fewer than `at` commands and so runs through, which means that every command has been cut
  // once before and once after it was sent.
  for (const isAfter of [false, true])
    for (let isCut = true, at = 1; isCut; at += 1) {
      // Each time, there is another set, and a photo that was listed by default.
      round += 1;
      // The photo that was just added is the last asset of the answer. Its digest goes into
      // `listed_photos`, which makes it one that was listed by default, so the acceptance has to
      // take it out. The image added by hand isn't noted there and must stay.
      const { sha256 = '' } = (await addByHand(`照片${round}.png`, 'main')).assets.at(-1) ?? {};
      const listed_photos = [{ category: 'main' as const, sha256, sku_ids: [] }];
      await service.inTurn(id, save =>
        save({ preparation: { ...service.get(id).preparation, listed_photos } }),
      );
      set.set_id = `set-${round}`;
      // The last argument differs for each image and round, such as 11 and 13, then 21 and 23.
      // Images left over from an earlier round can't pass for the new ones.
      set.slots = await Promise.all([1, 3].map(order => finishedSlot(root, order, 10 * round + order)));

      Object.assign(cut, { sent: [], at, isAfter });
      isCut = await accept().then(
        () => false,
        () => true,
      );
      const step = cut.sent[at - 1];
      cut.at = Infinity;
      // This attempt isn't cut and has to complete the one before. In the last pass of each loop
      // nothing was cut, and it repeats a finished acceptance.
      await accept();
      const place = `${isAfter ? 'after' : 'before'} ${step}`;
      assert.deepEqual(await mainImages(), [...ACCEPTED, '自己的.png'], place);
      assert.deepEqual(await others(), before, place);
    }
});

test('photos that the plan has put into the listing make room for accepted images, and stay away', async t => {
  const { accept, act, read, store, mainImages, namesOf, draft } = await openFinishedSet(t);
  const execution_policy = { ai_image_generation: false, uses_photos: true };
  // The adopted policy uses photos and generates no images, so describing a photo is enough to
  // bring it into the listing.
  await store({ operation_plan: { state: '已采用方案', adopted: { execution_policy } } });
  const [photo] = (await read()).preparation.attachments ?? [];
  const describe = (sku_ids: string[]) =>
    act('source_images_reclassify', {
      images: [{ attachment_id: photo?.id, role: 'product_primary', sku_ids }],
    });
  await describe([]);
  assert.deepEqual(await mainImages(), ['主图.png']);
  await accept();
  // Describing the photo again, now for one SKU, updates the listing once more. It must turn up
  // among the details and not push in beside the accepted main images.
  await describe(['s1']);
  assert.deepEqual(await mainImages(), ACCEPTED);
  assert.deepEqual(namesOf(await draft(), 'detail'), ['主图.png']);
});

test('the seller may change the product and the selection between two attempts', async t => {
  const { cut, accept, mainImages, namesOf, draft, set, root, fill, addByHand } = await openFinishedSet(t);
  // The third command adds the images.
  Object.assign(cut, { sent: [], at: 3, isAfter: true });
  await assert.rejects(accept(), /cut off/);
  cut.at = Infinity;
  assert.deepEqual(await mainImages(), ACCEPTED);

  await fill({ brand: '暖屿' });
  await addByHand('新详情.png', 'detail');
  const [first, second, third] = set.slots;
  // The first image was made again, and the second is wanted in place of the third.
  set.slots = [
    { ...first, ...(await finishedSlot(root, 1, 77)) },
    { ...second, selected: true },
    { ...third, selected: false },
  ] as typeof set.slots;
  // The second attempt goes by the selection as it is now: the remade first image and the second
  // one replace what the first attempt had added. The brand and the detail that came in between
  // must survive.
  await accept();
  assert.deepEqual(await mainImages(), ['一键主图-01.png', '一键主图-02.png']);
  const { form, assets } = await draft();
  assert.deepEqual([form.brand, namesOf({ assets }, 'detail')], ['暖屿', ['新详情.png']]);
});

test('images of a product that has changed since go into its listing only when the seller wants them all the same', async t => {
  const { accept, act, mainImages } = await openFinishedSet(t);
  await act('save', { data: { name: '新名称' } });
  await assert.rejects(accept(), /input_digest|equal/);
  // Normally the digest of the present product goes along with the command. With `despite_changes`
  // it is left out, so the engine has nothing to compare, and the answer still says that the input
  // has changed.
  const { set } = await accept({ despite_changes: true });
  assert.deepEqual([set.input_changed, await mainImages()], [true, ACCEPTED]);
});

test('a product with delivered images can be published after more were accepted, and keeps these with the next delivery', async t => {
  const { accept, claim, hand, read, route, id, mainImages, store } = await openFinishedSet(t);
  const deliver = async () => {
    const order = await claim('images');
    return hand(order, { assets: await drawImages(order) });
  };
  await deliver();
  await hand(await claim('title'), { title: TITLE, facts_confirmed: true });
  await hand(await claim('skus'), { skus: OFFERS });
  // Runs twice, before and after the acceptance. The added main images must neither raise an issue
  // nor keep the product from being checked.
  const check = async () => {
    const { revision, preparation } = await read();
    assert.deepEqual(preparation.issues, []);
    await route('POST', `listing-jobs/${id}/check`, { revision });
    assert.equal((await read()).state, 'checked');
  };
  await check();
  await accept();
  // Gives `001.png` to `010.png`, the ten names of the delivered main images.
  const delivered = Array.from({ length: 10 }, (_, index) => `${String(index + 1).padStart(3, '0')}.png`);
  assert.deepEqual(await mainImages(), [...ACCEPTED, ...delivered]);
  await check();

  await store({ direction: '便携' });
  await deliver();
  // After the second delivery the accepted images are called `000-001.png` and `000-002.png`,
  // which sort ahead of `001.png`, so they keep the first places.
  assert.deepEqual(await mainImages(), ['000-001.png', '000-002.png', ...delivered]);
});

test('images that are ordered afterwards leave out the main ones, unless the seller brings them back', async t => {
  const product = await finishSet((between, modules) => openProposal(t, {}, between, [], modules));
  const { act, accept, read, mainImages, route, id, hand, root, adopt } = product;
  addChannel(root, 'own');
  await act('category_rules');
  const work = (operation: string, body: Payload = {}) =>
    act<ResultOf<'sop.preparation_image_workbench'>>('image_workbench', { operation, ...body });
  const draft = async () => {
    const { images = [], deleted_images = [] } = (await read()).preparation.operation_plan?.image_draft ?? {};
    return { images, deleted_images };
  };
  // Main images in the plan, followed by those set aside: `[10, 0]` before the acceptance and `[0,
  // 10]` after it.
  const counts = async () => {
    const { images, deleted_images } = await draft();
    return [images, deleted_images].map(list => list.filter(({ kind }) => kind === 'main').length);
  };
  await work('create', { image_system_version: 2 });
  assert.deepEqual(await counts(), [10, 0]);
  await accept();
  const left = await draft();
  assert.deepEqual(await counts(), [0, 10]);
  // Generating the plan anew must respect where the main images are: they stay out after the
  // acceptance, and stay in once the seller has moved them back.
  await work('generate');
  assert.deepEqual(await counts(), [0, 10]);
  await work('save', { patch: { images: [...left.deleted_images, ...left.images], deleted_images: [] } });
  await work('generate');
  assert.deepEqual(await counts(), [10, 0]);
  // Puts the main images aside again, since the order below is meant to go without them.
  await work('save', { patch: left });

  const execution_policy = { ...WHOLE_POLICY, ai_image_generation: true, image_profile_id: 'own' };
  // Main images are among the wanted types here. That the order still has only details and SKU
  // images comes from the image draft, not from the policy.
  const image_types = ['main', 'detail', 'sku'];
  await adopt({ execution_policy: { ...execution_policy, image_types }, defer_production: true });
  const { image_request_id: request_id } = await work('start', { profile_id: 'own' });
  const claimed = { request_id, producer: channelProducer('own') };
  const order = await route<ProductionRequest>('POST', `preparation-jobs/${id}/claim`, claimed);
  assert.deepEqual(new Set(order.input.image_plan?.map(({ kind }) => kind)), new Set(['detail', 'sku']));
  const { preparation } = await hand(order, reviewImages(order, await drawImages(order)));
  assert.deepEqual(await mainImages(), ['000-001.png', '000-002.png']);
  assert.deepEqual(
    preparation.issues?.filter(({ field }) => /image|main|detail/.test(field)),
    [],
  );
  assert.equal(preparation.image_layers?.output.state, 'accepted');
});

test('main images that were ordered and not begun aren’t paid for once the listing has others', async t => {
  const product = await finishSet((between, modules) => openProposal(t, {}, between, [], modules));
  const { act, accept, route, id, root } = product;
  addChannel(root, 'own');
  await act('category_rules');
  const start = async () => {
    const wish = { operation: 'start', profile_id: 'own' };
    const { image_request_id: request_id } = await act<{ image_request_id: string }>('image_workbench', wish);
    return request_id;
  };
  await act('image_workbench', { operation: 'create', image_system_version: 2 });
  // This order is started and never claimed. After the acceptance, starting again must lead to an
  // order without main images, even though the plan had them at first.
  await start();
  await accept();
  const claimed = { request_id: await start(), producer: channelProducer('own') };
  const { input } = await route<ProductionRequest>('POST', `preparation-jobs/${id}/claim`, claimed);
  assert.deepEqual(new Set(input.image_plan?.map(({ kind }) => kind)), new Set(['detail', 'sku']));
});
