/*
 * Checks how the texts of a listing are proposed, adopted, restored and saved together. The tests
 * send commands to an opened product, then compare the answers or the record read afterwards. A
 * shared helper gives that product a plan under review and short forms of the commands. Where the
 * cost of an answer matters, the tests count the questions sent to the model, and some script its
 * answers or its delay.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Payload } from '../../../../contract/commands/index.ts';
import type { CopyInfo, CopySkill } from '../../../../contract/products/listing-texts.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import type { ProductFact } from '../../../../contract/products/preparation.ts';
import type { Between } from '../../../../host/sop-api/test-service.ts';
import { openFilledOrders, TITLE } from '../../orders/test-order.ts';
import type { ProductView } from '../../test-opened-product.ts';

/**
 * The old title and the short description let a test tell a text that was taken over from the one
 * that was there before.
 */
const PLAN: ProductPlan = { title: '旧标题', description: '可以折叠', selling_points: [], images: [] };

/** A product with a plan that the seller looks at. */
async function openPlanned(t: TestContext, changes: ProductPlan = {}, between?: Between) {
  const product = await openFilledOrders(t, between);
  const { act, store, read } = product;
  // A test overrides just the plan fields it is about. Revision 1 is what the outdated
  // plan_revision of 7 is refused against further down.
  await store({ operation_plan: { state: '待审核方案', revision: 1, proposed: { ...PLAN, ...changes } } });
  return {
    ...product,
    // Without an operation the command generates, so copy('title') alone asks for new proposals.
    copy: (skill: CopySkill, operation?: string, more: Payload = {}) =>
      act('plan_copy_skill', { skill, operation, ...more }),
    bulk: (operation: string, values: unknown, more: Payload = {}) =>
      act<ProductView & { bulk: { updated: string[]; skipped: { skill: string }[] } }>('plan_copy_bulk', {
        operation,
        values,
        ...more,
      }),
    info: () => act<CopyInfo>('plan_copy_status'),
    stored: async () => (await read()).preparation,
  };
}

test('the seller adopts a proposed title, which the draft and the plan under review then have', async t => {
  const { copy, info } = await openPlanned(t);
  await copy('title');
  // Index 1 is used because a missing index falls back to 0, which would hide a choice that got
  // lost.
  const { form, preparation } = await copy('title', 'adopt', { option_index: 1 });
  const { candidate, adopted } = preparation.copy_skills?.title ?? {};
  const title = candidate?.options?.[1];
  assert.ok(title);
  const { proposed, revision } = preparation.operation_plan ?? {};
  // One title has to stand in four places: the form, the adopted entry, the plan under review and
  // its title decision. Adopting a text leaves the plan's revision at 1.
  assert.deepEqual(
    [form?.title, adopted?.value, proposed?.title, proposed?.title_decision?.final_title, revision],
    [title, title, title, title, 1],
  );
  assert.equal((await info()).skills.title?.completed, true);

  // A title that is typed over a proposal is the seller's own.
  const typed = await copy('title', 'adopt', { option_index: 1, value: TITLE });
  assert.deepEqual(
    [typed.form?.title, typed.preparation.copy_skills?.title?.adopted?.source],
    [TITLE, 'manual'],
  );
  // Restoring goes back to the recommendation, which generating set to the first option. Neither
  // the choice of index 1 nor the typed title has moved it.
  const restored = await copy('title', 'restore');
  assert.equal(restored.form?.title, candidate.options?.[0]);
});

test('every kind of text can be proposed and adopted', async t => {
  const { copy, info, read } = await openPlanned(t);
  // The description comes after the selling points because it is put together from them and the
  // confirmed facts. Adopting without an index takes the first option of each skill.
  for (const skill of ['title', 'selling_points', 'sku_copy', 'description', 'audiences'] as const) {
    await copy(skill, 'generate');
    await copy(skill, 'adopt');
  }
  const { completed, blocking_items } = await info();
  assert.deepEqual([completed, blocking_items], [true, []]);
  const { form, preparation } = await read();
  assert.equal(form?.description, preparation.copy_skills?.description?.adopted?.value);
});

test('a proposed description says each fact once', async t => {
  const { copy, store } = await openPlanned(t);
  const fact = (id: string, field: string, value: string): ProductFact => {
    return { id, field, value, source: '', status: 'confirmed' };
  };
  // The line of f1, 用途：收纳食物, is contained in the longer line of f2, so it is dropped. The plan has
  // no selling points, which leaves the line of f2 as the whole description.
  const facts = [fact('f1', '用途', '收纳食物'), fact('f2', '商品资料', '用途：收纳食物；材质：玻璃')];
  await store({ facts });
  const { preparation } = await copy('description');
  assert.equal(
    preparation.copy_skills?.description?.candidate?.value,
    '商品资料：用途：收纳食物；材质：玻璃',
  );
});

test('a refused text changes nothing', async t => {
  // The forbidden word stands in the plan's description. Adopting a title is refused for it all
  // the same, as the first case shows.
  const { copy, bulk, stored } = await openPlanned(t, { description: '最佳收纳' });
  // The title cases need a list to choose from. It holds three titles, so the indexes 5 and 3
  // below lie outside it.
  await copy('title');
  const before = await stored();
  const point = (id: string) => [{ text: '结实', fact_ids: [id] }];
  const refused: [RegExp, () => Promise<unknown>][] = [
    [/文案命中明确广告法禁止项：商品描述「最佳」/, () => copy('title', 'adopt')],
    [/候选索引无效/, () => copy('title', 'adopt', { option_index: 5 })],
    [/标题候选索引无效/, () => copy('title', 'rerun', { option_index: 3 })],
    [/不存在的已确认事实/, () => copy('selling_points', 'manual', { value: point('unknown') })],
    [/还没有候选文案/, () => copy('audiences', 'adopt')],
    [/标题不符合平台规则/, () => bulk('save', { title: '太短', description: '结实' })],
    [/批量文案命中明确禁止词/, () => bulk('save', { selling_points: point('f1') })],
    [/必须为文字/, () => bulk('save', { description: ['一', '二'] })],
    [/和商品的SKU对不上/, () => bulk('save', { description: '结实', sku_copy: [] })],
    [/没有提供/, () => bulk('save', {})],
    [/经营方案已变化/, () => bulk('save', { description: '结实' }, { plan_revision: 7 })],
  ];
  // The requests run in turn on one product, so the comparison after the loop covers what any of
  // them might have left behind.
  for (const [message, request] of refused) await assert.rejects(request(), message);
  assert.deepEqual(await stored(), before);
});

test('texts that were paid for are offered, also when something else has changed while they were written', async t => {
  const { copy, save, script, read } = await openPlanned(t);
  // The model takes 600 ms and the brand is saved after about 200, so the change falls into the
  // time in which the answer is being written.
  script({ model_ms: 600 });
  const answer = copy('selling_points');
  await new Promise(resolve => setTimeout(resolve, 200));
  await save({ brand: '暖屿' });
  await answer;
  const { form, preparation } = await read();
  const { candidate, adopted } = preparation.copy_skills?.selling_points ?? {};
  // The new brand and the candidate are both kept. Nothing is adopted, since the answer is only
  // offered.
  assert.deepEqual([form?.brand, Boolean(candidate), adopted], ['暖屿', true, undefined]);
});

test('an answer is paid for once when the sidecar ends right after it, and the next question gets another one', async t => {
  let paid = '';
  let hasEnded = false;
  const { act, copy, sent } = await openPlanned(t, {}, invoke => async (type, payload) => {
    if (hasEnded) throw new Error('助手服务退出');
    const answer = await invoke(type, payload as never);
    // The answer to the chosen question has been given by the model, but the calls after it fail
    // until the flag is reset. This is the moment at which a paid answer could get lost.
    hasEnded = type === paid;
    return answer;
  });
  await act('category_rules');
  const questions: [type: string, ask: () => Promise<unknown>][] = [
    ['builder.sop_titles', () => copy('title')],
    ['builder.sop_plan', () => copy('selling_points')],
    ['builder.sop_plan', () => copy('sku_copy', 'rerun')],
    ['builder.sop_attribute_fill', () => act('attribute_ai_fill')],
    ['builder.product_classification', () => act('product_classification_recommend')],
  ];
  for (const [type, ask] of questions) {
    const before = sent(type);
    paid = type;
    await assert.rejects(ask(), /助手服务退出/);
    [paid, hasEnded] = ['', false];
    await ask();
    // The first try paid for the answer and then failed. The second takes up that same answer, so
    // the count has grown by one, not two.
    assert.equal(sent(type), before + 1, type);
    await ask();
    // The answer was used up by the second try, so a third one has to reach the model again.
    assert.equal(sent(type), before + 2, type);
  }
});

test('an answer that nobody can use is not offered again', async t => {
  const { act, script, sent } = await openPlanned(t);
  await act('category_rules');
  // Suggestions of null make the first try fail. Were that answer kept, the second try would fail
  // on it again; the count of 2 shows that the model was asked anew.
  const result = { suggestions: null };
  script({ rules: [{ type: 'builder.sop_attribute_fill', do: 'merge', result }] });
  await assert.rejects(act('attribute_ai_fill'));
  await act('attribute_ai_fill');
  assert.equal(sent('builder.sop_attribute_fill'), 2);
});

test('each place in the list of titles can be written anew twice', async t => {
  const { copy, sent } = await openPlanned(t);
  await copy('title');
  // This uses up both reruns of index 1 and one of index 0. With the first list that makes four
  // questions. The refused rerun after it adds none, because the count is checked before the model
  // is asked.
  for (const option_index of [1, 1, 0]) await copy('title', 'rerun', { option_index });
  await assert.rejects(copy('title', 'rerun', { option_index: 1 }), /最多重新生成2次/);
  assert.equal(sent('builder.sop_titles'), 4);
});

test('proposals are adopted together, but never in place of what the seller has written', async t => {
  const { copy, bulk, read } = await openPlanned(t);
  // The description is now the seller's own, which is why the joint adoption below skips it and
  // takes the other two.
  await copy('description', 'manual', { value: '我写的描述' });
  // The form is read before the joint adoption, so the last comparison shows that the draft hasn't
  // moved with the plan.
  const { form } = await read();
  const point = { text: '塑料材质', fact_ids: ['f1'] };
  const { bulk: result, preparation } = await bulk('adopt', {
    title: TITLE,
    selling_points: [point],
    description: '另一个描述',
  });
  assert.deepEqual(result.updated, ['title', 'selling_points']);
  assert.deepEqual(
    result.skipped.map(({ skill }) => skill),
    ['description'],
  );
  const { proposed } = preparation.operation_plan ?? {};
  assert.deepEqual([proposed?.title, proposed?.description], [TITLE, '我写的描述']);
  // The draft follows when the plan is adopted.
  assert.deepEqual((await read()).form, form);
});

test('a text of a model that says too much about a SKU does not cost the others', async t => {
  const { copy, script } = await openPlanned(t);
  // The text for s1 adds 抗菌 without naming a fact, so that SKU keeps its own 白色. The one for s2
  // names f1 for 塑料 and is taken.
  const sku_copy = [
    { id: 's1', value1: '抗菌白色', value2: '大号', fact_ids: [] },
    { id: 's2', value1: '塑料蓝色', value2: '大号', fact_ids: ['f1'] },
  ];
  script({ rules: [{ type: 'builder.sop_plan', do: 'merge', result: { plan: { sku_copy } }, times: 0 }] });
  await copy('sku_copy');
  const { form } = await copy('sku_copy', 'adopt');
  assert.deepEqual(
    form?.skus?.map(({ value1 }) => value1),
    ['白色', '塑料蓝色'],
  );
});

test('a word that the seller has replaced in SKU texts is in the draft, and stays there when all texts are saved', async t => {
  const { act, bulk, read } = await openPlanned(t);
  await act('sku_copy_replace', { scope: 'all', search: '白色', replacement: '奶油白色' });
  // The adopted texts must already contain the replaced word. Saving them back as they are would
  // otherwise return the draft to 白色.
  const shown = (await read()).preparation.copy_skills?.sku_copy?.adopted;
  const { form } = await bulk('save', { sku_copy: shown?.value });
  assert.equal(form?.skus?.[0]?.value1, '奶油白色');
});

test('an adopted plan keeps its texts', async t => {
  const { copy, store, stored } = await openPlanned(t);
  const operation_plan = { state: '已采用方案', revision: 1, proposed: PLAN, adopted: PLAN } as const;
  await store({ operation_plan });
  await copy('description', 'manual', { value: '新的描述' });
  const { adopted, proposed } = (await stored()).operation_plan ?? {};
  // Only a plan under review follows a new text. Once adopted, both the proposed and the adopted
  // side keep the old description.
  assert.deepEqual([adopted?.description, proposed?.description], [PLAN.description, PLAN.description]);
});
