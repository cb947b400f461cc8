/*
 * Lets the listing of an adopted plan go through the hand-over against a scripted builder, and
 * compares the outcomes noted in the plan with the commands listed in sent. Many cases put an
 * obstacle in the way and expect that nothing is sent, or nothing twice. The pair from handOver
 * holds the status of the record first and that of the store tasks second; undefined means that
 * the step noted nothing. Commands given through invoke do not appear in sent, while those through
 * byHand do.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AdoptedVersion } from '../../../../contract/products/plan.ts';
import { BY_ITSELF, openHandOver, STEPS } from '../test-hand-over.ts';
import { addChannel } from '../test-plan.ts';

test('a listing gets no record as long as something is wrong with it', async t => {
  // Runs right after the builder's check has answered, which is the gap between the check and the
  // commit. createRecord reads the draft again in that gap.
  let meanwhile = async () => {};
  const product = await openHandOver(t, invoke => async (type, payload) => {
    const answer = await invoke(type, payload as never);
    if (type === 'builder.check') await meanwhile();
    return answer;
  });
  const { id, service, script, sent, store, adoptLater, handOver, read, invoke, builder_id } = product;
  await adoptLater();
  const stop = (type: string, result: object) => async () =>
    script({ rules: [{ type, do: 'merge', result }] });
  const cases: [reason: RegExp, arrange: () => Promise<unknown>][] = [
    [/"check_blocked"/, stop('builder.check', { ok: false, errors: ['图片过小'] })],
    [/"manual_confirmation_required"/, stop('builder.check', { ok: true, requires_confirmation: true })],
    [/缺少资质图片/, () => store({ qualification: { status: 'required', source: '类目规则' } })],
    [
      /绑定不一致/,
      async () => {
        const { operation_plan: plan } = (await read()).preparation;
        const adopted_version = { ...plan?.adopted_version, builder_id: 'other' } as AdoptedVersion;
        await store({ operation_plan: { ...plan, adopted_version } });
      },
    ],
    [
      /Builder预检后商品事实与采用版本不一致/,
      async () => {
        // This case has to stay last: meanwhile is not set back, and restoring the preparation
        // does not undo the price that was saved in the builder's draft.
        meanwhile = async () => {
          const draft = await invoke('builder.get', { id: builder_id });
          const skus = draft.form.skus?.map(sku => ({ ...sku, price: 1 }));
          await invoke('builder.save', { ...draft, form: { ...draft.form, skus } });
        };
      },
    ],
  ];
  // Each case starts from this copy, or the obstacles would pile up and an earlier one could give
  // the reason.
  const { preparation } = structuredClone(service.get(id));
  for (const [reason, arrange] of cases) {
    await arrange();
    await handOver();
    script({});
    // A blocked check is noted in builder_handoff, whereas a refusal that is thrown ends up in
    // error, so each reason is looked for in both.
    const { error, builder_handoff } = (await read()).preparation.operation_plan ?? {};
    assert.match(JSON.stringify([error, builder_handoff]), reason);
    await store(preparation ?? {});
  }
  assert.deepEqual(sent, []);
});

test('a record that was made elsewhere is not published unless it is what was adopted', async t => {
  // In the first case the commit succeeds, but with a date that differs from the adopted snapshot,
  // so there is a record and it has drifted. In the second the commit stops half-way, so there is
  // no complete record to compare.
  const cases = [
    [{ publish_date: '2099-12-30' }, [], 'snapshot_drift'],
    [{}, [{ type: 'builder.commit', do: 'half', message: '断开' }], 'commit_uncertain'],
  ] as const;
  for (const [changes, rules, status] of cases) {
    const { script, sent, fill, adoptLater, handOver, invoke, builder_id } = await openHandOver(t);
    await adoptLater();
    await fill(changes);
    script({ rules: [...rules] });
    await invoke('builder.commit', { id: builder_id }).catch(() => {});
    script({});
    assert.deepEqual([await handOver(), sent], [[status, undefined], []]);
  }
});

test('a plan publishes nothing that was not adopted for it', async t => {
  const { act, adopt, adoptLater, read, store, handOver, sent } = await openHandOver(t);
  // A version with product_plan_only ends after the listing's modules, so createRecord is not even
  // called.
  await adopt({ execution_policy: BY_ITSELF, product_plan_only: true });
  assert.deepEqual(await handOver(), [undefined, undefined], 'without stores');
  await adoptLater();
  const { operation_plan: plan } = (await read()).preparation;
  for (const [state, refusal] of [
    ['待审核方案', /先采用当前商品方案/],
    ['对标模式已更改，待重新生成', /对标模式已变化/],
  ] as const) {
    await store({ operation_plan: { ...plan, state } });
    await assert.rejects(act('plan_continue'), refusal);
  }
  assert.deepEqual(sent, []);
});

test('the stores publish a listing only when its plan says so', async t => {
  const { adopt, progress, sent } = await openHandOver(t);
  // The record is made without the tasks, because createTasks returns at once unless
  // auto_task_generation is true.
  await adopt({ execution_policy: { ...BY_ITSELF, auto_task_generation: false } });
  assert.deepEqual([await progress(), sent], [['committed', undefined], ['builder.commit']]);
  // Its record belongs to the version that was adopted before.
  await adopt({ execution_policy: BY_ITSELF });
  assert.deepEqual([await progress(), sent], [['committed', undefined], ['builder.commit']]);
});

test('what was begun before there was an adopted plan is not repeated by it', async t => {
  // The commit by hand is tried with and without a plan on the job. Putting the plan back
  // afterwards also replaces anything noted in it, so the trace of the attempt must be kept
  // outside the plan.
  for (const isPlanned of [true, false]) {
    const { read, store, script, sent, adoptLater, handOver, byHand } = await openHandOver(t);
    const { operation_plan } = (await read()).preparation;
    if (!isPlanned) await store({ operation_plan: undefined });
    script({ rules: [{ type: 'builder.commit', do: 'error', message: '断开' }] });
    await assert.rejects(byHand('builder.commit'), /断开/);
    script({});
    await store({ operation_plan });
    await adoptLater();
    assert.deepEqual([await handOver(), sent], [['commit_uncertain', undefined], ['builder.commit']]);
  }
});

test('what the seller changes in the draft after an adoption is published only when it is adopted, too', async t => {
  const { adopt, adoptLater, read, fill, handOver, sent } = await openHandOver(t);
  let { form = {}, preparation } = await adoptLater();
  const { title, skus = [] } = form ?? {};
  // Both changes build on the SKUs of the first adoption, so the second one also takes the price
  // of 39 back.
  const changes = [
    [{ skus: skus.map(sku => ({ ...sku, price: 39 })) }, /SKU的规格、价格或库存在采用方案后有改动/],
    [
      { title: `新${title?.slice(1)}`, skus: skus.map(sku => ({ ...sku, value1: `深${sku.value1}` })) },
      /标题已局部修改/,
    ],
  ] as const;
  for (const [typed, refusal] of changes) {
    await fill(typed);
    assert.deepEqual(await handOver(), [undefined, undefined]);
    assert.match((await read()).preparation.operation_plan?.error ?? '', refusal);
    const before = preparation.operation_plan?.adopted_version?.id;
    ({ form = {}, preparation } = await adoptLater());
    const { adopted_version, error } = preparation.operation_plan ?? {};
    // Spreading the typed values over the form changes nothing, so the adoption has kept them.
    assert.deepEqual({ ...form, ...typed }, form);
    assert.notEqual(adopted_version?.id, before);
    assert.equal(error, undefined);
  }
  // Without another policy, this is the same request.
  const repeated = await adopt({ execution_policy: null, defer_production: true });
  assert.deepEqual(repeated.preparation.operation_plan, preparation.operation_plan);
  // Refused, another policy leaves the adopted plan as it was.
  await assert.rejects(adopt({ execution_policy: { ai_image_generation: false } }), /方案还不能采用/);
  assert.deepEqual([await handOver(), sent], [['committed', 'synced'], STEPS]);
});

test('a record that shows an earlier product is not published', async t => {
  const { root, act, adopt, read, store, invoke, builder_id, sent } = await openHandOver(t);
  addChannel(root);
  const images = { ai_image_generation: true, image_profile_id: 'channel-1', image_types: ['main' as const] };
  await adopt({ execution_policy: { ...BY_ITSELF, ...images } });
  // The record is made outside the hand-over, so the draft is no longer in editing but not yet
  // ready. In that state planToFollow still compares the product data with the plan and refuses.
  await invoke('builder.commit', { id: builder_id });
  const { facts } = (await read()).preparation;
  await store({ facts: facts?.map(fact => ({ ...fact, value: `加厚${fact.value}` })) });
  await assert.rejects(act('plan_continue'), /商品资料又有改动，已停止自动上架/);
  assert.deepEqual(sent, []);
});
