/*
 * Runs plan generation and the filling of category and attributes against a host kept in memory,
 * with `window.listingApp.invoke` answered from a table. The answers read and change `stored`,
 * while `failing`, `proposed` and `asked` steer what they say. Tests open a product, let it work,
 * save its edits, and then compare `stored`, the commands in `sent`, or the product's own state.
 * These variables are shared by all the tests and set anew before each one, so a test may change
 * them freely.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { AttributeDefinition } from '../../contract/listings/category-rules.ts';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import type {
  CategoryCandidate,
  ProductClassification,
} from '../../contract/products/category-and-benchmark.ts';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import { emptySku } from '../../contract/skus/new-sku.ts';
import { generatePlan, PLAN_PLACE } from './generate-plan.ts';
import { createOpenProduct, type OpenProduct, type PlannedJob } from './open-product/index.ts';
import { factsFilled, followFacts } from './sections/basic/attributes-from-facts.ts';
import { CATEGORY_PLACE, chooseCategory } from './sections/basic/category.ts';
import { finishBasics } from './sections/basic/finish-basics.ts';

/**
 * The last level is the one that counts for the choice: 陶瓷马克杯 contains 马克杯 whole.
 */
const MUGS = ['厨房用品', '水具酒具', '马克杯'];
const RECOMMEND = 'sop.preparation_product_classification_recommend';

/** The product as its host keeps it. */
let stored: JobView & { form: DraftForm; revision: number };
/**
 * Commands in the order of their calls, including those that then fail.
 */
let sent: string[];
/** The commands that fail. */
let failing: string[];
/** The model's proposals. */
let proposed: string[][];
/** What the marketplace asks in a category, by its last level. */
let asked: Record<string, Partial<AttributeDefinition>[]>;

/**
 * Merges one level deep, so a list such as `attributes` replaces the stored one whole. Both
 * revisions go up by one with each change, and the preparation's is written last so that no caller
 * can override it. New objects are built instead of altering the old ones, which lets a test put
 * an earlier `preparation` back.
 */
function change(form: DraftForm, preparation: object = {}): JobView {
  const before = stored.preparation;
  stored = {
    ...stored,
    form: { ...stored.form, ...form },
    revision: stored.revision + 1,
    preparation: { ...before, ...preparation, revision: (before?.revision ?? 0) + 1 },
  };
  return stored;
}

const answers: Record<string, (payload: never) => unknown> = {
  'sop.get': () => stored,
  'sop.preparation_save': ({ form, data }: { form?: DraftForm; data: object }) => change(form ?? {}, data),
  'sop.preparation_attributes_save': ({ attributes }: DraftForm) => change({ attributes }),
  'sop.preparation_plan_generate': () =>
    change({}, { operation_plan: { state: '待审核方案', revision: 1, proposed: { title: '马克杯' } } }),
  // Even without proposals a classification is stored, with an empty list. `generatePlan` takes
  // that as already asked and doesn't ask again.
  [RECOMMEND]() {
    const candidates = proposed.map(path => ({ id: path.join(), path }) as CategoryCandidate);
    return change({}, { product_classification: { candidates } as ProductClassification });
  },
  'builder.category_attributes': ({ categories }: { categories: string[] }) => ({
    fields: (asked[categories[2] ?? ''] ?? []).map(field => ({ options: [], ...field })),
  }),
};

Object.assign(window, {
  listingApp: {
    async invoke(type: string, payload: never) {
      sent.push(type);
      // Thrown before the answer runs, so a failed command leaves `stored` as it was.
      if (failing.includes(type)) throw new Error('磁盘已满');
      // Copied in both directions: otherwise an edit in the open product could reach `stored`
      // without being saved, and the tests would pass for the wrong reason.
      return structuredClone(answers[type]?.(structuredClone(payload)));
    },
  },
});

beforeEach(() => {
  const facts = [
    ['材质', '陶瓷、硅胶'],
    ['产地', '景德镇'],
    ['工艺', '手工上釉'],
  ].map(([field, value]) => ({ id: field, field, value, status: 'confirmed' }));
  // Each SKU has a template row (4 and 5) and a first value, and no name is set for the specs.
  // That is what `generatePlan` requires before it names them, and the pack in `value2` brings in
  // the second name.
  const skus = ['橙色', '米白'].map((value1, row) => {
    return { ...emptySku(value1), value1, value2: '1装', source_template_row: row + 4 };
  });
  stored = {
    id: 'p',
    state: 'editing',
    revision: 1,
    form: { skus },
    preparation: { revision: 1, name: '陶瓷马克杯', facts },
  } as never;
  sent = [];
  failing = [];
  proposed = [MUGS, ['文具用品', '书写工具', '马克笔']];
  // A complete list of options: of the fact 陶瓷、硅胶 only 陶瓷 can be entered.
  const closed = { name: '材质', options: ['陶瓷', '玻璃'], options_complete: true };
  // No fact answers 风格 at first, so it stays out of the attributes. 工艺 has a fact but is asked
  // only in the category of the markers.
  asked = { 马克杯: [closed, { name: '产地' }, { name: '风格' }], 马克笔: [closed, { name: '工艺' }] };
});

/**
 * Starts from nothing but what the host has stored, so a second call in a test stands for a
 * restart.
 */
async function open(): Promise<OpenProduct> {
  const product = createOpenProduct('p', async () => true);
  await product.read();
  return product;
}
const times = (type: string) => sent.filter(other => other === type).length;

test('the first plan names the specs, finds the category, and answers its questions with facts', async () => {
  const product = await open();
  await generatePlan(product);
  await product.saveEdits();
  const { spec1, spec2, category1, category2, category3, attributes } = stored.form;
  assert.deepEqual([spec1, spec2], ['规格', '数量']);
  assert.deepEqual([category1, category2, category3], MUGS);
  assert.deepEqual(attributes, [
    { name: '材质', value: '陶瓷' },
    { name: '产地', value: '景德镇' },
  ]);

  // What the seller clears stays empty, also with the next plan after a restart.
  product.editForm({ category1: '', category2: '', category3: '', spec1: '', spec2: '', attributes: [] });
  await product.saveEdits();
  await generatePlan(await open());
  // Still the one request of the first plan. A product that has a plan skips both the naming of
  // specs and the search for a category.
  assert.equal(times(RECOMMEND), 1);
  assert.deepEqual([stored.form.category1, stored.form.spec1, stored.form.attributes], ['', '', []]);
});

test('only a category that the name says whole is chosen, and only as long as there is none', async () => {
  const cups = ['酒店用品', '餐具', '马克杯'];
  // In order: the name lacks 马克杯; two different paths end in it; the path has only two levels;
  // nothing is proposed. The last row passes because the same path twice is still one category.
  const cases: [name: string, proposals: string[][], chosen?: string][] = [
    ['陶瓷杯子', [MUGS]],
    ['陶瓷马克杯', [MUGS, cups]],
    ['陶瓷马克杯', [['厨房用品', '马克杯']]],
    ['陶瓷马克杯', []],
    ['陶瓷马克杯', [MUGS, MUGS], '马克杯'],
  ];
  // Has neither plan nor classification yet. Putting it back makes each round a first plan, which
  // is the only kind that looks for a category.
  const { preparation } = stored;
  for (const [name, proposals, chosen] of cases) {
    stored = { ...stored, form: {}, preparation: { ...preparation, name } as never };
    proposed = proposals;
    const product = await open();
    await generatePlan(product);
    await product.saveEdits();
    assert.equal(stored.form.category3, chosen, JSON.stringify([name, proposals]));
  }
  // The first level alone is enough to count as a category, so the seller's unfinished choice
  // isn't replaced and no model is asked.
  stored = { ...stored, form: { category1: '宠物用品' }, preparation };
  sent = [];
  await generatePlan(await open());
  assert.equal(times(RECOMMEND), 0);
});

test('without an answer about the category, the plan is there all the same', async () => {
  failing = [RECOMMEND];
  const product = await open();
  assert.ok(await generatePlan(product));
  const { outcomes, work } = product.state();
  // The failure is told at the category's place only. `generatePlan` returns the result of the
  // plan itself, which was there before the category was asked for.
  assert.deepEqual([outcomes[PLAN_PLACE], outcomes[CATEGORY_PLACE]?.kind, work], [undefined, 'error', null]);
});

test('what could not be read for the attributes is read again before the seller goes on', async () => {
  failing = ['builder.category_attributes'];
  const product = await open();
  await generatePlan(product);
  assert.deepEqual(product.state().job?.form.attributes, []);
  failing = [];
  // The category was chosen although its questions couldn't be read, so this call has to catch up
  // on the attributes.
  assert.equal(await finishBasics(product, PLAN_PLACE), true);
  await product.saveEdits();
  assert.deepEqual(stored.form.attributes?.[0], { name: '材质', value: '陶瓷' });
  // It is done once: what the seller removes then stays away.
  product.editForm({ attributes: [] });
  await finishBasics(product, PLAN_PLACE);
  assert.deepEqual(product.state().job?.form.attributes, []);
});

test('the attributes follow another category, without what the seller has entered', async () => {
  const product = await open();
  await generatePlan(product);
  product.editForm(({ attributes = [] }) => ({
    attributes: [...attributes, { name: '款式', value: '直筒' }],
  }));
  chooseCategory(product, { category1: '文具用品', category2: '书写工具', category3: '马克笔' });
  // `chooseCategory` isn't awaited. Without this wait, the save could come before the attributes
  // have been exchanged.
  await factsFilled(product);
  await product.saveEdits();
  // 产地 goes because the new category doesn't ask for it, and 工艺 comes from its fact. 款式 stays,
  // though neither category asks for it, because the seller entered it.
  assert.deepEqual(stored.form.attributes, [
    { name: '材质', value: '陶瓷' },
    { name: '款式', value: '直筒' },
    { name: '工艺', value: '手工上釉' },
  ]);
});

test('an attribute follows the fact that it comes from, until the seller enters or removes it', async () => {
  const product = await open();
  await generatePlan(product);
  // The rows build on each other in one product. An empty value removes the fact, and its
  // attribute goes with it, while 风格 from the row before stays.
  const cases: [field: string, value: string, material: string | undefined, style?: string][] = [
    ['材质', '玻璃', '玻璃'],
    ['风格', '简约', '玻璃', '简约'],
    ['材质', '', undefined, '简约'],
    ['材质', '陶瓷', '陶瓷', '简约'],
  ];
  const enter = async (field: string, value: string) => {
    // Read before the edit, because `followFacts` is given the job as it was until then.
    const { job } = product.state();
    product.editData(({ facts = [] }) => ({
      facts: [
        ...facts.filter(fact => fact.field !== field),
        ...(value ? [{ id: field, field, value, source: '手动填写', status: 'confirmed' as const }] : []),
      ],
    }));
    await followFacts(product, job as PlannedJob);
  };
  const filledIn = (name: string) =>
    product.state().job?.form.attributes?.find(attribute => attribute.name === name)?.value;
  for (const [field, value, material, style] of cases) {
    await enter(field, value);
    assert.deepEqual([filledIn('材质'), filledIn('风格')], [material, style], field + value);
  }
  // 竹 differs from what the fact had filled in, and 风格 is dropped by the same edit. New facts for
  // both must then neither overwrite the one nor bring back the other.
  product.editForm({ attributes: [{ name: '材质', value: '竹' }] });
  await enter('材质', '玻璃');
  await enter('风格', '北欧');
  assert.deepEqual(product.state().job?.form.attributes, [{ name: '材质', value: '竹' }]);
});

test('the seller goes on only when the attributes that they have typed are stored', async () => {
  const product = await open();
  const edited = [{ name: '材质', value: '玻璃' }];
  // Typed but not yet saved, so `finishBasics` has to store it first.
  product.keepInput({ attributes: { edited, before: [] } });
  failing = ['sop.preparation_attributes_save'];
  assert.equal(await finishBasics(product, PLAN_PLACE), false);
  // After the failed save the input is still held, so the second try can store it without the
  // seller typing it again.
  assert.deepEqual(product.state().unsaved.attributes, { edited, before: [] });
  assert.match(product.state().outcomes[PLAN_PLACE]?.text ?? '', /磁盘已满/);
  failing = [];
  assert.equal(await finishBasics(product, PLAN_PLACE), true);
  assert.deepEqual(stored.form.attributes, edited);
  assert.deepEqual([product.state().unsaved, product.state().outcomes], [{}, {}]);
});
