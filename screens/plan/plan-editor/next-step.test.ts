/*
 * Checks which main button `nextSteps` gives a product on its way from no plan to its publish
 * tasks. The fixtures describe one product that is ready in every respect, and each case changes
 * only what should lead to another button. `mainStep` puts such a product together and returns
 * just the label. One test goes further: it takes the step with a real open product and faked
 * backend answers, and checks which page opens.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProductPlanRecord } from '../../../contract/products/plan.ts';
import type { BlockingItem } from '../../../contract/products/plan-readiness.ts';
import { PLAN_PLACE } from '../generate-plan.ts';
import {
  createOpenProduct,
  type PlannedJob,
  type ProductState,
  type UnsavedInput,
} from '../open-product/index.ts';
import type { Editor } from './editor.ts';
import { nextSteps } from './next-step.ts';
import { planFacts } from './shown-plan.ts';

/**
 * With `auto_task_generation` on, a plan that isn't adopted yet goes through `automaticSteps`. The
 * test of the listing builder removes the policy to get to `listingSteps` instead.
 */
const POLICY = { ai_image_generation: false, auto_task_generation: true, retry_policy: { max_attempts: 2 } };
/**
 * Id, code, price and stock are the same as in the plan's only combination below. Change them
 * together, or the product no longer fits its plan.
 */
const sku = { id: 'a', code: 'A-1', value1: '白色', value2: '', price: 9, stock: 5, image: 'x' };
const form = {
  title: '收纳箱',
  store_id: 's1',
  store_ids: ['s1'],
  publish_date: '2027-01-05',
  spec1: '颜色',
  category1: '家居',
  category2: '收纳',
  category3: '箱',
  attributes: [],
  skus: [sku],
};
const plan = {
  title: '收纳箱',
  execution_policy: POLICY,
  sku_copy: [{ id: 'a', value1: '白色', value2: '', fact_ids: [] }],
  sku_plan: {
    schema_version: 1 as const,
    dimensions: [
      { dimension: 'spec1', spec_type: '颜色', spec_name: '颜色', spec_values: ['白色'], decision: {} },
    ],
    combinations: [
      {
        sku_id: 'a',
        sku_code: 'A-1',
        price: 9,
        sale_content: '白色',
        spec_values: ['白色'],
        inventory_policy: { source: 'sku_stock', stock: 5 },
        image_plan_ids: [],
        position: 0,
      },
    ],
    rule_evidence: {},
  },
};
/**
 * The code also serves as the reason, and is the section's name by default: `blocked('store')`
 * gives one item with 'store' in all three.
 */
const blocked = (section: BlockingItem['section'], code = section) => {
  return {
    execution_ready: false,
    blocking_items: [{ code, section, field: '', reason: code, user_action: '' }],
  };
};
const checked = { execution_ready: true, blocking_items: [], warnings: [] };
/**
 * The revisions are those of the product that `mainStep` builds: 4 for the job, 7 for the
 * preparation and 3 for the plan. So the preview describes the current state.
 */
const preview = { ...checked, builder_revision: 4, preparation_revision: 7, plan_revision: 3 };
const review = { revision: 3, state: '待审核方案', proposed: plan, readiness_preview: preview };
const hit = { id: 'h', field: 'title', word: '最佳', severity: 'blocking' };
/**
 * Repeats the form's store, day and category, so that an adopted plan counts as unchanged until a
 * case alters the form.
 */
const builder_snapshot = {
  store_ids: ['s1'],
  publish_date: '2027-01-05',
  category: ['家居', '收纳', '箱'],
  attributes: [],
};
/**
 * The version has no `product_plan_only`, so `nextSteps` hands this record to
 * `stepsAfterAdoption`.
 */
const adopted = {
  revision: 3,
  state: '已采用方案',
  proposed: {},
  adopted: plan,
  adopted_version: { id: 'v', revision: 3, builder_snapshot },
};

interface Case {
  /**
   * Replaces the whole plan record, while `form` and `preparation` are merged field by field.
   * Leaving it undefined gives `review`, so a case without a plan sets `operation_plan` to
   * undefined in `preparation`.
   */
  plan?: object;
  form?: object;
  preparation?: object;
  job?: object;
  unsaved?: UnsavedInput;
}

/** The main button for a product that is ready but for what the case says. */
function mainStep({
  plan: record = review,
  form: changes,
  preparation,
  job: own,
  unsaved = {},
}: Case): string {
  // The order of the spreads matters. `own` can replace fields such as `state`, but not the
  // preparation, which comes after it.
  const job = {
    id: 'p',
    state: 'editing',
    revision: 4,
    assets: [],
    form: { ...form, ...changes },
    ...own,
    preparation: {
      revision: 7,
      issues: [],
      operation_plan: record as ProductPlanRecord,
      image_layers: { output: { state: 'accepted', count: 4 } },
      ...preparation,
    },
  } as unknown as PlannedJob;
  const state = { job, unsaved, editable: true, work: null, outcomes: {} } as unknown as ProductState;
  // The facts come from the real `planFacts`, so the cases also cover how a plan is judged to be
  // adopted or outdated.
  const facts = planFacts({ job, unsaved });
  // Only the label is read and no step is taken, so the editor can do without a product and
  // `navigate`.
  return nextSteps({ job, state, facts, place: { part: 'check' } } as unknown as Editor).main.label;
}

test('without a decision for one store, the main button leads to the listing builder and its stores', () => {
  const byHand = { ...review, proposed: { ...plan, execution_policy: undefined } };
  const complete = { basic: '已完成', copy: '已完成', image: '已完成', blocking_items: [] };
  const summary = { ...complete, can_create_task: true, can_complete: true };
  // Tasks can be created although the listing can't be completed yet. `noCategory` rules out both,
  // and that is what leads to '处理问题'.
  const noImages = { ...summary, image: '未开始', can_complete: false, blocking_items: ['图片没有完成'] };
  const noCategory = { ...noImages, basic: '需要处理', can_create_task: false };
  // `product_plan_only` keeps an adopted plan in `listingSteps`, and `freeze_mode` lets it offer
  // '重新采用' when the listing isn't ready.
  const version = { ...adopted.adopted_version, product_plan_only: true, freeze_mode: 'product_plan_only' };
  const handed = { ...adopted, adopted_version: version };
  // Neighbouring cases often differ in one point. With the same missing images, a plan without
  // images gives '新建上架任务', and one planned image turns that into '下一步：商品图片'. A single empty entry
  // in `runtime` is enough for '查看上架任务', as only the length counts.
  const cases: [main: string, Case][] = [
    ['处理问题', { preparation: { product_plan_completion: noCategory } }],
    ['新建上架任务', { preparation: { product_plan_completion: noImages } }],
    [
      '下一步：商品图片',
      {
        plan: { ...byHand, proposed: { ...byHand.proposed, images: [{ id: 'i', kind: 'main' }] } },
        preparation: { product_plan_completion: noImages },
      },
    ],
    // Its photos are its images.
    [
      '采用方案，去上架',
      { job: { external_request_id: 'product-entry-1' }, preparation: { product_plan_completion: noImages } },
    ],
    ['采用方案，去上架', { form: { store_ids: ['s1', 's2'] } }],
    ['去保存', { unsaved: { final_title: '大号收纳箱' } }],
    ['继续上架', { plan: handed, preparation: { listing_handoff: { ready: true } } }],
    // The seller has changed the price there. That is what they are there for.
    ['继续上架', { plan: handed, form: { skus: [] }, preparation: { listing_handoff: { ready: true } } }],
    [
      '采用方案，去上架',
      { plan: { ...handed, state: '待审核方案' }, preparation: { listing_handoff: { ready: true } } },
    ],
    ['查看上架任务', { plan: handed, job: { runtime: [{}] } }],
    ['重新采用', { plan: handed, preparation: { listing_handoff: { ready: false } } }],
    [
      '重新采用',
      {
        plan: { ...handed, image_anchor_reclassification: true },
        preparation: { listing_handoff: { ready: true } },
      },
    ],
  ];
  for (const [main, product] of cases) {
    // A case's own completion replaces the complete one as a whole, and its other preparation
    // fields are added.
    const preparation = { product_plan_completion: summary, ...product.preparation };
    assert.equal(mainStep({ plan: byHand, ...product, preparation }), main, JSON.stringify(product));
  }
});

test('one click leads to the listing also when other photos call for new images', async () => {
  const version = { ...adopted.adopted_version, product_plan_only: true, freeze_mode: 'product_plan_only' };
  // Both flags come from the answer to a call: whether the listing can be opened, and whether the
  // plan has all that it needs.
  const view = (isReady: boolean, can_complete: boolean) => ({
    id: 'p',
    state: 'editing',
    revision: 4,
    assets: [],
    form,
    preparation: {
      revision: 7,
      issues: [],
      operation_plan: { ...adopted, adopted_version: version },
      listing_handoff: { ready: isReady, reason: '图片没有完成' },
      product_plan_completion: { can_create_task: true, can_complete },
    },
  });
  // The answers lead through the whole chain. The product read first can be completed, so the plan
  // is adopted as a whole. That answer can't be completed any more, so the listing is prepared as
  // well, and only then is it ready.
  const answers: Record<string, object> = {
    'sop.get': view(false, true),
    // Only the adoption takes over the photos, so only then are the images outdated.
    'sop.preparation_plan_adopt': view(false, false),
    'sop.preparation_listing_prepare': view(true, false),
  };
  // Each call gets its own copy, so nothing done to an answer can change the table.
  const invoke = async (type: string) => structuredClone(answers[type]);
  Object.assign(window, { listingApp: { invoke } });
  const product = createOpenProduct('p', async () => true);
  // There is no job in the state before the first read.
  await product.read();
  const state = product.state();
  const job = state.job as PlannedJob;
  const opened: string[] = [];
  const navigate = async (page: string) => opened.push(page);
  const editor = { product, job, state, facts: planFacts({ job, unsaved: {} }), navigate };
  // The promise ends only after the last call and the navigation, so the checks below see the
  // final result.
  await nextSteps(editor as unknown as Editor).main.take();
  // An undefined text means that no message was left at the button. A listing that isn't ready
  // would have left an error there and opened no page.
  assert.deepEqual([opened, product.state().outcomes[PLAN_PLACE]?.text], [['builder'], undefined]);
});

test('the main button is the next step from a product without a plan to its publish tasks', () => {
  const known = (readiness: object) => ({ execution_ready_plan: { readiness } });
  const unchecked = { ...review, readiness_preview: null };
  const withAi = { ...plan, execution_policy: { ...POLICY, ai_image_generation: true } };
  const record = (status: string) => ({ ...adopted, builder_handoff: { status } });
  // Most cases use the automatic policy. A typed title counts as unsaved only if it differs from
  // the plan's: '大号收纳箱' has to be saved, '收纳箱' doesn't. A price of 10 instead of the adopted 9
  // calls for a new adoption.
  const cases: [main: string, Case][] = [
    ['生成商品方案', { preparation: { operation_plan: undefined } }],
    ['生成商品方案', { preparation: { product_reference: {}, reference_strategy: 'mirror' } }],
    // Whatever is missing, the button keeps its name. The check below names it.
    ['采用方案', { plan: unchecked, form: { publish_date: '' }, preparation: known(blocked('store')) }],
    ['采用方案', { plan: { ...review, rule_hits: [hit] } }],
    ['去保存文案', { unsaved: { description: '写了一半' } }],
    ['去保存', { unsaved: { final_title: '大号收纳箱' } }],
    ['采用方案', { unsaved: { final_title: '收纳箱' } }],
    ['采用并做图', { plan: { ...review, proposed: withAi } }],
    ['继续上架', { plan: adopted }],
    // Another program makes its links.
    ['查看上架任务', { plan: adopted, job: { state: 'bind_ready' } }],
    ['重新采用', { plan: adopted, form: { skus: [{ ...sku, price: 10 }] } }],
    ['去核对', { plan: record('commit_uncertain') }],
    ['去上架', { plan: { ...record('committed'), task_handoff: { status: 'synced' } } }],
  ];
  // The case itself is the message, so a failure shows which product got the wrong button.
  for (const [main, product] of cases) assert.equal(mainStep(product), main, JSON.stringify(product));
});
