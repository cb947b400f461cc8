/*
 * Drives rounds from outside by sending actions by name, then checks the answers, the refusals and
 * the image orders that follow. Tests about the time before a round begin with a product from
 * withProduct, and create the round themselves where they need one; the others get a round from
 * withRound. The order of calls within a test matters: a digest is read before it is confirmed,
 * and an image is ordered before it is delivered. State carries over from step to step, so an
 * early refusal also has to leave the later steps working.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RoundSource } from '../../contract/rounds/source.ts';
import { STORES, sku } from '../drafts/test-draft.ts';
import { type ImageLine, withProduct, withRound } from './test-round.ts';

test('a round needs a whole product and one to five stores, and a key makes only one', async t => {
  const { act, parent_record_id } = await withProduct(t);
  const request = { parent_record_id, store_record_ids: STORES, link_count: 2, request_key: 'once' };
  // Each entry spoils one field of a request that is otherwise good, so the message tells which
  // check refused it. Six stores are one more than allowed, and eleven links likewise.
  const refused: [Partial<typeof request>, RegExp][] = [
    [{ store_record_ids: ['a', 'b', 'c', 'd', 'e', 'f'] }, /1至5个不重复店铺/],
    [{ store_record_ids: ['a', 'a'] }, /1至5个不重复店铺/],
    [{ link_count: 11 }, /1 到 10 个链接/],
    [{ parent_record_id: 'gone' }, /记录不存在/],
  ];
  // These attempts use the same request_key as the good request below. If a refused one were kept
  // under that key, the good one would count as changed content and be refused too.
  for (const [change, message] of refused)
    await assert.rejects(act('v2_create', { ...request, ...change }), { message });
  const { plan_id } = await act('v2_create', request);
  // The same key with the same content answers with the round that exists, so a request sent twice
  // makes no second round.
  assert.equal((await act('v2_create', request)).plan_id, plan_id);
  // Three links instead of two under a used key is a different request. It is refused, not
  // answered with the old round.
  await assert.rejects(act('v2_create', { ...request, link_count: 3 }), /内容已变化/);
  const { rounds } = await act('v2_round_list', { parent_record_id });
  assert.deepEqual(
    rounds.map(({ plan_id, link_count, stores }: (typeof rounds)[number]) => [plan_id, link_count, stores]),
    [[plan_id, 2, STORES]],
  );
});

test('the seller adopts the selling points once, and again when the product has changed', async t => {
  // The colour isn't true of the blue one. The others are true, and would be paid for on images that sell nothing.
  const attributes = [
    { name: '特点', value: '免打孔安装；红色烤漆' },
    { name: '厂址', value: '金华市永康经济开发区' },
    { name: '是否现货', value: '是' },
    { name: '适用人群', value: '通用' },
    { name: '款式', value: '壁挂' },
  ];
  const { act, orders, parent_record_id } = await withProduct(t, { attributes });
  const product = { parent_record_id, store_record_ids: STORES };
  const source: RoundSource = await act('v2_source', product);
  // Of the five attributes, only the first half of the first one is left as a selling point.
  const { blockers, confirmation_required, selling_points, source_digest } = source;
  assert.deepEqual([blockers, confirmation_required, selling_points], [[], true, ['免打孔安装']]);
  // The digest goes along with the points, which ties the seller's consent to the product data
  // they have read.
  const confirm = (digest: string) =>
    act('v2_source_confirm', { ...product, source_digest: digest, selling_points: ['免打孔安装'] });
  await assert.rejects(confirm('outdated'), /资料有改动/);
  await confirm(source_digest);
  assert.equal((await act('v2_source', product)).confirmation_required, false);

  const { plan_id } = await act('v2_create', { ...product, link_count: 1, request_key: 'k' });
  await act('v2_image', { plan_id, link_id: 'link-1', slot_id: 'image-3', operation: 'redraw' });
  const [{ payload }] = (await orders()) as [ImageLine];
  // The adopted point has to reach the image order itself, as the one line of text the prompt
  // allows.
  assert.match(payload.prompt, /只写这一行字：“免打孔安装”/);
});

test('before a round begins, the seller reads for what each store will sell', async t => {
  const [ours, other] = STORES as [string, string];
  const { act, parent_record_id } = await withProduct(t, {
    skus: [sku('红'), sku('蓝', { price: null })],
    store_overrides: { [ours]: { 蓝: { price: 21 } }, [other]: { 红: { price: 25.5 }, 蓝: { price: 21 } } },
  });
  // With both stores, the red SKU costs 19.9 in the first, which has no price of its own for it,
  // and 25.5 in the second. The blue one costs 21 in both, so a single offer covers them. The
  // third case has no overrides: blue stays without a price, and that blocks the round.
  const cases: [stores: string[], prices: (number | null)[][], blockers: string[]][] = [
    [[ours, other], [[19.9, 25.5], [21]], []],
    [[other], [[25.5], [21]], []],
    [['recstore03'], [[19.9], [null]], ['价格']],
  ];
  for (const [store_record_ids, prices, blockers] of cases) {
    const source: RoundSource = await act('v2_source', { parent_record_id, store_record_ids });
    const read = source.skus.map(({ offers = [] }) => offers.map(({ price }) => price));
    assert.deepEqual([read, source.blockers], [prices, blockers]);
  }
});

test('a copy begins with what the earlier round has, and without what it still waits for', async t => {
  const { act, orders, furtherOrders, deliver, state, plan_id, parent_record_id } = await withRound(t, {
    components: ['title', 'images'],
  });
  // Three images are on order. The first is delivered before the copy is made, the other two only
  // afterwards.
  const [line, ...open] = (await orders(3)) as [ImageLine, ...ImageLine[]];
  await deliver(line);
  await orders();
  // No seller is offered a copy now: they would pay again for what still comes.
  assert.equal((await act('v2_round_list', { parent_record_id })).rounds[0].copyable, false);
  const request = { source_plan_id: plan_id, request_key: 'copy' };
  const { plan_id: copy, state: copied } = await act('v2_clone_editable', request);
  assert.notEqual(copy, plan_id);
  // These results were ordered by the earlier round, so they must arrive there and not in the
  // copy.
  for (const other of open) await deliver(other);
  await orders(2);
  // The copy hasn't ordered the two open images again by itself.
  assert.deepEqual(await furtherOrders(), []);
  const versions = (shown: typeof copied) =>
    shown.images.links['link-1'].slots.map((slot: { versions: unknown[] }) => slot.versions.length);
  // The copy keeps the one image that was there when it was made, while the earlier round ends
  // with all three.
  assert.deepEqual(versions(await state(copy)).slice(0, 3), [1, 0, 0]);
  assert.deepEqual(versions(await state(plan_id)).slice(0, 3), [1, 1, 1]);
  const title = (shown: typeof copied) => shown.title.links['link-1'].current_title;
  assert.equal(title(copied), title(await state(plan_id)));
  assert.equal(copied.title.links['link-1'].status.status, 'completed');
});

test('what no page can ask for is refused, and changes nothing', async t => {
  const { send, state, plan_id, link, slot } = await withRound(t);
  const before = await state(plan_id);
  // The first name is one that plain objects inherit, so looking an action up in an object must
  // not take it for a known one.
  const requests: object[] = [
    { action: 'constructor' },
    { action: 'v2_generate', plan_id, components: ['video'] },
    { action: 'v2_generate', ...link, component: 'video', retry: true },
    { action: 'v2_title', ...link, operation: 'x' },
    { action: 'v2_image', ...slot, operation: 'x' },
    // For all links at once, this would be paid for each.
    { action: 'v2_image', plan_id, slot_id: 'image-1', operation: 'redraw' },
    { action: 'v2_image', ...slot, slot_id: 'image-11', operation: 'redraw' },
    { action: 'v2_image', ...slot, operation: 'query_origin' },
    { action: 'v2_manual_changes', ...link, component: 'title', operation: 'x' },
    { action: 'v2_manual_changes', ...slot, component: 'images', operation: 'discard' },
    // New SKU texts are adopted elsewhere. Here it would be the title.
    { action: 'v2_manual_changes', ...link, component: 'sku', operation: 'save_and_adopt' },
    { action: 'v2_sku', ...link, operation: 'x' },
    {
      action: 'v2_create',
      parent_record_id: 'gone',
      store_record_ids: ['a'],
      link_count: 1,
      request_key: 'k',
    },
    { action: 'v2_sku_shared', ...link, operation: 'x' },
    { action: 'v2_state', plan_id: 'gone' },
  ];
  // A failure with the code 'internal' doesn't count as a refusal. The last argument shows which
  // request broke the rule.
  for (const request of requests)
    await assert.rejects(send(request), ({ code }) => code !== 'internal', JSON.stringify(request));
  assert.deepEqual(await state(plan_id), before);
});
