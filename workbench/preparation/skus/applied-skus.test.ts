/*
 * Takes SKUs from a source table through removal, return, hand-made binding, repricing and
 * delivery, and checks what stays theirs: identity, texts, code, price and stock. Each test opens
 * a product of its own with openWithTable and works with the helpers it returns. Most start with
 * apply, which fills the draft from the table, and then change it either with save, the seller's
 * way, or with fill, which stands for changes made elsewhere. The order of these steps is what is
 * tested, so moving one usually changes the case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import type { SkuCopyPreview } from '../../../contract/skus/texts.ts';
import { TEST_MAPPING, testTable } from '../../../skus/tables/test-table.ts';
import type { ProposedTitles } from '../orders/ordered-title.ts';
import { drawImages, openWithTable } from '../orders/test-order.ts';
import type { ProductView } from '../test-opened-product.ts';

/**
 * A view without a form counts as one without SKUs. The casts to a pair of SKUs further down check
 * nothing at run time, so a missing SKU would show only when it is used.
 */
const skusOf = ({ form }: ProductView) => form?.skus ?? [];

test('a SKU that the seller has removed stops nothing, whatever its source says', async t => {
  const { act, read, preview, apply, produce } = await openWithTable(t, testTable([{}, { stock: '缺货' }]));
  await assert.rejects(apply(), /来源库存格式错误：S2/);
  // The refused apply left S2 out of the draft, so its row is taken from the preview. The flag
  // draft_added says that the draft never held it; a removal of an unknown row without that flag
  // is refused.
  const removed_skus = [{ ...(await preview()).rows[1], draft_added: true }];
  await act('save', { data: { removed_skus }, form: (await read()).form });
  await apply();
  const made = await produce();
  assert.deepEqual(
    made.map(sku => sku.source_sku_code),
    ['S1'],
  );
});

test('two SKUs to which the source gives the same texts are not delivered', async t => {
  const { fill, apply, confirm, act } = await openWithTable(t);
  const { form, preparation } = await apply();
  // Both levels now read the same column, in which the two rows agree. The mapping is changed in
  // the matrix and in the workflow, and the draft's texts with it, so that the draft doesn't
  // differ from its source.
  const mapping = { ...TEST_MAPPING, value2: TEST_MAPPING.value1 };
  const matrix = { ...preparation.matrix, mapping };
  const skus = form?.skus?.map(sku => ({ ...sku, value2: sku.value1 }));
  await fill({ skus }, { matrix, workflow: { ...preparation.workflow, mapping } } as PreparationRecord);
  await assert.rejects(act('confirm'), /规格组合重复/);
  // This helper gets past the confirmation that was refused just before, so sku_produce has to
  // find the duplicate by itself.
  await confirm();
  await assert.rejects(act('sku_produce'), /S1、S2的两级规格完全相同/);
});

test('when a source is applied again, SKUs stay what the seller has made of them', async t => {
  const { save, apply } = await openWithTable(t);
  const [first, second] = skusOf(await apply()) as [DraftSku, DraftSku];
  const { value1, value2, source_sku_code } = second;
  await save({
    skus: [
      { ...first, source_quantity: 2, source_unit: '箱' },
      { ...emptySku('bound'), value1, value2, source_sku_code, stock: 7 },
      { ...emptySku('own'), value1: '礼盒' },
    ],
  });
  // The bound row keeps its id and its stock of 7, although the source would give 5000. The first
  // keeps the unit that the seller entered.
  const applied = await apply();
  assert.deepEqual(
    skusOf(applied).map(({ id, stock, source_unit }) => [id, stock, source_unit]),
    [
      [first.id, 5000, '箱'],
      ['bound', 7, undefined],
    ],
  );
  // One that came from no source can't come from it again.
  const { deleted_skus } = applied.preparation;
  assert.deepEqual(
    deleted_skus?.map(({ row }) => row.id),
    [second.id, 'own'],
  );
});

test('SKUs are delivered with everything that belongs to their price, also when one has lost its code', async t => {
  const { fill, apply, produce, pricing } = await openWithTable(t);
  const applied = skusOf(await apply());
  // Everything here contradicts the source: the delivery has to bring back the code from the first
  // apply, the cost of 12.5 and the price of 31, and clear the error.
  const outdated = { code: '', cost: 1, pricing_errors: ['成本缺失'] };
  await fill({ skus: applied.map(sku => ({ ...sku, ...outdated })) });
  const [made] = await produce();
  const { code } = applied[0] ?? {};
  assert.deepEqual([made?.code, made?.price, made?.cost, made?.pricing_errors], [code, 31, 12.5, []]);

  await fill({}, { pricing: { ...pricing, mode: 'cost_plus', fee: 1 } });
  await apply();
  assert.equal((await produce())[0]?.price, 27);
});

test('what the listing builder’s page has done to SKUs with a source is named before and when they are ordered', async t => {
  const { read, fill, act, apply, confirm, pricing } = await openWithTable(t);
  const [first, second] = skusOf(await apply()) as [DraftSku, DraftSku];
  // One SKU departs from its source, one still agrees with it, and one has none. Only the first
  // and the last may be named.
  await fill({ skus: [{ ...first, value2: '10个装' }, second, { ...emptySku('new'), value1: '礼盒' }] });
  const faults = [/^S1：售卖规格与来源不一致/, /^SKU“礼盒”：先绑定真实来源SKU/];
  const found = (await read()).preparation.issues?.filter(({ field }) => field === 'pricing');
  // The count is compared first, since the loop below would overlook a further issue, such as one
  // about the second SKU.
  assert.equal(found?.length, faults.length);
  for (const [index, fault] of faults.entries()) assert.match(found[index]?.message ?? '', fault);
  await confirm();
  // The refusal has to consist of the very messages that the view showed before, in the same
  // order.
  await assert.rejects(act('request', { module: 'images' }), {
    message: found.map(({ message }) => message).join('；'),
  });

  // With another pricing rule, only the prices are in question.
  await fill({}, { pricing: { ...pricing, mode: 'cost_plus', fee: 1 } });
  await confirm();
  await assert.rejects(act('sku_produce'), /仍有缺项：S1：售卖规格与来源不一致.*；SKU“礼盒”：先绑定/);
});

test('a SKU that is removed and comes back changes nothing in what was made from the product', async t => {
  const { act, apply, save, sent } = await openWithTable(t);
  const [first, second] = skusOf(await apply()) as [DraftSku, DraftSku];
  const propose = async () => {
    await act('confirm');
    return (await act<ProposedTitles>('titles')).titles;
  };
  const titles = await propose();
  await save({ skus: [second] });
  await act('save', { restore_sku_id: first.id });
  // The SKUs also change places here, so the titles must not depend on the order of the rows.
  await save({ skus: [second, first] });
  assert.deepEqual(await propose(), titles);
  // Equal titles alone could come from a second request with the same answer. The count shows that
  // there was just one.
  assert.equal(sent('builder.sop_titles'), 1);
});

test('no producer can name another price than that of the source', async t => {
  const { apply, claim, hand } = await openWithTable(t);
  const [first, second] = skusOf(await apply());
  const order = await claim('skus');
  // Each delivery changes a single field, so that a check of the price alone wouldn't be enough: a
  // wrong cost or freight is refused even beside the right price.
  for (const change of [{ price: 30.99 }, { cost: 12 }, { freight: 0 }])
    await assert.rejects(hand(order, { skus: [{ ...first, ...change }, second] }), /来源成本或快递费不一致/);
  // The same order is still open after three refusals and takes the unchanged SKUs.
  await hand(order, { skus: [first, second] });
});

test('a SKU that comes back keeps its advertising words and its price', async t => {
  const { act, save, apply } = await openWithTable(t);
  const [first, second] = skusOf(await apply());
  async function advertise(prefix: string) {
    const rule = { dimension: 'value1', prefix, suffix: '', conditions: '' };
    // The preview returns a token, and applying the words needs that token instead of the rules.
    const { token } = await act<SkuCopyPreview>('sku_copy_preview', { rules: [rule] });
    return skusOf(await act('sku_copy_apply', { token }));
  }
  // The first SKU is removed after it got its words, so the row that is kept for it says “精选白色”,
  // not “白色”.
  const { preparation } = await save({ skus: (await advertise('精选')).slice(1) });
  assert.ok(!preparation.facts?.some(({ field }) => field === 'SKU组合 S1'));
  // These words reach only the SKU that is still in the draft. The one that is away must come back
  // with “精选”, not with “热卖”.
  await advertise('热卖');
  const [restored] = skusOf(await act('save', { restore_sku_id: first?.id }));
  assert.deepEqual([restored?.value1, restored?.price, restored?.pricing_errors], ['精选白色', 31, []]);

  // A source that is applied again brings its own texts, also for those that are away.
  await save({ skus: [] });
  // Only the second SKU returns before the source is applied, so the first is away while its texts
  // are renewed.
  await act('save', { restore_sku_id: second?.id });
  await apply();
  const [own] = skusOf(await act('save', { restore_sku_id: first?.id }));
  assert.deepEqual([own?.value1, own?.price], ['白色', 31]);
});

test('a SKU that was bound to a source by hand doesn’t come back with it', async t => {
  const { save, apply } = await openWithTable(t);
  const [first, second] = skusOf(await apply()) as [DraftSku, DraftSku];
  const { value1, value2, source_sku_code } = second;
  // The bound row takes the place of the second SKU, so after the next save two rows for the same
  // source code have been removed. Applying the source must bring back neither of them, nor make a
  // new one.
  await save({ skus: [first, { ...emptySku('bound'), value1, value2, source_sku_code }] });
  await save({ skus: [first] });
  assert.deepEqual(
    skusOf(await apply()).map(({ id }) => id),
    [first.id],
  );
});

test('a SKU that was removed on the listing builder’s page stays away, and can come back', async t => {
  const { act, claim, read, fill, save, apply } = await openWithTable(t);
  const [first, second] = skusOf(await apply()) as [DraftSku, DraftSku];
  const sourced = ({ preparation }: ProductView) =>
    preparation.facts?.filter(({ matrix }) => matrix).map(({ field }) => field);
  // The SKU disappears from the draft without a save, so nothing has recorded the removal yet. The
  // claim that follows must notice it all the same and hand out the facts of one SKU only.
  await fill({ skus: [second] });
  const title = await claim('title');
  assert.deepEqual(title.input.facts?.filter(({ matrix }) => matrix).length, 1);
  assert.deepEqual(sourced(await save({ description: '新说明' })), ['SKU组合 S2']);
  assert.equal(skusOf(await apply()).length, 1);
  // Neither the save nor the new apply withdraws the title order that was claimed before them.
  assert.equal((await read()).preparation.requests?.[title.id]?.state, 'claimed');
  const restored = await act('save', { restore_sku_id: first.id });
  assert.deepEqual(sourced(restored)?.toSorted(), ['SKU组合 S1', 'SKU组合 S2']);
});

test('advertising words keep the prices of their SKUs when the program ends before they are recorded', async t => {
  const { act, apply, read, restart, script } = await openWithTable(t);
  await apply();
  const rules = [{ dimension: 'value1', prefix: '精选', suffix: '', conditions: '' }];
  const { token } = await act<SkuCopyPreview>('sku_copy_preview', { rules });
  // The draft gets the new texts, but the action doesn't learn of it. That is the moment between
  // the change and its record.
  script({ rules: [{ type: 'builder.save', do: 'lose' }] });
  // The outcome of this call doesn't matter, and the empty catch keeps a late rejection from
  // failing the test.
  act('sku_copy_apply', { token }).catch(() => {});
  // Waits until the new text can be read in the draft. A restart before that would test an action
  // that had changed nothing.
  while (skusOf(await read())[0]?.value1 !== '精选白色') await pause(5);
  await restart();
  script({});
  await act('confirm');
  // There is no assertion: the test passes when neither the confirmation nor the order is refused.
  await act('request', { module: 'images' });
});

test('a new price takes the place of those that single stores had, but their stock stays', async t => {
  const { save, apply, pricing, produce, act, read } = await openWithTable(t);
  const [first, second] = skusOf(await apply()) as [DraftSku, DraftSku];
  const offers = { [first.id]: { price: 30, stock: 7 }, [second.id]: { price: 29 } };
  await save({ store_overrides: { recstore01: offers } });
  await produce();
  await save({ skus: [second] });
  await act('save', { restore_sku_id: first.id });
  // Removal and return leave the store's own price and stock as they were, since the pricing rule
  // is still the same.
  assert.deepEqual((await read()).form?.store_overrides, { recstore01: offers });

  // The price of 90 is sent together with the new multiplier. It is a decision made with the new
  // rule, so it stays, while the older 30 goes.
  const dearer = { ...offers, [second.id]: { price: 90 } };
  await save({ store_overrides: { recstore01: dearer } }, { pricing: { ...pricing, multiplier: '6' } });
  const kept = { [first.id]: { stock: 7 }, [second.id]: { price: 90 } };
  assert.deepEqual((await read()).form?.store_overrides, { recstore01: kept });

  await act('save', { data: { pricing: { ...pricing, mode: 'cost_plus', fee: 1 } } });
  await produce();
  // The next rule comes without new store prices, so the 90 goes too. The second SKU has nothing
  // else of its own, and its entry disappears; the first keeps its stock of 7.
  assert.deepEqual((await read()).form?.store_overrides, { recstore01: { [first.id]: { stock: 7 } } });
});

test('SKUs that another SPU has replaced come back as they were, and titles are not bought again', async t => {
  // S1 and S2 belong to the SPU that apply takes by default, and S3 to P2.
  const table = testTable([{}, {}, { spu: 'P2' }], [{}, {}]);
  const { act, save, apply, claim, hand, sent } = await openWithTable(t, table);
  const [first, second] = skusOf(await apply()) as [DraftSku, DraftSku];
  const { value1, value2, source_sku_code } = second;
  // The second SKU is replaced by a row that is bound to it, and that row by another one.
  await save({ skus: [first, { ...emptySku('bound'), value1, value2, source_sku_code }] });
  await save({ skus: [first, { ...emptySku('last'), value1, value2, source_sku_code, stock: 9 }] });
  const order = await claim('images');
  await hand(order, { assets: await drawImages(order, [first.id, 'last']) });
  await act('confirm');
  const proposed = await act<ProposedTitles>('titles');

  // Only the presence of an image is compared, along with the id and the stock.
  const seen = (view: ProductView) => skusOf(view).map(({ id, stock, image }) => [id, stock, image !== '']);
  assert.deepEqual(
    skusOf(await apply('P2')).map(sku => sku.source_sku_code),
    ['S3'],
  );
  // Three rows have stood for S2 by now: the original, “bound” and “last”. The latest one returns,
  // with its stock of 9 and the image drawn for it.
  assert.deepEqual(seen(await apply()), [
    [first.id, 5000, true],
    ['last', 9, true],
  ]);
  await act('confirm');
  assert.deepEqual((await act<ProposedTitles>('titles')).titles, proposed.titles);
  assert.equal(sent('builder.sop_titles'), 1);
});

test('a row that the seller binds to another SKU belongs to that one, with its price', async t => {
  const { save, apply, produce } = await openWithTable(t, testTable([{}, { cost_display_yuan: 20 }]));
  const [first, second] = skusOf(await apply()) as [DraftSku, DraftSku];
  const { value1, value2, source_sku_code } = second;
  // The first row takes over the texts and the code of S2 and keeps its own id, while the row that
  // had been S2 is removed.
  await save({ skus: [{ ...first, value1, value2, source_sku_code, stock: 7 }] });
  assert.deepEqual(
    (await produce()).map(({ id, price }) => [id, price]),
    [[first.id, 46]],
  );
  // S1 has no row any more, so the source supplies one with its stock of 5000. S2 stays with the
  // row that was bound to it, which still has 7.
  assert.deepEqual(
    skusOf(await apply()).map(sku => [sku.source_sku_code, sku.stock]),
    [
      ['S1', 5000],
      ['S2', 7],
    ],
  );
});

test('a SKU that comes back gets another code when its own has been given away', async t => {
  const table = testTable([{}, {}, { spu: 'P2' }], [{}, {}]);
  const { act, read, save, apply } = await openWithTable(t, table);
  const [first, second] = skusOf(await apply()) as [DraftSku, DraftSku];
  await save({ skus: [second] });
  // The code of the first SKU is free while it is away, and the SKU of P2 takes it.
  assert.equal(skusOf(await apply('P2'))[0]?.code, first.code);
  const { workflow } = (await read()).preparation;
  // P1 is chosen but not applied. The SKU may come back now, and the one from P2 that holds its
  // code is still in the list.
  await act('save', { data: { workflow: { ...workflow, spu_codes: ['P1'] } } });
  const codes = skusOf(await act('save', { restore_sku_id: first.id })).map(({ code }) => code);
  // The SKU in the list keeps the code. The one that returns to the first place starts without
  // any, so no code occurs twice.
  assert.deepEqual(codes, ['', first.code]);
});

test('a row that is bound by hand may take the code of a SKU that comes back later', async t => {
  const table = testTable([{}, { spu: 'P2' }], [{}, {}]);
  const { fill, save, apply } = await openWithTable(t, table);
  await apply();
  const [other] = skusOf(await apply('P2')) as [DraftSku];
  const { value1, value2, source_sku_code } = other;
  // The bound row has no code of its own and S1 is away, so the code of S1 can be given to it.
  await fill({ skus: [{ ...emptySku('bound'), value1, value2, source_sku_code }] });
  await save({});
  // Both SPUs are applied together, which puts S1 and the bound row into one list. A code given
  // twice would show here.
  const [first, bound] = skusOf(await apply('P1', 'P2'));
  assert.notEqual(first?.code, bound?.code);
});

test('a SKU of another SPU comes back only when the seller has chosen that SPU', async t => {
  const { act, fill, pricing, save, apply, read } = await openWithTable(
    t,
    testTable([{}, { spu: 'P2' }], [{}, {}]),
  );
  await apply();
  await apply('P2');
  const [first] = skusOf(await apply());
  await save({ skus: [] });
  await apply('P2');
  const restore = () => act('save', { restore_sku_id: first?.id });
  // The SPU is checked whatever the pricing mode. Each refusal has to leave the removed SKU where
  // it is, or the next round would fail with another message.
  for (const mode of ['direct', 'cost_plus', 'source_plus'] as const) {
    await fill({}, { pricing: { ...pricing, mode } });
    await assert.rejects(restore(), { message: '没有恢复：这个SKU属于SPU“P1”，请先在来源中选择它' });
  }
  const { workflow } = (await read()).preparation;
  // Choosing the SPU is enough for the return; its source needn't be applied first.
  await act('save', { data: { workflow: { ...workflow, spu_codes: ['P1'] } } });
  await restore();
  // The apply keeps the SKU with its old id, makes no second row for it and takes out the one from
  // P2.
  assert.deepEqual(
    skusOf(await apply()).map(({ id }) => id),
    [first?.id],
  );
});
