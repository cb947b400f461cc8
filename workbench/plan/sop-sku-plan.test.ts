/*
 * Takes a two-SKU draft through the life of a SKU plan: `build` makes it, `setNames` renames its
 * specs, `verify` checks it against the current draft, and `rebuild` carries decisions over to a
 * changed draft. The cases share one store and one rule set, and vary only the form, texts, images
 * or rules that they pass. Refusals are recognised by their message, so the patterns here depend
 * on the wording in `sop-sku-plan.ts`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageSlot } from '../../contract/images/planned-image.ts';
import type { DraftForm, DraftSku } from '../../contract/listings/drafts.ts';
import type { SkuPlan, SkuRuleOptions } from '../../contract/skus/spec-names.ts';
import { testSku } from '../../images/plans/test-planned-product.ts';
import { build, rebuild, type SkuPlanParts, setNames, verify } from './sop-sku-plan.ts';

const STORE = { store_id: 'recstore01', category1: '家居日用', category2: '收纳整理', category3: '收纳箱' };
/**
 * The rules count as known only with `complete`, a platform `source_kind` and a positive whole
 * `max_dimensions` together. `expires_at` is in seconds: `verify` multiplies it by 1000 before
 * comparing it with the clock.
 */
const RULES: SkuRuleOptions = {
  complete: true,
  source_kind: 'platform_live',
  max_dimensions: 2,
  expires_at: 4_000_000_000,
  names: ['颜色分类', '规格', '尺寸', '款式'],
};
const EXPIRED = { ...RULES, expires_at: 1 };

/** Two sizes of a white box. */
function parts(form: DraftForm = {}, changes: Partial<SkuPlanParts> = {}): SkuPlanParts {
  const skus = [testSku('s1', '小号'), testSku('s2', '大号')];
  return {
    form: { ...STORE, spec1: '颜色分类', spec2: '规格', skus, ...form },
    images: [skuImage('i1', 's1'), skuImage('i2', 's2')],
    item_code: 'SP-1',
    ...changes,
  };
}

/**
 * The kind must be `sku`, because `build` ignores other images when it fills `image_plan_ids`.
 */
function skuImage(id: string, sku: string): ImageSlot {
  const size = { order: 1, width: 1024, height: 1024 };
  return { id, kind: 'sku', ...size, copy: '', scene: '', sku_ids: [sku], fact_ids: [], reference_ids: [] };
}

function repriced(price: number): DraftSku[] {
  return [{ ...testSku('s1', '小号'), price }, testSku('s2', '大号')];
}

const saleTexts = ({ combinations }: SkuPlan) => combinations.map(({ sale_content }) => sale_content);
const names = ({ dimensions }: SkuPlan) => dimensions.map(({ spec_name }) => spec_name);

test('a SKU has its own facts, the texts of the plan, and a code that no other SKU has', () => {
  // The cast lets in what local clients may store: the text '39.90' becomes 39.9. A stock of 0 is
  // a real stock, while a missing one falls back to the store's default.
  const skus = [
    { ...testSku('s1', '小号'), price: '39.90', stock: 0 },
    { ...testSku('s2', '大号'), code: 'SP-1-1', stock: undefined },
  ] as unknown as DraftSku[];
  // Only s1 has a row, so s2 must keep the values of the draft.
  const rows = [{ id: 's1', value1: '奶油白', value2: '小号' }];
  const plan = build(parts({ skus }, { rows }), RULES);
  assert.deepEqual(plan.combinations, [
    {
      sku_id: 's1',
      sku_code: 'SP-1-2',
      price: 39.9,
      position: 0,
      image_plan_ids: ['i1'],
      spec_values: ['奶油白', '小号'],
      sale_content: '奶油白 / 小号',
      inventory_policy: { source: 'sku_stock', stock: 0 },
    },
    {
      sku_id: 's2',
      sku_code: 'SP-1-1',
      price: 39.9,
      position: 1,
      image_plan_ids: ['i2'],
      spec_values: ['白色', '大号'],
      sale_content: '白色 / 大号',
      inventory_policy: { source: 'store_default' },
    },
  ]);
  assert.deepEqual(
    plan.dimensions.map(({ spec_values }) => spec_values),
    [
      ['奶油白', '白色'],
      ['小号', '大号'],
    ],
  );
});

test('SKUs that nobody could tell apart are refused, but a single one needs no specs', () => {
  // Types are counted by filled fields but read from `spec1` onwards. With only `spec2` filled,
  // the one type read is the empty `spec1`, hence "incomplete". With only `spec1`, both SKUs are
  // just 白色, hence "Duplicate".
  const cases: [DraftForm, SkuRuleOptions, RegExp | undefined][] = [
    [{ skus: [] }, {}, /dimensions are incomplete/],
    [{ spec1: '' }, {}, /dimensions are incomplete/],
    [{ spec2: '' }, {}, /Duplicate/],
    [{}, { ...RULES, max_dimensions: 1 }, /exceed/],
    // Rules that aren't known set no limit.
    [{}, { ...RULES, max_dimensions: 1, source_kind: 'current_builder_form' }, undefined],
    [{ spec1: '', spec2: '', skus: [testSku('s1', '小号')] }, {}, undefined],
  ];
  for (const [form, rules, message] of cases) {
    const run = () => build(parts(form), rules);
    if (message) assert.throws(run, message);
    else assert.doesNotThrow(run);
  }
});

test('specs get only names that the marketplace has, and their first names can come back', () => {
  const plan = build(parts(), RULES);
  // The checks run in this order: known rules, one name for each spec, distinct names, allowed
  // names. '款式 ' equals '款式' because names are trimmed before they are compared.
  const refused: [SkuPlan, unknown, RegExp][] = [
    [build(parts()), ['款式', '尺寸'], /还没有读全/],
    [plan, ['款式'], /每个规格/],
    [plan, ['款式', '款式 '], /相同/],
    [plan, ['款式', '口味'], /not in current platform options/],
  ];
  for (const [from, chosen, message] of refused) assert.throws(() => setNames(from, chosen, 'ai'), message);

  const named = setNames(plan, ['款式', '尺寸'], 'ai');
  assert.deepEqual(
    [names(named), names(plan)],
    [
      ['款式', '尺寸'],
      ['颜色分类', '规格'],
    ],
  );
  // No names are passed, since restoring reads `original_name` from each decision. The AI's
  // suggestion survives, because only the source `ai` overwrites it.
  const restored = setNames(named, undefined, 'restore_original');
  assert.deepEqual(restored.dimensions[0]?.decision, {
    original_name: '颜色分类',
    ai_suggested_name: '款式',
    final_name: '颜色分类',
    source: 'restore_original',
  });
});

test('a plan holds as long as its SKUs stay as they were planned', () => {
  const plan = build(parts(), RULES);
  const named = setNames(plan, ['款式', '尺寸'], 'manual');
  const [first, ...others] = plan.combinations;
  assert.ok(first);
  // Sale texts are left out of the compared facts, so this edit must not make the plan fail.
  const edited = { ...plan, combinations: [{ ...first, sale_content: '小号一个' }, ...others] };
  const changed = /facts changed/;
  // A changed store is refused before the facts are compared, which is why its message differs.
  // Expiry matters only once a name differs from its type: the same expired rules fail with new
  // names and pass with the original ones.
  const cases: [SkuPlan, SkuPlanParts, RegExp | undefined][] = [
    [edited, parts(), undefined],
    [plan, parts({ skus: repriced(40) }), changed],
    [plan, parts({ spec1: '款式' }), changed],
    [plan, parts({}, { images: [skuImage('i1', 's2'), skuImage('i2', 's1')] }), changed],
    [plan, parts({ store_id: 'recstore02' }), /does not match current store/],
    // Before the marketplace's rules are known, the seller can still choose another store or category.
    [build(parts()), parts({ store_id: 'recstore02', category3: '收纳袋' }), undefined],
    [named, parts(), undefined],
    [setNames(build(parts(), EXPIRED), ['款式', '尺寸'], 'manual'), parts(), /已过期/],
    [build(parts(), EXPIRED), parts(), undefined],
  ];
  for (const [checked, now, message] of cases) {
    const run = () => verify(checked, now, { requireRule: true });
    if (message) assert.throws(run, message);
    else assert.equal(run(), true);
  }
});

test('when SKUs change, the seller keeps names and edited texts', () => {
  const plan = setNames(build(parts(), RULES), ['款式', '尺寸'], 'manual');
  const [first, second] = plan.combinations;
  assert.ok(first && second);
  // `rebuild` recognises an edited text by its difference from the joined spec values, so s1
  // counts as edited and s2 doesn't.
  plan.combinations = [{ ...first, sale_content: '小号一个' }, second];
  const rows = ['s1', 's2'].map(id => ({ id, value1: '米色', value2: id }));

  // `spec1` is unchanged and keeps its chosen name 款式. 数量 matches neither the old type 规格 nor its
  // chosen name 尺寸, so the second spec starts again with its own name.
  const now = parts({ spec2: '数量', skus: repriced(40) }, { rows });
  const changed = rebuild(plan, now);
  assert.deepEqual(
    [names(changed), saleTexts(changed)],
    [
      ['款式', '数量'],
      ['小号一个', '米色 / s2'],
    ],
  );
  assert.equal(changed.combinations[0]?.price, 40);

  // The rules of one category say nothing about another one.
  const moved = parts({ category3: '收纳袋' });
  const { complete, allowed_names } = rebuild(plan, moved).rule_evidence;
  assert.deepEqual([complete, allowed_names], [false, []]);
  // The chosen name 款式 is kept after the move, but no known rules support it any more, so `verify`
  // must refuse.
  assert.throws(() => verify(rebuild(plan, moved), moved, { requireRule: true }), /还没有按平台规格类型核对/);
});

test('a plan with types of its own still holds when the draft has taken over its names', () => {
  // The types in the options take precedence over the 颜色分类 of the draft.
  const own = { ...EXPIRED, sku_source: 'current_builder', spec_types: ['款式', '规格'] };
  const plan = setNames(build(parts(), own), ['尺寸', '规格'], 'manual');
  assert.deepEqual(rebuild(plan, parts()), plan);
  // The draft's types now equal the plan's names, so `rebuild` drops the plan's own types and
  // reads the draft's. 尺寸 is then both type and name, and the expired rules no longer matter to
  // `verify`.
  const saved = parts({ spec1: '尺寸' });
  const adopted = rebuild(plan, saved);
  assert.equal(verify(adopted, saved, { requireRule: true }), true);
  // The decision moves along with the name, so the first name can still be restored although the
  // type is now 尺寸.
  assert.equal(adopted.dimensions[0]?.decision.original_name, '款式');
});
