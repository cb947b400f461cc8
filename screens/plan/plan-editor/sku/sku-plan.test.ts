/*
 * Checks the pure functions of sku-plan.ts with small plans and forms: which text a SKU shows,
 * when a plan is outdated, and which names and types are accepted. The helpers give planned SKUs
 * and form SKUs matching prices and stock, so a test states only what differs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftForm, DraftSku } from '../../../../contract/listings/drafts.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import type { SkuCombination } from '../../../../contract/skus/spec-names.ts';
import { areSkusOutdated, currentSkus, nameProblem, specsOf, specTypes } from './sku-plan.ts';

const sku = (id: string, value1: string, price = 9.9): DraftSku => ({
  id,
  value1,
  value2: '',
  price,
  code: id,
  image: '',
  stock: 5,
});
/**
 * By default the text equals the value and so follows the SKU. A different third argument makes it
 * one that the seller has written.
 */
const planned = (sku_id: string, value: string, sale_content = value): SkuCombination => ({
  sku_id,
  sku_code: sku_id,
  price: 9.9,
  spec_values: [value],
  sale_content,
  image_plan_ids: [],
  inventory_policy: { source: 'sku_stock', stock: 5 },
  position: 0,
});
/**
 * Type and name differ, so a test can tell which of the two specTypes returns.
 */
const dimension = {
  dimension: 'spec1',
  spec_type: '颜色分类',
  spec_name: '款式',
  spec_values: [],
  decision: {
    original_name: '颜色分类',
    ai_suggested_name: '款式',
    final_name: '款式',
    source: 'ai',
  },
};
/**
 * Only the parts that these functions read are filled in, hence the cast.
 */
const planOf = (...combinations: SkuCombination[]) =>
  ({
    sku_plan: { dimensions: [dimension], combinations, rule_evidence: { sku_source: 'current_builder' } },
  }) as unknown as ProductPlan;

test('texts follow their SKUs, unless the seller has written them', () => {
  const plan = planOf(planned('a', '白色'), planned('b', '蓝色', '海盐蓝'), planned('c', '红色'));
  const form: DraftForm = { skus: [sku('a', '奶白'), sku('b', '深蓝'), sku('d', '黑色')] };
  // a had the text of its old value and follows to 奶白; b keeps 海盐蓝, which differs from its planned
  // value 蓝色; c is gone from the form; d was never planned, so its saved text is its value, with
  // the typed one on top.
  const skus = currentSkus(plan, form, { sale_contents: { d: '曜石黑' } });
  assert.deepEqual(
    skus.map(({ id, text, savedText }) => [id, text, savedText]),
    [
      ['a', '奶白', '奶白'],
      ['b', '海盐蓝', '海盐蓝'],
      ['d', '曜石黑', '黑色'],
    ],
  );
});

test('a plan is outdated as soon as a price, a value or the number of SKUs is another one', () => {
  const plan = planOf(planned('a', '白色'), planned('b', '蓝色'));
  // The unchanged pair matches at price 9.9 and stock 5; each other case changes one thing.
  const cases: [DraftSku[], boolean][] = [
    [[sku('a', '白色'), sku('b', '蓝色')], false],
    [[sku('a', '白色'), sku('b', '蓝色', 12)], true],
    [[sku('a', '白色'), sku('b', '深蓝')], true],
    [[sku('a', '白色')], true],
  ];
  for (const [skus, expected] of cases)
    assert.equal(areSkusOutdated(plan, currentSkus(plan, { skus }, {})), expected);
});

test('names that the marketplace does not have any more must be chosen again', () => {
  const plan = planOf(planned('a', '白色'));
  // One name for the plan's one spec: a list of another length would be ignored.
  const names = (name: string) => specsOf(plan, {}, { spec_names: [name] });
  assert.match(nameProblem(names('款式'), ['规格', '尺寸']), /“款式”不在平台规格类型中/);
  // Nothing offered means that the names aren't known, so 款式 passes.
  assert.equal(nameProblem(names('款式'), []), '');
  // The planned type 颜色分类 stays while it is offered; in the next case it isn't, and the chosen
  // name 规格 replaces it.
  assert.deepEqual(specTypes(plan, names('规格'), ['规格', '颜色分类']), ['颜色分类']);
  assert.deepEqual(specTypes(plan, names('规格'), ['规格', '尺寸']), ['规格']);
  // Without any names, SKUs with two values need two.
  const form = { spec1: '颜色分类', skus: [{ ...sku('a', '白色'), value2: '大号' }] };
  // The value 大号 calls for a second spec, and the form has no name for it.
  assert.match(nameProblem(specsOf({}, form, {}), []), /请选择规格二的名称/);
});
