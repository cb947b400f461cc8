/*
 * Tests saving a product through its `save` action, from the client's form and data to the stored
 * draft and record. The helpers open a product either with typed SKUs and direct prices or with
 * two SKUs from a source table. The tests then save, read the product again and compare prices,
 * facts, stocks and options. Several also break something on purpose, such as a file, an answer or
 * a check, to see what remains stored. Within a test the steps build on each other, so their order
 * matters.
 */
import assert from 'node:assert/strict';
import { mkdirSync, renameSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Payload } from '../../../contract/commands/index.ts';
import { DRAFT_IMAGES, type DraftSku } from '../../../contract/listings/drafts.ts';
import { emptySku } from '../../../contract/skus/new-sku.ts';
import { PIXEL } from '../../../host/sop-api/test-service.ts';
import { openOrders, openWithTable } from '../orders/test-order.ts';
import type { ProductView } from '../test-opened-product.ts';

/** A product with these SKUs. Their prices are the seller's own. */
async function openFilled(t: TestContext, skus: Partial<DraftSku>[]) {
  // The IDs count up from `s1`, and the fields given by a test replace the defaults, including the
  // price of 9.9.
  const product = await openOrders(t);
  const rows = skus.map((sku, index) => ({ ...emptySku(`s${index + 1}`), price: 9.9, ...sku }));
  await product.fill({ skus: rows }, { pricing: { mode: 'direct' } });
  return product;
}

/** A product whose two SKUs come from a source table. */
async function openSourced(t: TestContext) {
  // The SKUs are those that applying the table put into the form, so their source codes and prices
  // are real results and not typed in.
  const product = await openWithTable(t);
  const { form, preparation } = await product.apply();
  return { ...product, workflow: preparation.workflow, skus: form?.skus ?? [] };
}

const prices = ({ form }: ProductView) => form?.skus?.map(({ price }) => price);
const errors = ({ form }: ProductView) => form?.skus?.map(sku => sku.pricing_errors);

test('with a source table, no price comes from the page', async t => {
  // The table gives 31 at a multiplier of 2, which is 15.5 for each unit of it. A multiplier of 3
  // therefore gives 46.5.
  const { act, save, skus, workflow, read, store } = await openSourced(t);
  assert.deepEqual(prices(await read()), [31, 31]);
  const cheap = skus.map(sku => ({ ...sku, price: 0.01 }));
  assert.deepEqual(prices(await save({ skus: cheap })), [31, 31]);
  const pricing = { mode: 'source_plus', multiplier: 3 };
  // The flag is set directly in the record, to show that saving with a pricing rule clears it.
  await store({ source_refresh: { needs_pricing_review: true } as never });
  const dearer = await save({ skus: cheap }, { pricing });
  assert.deepEqual(prices(dearer), [46.5, 46.5]);
  assert.equal(dearer.preparation.source_refresh?.needs_pricing_review, false);
  // No form is sent here, and yet the prices of the draft follow the new multiplier.
  const cheaper = await act('save', { data: { pricing: { mode: 'source_plus', multiplier: 2 } } });
  assert.deepEqual(prices(cheaper), [31, 31]);
  // Back to 3, so that 46.5 below shows prices that were kept.
  await save({}, { pricing });

  // The workflow names another freight column, but the prices of the two bound SKUs must stay. The
  // added SKU has no source, so it gets no price at all instead of the 0.01 from the page.
  const other = { ...workflow, mapping: { ...workflow?.mapping, freight_field: 'spu_code' } };
  const added = { ...emptySku('new'), price: 0.01 };
  const waiting = await save({ skus: [...cheap, added] }, { workflow: other });
  assert.deepEqual(prices(waiting), [46.5, 46.5, null]);
  assert.deepEqual(errors(waiting)?.at(2), ['先绑定并审核来源SKU']);
});

// This product has no source table, so the price is null even with a usable multiplier.
test('prices from a source need a source and a usable multiplier', async t => {
  const { save } = await openFilled(t, [{}]);
  for (const [multiplier, usable] of Object.entries({
    '1.5': true,
    '0.0': false,
    '1.0000001': false,
    '': false,
  })) {
    // `confirmed` is sent as the opposite of what is expected. If the client's value were simply
    // stored, every case would fail.
    const saved = await save({}, { pricing: { mode: 'source_plus', multiplier, confirmed: !usable } });
    assert.equal(saved.preparation.pricing?.confirmed, usable, multiplier);
    assert.deepEqual(prices(saved), [null]);
  }
});

// The stored copy says that '1个装' was changed to '热卖1个装' for this SKU. This text and the original
// keep the price, while '热卖10个装' changes the quantity and is an error.
test('advertising words keep the price of a source, and other changes of its texts lose it', async t => {
  const { save, skus, store } = await openSourced(t);
  const [{ id, value1, value2 }] = skus as [DraftSku];
  const copied = { rules: [], suggested: [], applied: [{ id, value1, value2: '热卖1个装' }], at: '' };
  await store({ sku_copy: { ...copied, originals: { [id]: { id, value1, value2 } } } });
  // Saves the first SKU alone with another text and returns its errors as one flat list, which is
  // empty when the source still fits.
  const typed = async (text: string) => errors(await save({ skus: [{ ...skus[0], value2: text }] }))?.flat();
  assert.deepEqual(await typed('热卖1个装'), []);
  assert.match(String(await typed('热卖10个装')), /^售卖规格与来源不一致/);
  assert.deepEqual(await typed('1个装'), []);
  // Bound to the other source SKU and with that one's text, the row is in order again. The result
  // is a list of errors for each SKU, hence the nested empty list.
  const bound = { ...skus[0], source_sku_code: 'S2', value2: '2个装' };
  assert.deepEqual(errors(await save({ skus: [bound] })), [[]]);
});

test('a removed SKU comes back to its place with its facts, unless another one has taken it over', async t => {
  const { act, save, skus, fill } = await openSourced(t);
  const [first, second] = skus as [DraftSku, DraftSku];
  // Only facts from the table are compared, sorted by field, so their order in the record doesn't
  // matter.
  const factsOf = ({ preparation }: ProductView) =>
    preparation.facts
      ?.filter(({ matrix }) => matrix)
      .map(({ field }) => field)
      .toSorted();
  // What the page showed last. The stock of 7 is usable and must come back, while the price 'free'
  // isn't and must give way to a real one.
  const shown = { id: first.id, stock: 7, price: 'free' };
  // The facts stay with a SKU that takes its place.
  const replaced = await save({ skus: [{ ...first, id: 'new' }, second] });
  assert.deepEqual(factsOf(replaced), ['SKU组合 S1', 'SKU组合 S2']);
  // Saving the original SKUs removes `new` in turn, which is why it comes first among the excluded
  // IDs below.
  await save({ skus });
  // The client leaves out the fact of the removed SKU, so restoring must get it from the stored
  // removal.
  const facts = replaced.preparation.facts?.filter(({ field }) => field !== 'SKU组合 S1');
  const removed = await save({ skus: [second] }, { removed_skus: [shown], facts });
  assert.deepEqual(factsOf(removed), ['SKU组合 S2']);
  assert.deepEqual(removed.preparation.excluded_sku_ids, ['new', first.id]);

  const restore = (body: Payload = {}) => act('save', { restore_sku_id: first.id, ...body });
  // Three ways in which the remaining SKU can stand in the way: the same ID, the same values apart
  // from outer spaces, or the same source SKU.
  const taken: [changes: Partial<DraftSku>, message: RegExp][] = [
    [{ id: first.id }, /身份与当前行冲突/],
    [{ value2: ' 1个装 ' }, /规格组合与当前SKU重复/],
    [{ source_sku_code: 'S1' }, /已经在列表里/],
  ];
  for (const [changes, message] of taken) {
    await fill({ skus: [{ ...second, ...changes }] });
    await assert.rejects(restore(), { message });
  }
  // Undoes the last conflict, so that the next refusal can only come from the data sent along.
  await fill({ skus: [second] });
  await assert.rejects(restore({ data: {} }), /先保存/);
  // The SKU returns to the first place with the stock from the page and the price from the table.
  // The other keeps its stock of 5000.
  const restored = await restore();
  assert.deepEqual(
    restored.form?.skus?.map(({ id, price, stock }) => [id, price, stock]),
    [
      [first.id, 31, 7],
      [second.id, 31, 5000],
    ],
  );
  assert.deepEqual(factsOf(restored), ['SKU组合 S1', 'SKU组合 S2']);
  // Only the restored SKU leaves the lists. `new` stays in both, and restoring the first SKU a
  // second time is refused.
  const { excluded_sku_ids, deleted_skus } = restored.preparation;
  assert.deepEqual([excluded_sku_ids, deleted_skus?.map(({ row }) => row.id)], [['new'], ['new']]);
  await assert.rejects(restore(), { message: '已删除SKU不存在或已经恢复' });
});

test('a removed SKU comes back with its image, and without one that the draft has lost', async t => {
  const { act, save, fill, invoke, read, root, builder_id } = await openFilled(t, [{ value1: '红' }, {}]);
  const file = join(root, '红.png');
  writeFileSync(file, PIXEL);
  // Adding images needs the current revision, so it is read after the product has been filled.
  const { revision } = await read();
  const { assets } = await invoke('builder.add_images', { id: builder_id, revision, paths: [file] });
  const [asset] = assets;
  // Removes `s1` by saving only `s2`, then restores it. It had the first place, so its image is
  // read from there.
  const restored = async () => {
    await save({ skus: [emptySku('s2')] });
    const { form } = await act('save', { restore_sku_id: 's1' });
    return form?.skus?.[0]?.image;
  };
  await fill({ skus: [{ ...emptySku('s1'), value1: '红', image: asset?.id ?? '' }] });
  assert.equal(await restored(), asset?.id);
  // The draft's own copy of the image is overwritten, not the file that it was added from. The
  // second removal works, but the restore must fail.
  writeFileSync(join(root, DRAFT_IMAGES, builder_id, asset?.file ?? ''), 'damaged');
  await assert.rejects(restored(), { message: '恢复失败：原SKU图片无法读取，请先核对原图片' });
});

test('a removed SKU can come back, also when the product could not be stored after its draft', async t => {
  // This hook runs after the draft has been saved and before the answer is passed on. That is the
  // moment at which storing the product has to start failing.
  let whenSaved = () => {};
  const { act, fill, read, root } = await openOrders(t, invoke => async (type, payload) => {
    const answer = await invoke(type, payload as never);
    if (type === 'builder.save') whenSaved();
    return answer;
  });
  const skus = ['红', '蓝'].map(value1 => ({ ...emptySku(value1), value1 }));
  await fill({ skus }, { pricing: { mode: 'direct' } });
  // With a directory in the place of the journal, writing to it fails, and the error code depends
  // on the platform.
  const journal = join(root, 'runtime/sop-api/jobs.json.journal');
  whenSaved = () => {
    renameSync(journal, `${journal}.away`);
    mkdirSync(journal);
  };
  const { form } = await read();
  await assert.rejects(act('save', { form: { ...form, skus: skus.slice(1) } }), /EISDIR|EINVAL/);
  // The hook is switched off and the journal put back first, because restoring saves the draft
  // again.
  whenSaved = () => {};
  rmdirSync(journal);
  renameSync(`${journal}.away`, journal);
  // The draft has already lost the SKU, but the removal was stored before that, so the SKU returns
  // complete and in its old place.
  const restored = await act('save', { restore_sku_id: '红' });
  assert.deepEqual(restored.form?.skus, skus);
});

test('unusable data changes nothing', async t => {
  const { act, read, sent } = await openFilled(t, [{}]);
  const { form, preparation } = await read();
  const [sku] = form?.skus ?? [];
  // The count before the bad requests. It must be the same at the end, which shows that no draft
  // was saved in between.
  const saves = sent('builder.save');
  const fact = { id: 'f', field: '材质', value: '玻璃', source: '', status: 'pending' };
  // `JSON.parse` makes `__proto__` an own key, which an object literal wouldn't do. The workflow
  // with 5000 letters is too long because its JSON adds ten characters, which gives 5010.
  const data: [data: unknown, message: string][] = [
    [[], '准备资料格式错误'],
    [{ attachments: [] }, '不支持的准备字段'],
    [JSON.parse('{"__proto__":{}}'), '不支持的准备字段'],
    [{ name: ' ', source: '' }, '商品名称或来源不能同时为空'],
    [{ facts: [{ ...fact, value: 5 }] }, '事实字段格式错误'],
    [{ facts: Array(101).fill(fact) }, '每个商品最多 100 条商品事实，请先移除不需要的'],
    [{ workflow: { step: 5 } }, '准备步骤格式错误'],
    [{ workflow: { spu: 'x'.repeat(5000) } }, '准备步骤格式错误'],
    [{ direction_fields: { constructor: [] } }, '商品方向每项最多12条，每条最多500字'],
    [{ direction_fields: { scenes: Array(13).fill('家') } }, '商品方向每项最多12条，每条最多500字'],
    [{ pricing: null }, '缺少核对信息'],
    [{ removed_skus: [{ id: '' }] }, '待保存的删除记录格式错误'],
    [{ removed_skus: [{ id: 'unknown' }] }, '未保存追加SKU的删除记录无效'],
  ];
  // The limit is 100 SKUs, so 101 are refused. Sending one SKU twice gives the refusal for
  // repeated IDs.
  const skus: [skus: unknown, message: string][] = [
    [undefined, 'SKU列表格式错误，或超过100条'],
    [Array.from({ length: 101 }, (_, id) => emptySku(String(id))), 'SKU列表格式错误，或超过100条'],
    [[sku, sku], 'SKU没有保存，请重新打开这个商品，再试一次'],
    [[{ ...sku, id: '' }], 'SKU身份不能为空'],
    [[{ ...sku, stock: -1 }], '库存必须为非负整数'],
    [[{ ...sku, value1: {} }], 'form.skus的内容格式不正确'],
  ];
  // The form is valid here, so the refusal comes from the data alone. In the next loop it is the
  // other way round.
  for (const [data_, message] of data)
    await assert.rejects(act('save', { data: data_, form }), { message }, message);
  for (const [skus_, message] of skus)
    await assert.rejects(act('save', { form: { ...form, skus: skus_ } }), { message }, message);
  assert.deepEqual((await read()).preparation, preparation);
  assert.equal(sent('builder.save'), saves);
});

test('a SKU without a stock keeps the one it had, and a new one gets the usual stock', async t => {
  const { save, act } = await openFilled(t, [{ stock: 80 }, { stock: 80 }]);
  // Null and empty text count as no stock, but 0 is a stock. So `s1` keeps its 80, `s2` becomes 0
  // and the new SKU gets 5000.
  const stocks = { s1: null, s2: 0, new: '' };
  const skus = Object.entries(stocks).map(([id, stock]) => ({ ...emptySku(id), stock }));
  const { form, preparation } = await save({ skus });
  assert.deepEqual(
    form?.skus?.map(({ stock }) => stock),
    [80, 0, 5000],
  );
  // A SKU without any content isn't worth keeping.
  const { preparation: after } = await save({ skus: [skus[0]] });
  assert.deepEqual([preparation.deleted_skus, after.deleted_skus], [[], []]);

  // The draft never had this SKU, and `draft_added` is what makes its removal valid. With no old
  // place to return to, it is restored at the end.
  const removed_skus = [{ id: 'unsaved', value1: '红', draft_added: true }];
  await save({}, { removed_skus });
  const restored = await act('save', { restore_sku_id: 'unsaved' });
  assert.deepEqual(restored.form?.skus?.[1], { ...emptySku('unsaved'), value1: '红', draft_added: true });
});

test('a product is stored with its draft, also when an answer is lost or the title check fails', async t => {
  const { act, read, script } = await openFilled(t, [{}]);
  // The first rule saves the draft but loses the answer, and the second makes the later title
  // check fail. The error that reaches the client must be that of the title.
  const rules = [
    { type: 'builder.save', do: 'exit_after' },
    { type: 'builder.sop_title_validate', do: 'fail', message: '标题检查失败' },
  ];
  script({ rules });
  const { form, preparation } = await read();
  const title = '折叠收纳箱';
  const save = act('save', { form: { ...form, title }, data: { name: '收纳箱' } });
  await assert.rejects(save, { message: '标题检查失败' });
  // The title is in the draft and the name in the record although the action failed. The revision
  // has risen by exactly one, so the product was stored once.
  const { form: saved, preparation: stored } = await read();
  assert.deepEqual([saved?.title, stored.name], [title, '收纳箱']);
  assert.equal(stored.revision, Number(preparation.revision) + 1);

  // Without the scripted failures the save succeeds, and the stored result of the title rule is
  // false.
  script({});
  await act('save', { form: { ...saved, title: `${title}大号` } });
  const { copy_skills } = (await read()).preparation;
  assert.equal(copy_skills?.title?.adopted?.title_rule?.valid, false);
});

test('a check of store and category lapses with them, and only the program confirms or forgets', async t => {
  const { save, store } = await openFilled(t, [{}]);
  const manual = { mode: 'manual', verified: true, source: '后台', checked_at: '1', store_id: 'recstore01' };
  // Saves the form and options together and returns the options as stored, which may differ from
  // those sent.
  const stored = async (form: Payload, options: Payload) =>
    (await save(form, { options })).preparation.options;

  const first = await stored({ store_id: 'recstore01' }, manual);
  assert.equal(first?.verified, true);
  // A new title leaves the check valid, but the new category in the next step ends it.
  const same = await stored({ title: '收纳箱' }, { ...first });
  assert.equal(same?.verified, true);
  const lapsed = await stored({ category1: '家居日用' }, { ...same });
  assert.deepEqual([lapsed?.verified, lapsed?.error], [false, '店铺、类目或规格需重新核实']);
  await stored({}, { ...manual, checked_at: '2' });
  // The category changes again, but this time with a newer `checked_at`, so the check counts as
  // one made for the new category.
  const again = await stored({ category1: '餐饮用具' }, { ...manual, checked_at: '3' });
  assert.equal(again?.verified, true);

  // The program's own entry is put into the record directly. The client then sends null for it and
  // adds a receipt, and neither may have an effect.
  const oneclick_intake_pending = { request_id: 'oc-1' };
  await store({ options: { ...again, oneclick_intake_pending } as never });
  const kept = await stored({}, { ...again, oneclick_intake_pending: null, oneclick_intake_receipt: {} });
  assert.deepEqual(kept, { ...again, oneclick_intake_pending });
  // A client can't withdraw the check by sending another mode. In the next step the same mode
  // comes with image candidates, and only these are taken over.
  assert.deepEqual(await stored({}, { mode: 'operator', verified: false }), kept);
  const image_intake = { sku_candidates: [{ id: 's1', confirmed: true }] };
  assert.deepEqual(await stored({}, { mode: 'operator', image_intake }), { ...kept, image_intake });
  // The check is new but names `recstore01`, while the form now has `recstore02`, so it doesn't
  // hold for this store.
  const elsewhere = await stored({ store_id: 'recstore02' }, { ...manual, checked_at: '4' });
  assert.equal(elsewhere?.verified, false);
});
