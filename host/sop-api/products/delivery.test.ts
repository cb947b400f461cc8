/*
 * Follows the delivery of ordered images into a product's draft, including what happens when it
 * breaks off midway. A test claims an order, draws its images into the order's output folder and
 * hands them over with a list of paths and digests. The service copies them, imports the folder
 * and saves the draft, and `sent` counts the commands this took. After an interruption, reading
 * the job is what finishes the delivery or reports that it can't be finished. Refusals are checked
 * for leaving the job and the draft as they were.
 */
import assert from 'node:assert/strict';
import fs, {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { CommandType } from '../../../contract/commands/index.ts';
import { LARGEST_IMAGE } from '../../../contract/drafts.ts';
import type { JobState } from '../../../contract/jobs.ts';
import { drawImages, OFFERS, openFilledOrders, TITLE } from '../test-order.ts';
import { startService } from '../test-service.ts';

test('a product with delivered images, title and prices passes the check of its listing', async t => {
  const { id, root, claim, hand, sent, end } = await openFilledOrders(t);
  const order = await claim('images');
  const assets = await drawImages(order);
  const folder = join(root, 'runtime/sop-api/jobs', id, `delivered/test-${order.id}`);
  // An attempt that was interrupted may have left more images.
  mkdirSync(join(folder, '主图'), { recursive: true });
  // This file must be gone after the delivery. Left in place, it would be listed as an eleventh
  // main image.
  writeFileSync(join(folder, '主图/011.png'), '');
  const { state, form, materials_directory, assets: shown = [] } = await hand(order, { assets });
  assert.deepEqual([state, materials_directory], ['editing', folder]);
  assert.equal(readdirSync(join(folder, '主图')).at(-1), '010.png');
  // A SKU holds the id of its image, so the ids are looked up among the job's assets to compare
  // file names.
  const colours = form?.skus?.map(({ image }) => shown.find(asset => asset.id === image)?.name);
  assert.deepEqual(colours, ['001.png', '002.png']);
  await hand(await claim('title'), { title: TITLE, facts_confirmed: true });
  await hand(await claim('skus'), { skus: OFFERS });

  await hand(order, { assets });
  // Handing over the same order again is answered from the first delivery, without a second
  // import. It still compares the files, so the changed image below is refused.
  assert.equal(sent('builder.import_folder'), 1);
  const image = join(order.output_directory, 'main-3.PNG');
  const bytes = readFileSync(image);
  writeFileSync(image, '另一张图');
  await assert.rejects(hand(order, { assets }), /已交付文件发生变化/);
  writeFileSync(image, bytes);

  // The seller may move the project folder.
  await end();
  const place = `${root}-moved`;
  // The service has to be closed before the move. The check at the end passes only if the job
  // finds its images below the new root.
  renameSync(root, place);
  const { route, ...moved } = await startService(place);
  t.after(async () => {
    await moved.end();
    rmSync(place, { recursive: true, force: true, maxRetries: 5 });
  });
  const path = `listing-jobs/${id}`;
  const { revision } = await route('GET', path);
  await route('POST', `${path}/check`, { revision });
  const checked = await route('GET', path);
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

// `imports` counts the broken attempt and the recovery together. An import that ended with
// `error`, `exit` or `hang` is sent again, 1 + 1 = 2. After `exit_after` or `lose`, or a break at
// the save, the first import is used and the count stays 1.
for (const [type, what, imports] of INTERRUPTIONS) {
  test(`opening the job finishes a delivery that ended with ${what} at ${type}`, async t => {
    const { claim, hand, read, sent, script, restart } = await openFilledOrders(t);
    const order = await claim('images');
    const assets = await drawImages(order);
    // The set-up may have sent this command already, so the wait below compares with the count
    // from before the delivery.
    const before = sent(type);
    script({ rules: [{ type, do: what, message: '连接中断' }] });
    // The rejection is caught at once, because in some cases nobody waits for this promise and it
    // would end the test as unhandled.
    const answer = hand(order, { assets }).catch(() => {});
    if (what === 'hang' || what === 'lose') {
      // These two give no answer to wait for. The restart must come after the command has gone
      // out, or it would interrupt an earlier step than the one named.
      while (sent(type) === before) await pause(5);
      await restart();
    } else await answer;
    script({});

    const { state, error, preparation, form } = await read();
    assert.deepEqual([state, error], ['editing', null]);
    assert.equal(preparation.requests?.[order.id]?.state, 'completed');
    assert.equal(preparation.pending_receipt, undefined);
    assert.ok(form?.skus?.every(({ image }) => image));
    assert.equal(sent('builder.import_folder'), imports);
    const unsettled = preparation.issues?.map(({ field }) => field);
    // No issue about images is left, so the recovered delivery counts as complete; the title and
    // the offers were never handed over here.
    assert.deepEqual(unsettled, ['title', 'title', 'skus']);
  });
}

test('when the draft was changed during a delivery, the job says so and can still be read', async t => {
  const { claim, hand, read, fill, script } = await openFilledOrders(t);
  const order = await claim('images');
  const assets = await drawImages(order);
  script({ rules: [{ type: 'builder.save', do: 'error', message: '连接中断' }] });
  await assert.rejects(hand(order, { assets }), /连接中断/);
  script({});
  await fill({ brand: '另一个品牌' });
  // Reads twice, because the first read tries to finish the delivery and must leave a state that
  // the next one can report again.
  for (const _ of [1, 2]) {
    const { state, error } = await read();
    assert.equal(state, 'needs_reconcile');
    assert.match(error ?? '', /请改回后重新打开/);
  }
  await assert.rejects(hand(order, { assets, receipt_id: 'another' }), /任务已锁定/);
  // Undoing the change makes the draft fit the interrupted delivery again, and the next read
  // finishes it.
  await fill({ brand: '' });
  assert.equal((await read()).state, 'editing');
});

test('what the seller changes during a delivery is never overwritten', async t => {
  let reads = 0;
  let change = async () => {};
  const { claim, hand, read, invoke, builder_id } = await openFilledOrders(
    t,
    invoke => async (type, payload) => {
      const answer = await invoke(type, payload as never);
      // Changes the draft just after the chosen read was answered, so the delivery goes on with an
      // outdated copy. With `reads` at 2, the first read makes it 1 and the second 0. Later reads
      // go below zero and don't trigger it again, including the one inside `change`.
      if (type === 'builder.get' && --reads === 0) await change();
      return answer;
    },
  );
  const cases: [reads: number, message: RegExp, left: JobState][] = [
    [1, /资料版本冲突/, 'editing'],
    [2, /有改动，请改回/, 'needs_reconcile'],
  ];
  // The order matters: the first case leaves the job in `editing`, where another order can be
  // claimed, and the second leaves it locked.
  for (const [moment, message, left] of cases) {
    const order = await claim('images');
    const assets = await drawImages(order);
    const description = `第${moment}次改动`;
    change = async () => {
      const draft = await invoke('builder.get', { id: builder_id });
      await invoke('builder.save', { ...draft, form: { ...draft.form, description } });
    };
    reads = moment;
    await assert.rejects(hand(order, { assets }), message);
    const { form, state } = await read();
    assert.deepEqual([form?.description, state], [description, left]);
  }
});

test('an image that changes while it is copied is refused', async t => {
  const { claim, hand, sent } = await openFilledOrders(t);
  const order = await claim('images');
  const assets = await drawImages(order);
  // Keeps the real function for the mock to call; looked up on `fs` later, it would be the mock
  // itself.
  const { createReadStream } = fs;
  const copy = t.mock.method(fs, 'createReadStream', (path: string) =>
    createReadStream(path.replace('main-2.PNG', 'main-3.PNG')),
  );
  // Modules that import `createReadStream` by name see the mock only after this call, and see the
  // real function again only after the second one.
  syncBuiltinESMExports();
  await assert.rejects(hand(order, { assets }), /复制过程中图片变化/);
  copy.mock.restore();
  syncBuiltinESMExports();
  assert.equal(sent('builder.import_folder'), 0);
  assert.equal((await hand(order, { assets })).state, 'editing');
});

test('only the reviewed images are taken, and a refused one changes nothing', async t => {
  const { claim, hand, read, sent } = await openFilledOrders(t);
  const order = await claim('images');
  const assets = await drawImages(order);
  const before = await read();
  const [first, ...others] = assets;
  // Each case changes only the first image. The last one points to the first detail image with
  // that image's own digest, index 10 after the ten main ones, so the digest fits and only the
  // dimensions differ.
  const cases: [change: object, message: RegExp][] = [
    [{ path: '../../../../jobs.json' }, /图片类型或哈希不匹配/],
    [{ path: '../main-1.PNG' }, /文件越界/],
    [{ path: 'main-2.PNG' }, /图片类型或哈希不匹配/],
    [{ path: 'missing.png' }, /图片类型或哈希不匹配/],
    [{ path: 'detail-1.PNG', sha256: assets[10]?.sha256 }, /实际尺寸与回执不一致/],
  ];
  for (const [change, message] of cases)
    await assert.rejects(hand(order, { assets: [{ ...first, ...change }, ...others] }), message);
  // `truncateSync` also makes a file longer, here to one byte over the limit. It spoils the image
  // for good, so this case comes last.
  truncateSync(join(order.output_directory, 'main-1.PNG'), LARGEST_IMAGE + 1);
  await assert.rejects(hand(order, { assets }), /图片超过20MB/);
  assert.deepEqual(await read(), before);
  assert.equal(sent('builder.import_folder'), 0);
});
