/*
 * Runs recognition and confirmation of product photos against a test service whose model answers
 * can be scripted, delayed, lost or made to fail. The tests share one fixture with two photos and
 * two SKUs, where a full recognition takes three model calls: one for each photo and one about the
 * SKUs. The call count is therefore the measure of what the seller pays, and the tests compare it
 * after edits, retries and restarts. The other thread is precedence: what the seller has marked or
 * typed must outlast what a model guesses.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Payload } from '../../../../contract/commands/index.ts';
import type { RecognizedIntake } from '../../../../contract/products/photo-recognition.ts';
import type { Between } from '../../../../host/sop-api/test-service.ts';
import { STEP_LIMIT_MS } from '../../../../host/sop-api/time-limit.ts';
import { BMP_PHOTO, testPhoto } from '../../files/test-photos.ts';
import { openOrders } from '../../orders/test-order.ts';
import type { ProductView } from '../../test-opened-product.ts';

const RECOGNIZE = 'builder.product_intake_recognize';
const SKU = { id: 's1', code: '', value1: '白色', value2: '瓶', price: 9.9, stock: 5, image: '' };
/**
 * Stands where a unit is expected but is a sales phrase, so recognition has to fall back to a
 * default.
 */
const LONG = '买一送一另加赠品，数量有限先到先得';

/** A product with two photos and two SKUs. */
async function openPhotographed(t: TestContext, between?: Between) {
  const product = await openOrders(t, between);
  const { act, attachNew, fill, read, sent } = product;
  await fill({ skus: [SKU, { ...SKU, id: 's2', value2: LONG }] }, { pricing: { mode: 'direct' } });
  // The shade differs by index, which gives the two photos different contents and so different
  // digests.
  const photos = await Promise.all(
    ['正面.png', '风格参考.png'].map((name, shade) => testPhoto(name, { shade })),
  );
  await attachNew(Object.fromEntries(photos.map(({ name, data }) => [name, Buffer.from(data, 'base64')])));
  return {
    ...product,
    recognize: (body: Payload = {}) => act<RecognizedIntake>('oneclick_intake_recognize', body),
    confirm: (body: Payload) => act('oneclick_intake_confirm', body),
    calls: () => sent(RECOGNIZE),
    options: async () => (await read()).preparation.options ?? {},
    // Reads the form anew and applies the same fields to all SKUs, so edits made earlier in a test
    // aren't lost.
    async change(sku: Payload): Promise<ProductView> {
      const { form } = await read();
      return act('save', { form: { ...form, skus: form?.skus?.map(row => ({ ...row, ...sku })) } });
    },
  };
}

test('photos are recognised once, and what the seller confirms reaches the product and its SKUs', async t => {
  const { act, recognize, confirm, calls, read, claim, options } = await openPhotographed(t);
  const order = await claim('title');
  const before = await read();
  const { source_digest, reused, images, sku_candidates, previews, job } = await recognize();
  // Recognising alone must not raise the revision of the preparation.
  assert.equal(job.preparation?.revision, before.preparation.revision);
  assert.deepEqual([reused, calls()], [false, 3]);
  assert.deepEqual(
    Object.keys(previews),
    images.map(({ ref_key }) => ref_key),
  );
  assert.match(Object.values(previews)[0] ?? '', /^data:image\//);
  const units = sku_candidates.map(({ source_unit }) => source_unit);
  // The first SKU has '瓶' as its second value, which can serve as a unit. The second has the long
  // phrase there, so its '瓶' is the default.
  assert.deepEqual(
    units.map(unit => [unit?.value, unit?.source]),
    [
      ['瓶', 'reference'],
      ['瓶', 'default'],
    ],
  );

  // Saving without changes shows that the recognition hasn't made the claimed title outdated.
  await act('save');
  const stored = await read();
  assert.equal(stored.preparation.requests?.[order.id]?.state, 'claimed');
  // Even an explicit retry with a new id buys nothing when the stored result is complete.
  const again = await recognize({ retry: true, request_id: 'new' });
  assert.deepEqual([again.reused, calls()], [true, 3]);
  assert.deepEqual(again.job.preparation, stored.preparation);

  // In order: no record at all, two names for one SKU, no name, a name that plain objects would
  // know as a property, two names for the same SKU, and a quantity sent as text.
  const unusable: [unknown, RegExp][] = [
    [[null], /SKU确认项格式无效/],
    [[{ id: 's1', ref_key: 's1' }], /SKU没有确认/],
    [[{ source_unit: '瓶' }], /SKU没有确认/],
    [[{ id: 'constructor' }], /身份不属于当前商品/],
    [[{ id: 's1' }, { ref_key: 'row-1' }], /身份重复/],
    [[{ id: 's1', source_quantity: '2' }], /数量或单位无效/],
  ];
  for (const [rows, message] of unusable)
    await assert.rejects(confirm({ source_digest, confirmed_params: { sku_candidates: rows } }), message);
  await assert.rejects(confirm({ source_digest: 'other' }), /有改动/);
  await assert.rejects(confirm({ source_digest, request_id: 'earlier' }), /已经重新识别/);
  await assert.rejects(confirm({ source_digest, receipt: { ...again, images: [] } }), /不是服务端保存/);
  // The refused confirmations above must leave no trace in the preparation.
  assert.deepEqual((await read()).preparation, stored.preparation);

  const [main] = images;
  // Only a title has been claimed so far, so the quantity, which counts as agreed to and not as
  // typed, still reaches the SKU. The null quantity is treated as not given.
  const saved = await confirm({
    source_digest,
    confirmed_params: {
      images: [{ ref_key: main?.ref_key, role: 'product_detail', sku_ids: ['s2'], confirmed: true }],
      sku_candidates: [
        { ref_key: 'row-2', source_quantity: { value: 2 }, source_unit: '箱', depicted_quantity: null },
      ],
      sku_confirmed: true,
    },
  });
  const { form, preparation } = saved;
  const { role, sku_ids } = preparation.attachments?.[0] ?? {};
  assert.deepEqual([role, sku_ids], ['product_detail', ['s2']]);
  assert.deepEqual(
    form?.skus?.map(sku => [sku.source_quantity, sku.source_unit]),
    [
      [undefined, undefined],
      [2, '箱'],
    ],
  );
  const [first, second] = preparation.options?.image_intake?.sku_candidates ?? [];
  // The first SKU had no row of its own, so `sku_confirmed` doesn't reach it.
  assert.deepEqual([first?.confirmed, second?.confirmed], [false, true]);
  const quantity = { value: 2, source: 'user', pending: false };
  assert.deepEqual([second?.source_quantity, second?.provenance?.quantity], [quantity, quantity]);
  // A finished confirmation uses up the receipt.
  assert.deepEqual((await options()).oneclick_intake_receipt, undefined);
});

test('the same result a second time changes nothing in what was made from the product', async t => {
  const { recognize, confirm, claim, act } = await openPhotographed(t);
  const recognizeAs = async (request_id: string) => {
    const { source_digest } = await recognize({ request_id });
    const sku_candidates = [{ ref_key: 'row-2', source_quantity: 2, source_unit: '箱' }];
    return confirm({ source_digest, confirmed_params: { sku_candidates } });
  };
  // The first round puts 2 and '箱' into the second SKU. The title is then claimed from that state,
  // so the second round confirms values which are already there and must not outdate it.
  await recognizeAs('first');
  const title = await claim('title');
  await act('save');
  const { requests } = (await recognizeAs('second')).preparation;
  assert.equal(requests?.[title.id]?.state, 'claimed');
});

test('a unit that is only recognised changes no SKU for which something was made', async t => {
  const { fill, recognize, confirm, claim } = await openPhotographed(t);
  await fill({}, { pricing: { mode: 'direct', confirmed: true, source: '报价单' } });
  const confirmAll = async (request_id: string) => {
    const { source_digest, sku_candidates } = await recognize({ request_id });
    const rows = sku_candidates.map(({ ref_key, source_unit }) => ({ ref_key, source_unit }));
    return confirm({ source_digest, confirmed_params: { sku_candidates: rows } });
  };
  // Confirming without values leaves the SKUs without a unit before the order is claimed.
  const { source_digest } = await recognize();
  await confirm({ source_digest, confirmed_params: {} });
  const made = await claim('skus');
  // These units are sent back as recognised, with their source, so they don't count as typed. With
  // the order claimed, they must stay out of the form.
  const { form, preparation } = await confirmAll('second');
  assert.equal(preparation.requests?.[made.id]?.state, 'claimed');
  assert.equal(form?.skus?.[0]?.source_unit, undefined);
});

test('what the seller has marked before counts more than what a model sees', async t => {
  const { act, recognize, confirm, calls, read } = await openPhotographed(t);
  const marks = async () =>
    (await read()).preparation.attachments?.map(({ role, sku_ids }) => ({ role, sku_ids }));
  // Assigns the marks by position: the first argument goes to the first attachment, the second to
  // the next.
  const mark = async (...marked: object[]) => {
    const { attachments = [] } = (await read()).preparation;
    const images = marked.map((photo, index) => ({ attachment_id: attachments[index]?.id, ...photo }));
    await act('source_images_reclassify', { images });
  };
  const detail = { role: 'product_detail', sku_ids: ['s1'] };
  await mark(detail);
  await recognize();
  // Marked after the recognition.
  const side = { role: 'product_side', sku_ids: ['s2'] };
  await mark(detail, side);
  const { source_digest, request_id, images } = await recognize();
  // New marks change neither the photos nor what the model was asked, so the second recognition
  // costs nothing.
  assert.equal(calls(), 3);
  // Sends the candidates back as they came. The marks survive only if the recognition has already
  // taken them over, including those made after the first round.
  const confirmed = images.map(({ ref_key, role_candidate, sku_ref_keys }) => {
    return { ref_key, role: role_candidate, sku_ids: sku_ref_keys, confirmed: true };
  });
  await confirm({ source_digest, request_id, confirmed_params: { images: confirmed } });
  assert.deepEqual(await marks(), [detail, side]);
});

test('what a model has only guessed can be guessed anew, and what the seller has chosen stays', async t => {
  const { act, recognize, confirm, script, change, read } = await openPhotographed(t);
  // Scripts the same guess for the photos and returns what the recognition makes of it, so a
  // difference between the two shows which choices were kept.
  const recognizeAs = async (role_candidate: string, sku: string) => {
    const result = { role_candidate, sku_ref_keys: [sku] };
    script({ rules: [{ type: RECOGNIZE, do: 'merge', result, times: 0 }] });
    const { source_digest, images } = await recognize();
    const photos = images.map(image => {
      return { ref_key: image.ref_key, role: image.role_candidate, sku_ids: image.sku_ref_keys };
    });
    return { source_digest, photos, uses: photos.map(({ role, sku_ids }) => [role, ...sku_ids]) };
  };
  const guessed = await recognizeAs('product_detail', 's1');
  // The seller agrees about the second photo.
  const [, chosen] = guessed.photos;
  // Only the second photo is sent, with both its role and its SKU marked as the seller's choice.
  const images: object[] = [{ ...chosen, manual_override: true, sku_manual_override: true }];
  await confirm({ source_digest: guessed.source_digest, confirmed_params: { images } });

  // A new specification makes the photos be asked about again.
  await change({ source_specification: '1L' });
  const { source_digest, photos, uses } = await recognizeAs('product_side', 's2');
  // The model now says side and 's2' for both. The first photo follows it, while the second keeps
  // the detail view and 's1' that the seller agreed to.
  assert.deepEqual(uses, [
    ['product_side', 's2'],
    ['product_detail', 's1'],
  ]);
  const confirmed = photos.map(photo => ({ ...photo, confirmed: true }));
  await confirm({ source_digest, confirmed_params: { images: confirmed } });

  // A photo of a SKU that is gone can show another one.
  const { form } = await read();
  // Removes 's2', to which the first photo was confirmed.
  await act('save', { form: { ...form, skus: form?.skus?.slice(0, 1) } });
  // The first photo keeps its confirmed role although the model says back. Only its SKU is open
  // again, and so becomes 's1'.
  assert.deepEqual((await recognizeAs('product_back', 's1')).uses, [
    ['product_side', 's1'],
    ['product_detail', 's1'],
  ]);
});

test('a SKU with unusual values keeps no photo from being recognised', async t => {
  const { fill, recognize, confirm, script } = await openPhotographed(t);
  // An id that isn't plain ASCII, a quantity that isn't whole and a phrase as the unit. None of
  // them may stop the recognition.
  const odd = { ...SKU, id: '红色-大', source_quantity: 2.5, source_unit: LONG };
  const ofTemplate = { ...SKU, id: 's9', value2: '3装 带盖', source_quantity: 3, source_unit: '' };
  await fill({ skus: [{ ...SKU, source_template_row: 2 }, odd, ofTemplate] });
  // The model names a SKU by its position here. The confirmation below has to lead this back to
  // the real id of the second SKU.
  const result = { sku_ref_keys: ['position-2'] };
  script({ rules: [{ type: RECOGNIZE, do: 'merge', result }] });
  const { source_digest, sku_candidates } = await recognize();
  const { source_quantity, source_unit } = sku_candidates[1] ?? {};
  // The stored 2.5 and the long phrase can't be used, so 1 and '瓶' come instead.
  assert.deepEqual([source_quantity?.value, source_unit?.value], [1, '瓶']);
  assert.equal(sku_candidates[2]?.source_unit?.value, '瓶');
  const { preparation } = await confirm({ source_digest });
  assert.deepEqual(preparation.attachments?.[0]?.sku_ids, [odd.id]);
  assert.equal(preparation.options?.image_intake?.sku_candidates[1]?.id, odd.id);
});

test('photos of every format are recognised, whatever their names say, but not those that the seller leaves out', async t => {
  const { act, recognize, attachNew } = await openPhotographed(t);
  const { preparation } = await attachNew({ '背面.bmp': BMP_PHOTO });
  // Made as a .webp but attached as a .jpg, so the name contradicts the content.
  const { data } = await testPhoto('侧面.webp', { shade: 3 });
  await attachNew({ '侧面.jpg': Buffer.from(data, 'base64') });
  const unused = { attachment_id: preparation.attachments?.[1]?.id, role: 'unused', sku_ids: [] };
  await act('source_images_reclassify', { images: [unused] });
  const { images, job } = await recognize();
  const used = job.preparation?.attachments?.filter(({ role }) => role !== 'unused');
  // Two photos from the fixture and two new ones, less the unused one, make three. They must also
  // come in the order of the attachments.
  assert.deepEqual(
    images.map(({ sha256 }) => sha256),
    used?.map(({ sha256 }) => sha256),
  );
  assert.equal(used?.length, 3);
});

test('when the program ends while a result is confirmed, the result isn’t bought again', async t => {
  const { recognize, confirm, script, restart, calls, read } = await openPhotographed(t);
  const confirmed_params = { sku_candidates: [{ ref_key: 'row-2', source_specification: '1L' }] };
  const { source_digest } = await recognize();
  // The save reaches the draft, but its answer is lost, so the confirmation hangs halfway.
  script({ rules: [{ type: 'builder.save', do: 'lose' }] });
  confirm({ source_digest, confirmed_params }).catch(() => {});
  // Restarting is only meaningful once the draft has the new value, so the test waits for it.
  while ((await read()).form?.skus?.[1]?.source_specification !== '1L') await pause(5);
  await restart();
  script({});
  const again = await recognize();
  // The sources differ from those that were recognised, by the confirmed '1L'. The receipt is
  // found all the same, and no fourth call is made.
  assert.deepEqual([again.reused, calls()], [true, 3]);
  const { preparation } = await confirm({ source_digest: again.source_digest, confirmed_params });
  assert.equal(preparation.options?.image_intake?.sku_candidates.length, 2);
});

test('while a model looks at the photos, the seller can work on, and nobody pays a second time', async t => {
  const { recognize, script, change, calls, options } = await openPhotographed(t);
  // Makes the model slow enough for the edits below to fall into the time it is working.
  script({ model_ms: 50 });
  const first = recognize();
  // The recognition must be on record as pending before the next steps, or they would come too
  // early to meet it.
  while (!(await options()).oneclick_intake_pending);
  await assert.rejects(recognize({ retry: true, request_id: 'r2' }), /正在识别/);
  await change({ stock: 7 });
  const { job } = await first;
  // Stock isn't part of what was recognised, so the result still fits, and the seller's 7 isn't
  // overwritten by it.
  assert.deepEqual([job.form?.skus?.[0]?.stock, calls()], [7, 3]);
  assert.equal((await recognize()).reused, true);

  await change({ source_specification: '500ml' });
  const outdated = recognize();
  while (!(await options()).oneclick_intake_pending);
  // The specification is part of it. The answer for '500ml' comes back to a SKU with '1L' and must
  // be refused.
  await change({ source_specification: '1L' });
  await assert.rejects(outdated, /有改动，请重新识别/);
  assert.equal((await options()).oneclick_intake_pending?.status, 'unknown');
  const replaced = recognize({ request_id: 'earlier' });
  // The failed attempt left the status 'unknown'. Once it is gone, the new attempt has taken its
  // place.
  while ((await options()).oneclick_intake_pending?.status);
  await change({ source_specification: '2L' });
  const newest = recognize();
  await assert.rejects(replaced, /已修改，请查看新的识别结果/);
  // The replaced attempt fails while the newest is still running, and must not put its own status
  // on the newest one's record.
  assert.equal((await options()).oneclick_intake_pending?.status, undefined);
  assert.equal((await newest).sku_candidates[0]?.source_specification?.value, '2L');
});

test('after an interruption, the seller decides whether to go on, and pays only for what is missing', async t => {
  const interrupted = Promise.withResolvers<never>();
  // Counts down over the model calls: the first finds 1 and is answered, the second finds 0 and
  // hangs, and later ones find negative numbers and are answered again.
  let left = 1;
  const { recognize, restart, calls, options } = await openPhotographed(
    t,
    invoke => async (type, payload) => {
      // The program ends while it waits for the second answer.
      if (type === RECOGNIZE && left-- === 0) return interrupted.promise;
      return invoke(type, payload as never);
    },
  );
  // Otherwise the test would last as long as the limit for an answer.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  recognize().catch(() => {});
  // Falls below zero when the second call has been reached, which is the moment to end the
  // program.
  while (left >= 0) await options();
  t.mock.timers.reset();
  await restart();
  await assert.rejects(recognize(), /上次识别结果未知/);
  // Neither a missing id nor that of the interrupted attempt will do, so the same request can't be
  // repeated by accident.
  for (const request_id of [undefined, (await options()).oneclick_intake_pending?.request_id])
    await assert.rejects(recognize({ retry: true, request_id }), /必须使用新的请求编号/);
  assert.equal(calls(), 1);
  const { images, failed } = await recognize({ retry: true, request_id: 'r2' });
  // The first photo was answered before the interruption and isn't counted again. The second is
  // paid for now.
  assert.deepEqual(
    images.map(image => image.usage_counted),
    [false, true],
  );
  // One call before the restart and two after it, for the second photo and the SKUs.
  assert.deepEqual([failed, calls()], [false, 3]);
});

test('a failed part is asked again only when the seller wants it, and the earlier result is kept', async t => {
  const { act, recognize, script, change, calls, options } = await openPhotographed(t);
  // The second call is the one about a photo, so the first photo's answer is kept.
  script({ rules: [{ type: RECOGNIZE, nth: 2, do: 'error', message: '额度不足' }] });
  assert.equal((await recognize()).failed, true);
  const { reused, retry_required } = await recognize();
  // Without a retry the incomplete result is returned as it is, with a hint that a retry is
  // needed.
  assert.deepEqual([reused, retry_required, calls()], [true, true, 3]);
  await act('save', { data: { name: '折叠箱' } });
  const long = 'r'.repeat(100);
  assert.equal((await recognize({ retry: true, request_id: long })).failed, false);
  const { oneclick_intake_receipt: stored, oneclick_intake_receipt_history: history } = await options();
  // Ids are cut to 80 characters.
  assert.equal(stored?.request_id, long.slice(0, 80));
  assert.deepEqual(
    history?.map(({ billing }) => billing.images.length),
    [2],
  );
  // The other photo is known. The question about the SKUs has the product's name in it.
  assert.equal(calls(), 5);
  // A quantity concerns only the question about the SKUs, so one call is added to the five.
  await change({ source_quantity: 2 });
  await recognize();
  assert.equal(calls(), 6);
  // Now the photos can show other SKUs.
  await change({ source_specification: '1L' });
  await recognize();
  // Both photos and the SKUs are asked about again: six and three make nine.
  assert.equal(calls(), 9);
});

test('a recognition whose costs are not settled is repeated only by the seller, and then costs nothing', async t => {
  const { recognize, script, calls } = await openPhotographed(t);
  // The null checks that an empty record among the costs does no harm.
  const result = { request_records: [null, { id: 'r1', status: 'pending' }] };
  script({ rules: [{ type: RECOGNIZE, do: 'merge', result }] });
  await recognize();
  await assert.rejects(recognize(), /费用未结清/);
  // The result is put together anew, hence not reused, but from answers that are already there, as
  // the count of three shows.
  assert.equal((await recognize({ retry: true, request_id: 'r2' })).reused, false);
  assert.equal((await recognize()).reused, true);
  assert.equal(calls(), 3);
});

test('what a model has recognised is paid for once, however late it comes', async t => {
  const [reached, released] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // The service has answered by the time this waits, so the costs have arisen although the caller
  // knows nothing of them yet.
  const { recognize, calls } = await openPhotographed(t, invoke => async (type, payload) => {
    const answer = await invoke(type, payload as never);
    if (type === RECOGNIZE) {
      reached.resolve();
      await released.promise;
    }
    return answer;
  });
  // With mocked timers, the limit for a step can be passed at once by the tick below.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const recognition = recognize();
  // The clock may only move once a call is under way, or there would be no limit to exceed.
  await reached.promise;
  t.mock.timers.tick(STEP_LIMIT_MS);
  t.mock.timers.reset();
  assert.equal((await recognition).failed, true);
  released.resolve();
  // The late answer has been kept, so the retry completes the result without another call for it.
  assert.equal((await recognize({ retry: true, request_id: 'r2' })).failed, false);
  assert.equal(calls(), 3);
});
