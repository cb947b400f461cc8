/*
 * Runs validate against plans from each way of making them, against plans with one planted fault,
 * and against plans with values of the wrong type. The plans start from modelPlan and are typed,
 * extended by templates or led through the image workbench, which keeps its state in the product's
 * preparation. The last test covers the one case in which unfinished images are accepted: the
 * draft that is stored with the product and still open.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import { isWaiting } from '../../../contract/images/planned-image.ts';
import type { ProductPlan } from '../../../contract/products/plan.ts';
import { build } from '../../../images/design/sop-image-content-v2/index.ts';
import { factsOf, type PlannedProduct, skusOf } from '../../../images/plans/planned-product.ts';
import { type DraftRequest, operate } from '../../../images/plans/sop-image-workbench/index.ts';
import { testAttachment, testPlannedProduct } from '../../../images/plans/test-planned-product.ts';
import { Refusal } from '../../../platform/refusal.ts';
import { capture } from '../p6-product-plan-dependencies.ts';
import * as skuPlan from '../sop-sku-plan.ts';
import { autoTypeUnifiedImages } from './images/drawn-by-templates.ts';
import { modelPlan } from './test-model-plan.ts';
import { validate } from './validate.ts';

function product(): PlannedProduct {
  const attachments = [
    testAttachment('front', 'product_primary'),
    testAttachment('style', 'style_reference'),
  ];
  return testPlannedProduct({ attachments });
}

/** The plan with the images that the seller has planned and handed over. Those that still lack something are removed. */
function workbenchPlan(planned: PlannedProduct, image_system_version?: 2): ProductPlan {
  const { preparation } = planned;
  preparation.operation_plan = { proposed: modelPlan(planned) };
  // Stores the resulting plan after each operation, because the next one starts from what the
  // product holds. The operations therefore have to run in this order.
  const run = (request: DraftRequest) => {
    const { draft, operation_plan } = operate(planned, request, { capture });
    preparation.operation_plan = operation_plan;
    return draft?.images ?? [];
  };
  // With version 2 the images are there right after create; otherwise a separate generate step
  // delivers them.
  const designed = run({ operation: 'create', image_system_version });
  const images = image_system_version ? designed : run({ operation: 'generate' });
  // Waiting images are taken out of the list and also named as deleted in the same patch, so that
  // apply hands over only images that lack nothing.
  const deleted_images = images.filter(isWaiting);
  run({ operation: 'save', patch: { images: images.filter(image => !isWaiting(image)), deleted_images } });
  run({ operation: 'apply' });
  return preparation.operation_plan.proposed ?? {};
}

test('every plan that the program makes itself is valid, also when it is read again', () => {
  // The result of build is spread last, so its fields replace those of the typed plan.
  const contentPlan = (planned: PlannedProduct): ProductPlan => {
    const plan = autoTypeUnifiedImages(modelPlan(planned), planned, []);
    const { sources } = planned;
    const data = { facts: factsOf(planned), skus: skusOf(planned), selling_points: plan.selling_points };
    return { ...plan, image_system_version: 1, ...build({ base: plan, sources, ...data }) };
  };
  // The plans are made only inside the loop, after the form has got its two spec names. Each row
  // has a product of its own, since making a plan may change the preparation.
  const plans: [name: string, planned: PlannedProduct, make: (planned: PlannedProduct) => ProductPlan][] = [
    ['described', product(), modelPlan],
    ['typed', product(), planned => autoTypeUnifiedImages(modelPlan(planned), planned, [])],
    ['drawn by templates', product(), contentPlan],
    ['planned by templates', testPlannedProduct(), planned => workbenchPlan(planned)],
    ['designed', testPlannedProduct(), planned => workbenchPlan(planned, 2)],
  ];
  for (const [name, planned, make] of plans) {
    Object.assign(planned.form, { spec1: '颜色', spec2: '尺寸' });
    const plan = capture(make(planned), planned);
    // Built from the captured plan's own rows and images, so it has to come after capture.
    plan.sku_plan = skuPlan.build({
      form: planned.form,
      rows: plan.sku_copy,
      images: plan.images,
      item_code: planned.item_code,
    });
    const valid = assertPasses(name, () => validate(plan, planned));
    // Equal content but a different images array: validate returns a deep copy, and the caller can
    // change it without touching the plan that was checked.
    assert.deepEqual(valid, plan);
    assert.notEqual(valid.images, plan.images);
    // The round trip through JSON stands for a plan that was stored and read, which drops
    // undefined fields. Title and SKU texts are taken out as well, so this passes only because
    // image_only skips their checks.
    const { title: _, sku_copy: __, ...images } = JSON.parse(JSON.stringify(valid));
    assertPasses(name, () => validate(images, planned, { image_only: true }));
  }
});

test('the first fault of a plan is named', () => {
  const planned = product();
  const typedPlan = autoTypeUnifiedImages(modelPlan(planned), planned, []);
  // The numbers in the expected messages count from one: main-3 is at index 2 and is reported as 第
  // 3 张图片.
  const [hero = 0, open = 0, detail = 0, described = 0] = ['main-1', 'main-3', 'detail-1', 'sku-1'].map(id =>
    typedPlan.images?.findIndex(image => image.id === id),
  );
  const image = (index: number, changes: object) => (plan: ProductPlan) =>
    Object.assign(plan.images?.[index] ?? {}, changes);
  const field = (changes: object) => (plan: ProductPlan) => Object.assign(plan, changes);
  const title = '经营方案需要制作方向和30字标题';
  // A string has to equal the whole message, a pattern only has to match. The flag marks faults in
  // texts that image_only doesn't check; audiences and selling points lack it because they are
  // checked in both modes. Some values sit right at a limit: titles of 29 and 31 characters around
  // the required 30, where 𠮷 counts as one character though it takes two UTF-16 units, and 126
  // images where 125 are allowed.
  const cases: [change: (plan: ProductPlan) => unknown, message: string | RegExp, isOfTexts?: boolean][] = [
    [field({ schema_version: 2 }), /方案的内容不完整/],
    [field({ note: JSON.parse('['.repeat(20_000) + ']'.repeat(20_000)) }), /方案的内容不完整/],
    [field({ direction: ' ' }), title, true],
    [field({ title: '字'.repeat(29) }), title, true],
    [field({ title: `${'字'.repeat(30)}𠮷` }), title, true],
    [field({ audiences: [{ description: '家庭', status: 'confirmed' }] }), /目标人群/],
    [field({ selling_points: [{ text: '防水', fact_ids: ['gone'] }] }), /卖点“防水”没有已确认的商品事实/],
    [field({ selling_points: [{ text: '防水', fact_ids: [] }] }), /卖点“防水”没有已确认的商品事实/],
    [field({ images: [] }), /还没有图片/],
    [({ images = [] }) => images.push(...Array(126 - images.length).fill(images[0])), /最多支持 125 张/],
    [image(open, { id: 'main-1' }), /重复的图片/],
    [image(open, { id: 'a/b' }), /第 3 张图片的规划不完整/],
    [image(open, { fact_ids: ['gone'] }), /第 3 张图片用到了商品没有的已确认事实/],
    [image(open, { reference_ids: ['gone'] }), /第 3 张图片用到了商品没有的照片/],
    [image(open, { recipe: {} }), /主图的类型认不出来/],
    [image(open, { height: 1000 }), '图片尺寸与当前生产接口不一致'],
    [image(open, { image_type: 'marketing_hero', purpose: 'detail' }), /营销主图的规划有误/],
    [image(open, { status: 'completed' }), '图片计划不能携带未经生产验收的成品状态'],
    [image(hero, { copy: '新品' }), /标准主图/],
    [image(detail, { height: 1000 }), '图片尺寸与当前生产接口不一致'],
    [image(detail, { detail_type: undefined }), 'typed Detail Plan 详情项结构无效'],
    [image(detail, { copy: '产品总览\n防水收纳箱' }), /详情图和它的规划不一致/],
    [image(described, { sku_ids: [] }), 'SKU图必须明确关联原SKU'],
    [image(described, { sku_ids: ['s2'] }), /SKU“白色 \/ 小号”还没有SKU图/],
    [({ detail_plan }) => Object.assign(detail_plan ?? {}, { version: 1 }), /详情图的尺寸不一致/],
    [
      ({ detail_plan }) => Object.assign(detail_plan?.items[0] ?? {}, { detail_type: 'D4' }),
      /没有选过的细节图/,
    ],
    [({ detail_plan }) => detail_plan?.items.pop(), /详情图和它的规划不一致/],
    [({ sku_copy }) => sku_copy?.pop(), /SKU文案与当前SKU不一致/, true],
    [({ sku_copy }) => Object.assign(sku_copy?.[0] ?? {}, { price: 1 }), /SKU文案与当前SKU不一致/, true],
    [({ sku_copy }) => Object.assign(sku_copy?.[0] ?? {}, { id: 's2' }), /SKU文案与当前SKU不一致/, true],
  ];
  for (const [change, message, isOfTexts = false] of cases) {
    // Each case gets a fresh copy, otherwise an earlier fault would be the first one found in all
    // later cases.
    const plan = structuredClone(typedPlan);
    change(plan);
    const name = String(message);
    assert.throws(() => validate(plan, planned), { message }, name);
    // Without the texts, a fault either disappears or is refused with the same message as before.
    const validateImages = () => validate(plan, planned, { image_only: true });
    if (isOfTexts) assertPasses(name, validateImages);
    else assert.throws(validateImages, { message }, name);
  }
});

test('whatever a model puts into a plan is accepted or refused', () => {
  const planned = product();
  const [designed] = workbenchPlan(testPlannedProduct(), 2).images ?? [];
  const typed = autoTypeUnifiedImages(modelPlan(planned), planned, []);
  // The second proposal has a designed image and version 2, which takes validate through branches
  // that the typed plan doesn't reach.
  const proposals = [typed, { ...modelPlan(planned), image_system_version: 2, images: [designed] }];
  // Replaces every value at every depth, whole lists and records included, once by null, once by a
  // number and once by a record that doesn't belong there.
  for (const proposal of proposals)
    for (const path of pathsOf(proposal))
      for (const value of [null, 5, { x: 1 }]) {
        const changed = structuredClone(proposal) as Node;
        // Walks to the holder of the last key. For images, 0, id this is the first image, whose id
        // is then replaced; for a path of one key it is the plan itself.
        const parent = path.slice(0, -1).reduce((part, key) => part[key] as Node, changed);
        parent[path.at(-1) ?? ''] = value;
        // Passing is fine, as some values are optional or not checked. What must not get out is an
        // error other than a Refusal, such as a TypeError from reading a property of null.
        try {
          validate(changed, planned);
        } catch (error) {
          assert.ok(error instanceof Refusal, `${path.join('.')}: ${JSON.stringify(value)}, ${error}`);
        }
      }
});

type Node = Record<string, unknown>;

/**
 * Lists a container before its parts, with array indexes as strings: { a: [5] } gives the paths a
 * and a, 0.
 */
function pathsOf(value: unknown): string[][] {
  if (typeof value !== 'object' || value === null) return [];
  return Object.entries(value).flatMap(([key, part]) => [
    [key],
    ...pathsOf(part).map(path => [key, ...path]),
  ]);
}

test('only the draft that the seller works on can be left unfinished', () => {
  const planned = testPlannedProduct();
  const { preparation } = planned;
  const { draft } = operate(planned, { operation: 'create' }, { capture });
  const image_draft = { ...(draft as ImageDraft), image_plan_id: 'plan' };
  preparation.operation_plan = { image_draft };
  // A plan without images is normally refused, so it passes below only because the draft counts as
  // open.
  const plan = { ...modelPlan(planned), images: [], image_draft_version_id: 'earlier' };
  validate(plan, planned, { editable_image_draft: image_draft });

  // The draft has to be the very object that the preparation holds, so even an equal copy is
  // refused. The plan then counts as handed over, and the draft version it names can't be
  // resolved.
  const refused = [{ ...image_draft }, { ...image_draft, image_plan_id: undefined }, null];
  for (const editable_image_draft of refused)
    assert.throws(() => validate(plan, planned, { editable_image_draft }), /图片草稿来源版本无效/);
  // This draft is stored itself, so it does count as open and gets as far as validateDraft, which
  // refuses its revision.
  const broken = { ...image_draft, revision: 0 };
  preparation.operation_plan = { image_draft: broken };
  assert.throws(() => validate(plan, planned, { editable_image_draft: broken }), /图片草稿结构无效/);
  preparation.operation_plan = { image_draft };
  // Changes the stored object in place. It is still the same draft, but a promoted one is finished
  // and no longer open.
  image_draft.state = 'promoted';
  assert.throws(() => validate(plan, planned, { editable_image_draft: image_draft }), /图片草稿来源版本无效/);
});

/**
 * Names the case in the error and keeps the original one as its cause, since many cases share one
 * test.
 */
function assertPasses<T>(name: string, run: () => T): T {
  try {
    return run();
  } catch (error) {
    throw new Error(`the plan is refused: ${name}`, { cause: error });
  }
}
