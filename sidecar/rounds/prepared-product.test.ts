/*
 * Tests rounds that rest on confirmed facts, mostly through the sidecar's actions: creating,
 * generating, binding again, cloning and publishing. withPreparedRound commits a product, makes a
 * round from its capture and returns the helpers that the tests go on with. One test calls
 * withCapture directly and needs no sidecar. Generated work arrives after the action has returned,
 * so tests wait for it before they read the state. Where facts and listing disagree, a word in the
 * result shows which of them it came from.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Draft, DraftForm } from '../../contract/listings/drafts.ts';
import type { SkuPreviewRequest, SourceCapture } from '../../contract/rounds/frozen-source.ts';
import type { MultiLinkTaskRow } from '../../contract/rounds/publishing.ts';
import type { SkuApplyRequest } from '../../contract/rounds/sku-texts.ts';
import { taskKey } from '../../contract/tasks.ts';
import { capture } from '../../workbench/rounds/multi-link-freeze-source.ts';
import { preview } from '../../workbench/rounds/multi-link-task-sku-preview.ts';
import { testBoundProduct } from '../../workbench/rounds/test-bound-product.ts';
import { openRecords } from '../database.ts';
import { png, STORES, sku } from '../drafts/test-draft.ts';
import { until, writeScript } from '../test-process.ts';
import { withCapture } from './prepared-product.ts';
import type { FrozenSource } from './records.ts';
import { writeFinishedRound } from './test-finished-round.ts';
import { captureOf, wholeTitle } from './test-prepared-product.ts';
import { type Line, withCommitted } from './test-round.ts';

/**
 * Both kinds of SKU request arrive in the same list. A test tells them apart by the payload: one
 * has operations, the other a candidate.
 */
type SkuLine = Line<SkuPreviewRequest | SkuApplyRequest>;

/**
 * The test that binds a round again relies on 陶瓷, 加厚 and 带盖 standing here and being absent from
 * the facts it binds next.
 */
const MUG = { 商品名称: '陶瓷马克杯', 材质: '陶瓷', 特点: '加厚杯壁、带盖' };

/** Makes a round that rests on these facts. */
async function withPreparedRound(
  t: TestContext,
  { facts = MUG, form = {}, link_count = 1 }: Partial<Prepared> = {},
) {
  // The completed title is put after the spread of form below, so it replaces the short one given
  // by a test.
  const title = wholeTitle(form.title ?? '马克杯');
  const product = await withCommitted(t, { ...form, title });
  const { draft, parent_record_id, send } = product;
  // With the default key a test repeats the request made during setup and gets the same round. To
  // reach the checks on a capture it has to pass a key of its own.
  const create = (capture: SourceCapture, request_key = 'first') =>
    send({
      action: 'v2_create',
      parent_record_id,
      store_record_ids: STORES,
      link_count,
      request_key,
      job_id: capture.source_job_id,
      _trusted_electron_capture: capture,
    });
  const { plan_id } = await create(captureOf(draft, facts));
  // Reads the state anew on each call, so it can be polled. A title that isn't written yet is an
  // empty string.
  const titles = async () =>
    Object.values((await product.state(plan_id)).title.links).map(({ current_title }) => current_title);
  return { ...product, create, plan_id, titles, link: { plan_id, link_id: 'link-1' } };
}

interface Prepared {
  facts: Record<string, string>;
  form: Partial<DraftForm>;
  link_count: number;
}

/** With words that stand only in the listing, or that hold only for some of its SKUs. */
const PRODUCTS: (Pick<Prepared, 'facts' | 'form'> & { never: RegExp })[] = [
  {
    facts: { 商品名称: '无刷锂电手电钻', 扭矩: '60N·m', 特点: '无级调速、正反转', 适用场景: '家装、木工' },
    form: {
      title: '冲击钻大功率工业级电锤二合一混凝土打孔机',
      skus: [sku('裸机', { price: 199 }), sku('一电一充', { price: 299 })],
      attributes: [{ name: '特点', value: '防水防尘' }],
    },
    never: /冲击|电锤|工业|混凝土|防水/,
  },
  {
    facts: {
      商品名称: '每日坚果混合装',
      配料: '腰果、核桃仁、蔓越莓干',
      口感: '香脆',
      'SKU组合 S1': '原味 / 福袋',
    },
    form: {
      title: '有机无添加孕妇零食大礼包',
      category1: '食品',
      skus: [sku('原味', { source_sku_code: 'S1' }), sku('盐焗')],
      attributes: [{ name: '特点', value: '有机种植' }],
    },
    never: /有机|无添加|孕妇|盐焗|福袋/,
  },
  {
    facts: { 商品名称: '法式碎花雪纺连衣裙', 面料: '雪纺', 风格: '法式', 季节: '夏季' },
    form: {
      title: '真丝显瘦收腰长裙',
      category1: '服饰配件',
      skus: [sku('米白碎花'), sku('雾蓝碎花')],
      attributes: [{ name: '面料', value: '桑蚕丝' }],
    },
    never: /真丝|蚕丝|显瘦|米白|雾蓝/,
  },
  {
    facts: { 商品名称: '适用华为Mate60磁吸透明防摔手机保护壳', 材质: 'TPU', 特点: '四角气囊' },
    form: { title: '苹果手机壳液态硅胶', skus: [sku('透明')], attributes: [] },
    never: /苹果|液态|硅胶/,
  },
];

// The pattern covers the listing's title, attributes and SKU names, and also facts of a single
// SKU. 福袋 is confirmed, but its field ends with the code S1 of one SKU, so it may not stand in a
// title for the whole product.
for (const { facts, form, never } of PRODUCTS)
  test(`ten titles of “${facts.商品名称}” name it, and say nothing that wasn't confirmed`, async t => {
    const { act, titles, plan_id } = await withPreparedRound(t, { facts, form, link_count: 10 });
    await act('v2_generate', { plan_id, components: ['title'] });
    await until(async () => (await titles()).every(Boolean));
    const written = await titles();
    // A set drops duplicates, so ten entries mean that no two links got the same title.
    assert.equal(new Set(written).size, 10);
    for (const title of written) {
      // Spreading counts code points, not bytes or words: 60N·m takes five of the thirty places.
      assert.equal([...title].length, 30, title);
      assert.ok(title.includes(String(facts.商品名称)), title);
      assert.doesNotMatch(title, never);
    }
  });

/** With the digests that belong to it. */
const priced = (draft: Draft, price: number) => {
  // The capture is taken from the changed draft, so its digests agree with its own prices. Only
  // the comparison with the stored listing can refuse it.
  const skus = draft.form.skus?.map(sku => ({ ...sku, price }));
  return captureOf({ ...draft, form: { ...draft.form, skus } }, MUG);
};

/**
 * The cases fail at different checks. A changed price or fact no longer fits the digest it came
 * with, a price taken from another draft fits its digest but not the listing, and the last two
 * name a different product or listing, which is checked first.
 */
const REFUSED: [string, RegExp, (capture: SourceCapture, draft: Draft) => SourceCapture][] = [
  [
    'a changed price',
    /不一致/,
    ({ sku, ...capture }) => ({
      ...capture,
      sku: { ...sku, skus: sku.skus.map(sku => ({ ...sku, price: 0.1 })) },
    }),
  ],
  ['a price that the listing does not have', /不一致/, (_, draft) => priced(draft, 0.1)],
  [
    'a changed fact',
    /不一致/,
    ({ title, ...capture }) => ({
      ...capture,
      title: { ...title, facts: title.facts.map(fact => ({ ...fact, value: '纯银' })) },
    }),
  ],
  ['another product', /另一个商品/, capture => ({ ...capture, feishu_parent_record_id: 'rec999' })],
  ['another listing', /另一个商品/, capture => ({ ...capture, builder_id: 'other' })],
];

test('a round is only made from what was confirmed of exactly this product, before it is published', async t => {
  const { draft, create, act, send, invoke, plan_id, parent_record_id } = await withPreparedRound(t);
  const capture = captureOf(draft, MUG);
  // The name of the case doubles as its request key. Under the key of the setup, once would return
  // the known round, or refuse the request, without looking at the capture.
  for (const [name, reason, change] of REFUSED)
    await assert.rejects(create(change(capture, draft), name), reason, name);
  assert.equal((await create(capture)).plan_id, plan_id);
  // One round in the list shows that none of the refused requests left one behind.
  assert.equal((await act('v2_round_list', { parent_record_id })).rounds.length, 1);
  assert.deepEqual(await send({ action: 'v2_binding_identity', plan_id }), {
    content_only: false,
    source_job_id: 'job',
  });
  await invoke('builder.authorize', { id: draft.id });
  // Authorising has made the draft ready, which requireBound refuses. The new key matters, since
  // the key of the setup would still return the existing round.
  await assert.rejects(create(capture, 'later'), /已加入上架列表/);
});

test('what is true only of some SKUs is written on no image', () => {
  const { job, draft } = testBoundProduct();
  const { facts, operation_plan } = job.preparation ?? {};
  // Confirmed, but only for s0. The selling point that cites it must fall away, because each fact
  // behind a point has to hold for all SKUs.
  facts?.push({
    id: 'f2',
    field: '电池',
    value: '两块电池',
    source: '供应商说明',
    status: 'confirmed',
    sku_ids: ['s0'],
  });
  operation_plan?.adopted?.selling_points?.push({ text: '送两块电池', fact_ids: ['f2'] });
  // An empty source is enough: withCapture only spreads it and takes the selling points from the
  // capture.
  const { selling_points } = withCapture({} as FrozenSource, capture(job, draft));
  assert.deepEqual(selling_points, ['换夹头快']);
});

test('words get into SKU texts only when the confirmed facts allow them', async t => {
  const facts = { 商品名称: '洗脸毛巾', 材质: '纯棉', 特点: '柔软' };
  const { act, send, words, state, plan_id, link } = await withPreparedRound(t, { facts });
  const entry = async () => (await state(plan_id)).sku.links['link-1'];
  // Asks for the given number of requests and takes the last, so next(2) is the one that follows
  // the first answer.
  const next = async (count: number) => (await words(count))[count - 1] as SkuLine;
  const answer = ({ token, payload }: SkuLine, result: object) =>
    send({ action: 'v2_provider_result', token, request_id: payload.request_id, result });
  await act('v2_generate', { plan_id, components: ['sku'] });
  const refused = await next(1);
  await answer(refused, { state: 'failed', error: '未证实' });
  assert.equal((await entry())?.status.status, 'failed');
  assert.deepEqual((await entry())?.failures, [{ dimension: 'value1', error: '未证实' }]);

  // The retry names one link and one component. It leads to a second request, although the first
  // one was answered with a failure.
  await act('v2_generate', { ...link, component: 'sku', retry: true });
  const proposed = await next(2);
  // Narrows the union, so that source and operations can be read from the payload below.
  assert.ok('operations' in proposed.payload);
  const { source, operations } = proposed.payload;
  // Plays the part of the workbench: the proposed operations are turned into a preview and sent
  // back, and the next request then carries the candidate.
  await answer(proposed, { state: 'completed', preview: preview(source, { operations }) });
  const { payload } = await next(3);
  assert.ok('candidate' in payload);
  // The host never allows words that name a material.
  assert.equal(payload.candidate.prefix, '柔软');
  // The proposal already had this prefix, so 纯棉 was left out before the preview was made and not
  // removed from it afterwards.
  assert.equal(operations[0]?.prefix, '柔软');
});

test('a round learns what its product is now, and says which titles rest on something else', async t => {
  const { act, send, invoke, titles, state, plan_id, link, draft } = await withPreparedRound(t, {
    link_count: 2,
  });
  await act('v2_generate', { plan_id, components: ['title'] });
  await until(async () => (await titles()).every(Boolean));
  // Same draft, other facts: the capture still matches the listing, so binding it is allowed and
  // only the titles fall behind.
  const now = captureOf(draft, { 商品名称: '骨瓷咖啡杯', 材质: '骨瓷' });
  const lent = { _trusted_electron_capture: now };
  await assert.rejects(
    send({ action: 'v2_bind', plan_id, _trusted_electron_capture: { ...now, builder_id: 'other' } }),
    /另一个商品/,
  );
  await send({ action: 'v2_bind', plan_id, ...lent });
  assert.match((await state(plan_id)).source_notice, /链接 1、2 的标题/);
  await send({ action: 'v2_title', ...link, operation: 'regenerate', ...lent });
  // The old title is not empty, so waiting for any text would end at once. The new name shows that
  // the title has been rewritten.
  await until(async () => (await titles())[0]?.includes('骨瓷咖啡杯') === true);
  assert.doesNotMatch((await titles())[0] ?? '', /陶瓷|加厚|带盖/);
  // Link 1 was rewritten from the new facts and is no longer named, while link 2 keeps its mark.
  assert.match((await state(plan_id)).source_notice, /链接 2 的标题/);

  const preview = { provenance: { source_digest: now.sku.snapshot_digest }, rows: [] };
  const words = { action: 'v2_sku', ...link };
  await send({ ...words, operation: 'preview', ...lent, _trusted_electron_sku_preview: preview });
  assert.deepEqual((await send({ ...words, operation: 'get' })).preview, preview);
  await send({ action: 'v2_bind', plan_id, _trusted_electron_capture: captureOf(draft, MUG) });
  // The preview was made for the SKU digest of the capture bound before. Once the round is bound
  // to MUG again, it is no longer returned.
  assert.equal((await send({ ...words, operation: 'get' })).preview, undefined);

  const copy = await act('v2_clone_editable', { source_plan_id: plan_id, request_key: 'copy' });
  const { source_job_id } = await send({ action: 'v2_binding_identity', plan_id: copy.plan_id });
  assert.equal(source_job_id, 'job');
  await invoke('builder.delete', { id: draft.id });
  // With the draft deleted, sourceStanding no longer finds the product among the listed ones and
  // blocks the round.
  assert.equal((await state(plan_id)).source_blocked, true);
});

test('a round of another product takes over the images that are true of it', async t => {
  const { act, send, orders, deliver, state, commit, plan_id, draft, link } = await withPreparedRound(t);
  const selling_points = [{ text: '加厚杯壁', fact_ids: ['特点'] }];
  // Bound before the images are ordered, so that the selling point is in the round's source when
  // the prompts are written.
  const bind = captureOf(draft, MUG, selling_points);
  await send({ action: 'v2_bind', plan_id, _trusted_electron_capture: bind });
  const slots = ['image-1', 'image-3'];
  for (const slot_id of slots) await act('v2_image', { ...link, operation: 'redraw', slot_id });
  const made = await orders(2);
  assert.match(made[1]?.payload.prompt ?? '', /加厚杯壁/);
  for (const order of made) await deliver(order);

  const clone = async (target: Draft, selling_points: { text: string; fact_ids: string[] }[]) => {
    const { plan_id: copy } = await send({
      action: 'v2_clone_frozen',
      source_plan_id: plan_id,
      target_job_id: 'job',
      target_parent_record_id: target.steps?.product?.id,
      _trusted_electron_capture: captureOf(target, MUG, selling_points),
    });
    const images = (await state(copy)).images.links['link-1']?.slots ?? [];
    // A link has its slots from the start, filled or not. Only those with a current version count
    // as taken over.
    return images.filter(({ current_version_id }) => current_version_id).map(({ slot_id }) => slot_id);
  };
  assert.deepEqual(await clone(await commit({ title: wholeTitle('同款马克杯') }), selling_points), slots);
  // Without the selling point the words on image-3 are not confirmed for this product, so only
  // image-1, which has none, is kept.
  assert.deepEqual(await clone(await commit({ title: wholeTitle('同款薄马克杯') }), []), ['image-1']);
  // The selling points are the same here, yet nothing is taken over: the photos are compared
  // first, and these differ.
  assert.deepEqual(await clone(await commit({ title: wholeTitle('玻璃杯') }, 'glass'), selling_points), []);
});

test('a started round publishes the texts and prices that were confirmed', async t => {
  // Two SKUs with different prices, so that a mix-up between rows would show in the snapshot.
  const { root, send, state, draft, parent_record_id, invoke } = await withPreparedRound(t, {
    form: { store_ids: STORES, skus: [sku('白', { price: 39.9 }), sku('黑', { price: 42.5 })] },
  });
  writeScript(root, { step_ms: 5 });
  const records = await openRecords(join(root, 'runtime/app.db'));
  // Writes the finished round straight into the database, so nothing has to be generated before it
  // can be started.
  const plan_id = await writeFinishedRound(root, records, {
    parent_record_id,
    store_record_ids: STORES,
    link_count: 2,
    _trusted_electron_capture: captureOf(draft, MUG),
    photo: async shade => png(`image ${shade}`),
  });
  records.close();
  const reply = await send({
    action: 'v2_task_start',
    store_record_ids: STORES,
    mode: '立即',
    scheduled_at: null,
    selections: [{ plan_id, link_ids: ['link-1', 'link-2'] }],
    start_request_id: 'start',
  });
  assert.equal(reply.start_confirmed, true);
  const { snapshot, source_notice } = await state(plan_id);
  assert.equal(source_notice, '');
  for (const { sku_rows } of snapshot?.links ?? [])
    assert.deepEqual(
      sku_rows.map(({ code, value1, offers }) => [code, value1, ...offers.map(({ price }) => price)]),
      [
        ['白', '白', 39.9],
        ['黑', '黑', 42.5],
      ],
    );
  // The loop above also passes when there is no snapshot or no link in it. This count makes sure
  // that both links were compared.
  assert.equal(snapshot?.links.length, 2);
  // Sent without a capture, and still refused for having been started.
  await assert.rejects(send({ action: 'v2_bind', plan_id }), /已经启动/);
  const { publish_date = '' } = draft.form;
  const read = async () => (await send({ action: 'v2_task_list', publish_date })).rows;
  // The start is confirmed before the links are published, so the list is polled until one of this
  // round's rows reports success.
  await until(async () =>
    (await read()).some((row: MultiLinkTaskRow) => row.plan_id === plan_id && row.state === 'success'),
  );
  // Only its links were confirmed for the stores, not the product itself.
  const task_keys = [taskKey(parent_record_id, STORES[0] ?? '')];
  await assert.rejects(invoke('tasks.run', { task_keys, store_ids: STORES, publish_date }), {
    code: 'not_authorised',
  });
});
