/*
 * Runs the product actions through an opened test service and checks what they store or refuse.
 * The first test follows one product from incomplete basics to a full confirmation, so its steps
 * build on each other and can't be reordered. The others check that SKU codes from a formal check
 * don't end running work, that a change undoes an earlier check, and that a Feishu record is taken
 * over once for each state.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import type { SourceRecords } from '../../contract/skus/source-tables.ts';
import { OFFERS, openFilledOrders, openOrders } from './orders/test-order.ts';

/**
 * The order is that of storeOptions: store, three categories, two specification names. The empty
 * last entry means that there is no second specification.
 */
const SELECTION = ['recstore01', '家居日用', '收纳整理', '收纳箱', '颜色分类', ''];

test('a product is confirmed as the seller sees it, and only when its basics are settled', async t => {
  const { act, fill, read } = await openOrders(t);
  const options_confirmation = { selection: SELECTION };
  const [store_id, category1, category2, category3, spec1] = SELECTION;
  const oneclick_intake_pending = { source_digest: 'd', request_id: 'r', started_at: '', retry: false };
  const qualification = { status: 'not_applicable', source: '无需资质' } as const;
  // `category3` is left out on purpose, so the full SELECTION differs from the form and the third
  // level is still missing.
  await fill(
    { store_id, category1, category2, spec1 },
    { options: { oneclick_intake_pending }, qualification },
  );
  const before = await read();
  // Step 2 isn't one that begins with a confirmation. SELECTION names a category that the form
  // lacks, and an empty confirmation has no selection at all. With entry 3 blank the selection
  // matches the form, so the check for a complete category is reached.
  const cases: [body: Payload, message: RegExp][] = [
    [{ next_step: 2 }, /这一步没有完成/],
    [{ options_confirmation }, /确认内容已变化/],
    [{ options_confirmation: {} }, /确认内容已变化/],
    [{ options_confirmation: { selection: SELECTION.with(3, '') } }, /三级类目/],
    [{ basics_only: true }, /核对店铺要求/],
  ];
  for (const [body, message] of cases) await assert.rejects(act('confirm', body), message);
  // confirmProduct sets the options before some of its checks, so this makes sure that a refusal
  // leaves nothing of them behind.
  assert.deepEqual(await read(), before);

  await fill({ category3 });
  const basics = { options_confirmation, basics_only: true, next_step: 3 };
  const { options, confirmed, workflow, revision } = (await act('confirm', basics)).preparation;
  // Confirming the basics verifies the options and keeps their other fields, such as the pending
  // intake. The product itself stays unconfirmed.
  assert.deepEqual(
    [options?.verified, options?.oneclick_intake_pending, confirmed],
    [true, oneclick_intake_pending, null],
  );
  // The options are stamped with the revision plus one before markChanged raises it by one, so
  // both numbers meet.
  assert.deepEqual([options?.preparation_revision, workflow?.step], [revision, 3]);
  await assert.rejects(act('confirm'), /事实/);
  const fact = { id: 'f1', field: '材质', value: '塑料', source: '包装', status: 'confirmed' } as const;
  await fill({}, { direction: '家用', facts: [fact], pricing: { mode: 'direct' } });
  // The anchors prove that this is the only issue left. Several would be joined by “；”, and open
  // prices and stocks don't count here.
  await assert.rejects(act('confirm'), /^Error: 第 1 个SKU“默认规格”：规格一没有填写$/);
  await fill({ skus: [{ ...emptySku('s1'), value1: '白色' }] });
  const done = (await act('confirm')).preparation;
  // This confirmation names no next step, so step 3 from the basics stays.
  assert.deepEqual([done.confirmed?.revision, done.workflow?.step], [done.revision, 3]);
});

test('the codes that a formal check gives to SKUs end neither a confirmation nor an order', async t => {
  const { act, fill, read, claim, hand, invoke, builder_id } = await openFilledOrders(t);
  // Blank codes leave the formal check something to fill in.
  const skus = (await read()).form?.skus?.map(sku => ({ ...sku, code: '' }));
  await fill({ skus });
  // The order is claimed before the check and handed in after it, so the codes appear while the
  // work is under way. The delivery has blank codes again, and the given ones must survive it.
  const order = await claim('skus');
  await invoke('builder.check', { id: builder_id });
  await act('request', { module: 'title' });
  const { form } = await hand(order, { skus: OFFERS.map(offer => ({ ...offer, code: '' })) });
  assert.deepEqual(
    form?.skus?.map(({ code, price }) => [code !== '', price]),
    [
      [true, 37.5],
      [true, 37.5],
    ],
  );
});

test('a product that was changed after its check has to be checked again', async t => {
  const { service, route, id, act } = await openOrders(t);
  // Puts the job straight into the checked state, with an error, so that the save has both to
  // undo.
  await service.inTurn(id, save => save({ state: 'checked', error: '软件没有回应' }));
  const { revision, error } = await act('save', { data: { direction: '便携' } });
  assert.equal(error, null);
  await assert.rejects(route('POST', `listing-jobs/${id}/execute`, { revision }), /尚未通过检查/);
});

test('the fields of a Feishu record become facts to confirm, once for each state of the record', async t => {
  const { act, sent } = await openOrders(t);
  // The pattern wants at least one character after `tbl`, and the refusal comes before any call to
  // the builder.
  await assert.rejects(act('source', { table_id: 'tbl' }), /tbl开头/);
  assert.equal(sent('builder.sop_sources'), 0);
  const table_id = 'tblSampleSpus';
  const { records } = await act<SourceRecords>('source', { table_id });
  const record_id = records[0]?.record_id;
  await assert.rejects(act('source', { table_id, record_id: 'recOther' }), /不在当前读取结果中/);
  await act('source', { table_id, record_id });
  // Taking the unchanged record a second time must not double its facts.
  const { preparation } = await act('source', { table_id, record_id });
  assert.deepEqual(
    preparation.facts?.map(({ field, value, status }) => [field, value, status]),
    Object.entries(records[0]?.fields ?? {}).map(([field, value]) => [field, value, 'pending']),
  );
});
