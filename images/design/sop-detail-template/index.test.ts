/*
 * Checks that detail images are made from confirmed product data and are refused once they no
 * longer agree with it. `tape` has enough data for an image of every type, and the tests change
 * one thing at a time to see which type drops out and why. Plans come from `buildDetailPlan`, and
 * their items then go to `validateDetail` with the same or altered data. Expected reasons are the
 * codes in `NeedsReviewError.analysis`, not the messages.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  DETAIL_TYPES,
  type DetailDecision,
  type DetailType,
  type ImageFact,
  type ImageSlot,
  type PlanningSource,
} from '../../../contract/images/planned-image.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { NeedsReviewError } from '../needs-review.ts';
import { build } from '../sop-image-content-v2/index.ts';
import { buildDetailPlan, type DetailPlanInput, validateDetail } from './index.ts';

function photo(id: string, role: PlanningSource['role']): PlanningSource {
  const dimensions = { width: 800, height: 800 };
  const file = { path: `/job/${id}.jpg`, name: `${id}.jpg`, sha256: `digest of ${id}`, dimensions };
  return { asset_id: id, id, role, confirmed: true, ...file };
}

/**
 * The field name is also the id, which is why selling points below can cite `特点` in `fact_ids`.
 */
function fact(field: string, value: unknown): ImageFact {
  return { id: field, field, value, status: 'confirmed' };
}

/**
 * The source fields make the rows of D5: id 4.5 gives `宽4.5cm 6卷`.
 */
function sku(id: string, fields: Partial<DraftSku> = {}): DraftSku {
  const source = { source_specification: `宽${id}cm`, source_quantity: 6, source_unit: '卷' };
  return { id, code: '', value1: id, value2: '', price: 9, stock: 1, image: '', ...source, ...fields };
}

/** A tape with an image of each type. */
function tape(): Required<Omit<DetailPlanInput, 'selling_points'>> & DetailPlanInput {
  // Built anew on each call, because the cases below change it in place. D4 is requested twice to
  // show that repeats are removed.
  return {
    category: null,
    canvas_version: 1,
    requested_types: ['D4', 'D4'],
    facts: [
      fact('商品名称', '透明封箱胶带'),
      fact('特点', ['封得牢', '低噪音']),
      fact('用途', '纸箱封口'),
      { ...fact('商品细节', '断面整齐'), structured: { region: null } },
      fact('使用步骤', '["拉出胶带","贴住封口"]'),
      fact('材质', 'BOPP薄膜'),
      fact('包装清单', '胶带6卷'),
      fact('售后', '破损补发'),
    ],
    skus: [sku('4.5'), sku('6')],
    sources: [photo('main', 'product_primary'), photo('close', 'product_detail')],
  };
}

function reasons(input: DetailPlanInput): Partial<Record<DetailType, string>> {
  const { items, decisions } = buildDetailPlan(input);
  const declined = (decisions as DetailDecision[]).filter(({ status }) => status !== 'available');
  // Each type must end up either as an image or as a declined decision, so a type that vanished
  // silently fails here.
  assert.equal(items.length + declined.length, DETAIL_TYPES.length);
  return Object.fromEntries(declined.map(({ type, reason }) => [type, reason]));
}

test('each type has its text from the data', () => {
  const plan = buildDetailPlan(tape());
  assert.deepEqual(plan.requested_types, ['D4']);
  // List values are joined on one line, while steps, given as JSON text, and SKUs get a line each.
  // The last image joins two facts, packing list and after-sales.
  assert.deepEqual(
    plan.items.map(({ copy }) => copy.split('\n')),
    [
      ['产品总览', '透明封箱胶带'],
      ['核心卖点', '封得牢、低噪音'],
      ['使用场景', '纸箱封口'],
      ['细节特写', '断面整齐'],
      ['规格一览', '宽4.5cm 6卷', '宽6cm 6卷'],
      ['使用步骤', '拉出胶带', '贴住封口'],
      ['材质与结构', 'BOPP薄膜'],
      ['包装售后', '胶带6卷', '破损补发'],
    ],
  );
});

test("data that a type can't use decline this type alone", () => {
  // Returns the change and doesn't make it yet, so that it can be applied to a fresh tape. A
  // mistyped field name would change nothing, as the value then goes to a throwaway object.
  const value = (field: string, given: unknown) => (input: ReturnType<typeof tape>) =>
    Object.assign(input.facts.find(fact => fact.field === field) ?? {}, { value: given });
  // An empty expectation means that all types are still made. So a number will do as material but
  // an object won't, and without a packing list the after-sales text is enough for D8.
  const cases: [(input: ReturnType<typeof tape>) => unknown, Partial<Record<DetailType, string>>][] = [
    [value('商品名称', '长'.repeat(2000)), { D1: 'text_too_long' }],
    [value('特点', '  '), { D2: 'missing_confirmed_field' }],
    [value('材质', 304), {}],
    [value('材质', { name: 'PP' }), { D7: 'missing_confirmed_field' }],
    [value('包装清单', ''), {}],
    [value('使用步骤', '拉出胶带\n贴住封口'), {}],
    // Nobody can tell where a step ends.
    [value('使用步骤', '拉出胶带，贴住封口'), { D6: 'steps_invalid' }],
    [value('使用步骤', '[]'), { D6: 'missing_confirmed_field' }],
    [value('使用步骤', Array(21).fill('拉')), { D6: 'steps_invalid' }],
    [input => (input.requested_types = []), { D4: 'explicit_detail_purpose_required' }],
    [input => input.sources.push(photo('b', 'product_detail')), { D4: 'detail_photo_not_unique' }],
    [input => (input.skus = []), { D5: 'skus_missing' }],
    [input => input.skus.push(sku('8', { source_unit: undefined })), { D5: 'sku_row_invalid' }],
    [input => input.skus.push(sku('8', { source_quantity: 1.5 })), { D5: 'sku_row_invalid' }],
    [input => (input.selling_points = []), { D2: 'selling_points_missing' }],
    [input => (input.selling_points = [{ text: '低噪音', fact_ids: ['特点'] }]), {}],
    [
      input => (input.selling_points = [{ text: '静音', fact_ids: ['特点'] }]),
      { D2: 'selling_point_not_source' },
    ],
    [
      input => (input.selling_points = [{ text: '低噪音', fact_ids: ['gone'] }]),
      { D2: 'selling_point_invalid' },
    ],
  ];
  for (const [change, expected] of cases) {
    const input = tape();
    change(input);
    // Compares the whole map, so a change that also declines an unrelated type fails.
    assert.deepEqual(reasons(input), expected, String(change));
  }
});

test('without one main photo there is no plan', () => {
  // No main photo and two of them are both refused, with the number found in the analysis. This
  // fails the whole plan, where other missing data decline one type.
  for (const sources of [[], [photo('a', 'product_primary'), photo('b', 'product_primary')]])
    assert.throws(
      () => buildDetailPlan({ ...tape(), sources }),
      error => error instanceof NeedsReviewError && error.analysis.count === sources.length,
    );
});

test('a detail image is refused as soon as the data would give another one', () => {
  const data = { ...tape(), selling_points: [{ text: '低噪音', fact_ids: ['特点'] }] };
  for (const canvas_version of [1, 2] as const)
    for (const item of buildDetailPlan({ ...data, canvas_version }).items)
      assert.ok(validateDetail(JSON.parse(JSON.stringify(item)), data), item.id);
  // The other builder includes detail images too, and they have to meet the same check.
  for (const item of build(data).detail_plan.items) assert.ok(validateDetail(item, data), item.id);

  const items = buildDetailPlan(data).items;
  // Copies a good image with changes to its recipe or its own fields. The copy matters, since all
  // cases share `items`.
  const item = (type: DetailType, recipe = {}, fields = {}) => {
    const found = items.find(image => image.recipe?.detail_type === type) as ImageSlot;
    return { ...found, ...fields, recipe: { ...found.recipe, ...recipe } };
  };
  const visual = item('D3').recipe.visual;
  // The background mode is the seller's choice, so it may differ from the built plan. The promise
  // of no product in it may not, as a case below shows.
  assert.ok(validateDetail(item('D3', { visual: { ...visual, mode: 'ai_background' } }), data));
  // The first eight cases falsify the image, the last two the data. With SKU 6 gone, the D5 text
  // still has two rows where the data give one, hence `text_not_derived`.
  const cases: [ImageSlot, string, Partial<DetailPlanInput>?][] = [
    [item('D1', {}, { height: 900 }), 'item_invalid'],
    [item('D1', {}, { copy: '产品总览\n米色胶带' }), 'text_not_derived'],
    [item('D1', { primary_asset_id: 'close' }), 'primary_missing'],
    [item('D1', { visual }), 'item_invalid'],
    [item('D2', { selected_points: [{ text: '静音', fact_ids: ['特点'] }] }), 'selling_point_not_source'],
    [item('D3', { visual: { ...visual, no_product: false } }), 'item_invalid'],
    [item('D4', { detail_asset_sha256: 'other' }), 'reference_binding'],
    [item('D4', { structured: {} }), 'structured_binding'],
    [item('D5'), 'text_not_derived', { skus: [sku('4.5')] }],
    [item('D7'), 'missing_confirmed_field', { facts: [] }],
  ];
  for (const [image, reason, change] of cases)
    assert.throws(
      () => validateDetail(image, { ...data, ...change }),
      error => error instanceof NeedsReviewError && error.analysis.reason === reason,
      `${image.id}, ${reason}`,
    );
});

test('a close-up of the first version shows the product with its name', () => {
  const data = tape();
  // The first item is D1, which already has the main photo and the right size for the close-up
  // made below.
  const [overview] = buildDetailPlan(data).items as [ImageSlot];
  const text = { title: '细节特写', body: '透明封箱胶带' };
  // Put together by hand, because `buildDetailPlan` gives D4 a recipe of version 2 with a photo of
  // its own. This one keeps version 1 and has no detail photo.
  const item = {
    ...overview,
    copy: '细节特写\n透明封箱胶带',
    scene: 'typed_detail_D4',
    recipe: { ...overview.recipe, detail_type: 'D4' as const, text },
  };
  assert.ok(validateDetail(item, { ...data, allow_legacy_d4: true }));
  // The same image is refused without the flag, so the old form has to be allowed explicitly.
  assert.throws(() => validateDetail(item, data), NeedsReviewError);
});
