/*
 * Checks plans, sizes and the clean-up of image texts on small inputs that share one set of
 * product facts. A plan that passes comes from the example planner, and each case then spoils a
 * few fields of one image, so the expected reason can be traced to that change. Input and plan
 * belong together, because the input decides which facts, variants and sizes a plan may cite.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PreparationRecord } from '../../contract/products/preparation.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { planImages } from '../providers/image-provider-test-request/example-plan.ts';
import { config } from './config.ts';
import { NOT_IN_USE, validatePlan } from './plan-rules.ts';
import { inputOf, type OneclickInput } from './product-input.ts';
import type { PlannedSlot } from './set-record.ts';
import { numericSpec, sizeRelation } from './size-relation.ts';
import { copyIssues, removeInternalWords } from './text-rules.ts';
import { hasUsableUsageFact } from './usage-facts.ts';

const FACT = { status: 'confirmed', source: '供应商' } as const;
/**
 * f3 is still pending, so a plan that cites it must hear that the fact doesn't exist. f2 names 排插
 * and what is done with it, which the cases on real scenes build on.
 */
const PREPARATION: PreparationRecord = {
  name: '理线贴',
  facts: [
    { id: 'f1', field: '材质', value: '硅胶', ...FACT },
    { id: 'f2', field: '用途', value: '把排插固定在桌下', ...FACT },
    { id: 'f3', field: '用途', value: '没有确认的用途', source: '', status: 'pending' },
  ],
};

function inputWith(...sizes: string[]): OneclickInput {
  // The ids count from zero: '500ml' and '1L' become s0 and s1, which the size test cites.
  const skus = sizes.map((value1, index) => ({ ...emptySku(`s${index}`), value1 }));
  return inputOf('/project', { preparation: PREPARATION, form: { skus }, source_images: [] });
}

/** A plan that keeps all rules, as a model could have made it, with other values in one of its images. */
function madePlan(input: OneclickInput, place = 0, changes: object = {}) {
  // The copy lets a case overwrite fields without touching what the example planner returned.
  const plan = structuredClone(planImages(input, config.roles)) as { slots: object[]; rules: string[] };
  Object.assign(plan.slots[place] ?? {}, changes);
  return plan;
}

test('an image is planned only with what the seller has confirmed, and each fault names its image', () => {
  const input = inputWith('500ml', '1L');
  assert.deepEqual(validatePlan(madePlan(input), input).plan_issues, []);
  // Places count from zero. The missing angle is tried at place 2, since the third image is a
  // product shot, the kind that needs one.
  const cases: [changes: object, reason: string, place?: number][] = [
    [{ scene: ' ' }, '标题副标题或场景说明缺失', 2],
    [{ fact_ids: ['f3'] }, '引用了不存在的商品事实或SKU'],
    [{ usage_fact_ids: ['f1'] }, '真实场景没有已确认用途事实'],
    [{ usage_object: '固定' }, '真实场景的用途对象不在用途事实或画面里'],
    [
      { usage_object: '排插', usage_status: '排插尚未固定', scene: '排插在桌下' },
      '真实场景包含否定状态，不能出图',
    ],
    [{ usage_object: '排插', usage_status: '排插在桌上', scene: '排插旁边的理线贴' }, NOT_IN_USE],
    [{ labels: [{ text: '贴上' }] }, '操作标签缺少文字或动作'],
    [{ size_evidence_ids: ['x'] }, '大小关系缺少合法依据'],
    [{ layout: '标题在左上，商品在右' }, '相邻两张版式重复'],
    [{ usage_scene: false, angle: '正面', background: '白色', quantity: 1 }, '01必须是真实使用场景'],
    [{ angle: '' }, '纯商品图需要明确角度背景数量', 2],
  ];
  for (const [changes, reason, place = 0] of cases) {
    const plan = madePlan(input, place, changes);
    const { plan_issues } = validatePlan(plan, input, false);
    // One change can break further rules, so the reason has to be among the issues but needn't be
    // the only one.
    assert.ok(
      plan_issues.some(issue => issue.reason === reason),
      `${reason}: ${JSON.stringify(plan_issues)}`,
    );
    assert.throws(() => validatePlan(plan, input), new RegExp(`s\\d+ .*${reason.slice(0, 8)}`));
  }
  const plan = madePlan(input);
  // Nine images, an unknown rule, an id used twice and an id with forbidden characters fail even
  // when the check isn't strict.
  for (const broken of [
    { ...plan, slots: plan.slots.slice(1) },
    { ...plan, rules: ['unknown'] },
    { ...plan, slots: plan.slots.with(1, { ...plan.slots[0] }) },
    { ...plan, slots: plan.slots.with(1, { id: '../x' }) },
  ])
    assert.throws(() => validatePlan(broken, input, false));
});

test('sizes are compared only where the same unit says them', () => {
  // Volumes come out in ml and lengths in mm, so 2L is 2000 and 1.5米 is 1500. A time, a zero and a
  // count in words give null.
  const sizes = ['500ml', '2L', '30cm', '1.5米', '5min', '0ml', '两只'].map(text => numericSpec(text));
  const values = sizes.map(size => size && `${size.value}${size.unit}`);
  assert.deepEqual(values, ['500ml', '2000ml', '300mm', '1500mm', null, null, null]);
  const relation = (input: OneclickInput) =>
    sizeRelation({ sku_ids: ['s0', 's1'], size_evidence_ids: ['s0'] }, input);
  const { size_proportions } = relation(inputWith('500ml', '1L'));
  assert.deepEqual([size_proportions?.axis, size_proportions?.ratios], ['volume_same_shape', [1, 2]]);
  const sameBase = inputWith('500ml', '1L');
  sameBase.image_intake.relations = { value: ['相同底面'], confirmed: true };
  assert.equal(relation(sameBase).size_proportions?.axis, 'depth_by_capacity');
  // A volume and a length have no unit in common, so there are no proportions, only the cited size
  // in words.
  assert.deepEqual(relation(inputWith('500ml', '30cm')), {
    size_relation: '"500ml"',
    size_proportions: null,
  });
});

test('internal words leave the texts of images, and what remains can be used', () => {
  const input = inputWith('500ml');
  const { slots } = validatePlan(madePlan(input), input);
  const [first, second, third] = slots as [PlannedSlot, PlannedSlot, PlannedSlot];
  // Taken before the texts are spoilt, since the removal falls back on the planned ones.
  const planned = structuredClone(slots);
  Object.assign(first, { title: '完成后', subtitle: '如图对准贴好' });
  // The second title now begins like the third, and the later of the two, s03, gets the blame.
  Object.assign(second, { title: `${third.title.slice(0, 2)}很好`, subtitle: '' });
  const found = () =>
    copyIssues(slots, input, { forbiddenIn: () => '' }).map(({ slot_id, reason }) => `${slot_id} ${reason}`);
  assert.deepEqual(found(), [
    's01 图上文字是内部状态词“完成后”',
    's01 图上文字包含内部规则词“如图”',
    's02 主副标题不能为空',
    's03 整套主标题开头两个字必须唯一',
  ]);
  removeInternalWords(slots, planned, input);
  assert.deepEqual([first.title, first.subtitle], [planned[0]?.title, '对准贴好']);
  // The empty subtitle of s02 is no longer reported, but the clash between two titles outlasts the
  // removal.
  assert.deepEqual(found(), ['s03 整套主标题开头两个字必须唯一']);

  // What the seller says of the product is for buyers, too.
  input.facts.push({ id: 'f4', field: '特点', value: '四面卡扣', source: '供应商' });
  first.subtitle = '四面卡扣密封';
  removeInternalWords(slots, planned, input);
  assert.equal(first.subtitle, '四面卡扣密封');
});

test('a product without a confirmed use has no images in use', () => {
  const fact = (field: string, value: string) => [{ field, value }];
  const known = [fact('用途', '固定'), fact('适用场景', '浴室'), fact('材质', '浴室')].map(
    hasUsableUsageFact,
  );
  // Field and value both count: 浴室 is a use under 适用场景 but not under 材质, and 固定 alone isn't enough
  // under 用途.
  assert.deepEqual(known, [false, true, false]);
});
