/*
 * Checks what a bound product lends its rounds and how words are tried on it, by changing one part
 * of a test product at a time. Most refusal cases confirm the product again after the change, so
 * that they reach the rule they are about and not the check for outdated confirmation. The later
 * cases work on the captured SKU input alone. Where they change it on purpose, they compute its
 * digests again, because the preview refuses a source that doesn't match them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftSku } from '../../contract/listings/drafts.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import type { SkuInput, SkuPreviewRequest } from '../../contract/rounds/frozen-source.ts';
import type { SkuTextRules } from '../../contract/skus/sop-sku-limits.ts';
import { withDigests } from '../../platform/source-digests.ts';
import { capture } from './multi-link-freeze-source.ts';
import { capture as captureSkus, previewPrefixSuffix } from './multi-link-sku-input.ts';
import { preview } from './multi-link-task-sku-preview.ts';
import { confirmAgain, testBoundProduct } from './test-bound-product.ts';

/** The parts of a bound product that the cases change. */
function openParts() {
  // The parts returned below are references into this job and draft, so changing a part changes
  // the product itself.
  const { job, draft } = testBoundProduct();
  const { facts, operation_plan } = job.preparation ?? {};
  const [sku, otherSku] = draft.form.skus ?? [];
  const plan = operation_plan?.adopted;
  const [fact, otherFact] = facts ?? [];
  const [copy] = plan?.sku_copy ?? [];
  // Stops at once if the test product lacks a part, and tells the type checker that none of them
  // is undefined.
  assert.ok(sku && otherSku && plan && fact && otherFact && copy && operation_plan);
  return { job, draft, operation_plan, plan, fact, otherFact, sku, otherSku, copy };
}

test('a product lends its rounds only what is confirmed, complete and as it was adopted', () => {
  const outdated = '商品准备资料未按当前Builder版本确认';
  const unlike = '已采用标题与当前Builder或长度规则不一致';
  const unbound = '任务尚未准备好身份绑定';
  const texts = '已采用SKU方案未逐条绑定当前SKU、规格和确认事实';
  type Parts = ReturnType<typeof openParts>;
  // Sets the title in the plan and in the form. With both alike, only the length rule can still
  // refuse it.
  const withTitle = ({ plan, draft }: Parts, title: string) => {
    plan.title = title;
    draft.form.title = title;
  };
  // A false at the end leaves out the new confirmation, so the change itself makes the preparation
  // outdated. The other cases are confirmed again.
  const cases: [change: (parts: Parts) => unknown, refusal: string | RegExp, isConfirmed?: false][] = [
    [({ sku }) => Object.assign(sku, { price: 79.9 }), outdated, false],
    [({ job }) => Object.assign(job.preparation ?? {}, { revision: 4 }), outdated, false],
    [({ job }) => Object.assign(job, { run_started: true }), unbound],
    [({ job }) => Object.assign(job, { bind_ready: false }), unbound],
    [({ job }) => Object.assign(job, { record_id: '' }), unbound],
    [({ draft }) => Object.assign(draft, { id: 'd2' }), 'Builder身份与显式绑定不一致'],
    [({ operation_plan }) => Object.assign(operation_plan, { state: '待审核方案' }), /尚未采用/],
    [({ plan }) => Object.assign(plan, { schema_version: 2 }), '已采用商品方案版本无效'],
    [({ otherFact }) => Object.assign(otherFact, { status: 'pending' }), /第2条未确认/],
    [({ fact }) => Object.assign(fact, { source: ' ' }), /第1条.*缺少来源/],
    [({ fact }) => Object.assign(fact, { field: '品类' }), /没有明确标记为标题关键概念/],
    [({ plan }) => Object.assign(plan, { selling_points: [{ text: '静音', fact_ids: [] }] }), /卖点/],
    [({ plan }) => Object.assign(plan, { selling_points: [{ text: '静音', fact_ids: ['f9'] }] }), /卖点/],
    [({ draft }) => Object.assign(draft.form, { title: `${draft.form.title?.slice(0, -1)}具` }), unlike],
    [parts => withTitle(parts, '钻'.repeat(29)), unlike],
    [parts => withTitle(parts, '钻'.repeat(31)), unlike],
    [({ sku }) => Object.assign(sku, { code: '' }), /第1个SKU缺少编码/],
    [({ otherSku }) => Object.assign(otherSku, { id: 's0' }), 'SKU为空或SKU身份重复'],
    [({ sku }) => Object.assign(sku, { value1: '' }), /第1个SKU缺少/],
    [({ draft }) => Object.assign(draft.form, { skus: [] }), 'SKU为空或SKU身份重复'],
    [({ sku }) => Object.assign(sku, { price: undefined }), /第1个SKU缺少价格/],
    [({ sku }) => Object.assign(sku, { value1: '深蓝' }), texts],
    [({ copy }) => Object.assign(copy, { fact_ids: ['f9'] }), texts],
    [({ copy }) => Object.assign(copy, { note: '' }), texts],
    [({ plan }) => plan.sku_copy?.pop(), texts],
  ];
  for (const [change, refusal, isConfirmed = true] of cases) {
    // Each case needs fresh parts, since the change before it was written into its own product.
    const parts = openParts();
    change(parts);
    // Without this, the cases below the first two would not get as far as the rule that they test.
    if (isConfirmed) confirmAgain(parts);
    // The source text of the change serves as the message, which tells the cases apart when one
    // fails.
    assert.throws(() => capture(parts.job, parts.draft), { message: refusal }, String(change));
  }

  // A character outside the Basic Multilingual Plane counts once, and nobody has to give a price yet.
  const parts = openParts();
  // This title has 30 characters but a length of 31 in UTF-16 units, because 𠮷 takes two. The
  // titles of 29 and 31 characters were refused above.
  withTitle(parts, `${'钻'.repeat(29)}𠮷`);
  // Null is accepted, while the undefined price in the cases above was refused as missing.
  Object.assign(parts.sku, { price: null });
  confirmAgain(parts);
  assert.equal(capture(parts.job, parts.draft).sku.skus[0]?.price, null);
});

test('the facts that name the product are known by their id, their field or what they are for', () => {
  // The id matches in spite of its capitals, and the field in spite of the spaces around it. A
  // field that merely begins with 商品名, such as 商品名称来源, doesn't count.
  const cases: [change: Partial<ProductFact>, isCritical: boolean][] = [
    [{ id: 'Product-Name' }, true],
    [{ field: ' 商品名 ' }, true],
    [{ requires: '用于标题' }, true],
    [{ field: '商品名称来源' }, false],
  ];
  for (const [change, isCritical] of cases) {
    const parts = openParts();
    Object.assign(parts.otherFact, change);
    parts.plan.selling_points = [];
    confirmAgain(parts);
    const { critical_concepts } = capture(parts.job, parts.draft).title;
    // The first fact names the product already, so the count is 1 without the changed fact and 2
    // with it.
    assert.equal(critical_concepts.length, isCritical ? 2 : 1, JSON.stringify(change));
  }
});

test('the same product has the same digests, and any change of it others', () => {
  // Each call starts from a new product and confirms it after the change, so two results differ
  // only through what the change did.
  const digestsAfter = (change: (parts: ReturnType<typeof openParts>) => unknown) => {
    const parts = openParts();
    change(parts);
    confirmAgain(parts);
    return capture(parts.job, parts.draft).producer_digests;
  };
  const first = digestsAfter(() => {});
  // Moves id behind the other keys without changing a value. The digests must not depend on the
  // order of keys.
  const reordered = ({ fact }: ReturnType<typeof openParts>) => {
    const { id, ...others } = fact;
    // Assigning to an existing key would leave it in its place, so it has to go before it is added
    // again.
    Reflect.deleteProperty(fact, 'id');
    Object.assign(fact, others, { id });
  };
  assert.deepEqual(digestsAfter(reordered), first);
  assert.notEqual(
    digestsAfter(({ sku }) => Object.assign(sku, { price: 79.9 })).sku_input_v2,
    first.sku_input_v2,
  );
  // The value of a fact is part of the title input, so a new value must show in that digest.
  const renamed = digestsAfter(({ fact }) => Object.assign(fact, { value: '冲击钻' }));
  assert.notEqual(renamed.title_input_v3, first.title_input_v3);
});

test('words are tried on a bound product without any trace in it', () => {
  const { job, draft } = testBoundProduct();
  // The copy is taken before the preview, because comparing job with itself afterwards would prove
  // nothing.
  const before = structuredClone(job);
  // The suffix is there to be ignored: with mode prefix the first text becomes 耐用蓝色, not 耐用蓝色款.
  const rule = { dimension: 'value1', prefix: '耐用', suffix: '款', conditions: '' };
  const { rows, claims, provenance } = previewPrefixSuffix(job, draft, [
    { ...rule, mode: 'prefix', sku_ids: ['s0'] },
  ]);
  assert.deepEqual(
    rows.map(({ value1 }) => value1),
    ['耐用蓝色', '橙色'],
  );
  assert.deepEqual([claims.map(({ text }) => text), job], [['耐用'], before]);
  const [first, second] = provenance.rows;
  // Price, stock, code and image appear next to the texts before and after, to show that the words
  // left them alone.
  assert.deepEqual(first, {
    id: 's0',
    hard_fields: { code: 'DRILL-0', source_sku_code: '', price: 89.9, stock: 50, image: 'a1' },
    original: { value1: '蓝色', value2: '12V' },
    result: { value1: '耐用蓝色', value2: '12V' },
    operations: [{ dimension: 'value1', mode: 'prefix', prefix: '耐用', suffix: '' }],
  });
  // The rule names s0 alone, so the other SKU keeps 橙色 and lists no operation.
  assert.deepEqual(second?.operations, []);
  // A second capture of the unchanged product gives the same digest, so a preview can be matched
  // to its source later.
  assert.equal(provenance.source_digest, captureSkus(job, draft).snapshot_digest);
  // One or two rules are accepted. An empty list, three rules and anything that isn't a list get
  // the same refusal.
  for (const rules of [[], [rule, rule, rule], {}, undefined])
    assert.throws(() => previewPrefixSuffix(job, draft, rules), { message: '请选择规格一或规格二文案' });
  assert.throws(() => previewPrefixSuffix(job, draft, [{ ...rule, prefix: '2件装' }]), /未证实/);
});

/**
 * Every property may be of an unknown type, so that the cases can hold invalid values such as
 * conditions: 1.
 */
type Rule = Partial<Record<keyof SkuPreviewRequest['operations'][number] | 'mode', unknown>>;

function tryWords(source: SkuInput, rules: unknown, store_rules?: SkuPreviewRequest['store_rules']) {
  return preview(source, { operations: rules as SkuPreviewRequest['operations'], store_rules });
}

test('words for a round say nothing about the goods that only a fact may say', () => {
  const { job, draft } = testBoundProduct();
  const source = captureSkus(job, draft);
  // The digests are computed again for the emptied second spec. With the old ones the source would
  // be refused before any rule is read.
  const oneSpec = withDigests({ ...source, specs: ['颜色', ''] });
  const unproven = 'SKU文案规则包含未证实规格事实';
  // A list is the value1 expected for each SKU, and a string or pattern is the refusal. 密 and 封
  // show that the two sides are judged together, and ３只 that a full-width digit counts as a
  // number.
  const cases: [rule: Rule, result: string[] | string | RegExp][] = [
    [{ prefix: '加厚款' }, ['加厚款蓝色', '加厚款橙色']],
    [{ suffix: '热卖', sku_ids: ['s1'] }, ['蓝色', '橙色热卖']],
    [{ suffix: '热卖', sku_id: 's1' }, ['蓝色', '橙色热卖']],
    [{ prefix: '2件装' }, unproven],
    [{ prefix: '两件装' }, unproven],
    [{ prefix: '３只' }, unproven],
    [{ prefix: '不锈钢款' }, unproven],
    [{ prefix: '密', suffix: '封' }, unproven],
    [{ prefix: '热卖\n' }, unproven],
    [{ prefix: '好'.repeat(81) }, unproven],
    [{ prefix: '热卖', mode: 'suffix' }, unproven],
    [{ prefix: '热卖', conditions: 1 }, unproven],
    [{ prefix: '热卖', mode: 'middle' }, 'SKU文案模式无效'],
    [{ prefix: '热卖', sku_ids: ['s1', 's1'] }, 'SKU文案范围无效'],
    [{ prefix: '热卖', sku_ids: [] }, 'SKU文案范围无效'],
    [{ prefix: '热卖', dimension: 'price' }, /格式错误/],
  ];
  for (const [rule, result] of cases) {
    const attempt = () => tryWords(source, [{ dimension: 'value1', ...rule }]);
    if (Array.isArray(result))
      assert.deepEqual(
        attempt().rows.map(({ value1 }) => value1),
        result,
      );
    else assert.throws(attempt, { message: result }, JSON.stringify(rule));
  }
  const second = { dimension: 'value2', prefix: '热卖' };
  assert.throws(() => tryWords(oneSpec, [second]), { message: '无第二规格时不能添加第二维文案' });
  // An empty text for a spec that doesn't exist is harmless and passes. Only actual words are
  // refused there.
  assert.ok(tryWords(oneSpec, [{ ...second, prefix: '' }]));
  const words = { dimension: 'value1', prefix: '热卖' };
  // Two rules for the same dimension are refused, even if they are identical.
  assert.throws(() => tryWords(source, [words, words]), /只能设置一条/);
  assert.throws(() => tryWords(source, undefined), { message: '缺少前后缀预览规则' });
  // The same words in both dimensions with the same SKUs need one claim, not two.
  assert.equal(tryWords(source, [words, second]).claims.length, 1);

  // The prefix 大 turns 红 of s0 into 大红, which s1 has already. The rule is limited to s0, as
  // otherwise s1 would change to 大大红 and nothing would repeat.
  const alike = source.skus.map((sku, index) => ({ ...sku, value1: index ? '大红' : '红' }));
  assert.throws(
    () => tryWords(withDigests({ ...source, skus: alike }), [{ ...words, prefix: '大', sku_ids: ['s0'] }]),
    {
      message: '应用后SKU规格组合重复，请调整文案',
    },
  );
});

test('a frozen source that somebody has changed is refused', () => {
  const { job, draft } = testBoundProduct();
  const source = captureSkus(job, draft);
  const [sku, ...others] = source.skus;
  const skus = [{ ...sku, price: 1 } as DraftSku, ...others];
  // This digest belongs to the source with the changed price. Putting it in alone, as the second
  // case does, still isn't accepted.
  const { snapshot_digest } = withDigests({ ...source, skus });
  // The refusals follow the order of the checks: contract first, then completeness, then digests.
  // That is why the SKU that is null is reported as incomplete, although its digests don't match
  // either.
  const cases: [changed: object | undefined, refusal: string][] = [
    [{ ...source, skus }, 'SKU来源摘要无效'],
    [{ ...source, skus, snapshot_digest }, 'SKU来源摘要无效'],
    [{ ...source, contract: 'sku-input-v1' }, 'SKU来源契约或确认状态无效'],
    [{ ...source, skus: [null] }, 'SKU来源内容不完整'],
    [undefined, 'SKU来源契约或确认状态无效'],
  ];
  for (const [changed, message] of cases)
    assert.throws(() => tryWords(changed as SkuInput, [{ dimension: 'value1' }]), { message });
});

test('words have to fit the strictest store', () => {
  const { job, draft } = testBoundProduct();
  const source = captureSkus(job, draft);
  const limit = (max: number) => ({ max, method: 'unicode', evidence: '', source: '' }) as const;
  // Leaving out value2 gives a limit of null, which means that this store sets none for it.
  const rules = (value1: number, value2?: number): SkuTextRules => ({
    version: 1,
    platform: '拼多多',
    scope: [],
    applied_values: [],
    confirmed_at: '',
    source: '',
    limits: { value1: limit(value1), value2: value2 ? limit(value2) : null },
  });
  // The first two checks are those for value1 and value2, in this order.
  const longest = (store_rules?: SkuPreviewRequest['store_rules']) => {
    const { length_check } = tryWords(source, [{ dimension: 'value1', prefix: '热卖' }], store_rules);
    return length_check.checks.slice(0, 2).map(({ platform_max }) => platform_max);
  };
  // For value1 the smaller of 30 and 20 counts. For value2 only store a has a limit, so its 12
  // holds for both.
  assert.deepEqual(longest({ a: rules(30, 12), b: rules(20) }), [20, 12]);
  // A single set of rules is accepted in place of a record with one set for each store.
  assert.deepEqual(longest(rules(25)), [25, null]);
  assert.deepEqual(longest(), [null, null]);
});
