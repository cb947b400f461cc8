/*
 * Checks the seller's edits of a plan that waits for approval: its title, its spec names, its SKUs
 * planned anew and its execution policy. A helper stores a plan at revision 1 for a product with
 * filled orders, and each test then sends edits through the product's own actions, one after
 * another. The plan is read back from the product, so the tests see what was stored and not just
 * what an action returned. Planning SKUs anew needs the category's rules, which the category_rules
 * action has to bring in first.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Payload } from '../../../../contract/commands/index.ts';
import type { ImageKind, ImageSlot } from '../../../../contract/images/planned-image.ts';
import { categoryNames } from '../../../../contract/listings/drafts.ts';
import type { ProductPlan, ProductPlanRecord } from '../../../../contract/products/plan.ts';
import { build } from '../../../plan/sop-sku-plan.ts';
import { openFilledOrders, TITLE } from '../../orders/test-order.ts';

/**
 * One row for each SKU of the draft. The blanks around the first text have to be trimmed, and the
 * empty second text has to be accepted.
 */
const ROWS = [
  { sku_id: 's1', sale_content: ' 白色大号 ' },
  { sku_id: 's2', sale_content: '' },
];

/** A product whose plan waits for the seller. */
async function openPlan(t: TestContext) {
  const product = await openFilledOrders(t);
  const { read, store, invoke, act, builder_id } = product;
  const { form } = await invoke('builder.get', { id: builder_id });
  // A SKU's image lists that SKU in sku_ids, while the main image lists none.
  const images = [image('main'), ...(form.skus ?? []).map(({ id }) => image('sku', id))];
  const options = await invoke('builder.spec_options', {
    store_id: form.store_id ?? '',
    categories: categoryNames(form),
  });
  const proposed: ProductPlan = {
    schema_version: 1,
    direction: '家用收纳',
    title: TITLE,
    images,
    audiences: [],
    selling_points: [],
    title_decision: {
      original_title: TITLE,
      ai_suggested_title: TITLE,
      final_title: TITLE,
      source: 'ai',
    },
    sku_copy: (form.skus ?? []).map(({ id, value1, value2 }) => ({ id, value1, value2, fact_ids: [] })),
    sku_plan: build({ form, images, item_code: 'SP-1' }, options),
  };
  const operation_plan: ProductPlanRecord = { state: '待审核方案', revision: 1, proposed };
  await store({ operation_plan });

  // Reads the product anew on each call, so edit sends the revision that the last change has left.
  // A body with its own plan_revision overrides that one, as the outdated 0 in the first test
  // does.
  const plan = async () => (await read()).preparation.operation_plan ?? {};
  /** Changes the plan as it is now. */
  const edit = async (action: string, body: Payload) =>
    (await act(action, { plan_revision: (await plan()).revision, ...body })).preparation.operation_plan
      ?.proposed ?? {};
  return { ...product, plan, edit };
}

function image(kind: ImageKind, sku?: string): ImageSlot {
  const size = { order: 1, width: 1024, height: 1024 };
  const sku_ids = sku ? [sku] : [];
  return { id: sku ?? kind, kind, ...size, copy: '', scene: '', sku_ids, fact_ids: [], reference_ids: [] };
}

test('a change that is refused leaves the plan as it was', async t => {
  const { act, edit, plan } = await openPlan(t);
  // Without the rules, the refresh cases below would be refused for want of them and never reach
  // the checks on rows and types.
  await act('category_rules');
  const before = await plan();
  // The policy's JSON gets exactly the given length: the empty note takes 11 characters, so 5001
  // leaves 4990 for the text.
  const policy = (length: number) => ({
    execution_policy: { note: 'x'.repeat(length - '{"note":""}'.length) },
  });
  // Among the refresh cases, the first has one row for two SKUs. The second names s2 twice, which
  // only the number of rows gives away. The other two repeat a type and choose three.
  const cases: [string, Payload, RegExp][] = [
    ['plan_title_set', { title: TITLE.slice(1) }, /正好 30 个字，现在有 29 个/],
    ['plan_title_set', { title: TITLE, plan_revision: 0 }, /请重新读取/],
    ['plan_title_set', { source: 'restore_original', title: '别的标题' }, /恢复原值不能替换为其他标题/],
    [
      'plan_spec_names_set',
      { names: ['颜色分类', '口味'], source: 'manual' },
      /not in current platform options/,
    ],
    ['plan_sku_refresh', { rows: ROWS.slice(1) }, /SKU刚刚有改动/],
    ['plan_sku_refresh', { rows: [...ROWS, ...ROWS.slice(1)] }, /SKU刚刚有改动/],
    ['plan_sku_refresh', { rows: ROWS, spec_types: ['颜色分类', '颜色分类'] }, /一到两个不同的/],
    ['plan_sku_refresh', { rows: ROWS, spec_types: ['颜色分类', '规格', '数量'] }, /一到两个不同的/],
    ['plan_policy_save', policy(5001), /图片与执行策略无效/],
    ['plan_policy_save', { execution_policy: [] }, /图片与执行策略无效/],
    ['plan_policy_save', { execution_policy: { ai_image_generation: true } }, /请先选择本次方案图片渠道/],
  ];
  for (const [action, body, message] of cases) await assert.rejects(edit(action, body), message);
  // The whole record is compared, so a refused edit must not even raise the revision.
  assert.deepEqual(await plan(), before);
  // One character less than the refused policy, which pins the limit from both sides.
  await edit('plan_policy_save', policy(5000));
  assert.equal((await plan()).revision, 2);
});

test('the seller changes title and names also after the SKUs have got other prices', async t => {
  const { save, read, edit, plan, id } = await openPlan(t);
  const { form } = await read();
  // Only the draft gets the new price here. The plan has to take it over when its names are
  // changed further down.
  await save({ skus: form?.skus?.map(sku => ({ ...sku, price: 45 })) });
  // Two characters replace two, so the title keeps its 30 while it gains a word that counts as a
  // rule hit.
  const title = `最佳${TITLE.slice(2)}`;
  // An unknown source is recorded as manual.
  const { title_decision } = await edit('plan_title_set', { title, source: 'somebody' });
  assert.deepEqual([title_decision?.final_title, title_decision?.source], [title, 'manual']);
  assert.deepEqual(
    (await plan()).rule_hits?.map(({ word }) => word),
    ['最佳'],
  );
  // No title is sent, so the original comes from the title decision, which must have survived the
  // edit before.
  assert.equal((await edit('plan_title_set', { source: 'restore_original' })).title, TITLE);

  const { sku_plan } = await edit('plan_spec_names_set', { names: ['款式', '尺寸'], source: 'manual' });
  assert.deepEqual(
    sku_plan?.dimensions.map(({ spec_name }) => spec_name),
    ['款式', '尺寸'],
  );
  assert.equal(sku_plan?.combinations[0]?.price, 45);
  // Three edits since revision 1 make 4, and the executable plan's id carries the same number.
  const { revision, execution_ready_plan } = await plan();
  assert.deepEqual([revision, execution_ready_plan?.plan_version_id], [4, `${id}:plan:4`]);
});

test("SKUs are planned anew only with the marketplace's rules for the store and the category", async t => {
  const { act, edit } = await openPlan(t);
  // The first dimension gets a name unlike its type, so that the check below can tell the two
  // apart.
  const request = { rows: ROWS, spec_types: ['款式', '规格'], spec_names: ['尺寸', '规格'] };
  await assert.rejects(edit('plan_sku_refresh', request), /当前店铺与类目规则证据无效/);
  await act('category_rules');
  const { sku_plan } = await edit('plan_sku_refresh', request);
  assert.deepEqual(
    sku_plan?.combinations.map(({ sale_content }) => sale_content),
    ['白色大号', ''],
  );
  const [first] = sku_plan?.dimensions ?? [];
  assert.deepEqual([first?.spec_type, first?.spec_name], ['款式', '尺寸']);
  // The plan's own types still count when another part of it is changed.
  assert.deepEqual((await edit('plan_title_set', { title: TITLE })).sku_plan, sku_plan);
});
