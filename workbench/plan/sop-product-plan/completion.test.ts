/*
 * Runs productPlanCompletion over a table of preparations and checks the stages, the next steps
 * and both permission flags together. The records hold only the fields that matter to a case,
 * hence the casts. A row gives its stages as one joined string, in the order basic, copy, image,
 * and one pattern for each stage that isn't complete.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import type { ProductPlanRecord } from '../../../contract/products/plan.ts';
import type { ImageLayers, PreparationRecord } from '../../../contract/products/preparation.ts';
import { testSku } from '../../../images/plans/test-planned-product.ts';
import { productPlanCompletion } from './completion.ts';

test('each part of a plan that is not complete says what the seller does next', () => {
  const PATH = ['家居日用', '收纳整理', '收纳箱'];
  const [category1, category2, category3] = PATH;
  const skus = [testSku('s1', '小号')];
  const form: DraftForm = { category1, category2, category3, skus };

  const written = { name: '收纳箱', copy_info: { completed: true } } as PreparationRecord;
  const product_classification = { current_adopted_category: { path: PATH } } as never;
  const forbidden = { rule_hits: [{ word: '最佳', severity: 'blocking' }] } as ProductPlanRecord;
  const byHand: ProductPlanRecord = { adopted: { execution_policy: { ai_image_generation: false } } };
  // The plan's image_request_id is the key under which the order lies in `requests`. With the
  // default status the state alone decides; 'failed' turns even a claimed order from 处理中 into
  // 需要处理.
  const ordered = (state: string, status = 'working'): PreparationRecord => ({
    ...written,
    operation_plan: { image_request_id: 'order' },
    requests: { order: { state, progress: { status } } as never },
  });
  // Ten images are planned, so `made(10)` completes the image stage. `made(9)` doesn't, although
  // its output is accepted.
  const made = (count: number): Partial<ImageLayers> => ({
    plan: { state: 'planned', count: 10 },
    output: { state: 'accepted', count },
  });

  const cases: [
    stages: string,
    next: RegExp[],
    preparation: PreparationRecord,
    form?: DraftForm,
    layers?: Partial<ImageLayers>,
  ][] = [
    ['未开始 未开始 未开始', [/^请补齐商品名称和SKU基础信息$/, /文案/, /^图片尚未完成逐张验收$/], {}, {}],
    ['需要处理 已完成 已完成', [/三级类目/], written, { skus }, made(10)],
    ['已完成 已完成 已完成', [], { ...written, product_classification }, { skus }, made(10)],
    [
      '已完成 需要处理 已完成',
      [/违禁词/],
      { ...written, copy_skills: {}, operation_plan: forbidden },
      form,
      made(10),
    ],
    [
      '已完成 已完成 已完成',
      [],
      { ...written, operation_plan: { ...forbidden, state: '已采用方案' } },
      form,
      made(10),
    ],
    ['已完成 已完成 未开始', [/逐张验收/], written, form, made(9)],
    ['已完成 已完成 处理中', [/逐张验收/], ordered('claimed')],
    ['已完成 已完成 需要处理', [/逐张验收/], ordered('claimed', 'failed')],
    ['已完成 已完成 需要处理', [/逐张验收/], ordered('stale')],
    ['已完成 已完成 未开始', [/补齐主图/], { ...written, operation_plan: byHand }],
  ];
  // A row without a form gets the complete one. The first row's empty form is kept, as only
  // undefined takes the default.
  for (const [stages, next, preparation, own = form, layers] of cases) {
    const completion = productPlanCompletion(preparation, own, layers);
    const { basic, copy, image, blocking_items, can_create_task, can_complete } = completion;
    assert.equal([basic, copy, image].join(' '), stages);
    // The loop below runs over the expected steps only, so an extra blocking item would go
    // unnoticed without this count.
    assert.equal(blocking_items.length, next.length, stages);
    for (const [index, step] of next.entries()) assert.match(blocking_items[index] ?? '', step);
    assert.deepEqual(
      [can_create_task, can_complete],
      [stages.startsWith('已完成 已完成'), next.length === 0],
    );
  }
});
