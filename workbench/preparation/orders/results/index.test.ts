/*
 * Tests the way of a receipt from the producer's files into the draft, against a service whose
 * builder commands can be made to fail. Most tests open a product with filled orders, claim the
 * one for images, draw its files and hand them in, with a scripted failure or an edit by the
 * seller somewhere in between. Opening the product again then shows whether the delivery was
 * finished or given up. The number of `builder.import_folder` commands tells a real repetition
 * from one that found the images already in the draft.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { CommandType } from '../../../../contract/commands/index.ts';
import { LARGEST_IMAGE } from '../../../../contract/limits.ts';
import type { AssetCategory, DraftForm } from '../../../../contract/listings/drafts.ts';
import type { ProductionRequest } from '../../../../contract/products/orders.ts';
import { PIXEL, startService } from '../../../../host/sop-api/test-service.ts';
import { bytesDigest } from '../../../../platform/digest.ts';
import type { ProductView } from '../../test-opened-product.ts';
import { drawImages, OFFERS, openFilledOrders, TITLE } from '../test-order.ts';

type Product = Awaited<ReturnType<typeof openFilledOrders>>;

/** Adds a certificate to the draft, as the seller does in the listing builder. */
async function addCertificate(
  { root, invoke, builder_id }: Product,
  name: string,
  category: AssetCategory = 'qualification',
): Promise<void> {
  // The file lies in the project folder, outside the order's output, so it belongs to the seller
  // and not to the delivery.
  const file = join(root, name);
  writeFileSync(file, certificate(name));
  // The revision is read right before it is used, because earlier steps of a test may have changed
  // the draft.
  const { id, revision } = await invoke('builder.get', { id: builder_id });
  await invoke('builder.add_images', { id, revision, paths: [file], category });
}

/** Opens the job, which finishes its delivery. On a busy machine, the first read doesn't wait for all of that. */
async function reopen({ read, idle }: Pick<Product, 'read' | 'idle'>): Promise<ProductView> {
  // This read sets off the delivery, `idle` waits until the work has ended, and the last read
  // shows the outcome.
  await read();
  await idle();
  return read();
}

/**
 * The name after the pixel's bytes gives each certificate a digest of its own. The same name gives
 * the same bytes, which lets a test deliver a copy of what the seller already has.
 */
function certificate(name: string): Buffer {
  return Buffer.concat([PIXEL, Buffer.from(name)]);
}

test('a product with delivered images, title and prices passes the check of its listing', async t => {
  const product = await openFilledOrders(t);
  const { id, root, claim, hand, read, route, invoke, sent, end } = product;
  await addCertificate(product, '商标证.png');
  const order = await claim('images');
  const assets = await drawImages(order);
  // The folder is named after the receipt, here `test-` and the order's id. It is filled before
  // the delivery to look like one that was broken off.
  const folder = join(root, 'runtime/sop-api/jobs', id, `delivered/test-${order.id}`);
  // An attempt that was interrupted may have left more images.
  mkdirSync(join(folder, '主图'), { recursive: true });
  // An eleventh main image that isn't part of the receipt. It has to be gone after the delivery,
  // or the import would take it along.
  writeFileSync(join(folder, '主图/011.png'), '');
  const { state, form, materials_directory, assets: shown = [] } = await hand(order, { assets });
  assert.deepEqual([state, materials_directory], ['editing', folder]);
  assert.equal(readdirSync(join(folder, '主图')).at(-1), '010.png');
  // The form refers to images by asset id. Looking up the names shows that each SKU got its own
  // image, in the order of the SKUs.
  const colours = form?.skus?.map(({ image }) => shown.find(asset => asset.id === image)?.name);
  assert.deepEqual(colours, ['001.png', '002.png']);
  await hand(await claim('title'), { title: TITLE, facts_confirmed: true });
  await hand(await claim('skus'), { skus: OFFERS });
  // The same images may get into the draft once more.
  await invoke('builder.import_folder', { id: product.builder_id, folder });
  assert.deepEqual((await read()).preparation.issues, []);

  // The same receipt with the same content is answered from what was noted. The two imports are
  // the delivery and the direct command above, so this adds none.
  await hand(order, { assets });
  assert.equal(sent('builder.import_folder'), 2);
  const image = join(order.output_directory, 'main-3.PNG');
  const bytes = readFileSync(image);
  // A known receipt is still compared with its files. Once the bytes differ, handing it in again
  // is refused, although the receipt itself is the same.
  writeFileSync(image, '另一张图');
  await assert.rejects(hand(order, { assets }), /已交付文件发生变化/);
  writeFileSync(image, bytes);
  // Three additions that mustn't stop the check of the listing: a certificate with another
  // extension, an image in the category `unused`, and a file in the delivered folder that isn't an
  // image.
  await addCertificate(product, '质检报告.jfif');
  await addCertificate(product, '旧授权书.png', 'unused');
  writeFileSync(join(folder, '主图/Thumbs.db'), '');
  const path = `listing-jobs/${id}`;
  await route('POST', `${path}/check`, { revision: (await read()).revision });
  // What is published are the draft's images. No other copy is needed.
  rmSync(order.output_directory, { recursive: true });
  rmSync(join(folder, '主图/003.png'));

  // The seller may move the project folder.
  await end();
  // Paths stored with the old root would lead nowhere after this. The check below passes only if
  // they are worked out from the present root.
  const place = `${root}-moved`;
  renameSync(root, place);
  const moved = await startService(place);
  // The moved folder needs a cleanup of its own, and the service must end first so that it no
  // longer uses the files.
  t.after(async () => {
    await moved.end();
    rmSync(place, { recursive: true, force: true, maxRetries: 5 });
  });
  const { revision } = await moved.route('GET', path);
  // Images without a receipt would take the place of those that were accepted.
  await assert.rejects(moved.route('PUT', `${path}/materials`, { revision }), /回执/);
  await moved.route('POST', `${path}/check`, { revision });
  const checked = await moved.route('GET', path);
  assert.deepEqual([checked.state, checked.error], ['checked', null]);
});

/** The program and its sidecar can end, or lose an answer, at any moment of a delivery. */
const INTERRUPTIONS: [type: CommandType, what: string, imports: number][] = [
  ['builder.import_folder', 'error', 2],
  ['builder.import_folder', 'exit', 2],
  ['builder.import_folder', 'hang', 2],
  ['builder.import_folder', 'exit_after', 1],
  ['builder.import_folder', 'lose', 1],
  ['builder.save', 'exit', 1],
  ['builder.save', 'hang', 1],
  ['builder.save', 'exit_after', 1],
  ['builder.save', 'lose', 1],
];

// The last value is the number of imports in all. It is 2 when the first command failed before the
// images were in the draft. It is 1 when they had already arrived and only the answer or the later
// save was lost: `importImages` then finds them and skips the command.
for (const [type, what, imports] of INTERRUPTIONS) {
  test(`opening the job finishes a delivery that ended with ${what} at ${type}`, async t => {
    const product = await openFilledOrders(t);
    const { claim, hand, sent, script, restart } = product;
    const order = await claim('images');
    const assets = await drawImages(order);
    // Commands of this type may have been sent while the product was prepared, so the wait below
    // compares with this number instead of zero.
    const before = sent(type);
    script({ rules: [{ type, do: what, message: '连接中断' }] });
    const answer = hand(order, { assets }).catch(() => {});
    // With `hang` and `lose`, no answer comes, and awaiting it would block the test. It waits
    // until the command has been sent, then restarts the program. In the other cases the delivery
    // ends by itself.
    if (what === 'hang' || what === 'lose') {
      while (sent(type) === before) await pause(5);
      await restart();
    } else await answer;
    script({});

    const { state, error, preparation, form } = await reopen(product);
    assert.deepEqual([state, error], ['editing', null]);
    assert.equal(preparation.requests?.[order.id]?.state, 'completed');
    assert.equal(preparation.pending_receipt, undefined);
    assert.ok(form?.skus?.every(({ image }) => image));
    assert.equal(sent('builder.import_folder'), imports);
    // Only the images were delivered, so the issues that remain are those of the title and the
    // SKUs. None may be about images.
    const unsettled = preparation.issues?.map(({ field }) => field);
    assert.deepEqual(unsettled, ['title', 'title', 'skus']);
  });
}

/** What can happen between the interruption of a delivery and the next time that the product is opened. */
const MEANWHILE: Record<string, (product: Product, order: ProductionRequest) => unknown> = {
  'the seller has edited the draft': ({ fill }) => fill({ brand: '暖屿' }),
  'the producer has removed its files': (_, { output_directory }) =>
    rmSync(output_directory, { recursive: true }),
  'the program ended while it replaced the only copy': ({ root, id }, { output_directory }) => {
    rmSync(output_directory, { recursive: true });
    const place = join(root, 'runtime/sop-api/jobs', id, 'delivered');
    const [folder = ''] = readdirSync(place);
    // Leaves just the folder that was set aside under `~old`, with the producer's files gone too.
    // Finishing has to find the images there.
    renameSync(join(place, folder), join(place, `${folder}~old`));
  },
  'the failure could not be stored': ({ service, id }) =>
    service.inTurn(id, save => save({ state: 'importing' })),
};

for (const [what, change] of Object.entries(MEANWHILE)) {
  test(`opening the job finishes its delivery when ${what}`, async t => {
    const product = await openFilledOrders(t);
    const { claim, hand, invoke, builder_id, script } = product;
    const order = await claim('images');
    const assets = await drawImages(order);
    // The save comes after the import, so the images are in the draft, but the SKUs don't refer to
    // them yet.
    script({ rules: [{ type: 'builder.save', do: 'error', message: '连接中断' }] });
    await assert.rejects(hand(order, { assets }), /连接中断/);
    script({});
    // While a delivery is open, only its own receipt gets through. The same images under another
    // receipt id meet the lock.
    await assert.rejects(hand(order, { assets, receipt_id: 'another' }), /任务已锁定/);
    await change(product, order);
    // Read after the change, so that one assertion serves all cases: the brand is either the
    // seller's new one or the old one, and finishing mustn't alter it.
    const { brand } = (await invoke('builder.get', { id: builder_id })).form;
    const { state, form, preparation } = await reopen(product);
    assert.deepEqual(
      [state, form?.brand, preparation.requests?.[order.id]?.state],
      ['editing', brand, 'completed'],
    );
  });
}

test('a delivery that cannot be finished any more leaves the product to the seller', async t => {
  const product = await openFilledOrders(t);
  const { claim, hand, act, fill, script, sent, root, id } = product;
  // Leaves a delivery whose import has failed: the receipt is kept, the files are in place and the
  // draft has no new images.
  const breakOff = async () => {
    const order = await claim('images');
    const assets = await drawImages(order);
    script({ rules: [{ type: 'builder.import_folder', do: 'error', message: '连接中断' }] });
    await assert.rejects(hand(order, { assets }), /连接中断/);
    script({});
    return { order, assets };
  };
  // First way: the category changes, so the order no longer fits the product. It becomes stale and
  // the seller gets the product back, with the reason in `error`.
  const outdated = (await breakOff()).order;
  await fill({ category3: '收纳盒' });
  const freed = await reopen(product);
  assert.deepEqual([freed.state, freed.preparation.requests?.[outdated.id]?.state], ['editing', 'stale']);
  assert.match(freed.error ?? '', /已过期/);
  // The reason doesn't stick: the next successful save clears it.
  assert.equal((await act('save', { data: { name: '新名称' } })).error, null);

  const { order, assets } = await breakOff();
  // Second way: the same image is removed from the producer's folder and from the delivered one,
  // so there is no copy left to finish with. The order stays claimed and can still be answered.
  rmSync(join(order.output_directory, 'main-3.PNG'));
  rmSync(join(root, 'runtime/sop-api/jobs', id, `delivered/test-${order.id}/主图/003.png`));
  const { state, error, preparation } = await reopen(product);
  assert.deepEqual([state, preparation.requests?.[order.id]?.state], ['editing', 'claimed']);
  assert.match(error ?? '', /图片类型或哈希不匹配：“主图\/003.png”/);
  await drawImages(order);

  // Third way: the import fails each time. The first failure keeps the receipt for another
  // attempt. The second leaves the draft's assets as they were, so the job goes back to `editing`.
  // That makes two more imports.
  const imported = sent('builder.import_folder');
  script({ rules: [{ type: 'builder.import_folder', do: 'error', times: 0, message: '图片已损坏' }] });
  await assert.rejects(hand(order, { assets }), /图片已损坏/);
  const refused = await reopen(product);
  assert.deepEqual([refused.state, refused.error], ['editing', '图片已损坏']);
  assert.equal(sent('builder.import_folder'), imported + 2);
  script({});
  // Giving up doesn't use up the receipt. The same one is accepted once the import works.
  assert.equal((await hand(order, { assets })).error, null);
});

test('images that the draft has, but never accepts, leave the product to the seller, and can still be delivered', async t => {
  const product = await openFilledOrders(t);
  const { claim, hand, script, sent } = product;
  const order = await claim('images');
  const assets = await drawImages(order);
  // The import succeeds and each save fails, so the images reach the draft without being accepted.
  script({ rules: [{ type: 'builder.save', do: 'error', times: 0, message: '保存被拒绝' }] });
  await assert.rejects(hand(order, { assets }), /保存被拒绝/);
  const { state, error, preparation } = await reopen(product);
  assert.deepEqual([state, error, preparation.pending_receipt], ['editing', '保存被拒绝', undefined]);
  script({});
  assert.equal((await hand(order, { assets })).preparation.requests?.[order.id]?.state, 'completed');
  // Still the first import: both later attempts found exactly these images in the draft and went
  // straight to the save.
  assert.equal(sent('builder.import_folder'), 1);
});

test('the seller’s certificates stay beside delivered ones, whatever their numbers are', async t => {
  const product = await openFilledOrders(t);
  await addCertificate(product, '商标证.png');
  const order = await product.claim('images');
  const assets = await drawImages(order);
  const bytes = certificate('质检报告');
  writeFileSync(join(order.output_directory, '质检报告.png'), bytes);
  const evidence = {
    visual_checked: true,
    visual_evidence: '已看图',
    original_document: '原件',
    source_evidence: '品牌方',
  };
  // The number is 2 although no certificate with number 1 is delivered. Only main and detail
  // images have to be numbered without gaps.
  const delivered = {
    kind: 'qualification' as const,
    order: 2,
    path: '质检报告.png',
    width: 1,
    height: 1,
    ...evidence,
  };
  const { assets: present } = await product.hand(order, {
    assets: [...assets, { ...delivered, sha256: bytesDigest(bytes) }],
  });
  // The comparison is by content and sorted, because names and positions may change when the two
  // certificates are brought together.
  const digests = present?.filter(({ category }) => category === 'qualification').map(({ sha256 }) => sha256);
  assert.deepEqual(digests?.toSorted(), [bytes, certificate('商标证.png')].map(bytesDigest).toSorted());
});

test('images that arrive with the second import are not given up when its answer is lost', async t => {
  const product = await openFilledOrders(t);
  const { claim, hand, read, idle, script, sent, service, id } = product;
  const order = await claim('images');
  const assets = await drawImages(order);
  script({ rules: [{ type: 'builder.import_folder', do: 'error', message: '连接中断' }] });
  await assert.rejects(hand(order, { assets }), /连接中断/);
  // The second import does its work, but the program behind it ends before it can answer. To the
  // job this looks like another failure.
  script({ rules: [{ type: 'builder.import_folder', do: 'exit_after' }] });
  // `reopen` isn't used here, as its last read could start another attempt before the state is
  // looked at.
  await read();
  await idle();
  // The job must stay open for another attempt instead of going back to the seller, since the
  // images did arrive.
  assert.equal(service.get(id).state, 'needs_reconcile');
  script({});
  const { state, preparation } = await reopen(product);
  assert.deepEqual([state, preparation.requests?.[order.id]?.state], ['editing', 'completed']);
  // The import that failed and the one whose answer was lost. The third attempt finds the images
  // and sends none.
  assert.equal(sent('builder.import_folder'), 2);
});

test('opening the job waits only a few seconds for its delivery', async t => {
  const product = await openFilledOrders(t);
  const { claim, hand, read, script, restart } = product;
  const order = await claim('images');
  const assets = await drawImages(order);
  script({ rules: [{ type: 'builder.import_folder', do: 'error', message: '连接中断' }] });
  await assert.rejects(hand(order, { assets }), /连接中断/);
  script({ rules: [{ type: 'builder.import_folder', do: 'hang' }] });
  // On a busy machine, the import begins later than that.
  while ((await read()).state === 'needs_reconcile');
  const { state, error } = await read();
  // The read returns although the import hangs, and shows the delivery as still running, not as
  // failed.
  assert.deepEqual([state, error], ['importing', null]);
  script({});
  // Ends the import that hangs. Without this, the job would go on waiting for its answer.
  await restart();
  assert.equal((await reopen(product)).state, 'editing');
});

/** A product whose seller can do something right after the draft was read for a delivery. */
async function openWithSeller(t: TestContext) {
  // Counts down to the read after which the seller acts. From 0 it goes below zero, so nothing
  // happens until `afterRead` sets a number. After the action it is below zero again, so reads
  // made by the action itself can't start it a second time.
  let reads = 0;
  let act = async () => {};
  const product = await openFilledOrders(t, invoke => async (type, payload) => {
    const answer = await invoke(type, payload as never);
    // The answer was fetched before the seller acts, so the delivery goes on with a draft that is
    // already out of date.
    if (type === 'builder.get' && --reads === 0) await act();
    return answer;
  });
  const afterRead = (count: number, next: () => Promise<void>) => {
    reads = count;
    act = next;
  };
  return { ...product, afterRead };
}

/**
 * `reads` says which `builder.get` the edit follows: 1 is before the images are copied, 2 is the
 * check right before the import. A new description leaves the order valid. A new category doesn't,
 * so the receipt is refused after the import and the order becomes stale.
 */
const EDITS: [moment: string, reads: number, edit: DraftForm, refusal?: RegExp][] = [
  ['while images are copied', 1, { description: '新说明' }],
  ['before they are imported', 2, { description: '新说明' }],
  ['so that they do not fit', 2, { category3: '收纳盒' }, /回执已过期/],
];

for (const [moment, reads, edit, refusal] of EDITS) {
  test(`what the seller changes ${moment} stays`, async t => {
    const product = await openWithSeller(t);
    const { claim, hand, invoke, builder_id, afterRead } = product;
    const order = await claim('images');
    const assets = await drawImages(order);
    afterRead(reads, async () => {
      const draft = await invoke('builder.get', { id: builder_id });
      await invoke('builder.save', { ...draft, form: { ...draft.form, ...edit } });
    });
    const answer = hand(order, { assets });
    await (refusal ? assert.rejects(answer, refusal) : answer);
    const { form, state, preparation } = await reopen(product);
    // Laying the edit over the form changes nothing only if the form still has it.
    assert.deepEqual({ ...form, ...edit }, form);
    const left = preparation.requests?.[order.id]?.state;
    assert.deepEqual([state, left], ['editing', refusal ? 'stale' : 'completed']);
  });
}

test('the certificates that the seller has added to the draft stay when images are delivered', async t => {
  const product = await openWithSeller(t);
  const { claim, hand, read, fill, afterRead } = product;
  const order = await claim('images');
  const images = await drawImages(order);
  await addCertificate(product, '质检报告.png');
  await addCertificate(product, '商标证.png');
  const [report, trademark] = (await read()).assets ?? [];
  // Links a row of the form to the id of a certificate. An import may give the same file another
  // id, which is what the last assertion is about.
  await fill({ qualifications: [{ name: '质检报告', image: report?.id ?? '' }] });
  // Added after the delivery has read the draft. An import now would remove this certificate, so
  // the first attempt has to be refused.
  afterRead(1, () => addCertificate(product, '授权书.png'));

  // The same bytes as the seller's trademark certificate, under another name and as part of the
  // delivery.
  writeFileSync(join(order.output_directory, 'trademark.png'), certificate('商标证.png'));
  const delivered = {
    ...images[0],
    kind: 'qualification',
    order: 1,
    path: 'trademark.png',
    sha256: trademark?.sha256,
    width: 1,
    height: 1,
    original_document: '原件',
    source_evidence: '品牌方',
  };
  const answer = hand(order, { assets: [...images, delivered] });
  await assert.rejects(answer, /资料版本冲突，请重新打开当前任务/);

  const { form, assets = [], state } = await reopen(product);
  const certificates = assets.filter(({ category }) => category === 'qualification');
  // Three certificates, not four: the report, the later authorisation, and the trademark only
  // once, although it is both delivered and the seller's own.
  assert.deepEqual([state, certificates.length, assets.length], ['editing', 3, images.length + 3]);
  // The id may be new, but the row must still lead to the file with the report's digest.
  const linked = certificates.find(({ id }) => id === form?.qualifications?.[0]?.image);
  assert.equal(linked?.sha256, report?.sha256);
});

test('only the reviewed images are taken, and a refused one changes nothing', async t => {
  const { claim, hand, read, sent } = await openFilledOrders(t);
  const order = await claim('images');
  const assets = await drawImages(order);
  const before = await read();
  const [first, ...others] = assets;
  // The start of a real image. Its digest is given correctly below, so only reading the image
  // itself can show that it is incomplete.
  const half = readFileSync(join(order.output_directory, 'main-1.PNG')).subarray(0, 2000);
  writeFileSync(join(order.output_directory, 'half.png'), half);
  // Each case changes the first image only and is stopped at another point: by its extension, by
  // leaving the folder, by a digest that belongs to another file, by a file that isn't there, or
  // by its real size. `assets[10]` is the first detail image, after ten main images; its digest is
  // right, but the receipt still states the size of a main image.
  const cases: [change: object, message: RegExp][] = [
    [{ path: 'half.png', sha256: bytesDigest(half) }, /图片损坏或格式不支持：“主图\/001.png”/],
    [{ path: '../../../../jobs.json' }, /图片类型或哈希不匹配/],
    [{ path: '../main-1.PNG' }, /文件越界/],
    [{ path: 'main-2.PNG' }, /图片类型或哈希不匹配/],
    [{ path: 'missing.png' }, /图片类型或哈希不匹配/],
    [{ path: 'detail-1.PNG', sha256: assets[10]?.sha256 }, /实际尺寸与回执不一致/],
  ];
  for (const [change, message] of cases)
    await assert.rejects(hand(order, { assets: [{ ...first, ...change }, ...others] }), message);
  // Makes the file longer, to one byte above the limit. The refusal names the size, although the
  // digest no longer fits either.
  truncateSync(join(order.output_directory, 'main-1.PNG'), LARGEST_IMAGE + 1);
  await assert.rejects(hand(order, { assets }), /图片超过20MB/);
  // The refusals come before the receipt is stored in the job, so state, error and revision are
  // all as before and no delivery is left open.
  assert.deepEqual(await read(), before);
  assert.equal(sent('builder.import_folder'), 0);
});
