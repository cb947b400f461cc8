/*
 * Checks what keeps a plan from being carried out, by starting from a plan that passes and
 * changing parts of it. plannedImages takes a test product through the image workbench to a
 * proposed plan; `check` puts a form, category rules, a store, a policy, a title and a SKU plan
 * around it, applies the changes and calls executionReadiness. The first test proves that the base
 * has no blocking items, so the codes of a later case come from its changes. The last test asks
 * imageReadiness directly, because its plan has neither a title nor a SKU plan.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import type { ExecutionPolicy, ProductPlan } from '../../../contract/products/plan.ts';
import type { StoreRecord } from '../../../contract/stores.ts';
import type { PlannedProduct } from '../../../images/plans/planned-product.ts';
import { operate, resolveDraftSources } from '../../../images/plans/sop-image-workbench/index.ts';
import { testPlannedProduct } from '../../../images/plans/test-planned-product.ts';
import { planning } from '../current-skus.ts';
import { build } from '../sop-sku-plan.ts';
import { executionReadiness } from './execution-readiness.ts';
import { autoTypeUnifiedImages } from './images/drawn-by-templates.ts';
import { imageReadiness } from './images/readiness.ts';

/**
 * The last character takes two UTF-16 units: the title has 30 code points but a `length` of 31. It
 * passes only while titles are counted by code points.
 */
const TITLE = '折叠收纳箱家用大容量衣物整理箱带盖卧室床底玩具储物盒加厚款𠮷';
const CATEGORY = ['家居日用', '收纳整理', '收纳箱'];

/** A product with a plan for its images, which were designed or are drawn from templates. */
function plannedImages(image_system_version?: 2): { product: PlannedProduct; plan: ProductPlan } {
  const product = testPlannedProduct();
  const { preparation } = product;
  // Each operation starts from the plan that the one before left on the preparation, so the result
  // has to be stored there and the order create, generate, save, apply matters.
  const run = (operation: string, patch?: object) => {
    const request = { operation, image_system_version, patch };
    preparation.operation_plan = operate(product, request, planning).operation_plan;
    return preparation.operation_plan;
  };
  run('create');
  const { images = [] } = run('generate').image_draft ?? {};
  // Splits the generated images in two: first those with needs_processing set, then the rest. `!!`
  // makes a missing mark count as false.
  const [waiting, planned] = [true, false].map(waits => images.filter(i => !!i.needs_processing === waits));
  // Images that still wait for something are saved as deleted, so the plan that is applied next
  // holds only those that are ready.
  run('save', { images: planned, deleted_images: waiting });
  const { proposed = {} } = run('apply');
  // The sources are worked out from the applied plan, so this can't move above `apply`. The cases
  // that empty `sources` show that a plan with generated images relies on them.
  product.sources = resolveDraftSources(proposed, preparation) ?? [];
  return { product, plan: proposed };
}

/** A plan that can be carried out once the changes to its parts are taken back. */
function check(changes: Record<string, object> = {}, image_system_version?: 2) {
  // A new product and plan for each call. The changes are written into these objects, so sharing
  // them would carry one case over into the next.
  const { product, plan: proposed } = plannedImages(image_system_version);
  const { preparation, form } = product;
  const { images = [] } = proposed;
  const [category1, category2, category3] = CATEGORY;
  const attributes = [{ name: '材质', value: '塑料' }];
  Object.assign(form, {
    store_id: 'store1',
    category1,
    category2,
    category3,
    attributes,
    spec1: '颜色',
    spec2: '尺寸',
  });

  const attribute = {
    name: '材质',
    required: true,
    important: false,
    options: ['塑料', '布'],
    options_complete: true,
  };
  // Times are in seconds, so Date.now() is divided by 1000. The rules stay valid for 60 seconds,
  // far longer than a check takes; the stale case sets the current second, rounded down, which has
  // already been reached.
  const rules = {
    store_id: 'store1',
    category: CATEGORY,
    category_id: '9',
    platform: true,
    warnings: [],
    category_identity_source: 'internal_catalog',
    source: 'store_browser',
    sources: ['店铺后台'],
    cache_schema_version: 1,
    rules_hash: 'r',
    rule_version: '1',
    captured_at: 1,
    fetched_at: 1,
    expires_at: Date.now() / 1000 + 60,
    hash: 'h',
    fields: [attribute],
  };
  Object.assign(preparation, { category_rules: rules });
  // The blanks around 是 belong to the base plan, which must pass: a store counts as enabled with
  // them too.
  const store: StoreRecord = { record_id: 'store1', fields: { 是否启用: ' 是 ', 店铺后台名称: '暖屿' } };
  const policy: ExecutionPolicy = {
    ai_image_generation: true,
    image_profile_id: 'channel-1',
    image_types: ['main', 'marketing_main', 'detail', 'sku'],
    publish_mode: 'manual_review',
    auto_task_generation: false,
    retry_policy: { max_attempts: 0 },
    inventory_policy: { mode: 'frozen' },
    exception_policy: { mode: 'pause_for_review' },
  };
  // Built before the changes are applied. A case that then sets a SKU's price to 1 makes the plan
  // differ from the form, which is what sku_plan_invalid reports.
  const sku_plan = build({ form, images, item_code: product.item_code });
  const title_decision = { original_title: '', ai_suggested_title: '', final_title: TITLE, source: 'manual' };
  const plan = {
    ...proposed,
    title: TITLE,
    title_decision,
    execution_policy: policy,
    sku_plan,
  } as ProductPlan;

  // Names for the objects that a case can change. They are the very objects that the plan and
  // product hold, not copies: `detail` is an element of `plan.images`, so a change to it reaches
  // the readiness check.
  const parts: Record<string, object | undefined> = {
    product,
    preparation,
    form,
    sku: form.skus?.[0],
    store,
    rules,
    attribute,
    plan,
    policy,
    combination: sku_plan.combinations[0],
    detail: images.find(({ kind }) => kind === 'detail'),
    skuImage: images.find(({ kind }) => kind === 'sku'),
    hero: images.find(({ image_type }) => image_type === 'standard_hero'),
  };
  // The assignment is shallow: a nested object such as retry_policy or a store's `fields` is
  // replaced as a whole, while fields that a case doesn't name keep their values.
  for (const [part, change] of Object.entries(changes)) Object.assign(parts[part] ?? {}, change);
  return executionReadiness(plan, product, [store]);
}

test('no plan of the own image systems is refused by the rules of another one', () => {
  // Version 2 and no version take different image rules, as the later cases show: the same bad
  // detail copy gives image_design_invalid with 2 and image_content_v2_invalid without.
  for (const system of [2, undefined] as const) {
    const { execution_ready, blocking_items, rule_evidence } = check({}, system);
    assert.deepEqual([execution_ready, blocking_items], [true, []]);
    assert.equal(rule_evidence.store_id, 'store1');
  }
});

test('each thing that a plan relies on is named while it is open', () => {
  // No codes means that the plan must still pass. Such rows mark the edge of a rule: with
  // fetched_at 0, a rule_version of null blocks but 0 counts as a version, and an option outside
  // the list is allowed once the attribute is `multiple`. The changed title still has 30 code
  // points, one cut in front and one added behind, so it fails only because it differs from
  // final_title.
  const cases: [codes: string[], changes: Record<string, object>, system?: 2][] = [
    [['category_scope_mismatch', 'store_missing'], { form: { store_id: '' } }],
    [['store_not_found'], { store: { record_id: 'store2' } }],
    [['store_disabled', 'store_identity_missing'], { store: { fields: { 是否启用: '' } } }],
    [
      ['category_scope_mismatch', 'multiple_stores', 'store_not_found'],
      { form: { store_ids: ['store1', 'store2'] } },
    ],
    [['category_rules_missing'], { preparation: { category_rules: null } }],
    [['category_rules_not_from_platform'], { rules: { platform: false } }],
    [['category_rules_stale'], { rules: { expires_at: Math.floor(Date.now() / 1000) } }],
    [['category_rules_incomplete'], { rules: { fields: [] } }],
    [['rule_fetched_at_missing'], { rules: { rule_version: null, fetched_at: 0 } }],
    [[], { rules: { rule_version: 0, fetched_at: 0 } }],
    [['attribute_marks_missing'], { attribute: { important: undefined } }],
    [['attribute_required_missing'], { form: { attributes: [] } }],
    [['attribute_option_invalid'], { attribute: { options: ['布'] } }],
    [[], { attribute: { options: ['布'], multiple: true } }],

    [['execution_policy_missing'], { plan: { execution_policy: null } }],
    [['publish_mode_invalid'], { policy: { publish_mode: 'now' } }],
    [['retry_policy_invalid'], { policy: { retry_policy: { max_attempts: 4 } } }],
    [['inventory_policy_invalid'], { policy: { inventory_policy: { mode: 'source' } } }],
    [['selling_points_unsupported'], { plan: { selling_points: [{ text: '可折叠', fact_ids: [] }] } }, 2],
    [['title_not_final'], { plan: { title: `${TITLE.slice(1)}箱` } }],
    [['sku_plan_invalid'], { sku: { price: 1 } }],
    [['sku_fields_incomplete'], { combination: { sale_content: '' } }],

    [['image_profile_missing'], { policy: { image_profile_id: '../1' } }],
    [['image_types_invalid'], { policy: { image_types: ['sku', 'sku'] } }],
    [['product_primary_missing'], { product: { sources: [] } }],
    [[], { product: { sources: [] }, policy: { ai_image_generation: false } }],
    [['image_design_invalid'], { detail: { copy: '最好用' } }, 2],
    [['image_content_v2_invalid'], { detail: { copy: '最好用' } }],
    [['image_already_finished'], { detail: { path: '/a.png' } }, 2],
    [['standard_hero_invalid'], { hero: { copy: '最好用' } }],
    [['image_count_invalid'], { plan: { count_contract: undefined } }, 2],
    [['image_plan_missing'], { hero: { purpose: 'marketing' } }, 2],
    [['sku_anchor_missing'], { skuImage: { reference_ids: ['front'] } }, 2],
    // Its photo can come later.
    [[], { skuImage: { reference_ids: ['front'], needs_input: true } }, 2],
  ];
  for (const [codes, changes, system] of cases) {
    const { execution_ready, blocking_items } = check(changes, system);
    // The codes are sorted, so a case must list its own in alphabetical order. Duplicates stay in:
    // a code reported twice fails the case.
    const found = blocking_items.map(({ code }) => code).sort();
    assert.deepEqual([found, execution_ready], [codes, codes.length === 0], JSON.stringify(changes));
  }
});

test('SKUs without the names of their specs lack nothing else', () => {
  const { product, plan } = plannedImages();
  const names = { spec1: '', spec2: '' };
  const form = { ...product.form, ...names };
  // Built from the form without spec names and handed over as a change, since `check` builds its
  // own SKU plan while the names are still there.
  const sku_plan = build({ form, images: plan.images, item_code: product.item_code });
  const { blocking_items } = check({ form: names, plan: { sku_plan } });
  // Compares the whole list of reasons. Missing spec values or sale content would add a second
  // one, so this proves that the nameless specs are reported just once.
  assert.deepEqual(
    blocking_items.map(({ reason }) => reason),
    ['还没有选择规格名称'],
  );
});

test('an important attribute without a value is only a hint', () => {
  // The form has a value for 材质 only, so renaming the attribute leaves it unfilled. With
  // `required` true it would block.
  const attribute = { name: '适用空间', required: false, important: true };
  const { execution_ready, warnings } = check({ attribute });
  assert.deepEqual([execution_ready, warnings], [true, ['建议填写重要属性：适用空间']]);
});

test('of a plan that a model has proposed, only the images that nobody can draw are in the way', () => {
  const { product, plan } = plannedImages();
  // Drops the sources that belong to particular SKUs and keeps those of the product as a whole.
  product.sources = product.sources.filter(({ sku_ids = [] }) => sku_ids.length === 0);
  // Three main images and one detail image, all with the same copy and the same reference. The
  // index runs over the whole list, so the ids are main-0, main-1, main-2 and detail-3.
  const proposed = ['main', 'main', 'main', 'detail'].map((kind, index) => {
    return { id: `${kind}-${index}`, kind, copy: '可折叠', scene: '', sku_ids: [], reference_ids: ['front'] };
  });
  const images = proposed as unknown as ImageSlot[];
  const execution_policy: ExecutionPolicy = {
    ai_image_generation: true,
    image_profile_id: 'channel-1',
    image_types: ['main', 'detail'],
  };
  const { selling_points } = plan;
  const own: ProductPlan = { image_system_version: 1, selling_points, images, execution_policy };
  const typed = autoTypeUnifiedImages(own, product, []);
  // A function, because it is asked twice: once for the typed plan as it is, and again after the
  // copy of its first detail item has changed.
  const found = () => imageReadiness(typed, product).blocking_items.map(({ field }) => field);
  assert.deepEqual(found(), ['image_plan.main-2']);
  Object.assign(typed.detail_plan?.items[0] ?? {}, { copy: '最好用' });
  // The change adds its own blocking item and leaves the one for main-2 in place.
  assert.deepEqual(found(), ['image_plan.main-2', 'detail_plan']);
});
