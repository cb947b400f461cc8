/*
 * Runs the actions that look at a store's page, fetch the category's attribute rules and fill in
 * attributes, against scripted answers of the builder service. Each test opens its own product,
 * changes it with `fill` or `store`, lets `script` bend the next answer, and then looks at the
 * view that an action returns. Several steps build on the state that earlier ones left, so their
 * order within a test matters.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { DraftAttribute } from '../../../contract/listings/drafts.ts';
import type { Between } from '../../../host/sop-api/test-service.ts';
import { openFilledOrders, openOrders } from '../orders/test-order.ts';
import type { ProductView } from '../test-opened-product.ts';
import { READY_FORM, readyPreparation } from '../test-product.ts';

/** Recognising the photos was paid for, so a check of the store must not remove it. */
const RECOGNISING = { source_digest: 'd', request_id: 'r', started_at: '', retry: false };
const UNCHECKED = { verified: false, oneclick_intake_pending: RECOGNISING };

async function openStore(t: TestContext, between?: Between) {
  const product = await openOrders(t, between);
  // The form is ready, but the options are unverified and have no signature, so verify_store can't
  // take them for a check that the seller made.
  await product.fill(READY_FORM, { ...readyPreparation(), options: UNCHECKED });
  return product;
}

const fields = ({ preparation }: ProductView) => preparation.issues?.map(({ field }) => field) ?? [];

test('the store page settles store, category and certificates, and what was made before still fits', async t => {
  const { act, fill, claim, read, script } = await openStore(t);
  // With the certificates unknown again, both fields must be reported as issues before the store
  // is looked at.
  await fill({}, { qualification: { status: 'unknown', source: '' } });
  assert.ok(['options', 'qualification'].every(async field => fields(await read()).includes(field)));
  // Claimed before the check, so that the last assertion of this block can show that verifying the
  // store doesn't make a running order stale.
  const order = await claim('title');
  const { preparation } = await act('verify_store');
  const { options, requests, platform_qualification, revision } = preparation;
  // The check itself counts as a change, hence revision 1. In the next test, where the seller's
  // own check stands, it remains 0.
  assert.deepEqual([options?.verified, options?.mode, revision], [true, 'platform', 1]);
  assert.match(
    options?.source ?? '',
    /当前后台编辑页 https:.+家居日用 \/ 收纳整理 \/ 收纳箱.+颜色分类 \/ 规格$/,
  );
  // The new check is spread over the old options, so fields that it doesn't set have to survive.
  assert.deepEqual(options?.oneclick_intake_pending, RECOGNISING);
  assert.equal(platform_qualification?.status, 'clear');
  assert.equal(requests?.[order.id]?.state, 'claimed');

  // The mere change of a specification name makes the check lapse: reading the product shows it as
  // unverified before anyone looks at the store again.
  await fill({ spec2: '没有的规格' });
  const moved = await read();
  assert.deepEqual(
    [moved.preparation.options?.verified, moved.preparation.options?.error],
    [false, '店铺、类目或规格需重新核实'],
  );
  const refused = await act('verify_store');
  assert.match(refused.preparation.options?.error ?? '', /和这里的不同/);
  await fill({ spec2: '' });
  // Each answer breaks just one condition: it isn't from the platform, it is for another store, or
  // its category has one level instead of three. Each alone must make the certificates untrusted
  // too.
  for (const result of [{ platform: false }, { store_id: 'another' }, { category: ['家居日用'] }]) {
    script({ rules: [{ type: 'builder.sop_store_options', do: 'merge', result }] });
    const { preparation } = await act('verify_store');
    const { options, platform_qualification } = preparation;
    assert.deepEqual([options?.verified, platform_qualification?.status], [false, 'untrusted']);
  }
  // The scripted answer was good for one call, so this one gets the ordinary page again.
  assert.equal((await act('verify_store')).preparation.options?.verified, true);

  // A page that can't be read doesn't make the action fail. The message is stored with the
  // attempt, and the earlier success no longer counts.
  script({ rules: [{ type: 'builder.sop_store_options', do: 'error', message: '店铺浏览器没有登录' }] });
  const { preparation: unread } = await act('verify_store');
  assert.equal(unread.store_verification_attempt?.error, '店铺浏览器没有登录');
  assert.deepEqual([unread.platform_qualification?.status, unread.options?.verified], ['untrusted', false]);
});

test('what the seller has confirmed about the store stands, whatever its page shows', async t => {
  const { act, store, script, fill, confirm } = await openStore(t);
  const { options, qualification } = readyPreparation();
  // These options are verified by the seller, for the form as it is. The failed reading below must
  // change neither them nor the revision.
  await store({ options, qualification });
  script({ rules: [{ type: 'builder.sop_store_options', do: 'error', message: '页面打不开' }] });
  const view = await act('verify_store');
  assert.deepEqual([view.preparation.options, view.preparation.revision], [options, 0]);
  assert.ok(!fields(view).includes('qualification'));

  // Nothing is made for a product whose certificates are in question again.
  await confirm();
  // Set after the confirmation, so only verify_store can notice it. The action withdraws the
  // confirmation, and the request for a title is refused.
  await store({ qualification: { status: 'unknown', source: '' } });
  script({ rules: [{ type: 'builder.sop_store_options', do: 'error', message: '页面打不开' }] });
  await act('verify_store');
  await assert.rejects(act('request', { module: 'title' }), /先审核并确认/);

  // Without the second specification, the seller's check no longer fits the form, so the result
  // from the store's page takes its place.
  await fill({ spec2: '' });
  assert.equal((await act('verify_store')).preparation.options?.mode, 'platform');
});

test('an answer for an earlier version of the product is dropped, but suggestions that were paid for count', async t => {
  // Runs after the service has answered but before the action gets the answer, which is just when
  // an edit by the seller would collide with it. Each step below puts in its own edit.
  let meanwhile = async () => {};
  const { act, fill, read } = await openStore(t, invoke => async (type, payload) => {
    const answer = await invoke(type, payload);
    if (type === 'builder.sop_store_options' || type === 'builder.sop_attribute_fill') await meanwhile();
    return answer;
  });
  // The page was read for the old category. The conflict must leave no trace of it, so no
  // certificates are stored either.
  meanwhile = () => fill({ category3: '收纳盒' });
  await assert.rejects(act('verify_store'), /资料版本冲突/);
  assert.equal((await read()).preparation.platform_qualification, undefined);

  await act('category_rules');
  const facts = ['材质', '产地'].map(field => {
    return { id: field, field, value: '塑料', source: '包装', status: 'confirmed' as const };
  });
  await fill({ attributes: [] }, { facts });
  // The seller enters "布艺" while the suggestions are under way. It stays, although the fact says
  // "塑料", and only the missing "产地" is added from the answer.
  meanwhile = () => fill({ attributes: [{ name: '材质', value: '布艺' }] });
  const { form } = await act('attribute_ai_fill');
  assert.deepEqual(
    form?.attributes?.map(({ value }) => value),
    ['布艺', '塑料'],
  );
});

test('only rules of the store and the category are kept, and only until they expire', async t => {
  const { act, read, fill, script } = await openStore(t);
  const answer = (result: object) =>
    script({ rules: [{ type: 'builder.category_attributes', do: 'merge', result }] });
  await act('category_rules');
  // Kept for comparison: after four refused answers the stored rules must still be these.
  const { category_rules } = (await read()).preparation;
  for (const result of [
    { store_id: 'another' },
    { category: ['家居日用'] },
    { category_id: '' },
    { platform: false },
  ]) {
    answer(result);
    await assert.rejects(act('category_rules'), /属性规则与当前店铺或内置类目身份不一致，未应用/);
  }
  assert.deepEqual((await read()).preparation.category_rules, category_rules);

  // A moment long past. Such rules are accepted, but filling in attributes refuses to work with
  // them until they are fetched again.
  answer({ expires_at: 1 });
  await act('category_rules');
  await assert.rejects(act('attribute_ai_fill'), /先刷新属性规则/);
  await act('category_rules');
  await act('attribute_ai_fill');
  // The rules at hand belong to the store before, so they are no use for this one, though they
  // haven't expired.
  await fill({ store_id: 'recstore02' });
  await assert.rejects(act('attribute_ai_fill'), /先刷新属性规则/);
  // Plain objects inherit a property of this name, so a lookup that isn't limited to listed stores
  // would find something here.
  await fill({ store_id: 'constructor' });
  await assert.rejects(act('category_rules'), /目标店铺已经不在店铺列表中/);
});

test('attributes are filled in only with what a confirmed fact says, and never over those of the seller', async t => {
  const { act, store, fill, script } = await openStore(t);
  await assert.rejects(act('attribute_ai_fill'), /先刷新属性规则/);
  const { preparation } = await act('category_rules');
  // Fetching rules doesn't raise the product's revision.
  assert.deepEqual([preparation.category_rules?.store_id, preparation.revision], ['recstore01', 0]);

  const fact = { source: '供应商说明', status: 'confirmed' as const };
  // The third fact is still pending, so "适用场景" must not turn up among the attributes.
  const facts = [
    { ...fact, id: 'f1', field: '材质', value: '塑料' },
    { ...fact, id: 'f2', field: '产地', value: '江苏' },
    { ...fact, id: 'f3', field: '适用场景', value: '家用', status: 'pending' as const },
  ];
  await store({ facts });
  const attributes = async (body = {}) => {
    const { form } = await act('attribute_ai_fill', body);
    return form?.attributes?.map(({ name, value }) => `${name}=${value}`);
  };
  await fill({ attributes: [{ name: '材质', value: '布艺' }] });
  assert.deepEqual(await attributes(), ['材质=布艺', '产地=江苏']);

  // An attribute marked as coming from "ai" is also kept by default. Only overwrite_ai lets the
  // fact's "塑料" replace it.
  const filled: DraftAttribute & { source: string } = { name: '材质', value: '布艺', source: 'ai' };
  await fill({ attributes: [filled] });
  assert.deepEqual(await attributes(), ['材质=布艺', '产地=江苏']);
  assert.deepEqual(await attributes({ overwrite_ai: true }), ['材质=塑料', '产地=江苏']);

  // Each suggestion fails for its own reason: f2 is about the origin and not the material; "江苏省"
  // isn't the "江苏" of the fact; f3 is not confirmed; f4 says "办公" and not "家用"; and the last
  // attribute doesn't exist.
  const suggestions = [
    { name: '材质', value: '塑料', evidence_id: 'f2', search_term: '江苏', platform_candidate: '塑料' },
    { name: '产地', value: '江苏省', evidence_id: 'f2', search_term: '江苏', platform_candidate: '江苏' },
    { name: '适用场景', value: '家用', evidence_id: 'f3' },
    { name: '适用场景', value: '家用', evidence_id: 'f4' },
    { name: '没有的属性', value: '塑料', evidence_id: 'f1' },
  ];
  script({ rules: [{ type: 'builder.sop_attribute_fill', do: 'merge', times: 0, result: { suggestions } }] });
  const scene = { ...fact, id: 'f4', field: '适用场景', value: '办公' };
  await fill({ attributes: [] }, { facts: [...facts, scene] });
  assert.deepEqual(await attributes(), []);
});

test('nothing is ordered for a product that lacks an attribute which the marketplace demands', async t => {
  const { act, fill, confirm } = await openFilledOrders(t);
  // The product can still be confirmed without attributes, because the rules that demand "材质" only
  // arrive with category_rules.
  await fill({ attributes: [] });
  await confirm();
  const { issues } = (await act('category_rules')).preparation;
  const missing = { field: 'attributes', message: '属性“材质”：必填，没有填写' };
  assert.deepEqual(
    issues?.filter(({ field }) => field === 'attributes'),
    [missing],
  );
  // The confirmation from before the rules doesn't hold any more, and confirming anew fails with
  // the very message that the issue shows.
  await assert.rejects(act('request', { module: 'images' }), /先审核并确认/);
  await assert.rejects(act('confirm'), { message: missing.message });
  await fill({ attributes: [{ name: '材质', value: '塑料' }] });
  await act('confirm');
  // Fetching the same rules once more leaves a valid confirmation in place.
  assert.ok((await act('category_rules')).preparation.confirmed);
});
