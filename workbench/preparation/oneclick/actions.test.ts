/*
 * Runs the one-click commands for main images against an opened product and a test engine, and
 * compares what is refused, what reaches the engine and what the answers show. The tests share one
 * opening step, which hands out the engine's `calls` and its `state`, so that a test can hold
 * planning back or put slots into the set itself. Commands go through `send`, which adds the
 * product's id. A test has to call `complete` before a command such as `prepare` gets past the
 * check for missing inputs.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Payload, ResultOf } from '../../../contract/commands/index.ts';
import type { MissingInput } from '../../../contract/images/oneclick-set.ts';
import { sidecarRequests } from '../../../host/sop-api/test-service.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { testPhoto } from '../files/test-photos.ts';
import { openProduct } from '../test-opened-product.ts';
import { completeInputs, testEngine } from './test-oneclick.ts';

type Answer = ResultOf<'sop.preparation_oneclick_accept'>;

/**
 * Opens a product with the test engine in place of the service's own. `store` writes into the
 * preparation directly, in the product's turn, so a test can take facts away without sending a
 * command for it.
 */
async function openSet(t: TestContext) {
  const { engine, calls, state } = testEngine();
  const product = await openProduct(t, undefined, { oneclick: engine });
  const { service, id, act } = product;
  const store = (changes: Payload) =>
    service.inTurn(id, save => save({ preparation: { ...service.get(id).preparation, ...changes } }));
  const send = (action: string, body: Payload = {}) =>
    act<Answer>(`oneclick_${action}`, { job_id: id, ...body });

  return { ...product, calls, state, store, send, complete: () => completeInputs(product) };
}

test('a seller learns what is missing for main images, and nothing is asked for before it is there', async t => {
  const { send, complete, calls, store } = await openSet(t);
  const { set } = await send('status');
  assert.deepEqual(
    set.missing.map(({ label }: MissingInput) => label),
    [
      ...['实物主照片', '商品事实确认', '商品用途（在商品事实里写“用途”，例如“收纳换季衣物”）'],
      ...['SKU资料确认', '图片用途确认', '外观描述确认', '照片大小关系确认', '已采用标题和卖点'],
    ],
  );
  assert.deepEqual([set.status, set.channel?.name], ['not_started', '测试渠道']);
  await assert.rejects(send('prepare'), /请先补齐资料.*实物主照片、商品事实确认/);

  await complete();
  assert.deepEqual((await send('status')).set.missing, []);
  for (const [body, message] of [
    [{ job_id: 'b'.repeat(64) }, /不是这个商品的/],
    [{ set_id: 'a.b' }, /图片任务编号无效/],
    [{ set_id: 'a'.repeat(101) }, /图片任务编号无效/],
  ] as const)
    await assert.rejects(send('prepare', body), message);
  // Refusals for missing inputs, another product or a malformed set id come before the dispatch,
  // so the engine has recorded nothing up to here.
  assert.deepEqual(calls, []);
  // What is missing is worked out anew for each command. A set that was prepared with everything
  // in place still can't be run once the facts are gone.
  await send('prepare');
  await store({ facts: [] });
  await assert.rejects(send('run'), /商品事实确认/);
});

test('a paid run can be looked at and stopped while others work, and when the product has changed or is locked', async t => {
  const { send, complete, state, calls, service, id, act, route, store, root } = await openSet(t);
  await complete();
  const planning = Promise.withResolvers<void>();
  state.planning = planning.promise;
  const first = send('prepare');
  // The first plan stays open until `planning` is resolved. Letting the event loop go on until the
  // engine has a set ensures that there is something to pause.
  while (!state.set) await new Promise(setImmediate);
  const second = send('prepare');
  assert.equal((await send('pause')).set.set_id, 'set-1');
  await act('save', { data: { name: '新名称' } });
  assert.deepEqual(calls, ['prepare', 'pause'], 'the second plan waits for the first one');
  Object.assign(state.set, { working: true });
  const drafts = () => sidecarRequests(root, 'builder.get').length;
  // While a set is working, the answer skips the comparison with the product, so the number of
  // `builder.get` requests must stay at this value.
  const before = drafts();
  await route('POST', `preparation-jobs/${id}/oneclick_status`, { job_id: id });
  assert.equal(drafts(), before, 'whoever follows the work waits for nobody');
  Object.assign(state.set, { working: false });
  planning.resolve();
  await first;
  await second.catch(() => {});

  await store({ facts: [] });
  // The callback waits for the cancellation before it returns. If cancelling needed this turn to
  // end first, neither would ever finish.
  await service.inTurn(id, async save => {
    await save({ state: 'executing' });
    // Without any revision, as the page sends it.
    const { set } = await route<Answer>('POST', `preparation-jobs/${id}/oneclick_cancel`, { job_id: id });
    assert.deepEqual([set.input_changed, set.missing.length > 0], [true, true]);
  });
  await assert.rejects(send('run'), /任务已锁定/);
});

test('images are shown small, and whole on demand, as long as they are the ones that were made', async t => {
  const { send, complete, state, root } = await openSet(t);
  await complete();
  await send('prepare');
  const image = Buffer.from((await testPhoto('a.png')).data, 'base64');
  const image_path = join(root, 'runtime/one.png');
  writeFileSync(image_path, image);
  const made = { image_path, sha256: bytesDigest(image) };
  // Slot `one` and its only version share a file and a digest, so their previews must be equal.
  // Slot `two` has no file, which gives an empty preview and a refusal for the original.
  Object.assign(state.set ?? {}, { slots: [{ id: 'one', ...made, versions: [made] }, { id: 'two' }] });

  const { set } = await send('status');
  const [one, two] = set.slots;
  assert.match(one?.preview ?? '', /^data:image\/jpeg/);
  assert.deepEqual([one?.versions?.[0]?.preview, two?.preview], [one?.preview, '']);
  const whole = (preview_slot_id: string) =>
    send('status', { preview_slot_id }) as unknown as Promise<{ original: { data_url: string } }>;
  const { original } = await whole('one');
  assert.equal(original.data_url, `data:image/png;base64,${image.toString('base64')}`);
  await assert.rejects(whole('two'), /原图不存在/);
  // The recorded digest stays as it was while the bytes change, so reading the original must fail
  // instead of showing another picture.
  writeFileSync(image_path, 'another file');
  await assert.rejects(whole('one'), /图片指纹已变化/);
});
