/*
 * Runs a product through the making of its SKUs: a source table is attached, a preview of SKUs is
 * applied, the product is confirmed and the SKUs are priced and delivered. Each test opens its own
 * product with openSourced, so drafts, tables and fixtures aren't shared between tests. The order
 * of calls matters throughout: a preview's token goes into apply_matrix, and a confirmation comes
 * before each delivery that should succeed. Between these steps the tests change costs, texts,
 * files or revisions, and check what is refused and what survives.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import type { MatrixPreview } from '../../../contract/products/preparation.ts';
import type { PricingRule } from '../../../contract/skus/skus-from-tables.ts';
import type { LiveTable, ProductSource } from '../../../contract/skus/source-tables.ts';
import { writeIn } from '../../../sidecar/test-process.ts';
import { TEST_MAPPING, testTable } from '../../../skus/tables/test-table.ts';
import { testPhoto } from '../files/test-photos.ts';
import type { ProposedTitles } from '../orders/ordered-title.ts';
import { openOrders } from '../orders/test-order.ts';
import type { ProductView } from '../test-opened-product.ts';

const MAPPING = { ...TEST_MAPPING, scope_review: true };
/**
 * Saving this rule again with confirmed set is how the tests stand in for a seller who accepts the
 * prices after a refresh.
 */
const PRICING: PricingRule = { mode: 'source_plus', multiplier: '2', confirmed: true, source: '来源成本' };
const SELECTION = {
  store_id: 'recstore01',
  category1: '家居日用',
  category2: '收纳整理',
  category3: '收纳箱',
  spec1: '规格',
  spec2: '数量',
};

const SKU_TABLE = 'https://nuanyu.feishu.cn/base/NyJbbS3kzaQ1xWsVtUqcLe8fnRd?table=tblSampleSkus';

/**
 * Object.values follows the order in which SELECTION declares its keys, so moving a key there also
 * changes the list that is confirmed.
 */
const CONFIRMATION = { options_confirmation: { selection: Object.values(SELECTION) } };

/** A product with the sample source table, that lacks only its SKUs. */
async function openSourced(t: TestContext) {
  const product = await openOrders(t);
  const { root, invoke, attach, act, read } = product;
  const data = {
    direction: '家用',
    facts: [{ id: 'f1', field: '材质', value: '玻璃', source: '包装', status: 'confirmed' }],
    pricing: PRICING,
    qualification: { status: 'not_applicable', source: '无需资质' },
  };
  // The form is read first and spread into the save, so that SELECTION is laid over the other
  // fields that it already has.
  const { form: empty } = await read();
  await act('save', { data, form: { ...empty, ...SELECTION } });
  const { source_path = '' } = (await invoke('builder.sop_sources', {
    product_entry: true,
  })) as ProductSource;
  const { preparation } = await attach(source_path);
  const attachment_id = preparation.attachments?.[0]?.id ?? '';
  // The body comes last and replaces the defaults key by key. A key given as undefined also
  // counts: with spu_codes undefined a test leaves the way of several SPUs and takes that of a
  // single one.
  const preview = (body = {}) =>
    act<MatrixPreview>('matrix', {
      attachment_id,
      spu_codes: ['BXH-F', 'BXH-Y'],
      mapping: MAPPING,
      ...body,
    });
  const confirm = () => act('confirm', CONFIRMATION);
  /** The supplier asks another price for the first SKU. */
  async function moveCost(others = {}) {
    // Only the fixture of the live table changes here. The product keeps its old costs until a
    // refresh has taken them over.
    const order = { source_url: SKU_TABLE, table_id: 'tblSampleSkus' };
    const live = (await invoke('builder.sop_sources', order)) as LiveTable;
    Object.assign(live.records[0]?.fields ?? {}, { 整份成本元: 6.6, ...others });
    writeIn(root, 'runtime/sidecar-fixtures/live-table.json', live);
  }
  /** Takes over the live values of a source table. Returns the id of the new table. */
  async function refresh(attachment_id: string): Promise<string> {
    // A refresh takes two calls. The first shows the live values and returns a token, the second
    // takes them over with that token and confirm_source. The new table then is the snapshot of
    // the workflow.
    const { token } = await act<{ token: string }>('refresh_source', { attachment_id });
    const { preparation } = await act('refresh_source', { attachment_id, token, confirm_source: true });
    return preparation.workflow?.snapshot ?? '';
  }
  return { ...product, attachment_id, preview, confirm, moveCost, refresh };
}

test('SKUs come from a source table with their prices, and a refresh brings in new costs', async t => {
  const { act, preview, confirm, moveCost, attachment_id } = await openSourced(t);
  // The preview covers both SPUs, which together have ten SKUs. Applying it gives the form ten
  // SKUs and the preparation one matrix fact for each.
  const { token } = await preview();
  const { form, preparation } = await act('apply_matrix', { token });
  assert.equal(form?.skus?.length, 10);
  assert.equal(preparation.facts?.filter(({ matrix }) => matrix).length, 10);
  await confirm();
  const made = await act('sku_produce');
  const [first, ...others] = prices(made);
  assert.equal(first, 17.6);

  // The first price goes from 17.6 to 19.6 below. With a multiplier of 2, that is a rise of 1.00
  // in what is multiplied. The other prices must stay as they are.
  await moveCost();
  const shown = await act<{ token: string }>('refresh_source', { attachment_id });
  const refreshed = await act('refresh_source', { attachment_id, token: shown.token, confirm_source: true });
  // New costs withdraw the confirmation of the pricing rule, so nothing can be delivered at prices
  // that nobody has agreed to.
  assert.equal(refreshed.preparation.pricing?.confirmed, false);
  await assert.rejects(act('sku_produce'), /确认/);

  // Only who decides about the prices confirms them, and then they are the new ones.
  const { pricing } = refreshed.preparation;
  const renamed = await act('save', { data: { name: '玻璃保鲜盒', pricing } });
  assert.deepEqual([renamed.preparation.pricing?.confirmed, prices(renamed)], [false, [first, ...others]]);
  // Only a save with a confirmed rule prices the SKUs again. The save before it sent the rule back
  // unconfirmed, and the old prices stayed.
  assert.deepEqual(prices(await act('save', { data: { pricing: PRICING } })), [19.6, ...others]);
  await confirm();
  const remade = await act('sku_produce');
  assert.deepEqual(prices(remade), [19.6, ...others]);
  // The preview still names the first attachment. A later version has been made of it, so its
  // costs don't count any more and it is refused.
  await assert.rejects(preview(), /请选择更新后的来源表/);
  // Nothing has changed since the last delivery. Its request is already completed, so the receipts
  // stay the same instead of getting a second one.
  await confirm();
  assert.deepEqual((await act('sku_produce')).preparation.receipts, remade.preparation.receipts);
});

// The facts about SKUs get their ids from the SKU's code and texts, not from its costs. A table
// that differs only in costs gives the same facts again, and the title request stays completed.
test('a title that was chosen stays good when only costs have changed', async t => {
  const { act, preview, confirm, moveCost, refresh, attachment_id } = await openSourced(t);
  await act('apply_matrix', { token: (await preview()).token });
  await confirm();
  const { request_id, titles } = await act<ProposedTitles>('titles');
  await act('title_select', { request_id, title: titles[0] });
  await moveCost();
  // The preview has to name the id that refresh returns, since the first attachment is outdated
  // from then on.
  const { token } = await preview({ attachment_id: await refresh(attachment_id) });
  const { preparation } = await act('apply_matrix', { token });
  assert.equal(preparation.requests?.[request_id]?.state, 'completed');
  assert.ok(!preparation.issues?.some(({ field }) => field === 'title'));
});

test('a refreshed source table that is lost can be refreshed again', async t => {
  const { root, id, act, preview, confirm, refresh, attachment_id } = await openSourced(t);
  await act('apply_matrix', { token: (await preview()).token });
  // Two refreshes in a row: the second starts from the result of the first, so what gets lost is
  // the latest version.
  const lost = await refresh(await refresh(attachment_id));
  const folder = join(root, 'runtime/sop-api/jobs', id, 'inputs');
  // File names in this folder begin with the id of their attachment. What stays is the table that
  // the seller added.
  for (const name of readdirSync(folder)) if (!name.startsWith(attachment_id)) rmSync(join(folder, name));
  // Saving a confirmed rule prices the SKUs from the current table. With its file gone that fails,
  // and the refresh below mends it, because it takes its values from the live source.
  await assert.rejects(act('save', { data: { pricing: PRICING } }), /来源附件变化，请刷新并审核/);
  await refresh(lost);
  await act('save', { data: { pricing: PRICING } });
  await confirm();
  await act('sku_produce');
});

test('SKU candidates are applied only as they were reviewed, also when the answer is lost', async t => {
  const { act, preview, read, script, fill, sent } = await openSourced(t);
  const before = await read();
  // With both specs mapped to the same column, SKUs can't be told apart. The preview is still made
  // and lists the conflicts; the refusal comes when it is applied.
  const conflicting = await preview({ mapping: { ...MAPPING, value2: MAPPING.value1 } });
  const saved = sent('builder.save');
  await assert.rejects(act('apply_matrix', { token: conflicting.token }), /两级规格完全相同/);
  // A product keeps one preview. The new one replaces the conflicting one, whose token then is
  // unknown.
  const { token } = await preview();
  await assert.rejects(act('apply_matrix', { token: conflicting.token }), /SKU候选已变化/);
  // Both refusals must come before anything is sent, so the count of saves hasn't moved.
  assert.equal(sent('builder.save'), saved);
  // Another brand changes the draft, and a preview counts only for the revision of the draft that
  // it was made from. Choosing another source below ends the next preview in the same way.
  await fill({ brand: '另一个品牌' });
  await assert.rejects(act('apply_matrix', { token }), /SKU候选已变化/);
  const outdated = await preview();
  await act('source', { table_id: 'tblSampleSpus', record_id: 'recSampleF' });
  await assert.rejects(act('apply_matrix', { token: outdated.token }), /SKU候选已变化/);
  assert.deepEqual((await read()).form?.skus, before.form?.skus);

  const again = await preview();
  // The save fails after it has been carried out, as when the answer gets lost. Applying must
  // still succeed and mustn't leave the product halfway.
  script({ rules: [{ type: 'builder.save', do: 'fail_after', message: '连接超时' }] });
  await act('apply_matrix', { token: again.token });
  // Texts prepared for the earlier SKUs are planted here to check that applying a new preview
  // removes them.
  const sku_copy = { rules: [], originals: {}, suggested: [], applied: [], at: '' };
  await fill({}, { sku_copy });
  const last = await preview();
  const { form, preparation } = await act('apply_matrix', { token: last.token });
  const { matrix, workflow, facts = [] } = preparation;
  assert.deepEqual(matrix?.applied_rows, form?.skus);
  assert.equal(workflow?.snapshot, matrix?.source_attachment_id);
  assert.equal(facts.filter(fact => fact.matrix).length, 10);
  assert.equal(preparation.sku_copy, undefined);

  // A SKU that the seller deletes stays out of later previews and is counted: nine of ten rows are
  // left, with an excluded_count of 1.
  await act('save', { form: { ...form, skus: form?.skus?.slice(1) } });
  const { rows, excluded_count } = await preview();
  const ids = form?.skus?.map(({ id }) => id) ?? [];
  assert.deepEqual([rows.map(({ id }) => id), excluded_count], [ids.slice(1), 1]);
  // With all SKUs deleted a preview would have nothing to offer, so it asks to restore some first.
  await act('save', { form: { ...form, skus: [] } });
  await assert.rejects(preview(), /先恢复需要的SKU/);
});

test('a refresh that fails or that the seller has not seen changes nothing', async t => {
  const { root, id, act, read, moveCost, attachment_id } = await openSourced(t);
  const refresh = (body = {}) => act<{ token: string }>('refresh_source', { attachment_id, ...body });
  const folder = join(root, 'runtime/sop-api/jobs', id, 'inputs');
  // The view and the list of files are both compared later, so a failed refresh may leave neither
  // a changed record nor a stray file.
  const before = [await read(), readdirSync(folder)];

  await assert.rejects(refresh({ table_id: 'tblOther' }), /不是这份快照的来源表/);
  // The token alone isn't enough; without confirm_source the refresh is refused.
  const { token } = await refresh();
  await assert.rejects(refresh({ token }), /确认来源/);
  // Plain objects inherit a property with this name, so looking the token up by key without care
  // would find something that was never previewed.
  await assert.rejects(refresh({ token: 'constructor', confirm_source: true }), /重新预览/);
  // The live table changes between preview and confirmation. The token stands for the values that
  // were shown, so it can't be used for others.
  await moveCost();
  await assert.rejects(refresh({ token, confirm_source: true }), /已变化/);

  const seen = await refresh();
  const journal = join(root, 'runtime/sop-api/jobs.json.journal');
  // A folder in place of the journal makes writing to it fail. The refresh must then undo what it
  // has done, and the real journal is put back before the comparison.
  renameSync(journal, `${journal}.away`);
  mkdirSync(journal);
  await assert.rejects(refresh({ token: seen.token, confirm_source: true }));
  rmdirSync(journal);
  renameSync(`${journal}.away`, journal);
  assert.deepEqual([await read(), readdirSync(folder)], before);

  // The clock is moved on by five minutes, after which the token has to be asked for again.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 5 * 60_000 });
  await assert.rejects(refresh({ token: seen.token, confirm_source: true }), /重新预览/);

  // This character takes three bytes in UTF-8, so seven million of them make 21 MB and exceed the
  // limit. The preview still works; the size is refused when the table would be taken over.
  await moveCost({ 备注: '长'.repeat(7_000_000) });
  const large = await refresh();
  await assert.rejects(refresh({ token: large.token, confirm_source: true }), /来源表超过 20 MB/);
});

test('the SKUs of a single SPU keep their reviewed texts and get a price from its costs', async t => {
  const { act, attachNew, confirm, fill } = await openSourced(t);
  // The third row costs 0.01 to show a small cost beside the defaults of the other two.
  const table = testTable([{}, {}, { cost_display_yuan: 0.01 }]);
  // The product already has its source table, so the new one is the second attachment, at index 1.
  const { preparation } = await attachNew({ '杯子.json': JSON.stringify(table) });
  const pricing: PricingRule = {
    mode: 'cost_plus',
    multiplier: '1.5',
    fee: 3,
    confirmed: true,
    source: '成本',
  };
  await fill({}, { pricing });
  // A spu_code without spu_codes chooses the matrix of a single SPU. With a cost_quantity of 2 the
  // cost counts twice.
  const { token } = await act<MatrixPreview>('matrix', {
    attachment_id: preparation.attachments?.[1]?.id,
    spu_code: 'P1',
    mapping: { value1: MAPPING.value1, value2: MAPPING.value2, cost_quantity: 2, confirmed: true },
  });
  await act('apply_matrix', { token });
  await confirm();
  const { form } = await act('sku_produce');
  // The price is (cost × 2 + 3) × 1.5. For the last SKU that is (0.02 + 3) × 1.5 = 4.53; the other
  // two have a doubled cost of 25, so (25 + 3) × 1.5 = 42.
  assert.deepEqual(
    form?.skus?.map(({ value2, price }) => [value2, price]),
    [
      ['1个装', 42],
      ['2个装', 42],
      ['3个装', 4.53],
    ],
  );

  // The price of the last SKU wouldn't be whole cents.
  const skus = form?.skus?.slice(0, 2);
  await act('save', { form: { ...form, skus }, data: { pricing: { ...pricing, multiplier: '1.25' } } });
  await confirm();
  assert.deepEqual(prices(await act('sku_produce')), [35, 35]);

  // A text that was typed by hand is neither in the applied rows nor in the table, so the SKU gets
  // no priced row and the delivery stops.
  await fill({ skus: skus?.map(sku => ({ ...sku, value1: '米白' })) });
  await confirm();
  await assert.rejects(act('sku_produce'), /SKU矩阵已人工变化/);
});

test('a refreshed table takes the place of the one before it, and leaves its file to the orders', async t => {
  const { act, read, attachNew, attachment_id, preview, confirm, refresh } = await openSourced(t);
  await act('apply_matrix', { token: (await preview()).token });
  // The seller has added as many files as a product takes.
  const photos = Array.from({ length: 29 }, async (_, shade) => {
    const { data } = await testPhoto('photo.png', { shade, width: 9, height: 9 });
    return [`${shade}.png`, Buffer.from(data, 'base64')];
  });
  // The source table and 29 photos make 30 attachments. The refreshed table comes on top of them
  // as number 31, so the limit for the seller's own files mustn't stop a refresh.
  await attachNew(Object.fromEntries(await Promise.all(photos)));
  const earlier = await refresh(attachment_id);
  await confirm();
  const { request_id } = await act<ProposedTitles>('titles');

  // The second refresh replaces the earlier version in the list, so the count stays at 31. The
  // title order was claimed with the earlier version among its inputs, so that file has to stay on
  // disk.
  const latest = await refresh(earlier);
  const { preparation } = await read();
  const tables = preparation.attachments?.filter(({ snapshot }) => snapshot).map(({ id }) => id);
  assert.deepEqual([tables, preparation.attachments?.length], [[attachment_id, latest], 31]);
  const { state, input } = preparation.requests?.[request_id] ?? {};
  assert.equal(state, 'claimed');
  assert.ok(existsSync(input?.attachments?.find(({ id }) => id === earlier)?.path ?? ''));

  const priced = await act('save', { data: { pricing: PRICING } });
  assert.ok(!priced.preparation.issues?.some(({ field }) => field === 'matrix'));
  // A workflow that points back to the replaced version no longer fits the SKUs, and the product
  // reports it as an issue of the matrix.
  const workflow = { ...priced.preparation.workflow, snapshot: earlier };
  const { issues } = (await act('save', { data: { workflow } })).preparation;
  assert.ok(issues?.some(({ field }) => field === 'matrix'));
  // Also a refresh of the seller's own table replaces the last one, and the SKUs follow it.
  await refresh(attachment_id);
  const { preparation: again } = await act('save', { data: { pricing: PRICING } });
  assert.equal(again.attachments?.length, 31);
  assert.ok(!again.issues?.some(({ field }) => field === 'matrix'));
});

test('SKUs of a single SPU are not priced with a table that has been refreshed since', async t => {
  const { act, read, attachment_id, preview, confirm, fill, moveCost, refresh } = await openSourced(t);
  const pricing: PricingRule = { ...PRICING, mode: 'cost_plus', fee: 3 };
  await fill({}, { pricing });
  const mapping = { value1: MAPPING.value1, value2: MAPPING.value2, cost_quantity: 1, confirmed: true };
  // The matrix of a single SPU is tied to the attachment that it was made from, and the refresh
  // below makes that one outdated.
  await act('apply_matrix', {
    token: (await preview({ spu_codes: undefined, spu_code: 'BXH-F', mapping })).token,
  });
  await moveCost();
  const fresh = await refresh(attachment_id);
  await act('save', { data: { pricing } });
  await confirm();
  // A confirmed rule and a confirmed product don't help here: the SKUs have to be previewed and
  // applied again from the new table.
  await assert.rejects(act('sku_produce'), /重新核对并应用SKU候选/);
  const { workflow } = (await read()).preparation;
  // A mapping that the workflow holds wins over the default one. The list of codes, even with one
  // entry, now takes the way of several SPUs.
  const choice = { spu_codes: ['BXH-F'], mapping: { ...MAPPING, ...workflow?.mapping } };
  await act('apply_matrix', { token: (await preview({ ...choice, attachment_id: fresh })).token });
  await confirm();
  // The new cost gives (6.6 + 3) × 2 = 19.2.
  assert.equal(prices(await act('sku_produce'))[0], 19.2);
});

test('prices that the seller has checked one by one are delivered once', async t => {
  const { act, fill } = await openSourced(t);
  // The product still has a rule that prices from the source, and confirming typed prices is only
  // for the direct mode.
  await assert.rejects(act('sku_confirm'), /请改用"按已确认来源与规则制作SKU"$/);
  const sku = { id: 's1', code: 'A-1', value1: '白色', value2: '大号', price: 39.9, stock: 8, image: '' };
  // Without a store the product can't be produced, and sku_confirm checks that itself when there
  // is no valid confirmation.
  await fill({ skus: [sku], store_id: '' }, { pricing: { ...PRICING, mode: 'direct' } });
  await assert.rejects(act('sku_confirm'), /^Error: 选择真实目标店铺/);
  await fill({ store_id: SELECTION.store_id });
  await act('confirm', { ...CONFIRMATION, basics_only: true });
  const { form, preparation } = await act('sku_confirm');
  // The SKU is delivered exactly as typed, and the confirmation is used up by it.
  assert.deepEqual([form?.skus, preparation.confirmed], [[sku], null]);
  // The second call finds the completed request. It adds neither a receipt nor another request.
  const again = await act('sku_confirm');
  assert.deepEqual(again.preparation.receipts, preparation.receipts);
  assert.equal(Object.keys(again.preparation.requests ?? {}).length, 1);
});

test('a price that the seller has typed counts more than that of the source, but not for another SKU', async t => {
  const { act, preview, confirm, fill } = await openSourced(t);
  await fill({}, { pricing: { ...PRICING, mode: 'direct' } });
  // The source has a column for the price here, so the first SKU starts with 15.9 before the
  // seller types 14.
  const { token } = await preview({ mapping: { ...MAPPING, price_field: 'suggested_price' } });
  const { form } = await act('apply_matrix', { token });
  const [first, ...others] = form?.skus ?? [];
  assert.equal(first?.price, 15.9);
  await fill({ skus: [{ ...first, price: 14 } as DraftSku, ...others] });
  await confirm();
  // In direct mode the delivery keeps the price and stock of the draft, so 14 isn't overwritten by
  // 15.9.
  const { form: made } = await act('sku_produce');
  assert.deepEqual([made?.skus?.[0]?.price, made?.skus?.[0]?.pricing_errors], [14, []]);
  // Without a column for it, the source has no price.
  await act('apply_matrix', { token: (await preview({ spu_codes: ['BXH-Y'] })).token });
  assert.equal(prices(await act('apply_matrix', { token: (await preview()).token }))[0], 14);
  // The id is the same but the second spec is another, so the price no longer belongs to what is
  // sold. The SKU counts as one without a price and the delivery is refused.
  await fill({ skus: [{ ...first, value2: '2个装' } as DraftSku, ...others] });
  await confirm();
  await assert.rejects(act('sku_produce'), /仍有缺项/);
});

/**
 * The prices in the order of the form's SKUs, or an empty list when there is no form.
 */
function prices({ form }: ProductView) {
  return form?.skus?.map(({ price }) => price) ?? [];
}
