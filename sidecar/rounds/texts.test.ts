/*
 * Tests titles and SKU texts from outside: `withRound` starts a sidecar, and the test sends it
 * actions, reads its state and plays the host. For SKU texts, the sidecar emits a request, and
 * `putIn` answers with a commit that carries the request's token and id, after which the other
 * text can have its turn. The sidecar works on by itself meanwhile, so tests wait with `until` or
 * a pause where a result comes later.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import { SIDECAR_ENDED } from '../../contract/recognized-messages.ts';
import { COLUMN_TOUCHED, type LinkState, type SkuApplyRequest } from '../../contract/rounds/sku-texts.ts';
import { sku } from '../drafts/test-draft.ts';
import { until, writeScript } from '../test-process.ts';
import { type Line, withRound } from './test-round.ts';

const facts = (values: Record<string, string>) =>
  Object.entries(values).map(([name, value]) => ({ name, value }));
/**
 * Ids follow the position: "s0", "s1". A second value that isn't given is empty, and
 * `dimensionsOf` then leaves that text out.
 */
const skus = (...values: [string, string?][]) =>
  values.map(([value1, value2 = ''], index) => sku(`s${index}`, { value1, value2 }));

/** With the words by which buyers know each of them, and what no title may say. */
const PRODUCTS: (Partial<DraftForm> & { says: RegExp; never?: RegExp })[] = [
  {
    title: '原味夏威夷果',
    category1: '食品',
    attributes: facts({ 配料: '夏威夷果、白砂糖、食用盐', 特点: '颗颗饱满', 净含量: '500g' }),
    skus: skus(['奶油味', '250g'], ['原味', '500g']),
    says: /夏威夷果/,
  },
  {
    title: '夏季薄款冰丝凉感睡衣男士短袖短裤套装大码宽松透气家居服两件套',
    attributes: facts({ 面料: '冰丝' }),
    skus: skus(['蓝色', 'XL'], ['灰色', 'XL']),
    says: /睡衣/,
  },
  {
    title: '老北京布鞋男士春秋季透气休闲中老年爸爸鞋防滑软底一脚蹬懒人鞋',
    description: '加微信领券；破损包赔',
    attributes: facts({ 鞋面材质: '100%纯棉', 厂址: '温州市鹿城区' }),
    skus: skus(['黑色', '39'], ['灰色', '40']),
    says: /老北京布鞋/,
    never: /微信|领券|包赔|纯纯|温州|春(?!秋季)|(?<!中)老年/,
  },
  {
    title: '适用苹果15手机壳磁吸透明防摔全包硬壳',
    category1: '数码配件',
    skus: skus(['透明'], ['磨砂黑']),
    says: /适用苹果15手机壳/,
  },
  {
    title: '数据线type-c快充适用华为小米安卓充电线2米',
    category1: '数码配件',
    says: /数据线/,
    never: /(?<!华为)小米/,
  },
  { title: '耐热100℃玻璃杯带盖家用大容量水杯子', says: /耐热100℃玻璃杯/ },
  {
    title: '婴儿湿巾非刺激配方不含酒精香精手口专用大包',
    attributes: facts({ 特点: '减少细菌、异味' }),
    says: /婴儿湿巾/,
    never: /(?<!不含)酒精|(?<!酒精)香精|(?<!非)刺激|(?<!减少)细菌|异味/,
  },
  { title: 'aaa', attributes: facts({ 品牌: '无' }), skus: skus(['1']), says: /aaa/ },
];

// `says` and `never` are taken off first, so that `form` holds nothing but what belongs to the
// product.
for (const { says, never, ...form } of PRODUCTS)
  test(`ten links of “${form.title}” have ten titles that tell them apart`, async t => {
    const { state, plan_id } = await withRound(t, { link_count: 10, components: ['title'], form });
    const titles = async () =>
      Object.values((await state(plan_id)).title.links).map(({ current_title }) => current_title);
    // A title is empty until it is written.
    await until(async () => (await titles()).every(Boolean));
    const written = await titles();
    for (const title of written) {
      // Spreading counts whole characters, where `length` would count a character outside the
      // basic plane twice.
      assert.equal([...title].length, 30, title);
      assert.match(title, says);
      // The lookbehinds allow a word only after the one that gives it its sense: "酒精" passes in
      // "不含酒精", but alone it would claim the opposite.
      if (never) assert.doesNotMatch(title, never);
    }
    assert.ok(!written.includes(String(form.title)));
    // Four characters must be enough to tell the links apart; titles that differ only further on
    // fail here.
    const beginnings = new Set(written.map(title => title.slice(0, 4)));
    assert.equal(beginnings.size, 10, written.join('\n'));
  });

test('a name that fits into no title is not cut into that of another product', async t => {
  // 39 characters with its spaces, where the titles above have 30.
  const form = { title: 'Apple iPhone 15 Pro Max Case Shockproof' };
  const { root, act, state, plan_id, link } = await withRound(t, { components: ['title'], form });
  const written = async () => (await state(plan_id)).title.links['link-1']?.status;
  await until(async () => (await written())?.status === 'failed');
  assert.match((await written())?.error ?? '', /没有写出/);

  // The seller does so while it is tried again.
  writeScript(root, { model_ms: 300 });
  // The model now takes 300 ms, so the manual title is staged and adopted while the new attempt is
  // still under way.
  const manual = { ...link, component: 'title' } as const;
  await act('v2_title', { ...link, operation: 'regenerate' });
  // The zero-width character and the space at the end must be gone from the adopted title, as the
  // last check shows.
  await act('v2_manual_changes', { ...manual, operation: 'stage', title: '\u200BiPhone 15 手机壳 ' });
  await act('v2_manual_changes', { ...manual, operation: 'save_and_adopt' });
  // Twice the model's time: the new attempt has ended by then, and must not have undone the
  // adopted title or its status.
  await pause(600);
  assert.equal((await written())?.status, 'completed');
  assert.equal((await state(plan_id)).title.links['link-1']?.current_title, 'iPhone 15 手机壳');
});

test('a title that the seller adopts stays when the ordered one comes later', async t => {
  const { root, act, state, plan_id, link } = await withRound(t);
  // Slow enough for the seller to stage and adopt a title before the ordered one arrives.
  writeScript(root, { model_ms: 600 });
  const title = async () => (await state(plan_id)).title.links['link-1'];
  const manual = { ...link, component: 'title' } as const;
  await act('v2_generate', { plan_id, components: ['title'] });
  await assert.rejects(act('v2_manual_changes', { ...manual, operation: 'stage', title: '收😀' }), /表情/);
  await act('v2_manual_changes', { ...manual, operation: 'stage', title: '我的收纳架' });
  // Staging alone doesn't show: the current title changes with `save_and_adopt`.
  assert.equal((await title())?.current_title, '');
  await act('v2_manual_changes', { ...manual, operation: 'save_and_adopt' });
  // The ordered title is kept as a second version, without becoming the current one.
  await until(async () => (await title())?.versions.length === 2);
  assert.equal((await title())?.current_title, '我的收纳架');
  // Asking after a request, here with a made-up id, must not reopen a completed title.
  await act('v2_title', { ...link, operation: 'query_origin', request_id: 'any' });
  assert.equal((await title())?.status.status, 'completed');

  const [, { version_id = '' } = {}] = (await title())?.versions ?? [];
  await act('v2_title', { ...link, operation: 'switch', version_id });
  assert.equal((await title())?.current_version_id, version_id);
});

/** Puts the words into the texts as the host does. */
async function putIn(
  { token, payload }: Line<SkuApplyRequest>,
  send: (payload: object) => Promise<LinkState>,
): Promise<LinkState> {
  const { plan_id, link_id, dimension, candidate, request_id } = payload;
  const shared = { action: 'v2_sku_shared', plan_id, link_id };
  // Read right before the commit, which is refused when its revision is out of date.
  const { job } = await send({ ...shared, operation: 'get' });
  const { revision, preparation_revision, preparation, form } = job;
  // Only the text that was asked for changes; the other one goes back as it was read.
  const texts = form.skus?.map(sku => ({ ...sku, [dimension]: candidate.prefix + sku[dimension] }));
  return send({
    ...shared,
    operation: 'shared_commit',
    revision,
    preparation_revision,
    _trusted_shared_result: { kind: 'apply', form: { ...form, skus: texts }, preparation },
    _sku_bridge_token: token,
    _sku_bridge_request_id: request_id,
  });
}

test('the texts of the SKUs get words that hold for all, and sizes stay as they are', async t => {
  const form = {
    spec2: '款式',
    attributes: facts({ 填充物: '羽绒', 材质: '纯棉', 特点: '柔软、大容量' }),
    skus: skus(['灰色', '带挂绳'], ['蓝色', '不带绳']),
  };
  const { send, words, state, plan_id } = await withRound(t, { components: ['sku'], form });
  const texts = async () =>
    (await state(plan_id)).sku.links['link-1']?.rows.map(row => [row.value1, row.value2]);
  // The sidecar has ended while the host put them in.
  const [{ token, payload }] = (await words()) as [Line<SkuApplyRequest>];
  // This failure leaves open whether the words were put in. `takeSkuResult` therefore clears
  // `asked` but keeps the text in `left`, and a new request for it follows.
  const result = { state: 'failed', error: SIDECAR_ENDED };
  await send({ action: 'v2_provider_result', token, request_id: payload.request_id, result });
  // `words` returns all requests since the start, so the one that failed is skipped here, and the
  // first two further down.
  const [, first] = (await words(2)) as [Line<SkuApplyRequest>, Line<SkuApplyRequest>];
  await putIn(first, send);
  // The first commit has ended the request. If it could be used again, the words would stand twice
  // in front of each text.
  await assert.rejects(putIn(first, send), /已结束/);
  const [second] = (await words(3)).slice(2) as [Line<SkuApplyRequest>];
  await putIn(second, send);
  assert.notEqual(first.payload.candidate.prefix, second.payload.candidate.prefix);
  // "羽绒" must not turn up: its field, "填充物", doesn't match `OF_WHOLE`, so `wordsFor` drops that
  // fact.
  for (const { payload } of [first, second]) assert.match(payload.candidate.prefix ?? '', /^(?:纯棉|柔软)$/);
  const { prefix: one } = first.payload.candidate;
  const { prefix: other } = second.payload.candidate;
  assert.deepEqual(await texts(), [
    [`${one}灰色`, `${other}带挂绳`],
    [`${one}蓝色`, `${other}不带绳`],
  ]);
  // The link is complete once `askForWords` finds nothing left to ask for, which can be after the
  // commit has returned.
  await until(async () => (await state(plan_id)).sku.links['link-1']?.status.status === 'completed');
});

test('texts that no word may be added to stay as they are, and the link is complete without', async t => {
  for (const text of ['补差价 5元', '灰色\u200B']) {
    const form = { skus: skus(['蓝色'], [text]) };
    const { state, plan_id } = await withRound(t, { components: ['sku'], form });
    const { status, rows } = (await state(plan_id)).sku.links['link-1'] ?? {};
    // No `until` is needed: when `wordsFor` finds nothing, `askForWords` takes the text off `left`
    // and goes on in the same call, without a request to the host.
    assert.deepEqual([status?.status, rows?.[1]?.value1], ['completed', text]);
  }
});

test('words never replace what a person has begun to change', async t => {
  const { act, send, words, state, plan_id, link } = await withRound(t, { components: ['sku'] });
  const [line] = (await words()) as [Line<SkuApplyRequest>];
  const { job } = (await act('v2_sku_shared', { ...link, operation: 'get' })) as LinkState;
  const { revision, preparation_revision } = job;
  // Reports that a person is editing the first text, while the request for words around that same
  // text is still open.
  await send({
    action: 'v2_sku_shared',
    ...link,
    operation: 'draft_changed',
    revision,
    preparation_revision,
    change: { kind: 'candidate_edit', dimension: 'value1' },
    editor_state: {},
  });
  await assert.rejects(putIn(line, send), { message: COLUMN_TOUCHED });
  const { token, payload } = line;
  const result = { state: 'failed', error: COLUMN_TOUCHED };
  await send({ action: 'v2_provider_result', token, request_id: payload.request_id, result });
  const { status, failures } = (await state(plan_id)).sku.links['link-1'] ?? {};
  // `takeSkuResult` doesn't count this error among the failures, so `statusAfter` gives
  // "completed" although no words were put in.
  assert.deepEqual([status?.status, failures], ['completed', []]);

  // What the person has worked out waits until it is adopted.
  const change = (text: string) => {
    const form = { ...job.form, skus: job.form.skus?.map(sku => ({ ...sku, value1: text + sku.value1 })) };
    return { kind: 'replace', form, preparation: job.preparation };
  };
  // Without a bridge token and request id, this is a person's own commit and answers no request.
  const commit = (revision: number, text: string): Promise<LinkState> =>
    send({
      action: 'v2_sku_shared',
      ...link,
      operation: 'shared_commit',
      revision,
      preparation_revision: revision,
      _trusted_shared_result: change(text),
    });
  // 30 characters before "红" make 31. The refused commit leaves the revision as it was, so the
  // next one can use the same number.
  await assert.rejects(commit(revision, '长'.repeat(30)), /超出用户暂定30字/);
  const { job: changed, state: shown } = await commit(revision, '亮');
  // The commit before has raised the revision, so the old number no longer fits.
  await assert.rejects(commit(revision, '暗'), /版本冲突/);
  const rows = (state: typeof shown) => state.sku.links['link-1']?.rows.map(({ value1 }) => value1);
  assert.deepEqual(rows(shown), ['红', '蓝']);
  const shownRevisions = { revision: changed.revision, preparation_revision: changed.preparation_revision };
  // Takes the revisions that the commit returned, since those read at the beginning are out of
  // date by now.
  await act('v2_sku_shared', { ...link, operation: 'save_and_adopt', ...shownRevisions });
  assert.deepEqual(rows(await state(plan_id)), ['亮红', '亮蓝']);
});
