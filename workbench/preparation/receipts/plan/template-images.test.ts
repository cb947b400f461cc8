/*
 * Builds an order whose images come from templates, makes a delivered image for each of its slots,
 * and checks which sets of images are accepted. The facts and photos go through `build` into the
 * order, `plannedSlots` turns the order into slots, and `draw` turns a slot into an asset with its
 * recipe, review and lineage. `readImages` must take the untouched set. After that
 * `requirePlanned` must refuse each set in which one image has one wrong part. Digests are made
 * from plain IDs, so the same ID gives the same digest wherever it is used.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../../../contract/commands/index.ts';
import { emptySku } from '../../../../contract/drafts.ts';
import type { ImageSlot } from '../../../../contract/image-suite.ts';
import type { ProductFact } from '../../../../contract/preparation.ts';
import type { DeliveredAsset } from '../../../../contract/production.ts';
import type { SourceImage } from '../../../../contract/source-images.ts';
import { build } from '../../../../images/design/sop-image-content-v2/index.ts';
import { create, requirement } from '../../../../images/plans/sop-image-lineage.ts';
import { textDigest, writtenDigest } from '../../../../platform/digest.ts';
import { newPreparation, type ProductDraft } from '../../record.ts';
import { readImages } from '../images.ts';
import { plannedSlots, requirePlanned } from './index.ts';
import type { PlannedOrder } from './planned-order.ts';

const FACTS = [
  ['商品名称', '透明封箱胶带'],
  ['用途', '纸箱封口'],
  ['材质', 'BOPP薄膜'],
].map(([field = '', value = ''], index): ProductFact => {
  return { id: `f${index}`, field, value, source: '供应商说明', status: 'confirmed' };
});
/**
 * One main photo is for the whole product and one for `s1`. The two style references differ, so
 * that a palette taken from the wrong one can be told apart.
 */
const SOURCES = [
  photo('main', 'product_primary'),
  photo('of-sku', 'product_primary', ['s1']),
  photo('warm', 'style_reference'),
  photo('cold', 'style_reference'),
];
/**
 * This slot refers to `of-sku`, so a delivered image that names `main` as its source goes against
 * it.
 */
const SKU_IMAGE: ImageSlot = {
  ...{ id: 'sku-1', kind: 'sku', order: 1, width: 1024, height: 1024, copy: '', scene: '' },
  ...{ sku_ids: ['s1'], fact_ids: [], reference_ids: ['of-sku'] },
};
const BACKGROUND = textDigest('background');

/**
 * Without `sku_ids` the photo isn't tied to a SKU. Its digest comes from the ID, so
 * `textDigest('main')` further down equals the digest of the photo `main`.
 */
function photo(asset_id: string, role: SourceImage['role'], sku_ids?: string[]): SourceImage {
  const file = { path: `/job/${asset_id}.jpg`, name: asset_id, dimensions: { width: 800, height: 800 } };
  return { asset_id, id: asset_id, role, sku_ids, confirmed: true, sha256: textDigest(asset_id), ...file };
}

/** An order for images that templates draw: the main ones in a warm style, the SKU's in a cold one. */
function orderImages(): PlannedOrder {
  const styled = (id: string) => ({ asset_ids: [id], primary_asset_id: id });
  const none = { asset_ids: [], primary_asset_id: null };
  const skus = [emptySku('s1')];
  const { images, ...bundle } = build({
    facts: FACTS,
    skus,
    sources: SOURCES,
    style_references: { hero: styled('warm'), detail: none, sku: styled('cold') },
    base: { images: [SKU_IMAGE] },
  });
  // The seller wants a generated background for the image that shows the use.
  const image_plan = images.map(image => {
    // Images without a visual in their recipe stay as they are. The others are copied with the new
    // mode, so the result of `build` isn't changed in place.
    const { recipe } = image;
    return recipe?.visual
      ? { ...image, recipe: { ...recipe, visual: { ...recipe.visual, mode: 'ai_background' as const } } }
      : image;
  });
  // The detail items are taken from the changed plan. Those that `build` returned would still have
  // the old mode and differ from `image_plan`.
  const detail_plan = { ...bundle.detail_plan, items: image_plan.filter(({ kind }) => kind === 'detail') };
  const product = { facts: FACTS, form: { skus }, source_images: SOURCES };
  return { ...product, ...bundle, detail_plan, image_plan, lineage_requirement: requirement(product) };
}

/**
 * Makes the asset that a correct run would deliver for a slot. The review, the journal and the
 * image share one digest, which ties the review to exactly this image.
 */
function draw(slot: ImageSlot): DeliveredAsset {
  const { id, kind, order, width, height, sku_ids, recipe, fact_ids } = slot;
  const sha256 = textDigest(id);
  const review = { passed: true, anchor_verified: true, asset_sha256: sha256 };
  const journal = { status: 'completed', output_sha256: sha256, result: review };
  // The palette is that of `cold`, which the order names as the style of its SKU images.
  const sku = {
    source: 'local_sku_standardization',
    transform: { style_palette_version: 2, style_palette: { asset_id: 'cold', sha256: textDigest('cold') } },
  };
  const drawn = {
    ...{
      recipe,
      fact_ids,
      recipe_digest: writtenDigest(recipe ?? null),
      transform: { version: 2, width, height },
    },
    ...{ source_asset_id: 'main', source_sha256: textDigest('main') },
  };
  const main = {
    ...{ source: 'local_marketing_v2', template_id: 'M2', recipe_version: 2 },
    ...{ local_quality_review: review, local_quality_journal: journal },
  };
  // Background fields are added only for a recipe with a visual. Details without one stay plain,
  // and the test needs both sorts.
  const detail = {
    ...{ source: 'local_detail_template', image_type: 'typed_detail', detail_type: recipe?.detail_type },
    ...{ detail_quality_review: review, detail_quality_journal: journal },
    ...(recipe?.visual && { background_sha256: BACKGROUND, detail_visual_receipts: [backgroundReceipt()] }),
  };
  // The fields for all three kinds are built first, and the slot's kind picks one set.
  const made = { sku, main: { ...drawn, ...main }, detail: { ...drawn, ...detail } }[kind];
  const image = { kind, order, sku_ids, width, height, path: `${id}.png`, sha256, ...made };
  // The lineage is computed from the finished image, so it has to come after the fields of its
  // kind are merged in.
  const lineage = create(slot, image, SOURCES);
  return { ...image, lineage, visual_checked: true, visual_evidence: '已看图' };
}

/**
 * The attempt `a1` appears in the receipt and in the fee ledger, and the background's digest in
 * the review, journal and ledger, so the parts agree. `observed_text` is the text seen in the
 * background; a case below sets it to get a refusal.
 */
function backgroundReceipt(observed_text = '') {
  const review = { passed: true, anchor_verified: true, asset_sha256: BACKGROUND };
  const result = { ...review, checks: { observed_text } };
  return {
    ...{ id: 'background', asset_sha: BACKGROUND, attempt: { id: 'a1' }, review },
    qa_journal: [{ status: 'completed', output_sha256: BACKGROUND, result }],
    fee_ledger: [{ attempt_id: 'a1', generated_asset_sha: BACKGROUND }],
  };
}

test('images that templates draw are accepted only with their recipes, styles and reviews', () => {
  const order = orderImages();
  const slots = plannedSlots(order);
  const images = slots.map(draw);
  const { style_references, image_support, form } = order;
  const receipt = { style_references, image_support };
  const preparation = newPreparation('胶带', '');
  preparation.qualification = { status: 'not_applicable', source: '' };
  const draft = { form, assets: [] } as unknown as ProductDraft;
  // The unchanged set has to pass first. Otherwise a refusal below could have a cause other than
  // the one changed field.
  assert.equal(readImages({ ...receipt, assets: images }, order, preparation, draft).length, images.length);

  const isMain = ({ kind }: DeliveredAsset) => kind === 'main';
  const isSku = ({ kind }: DeliveredAsset) => kind === 'sku';
  const hasBackground = ({ background_sha256 }: DeliveredAsset) => background_sha256 === BACKGROUND;
  const isPlain = (image: DeliveredAsset) => image.kind === 'detail' && !hasBackground(image);
  // This review has passed, but its digest is that of the background and not of the main image.
  const otherReview = { passed: true, anchor_verified: true, asset_sha256: BACKGROUND };
  // Each case picks an image, replaces some of its fields and names the refusal. The two
  // background predicates split the details, because a missing receipt matters for one sort and an
  // unplanned background for the other.
  const cases: [which: (image: DeliveredAsset) => boolean, changes: Payload, message: RegExp][] = [
    [isMain, { recipe: {} }, /新营销主图回执缺少/],
    [isMain, { source_sha256: textDigest('of-sku') }, /新营销主图回执缺少/],
    [isMain, { local_quality_review: otherReview }, /新营销主图回执缺少/],
    [isMain, { lineage: { source_refs: [{ id: 'main' }] } }, /所选的照片：主图第1张/],
    [isSku, { source_asset_id: 'main' }, /所选的照片：SKU图第1张/],
    [isSku, { transform: {} }, /未安全应用已选参考图配色/],
    [isPlain, { detail_quality_journal: { status: 'started' } }, /详情回执缺少/],
    [isPlain, { background_sha256: BACKGROUND }, /未授权底图/],
    [hasBackground, { detail_visual_receipts: [] }, /底图回执与已采用计划不一致/],
    [hasBackground, { detail_visual_receipts: [backgroundReceipt('新品')] }, /底图缺少/],
  ];
  for (const [which, changes, message] of cases) {
    // The first match is changed in a copy of the list, so no case affects the next one. A
    // predicate must match some image, since `with(-1)` would replace the last one.
    const index = images.findIndex(which);
    const changed = images.with(index, { ...images[index], ...changes } as DeliveredAsset);
    assert.throws(() => requirePlanned(receipt, order, slots, changed), message);
  }
  // Here the images are right, but the receipt lacks the style references that the order has.
  assert.throws(() => requirePlanned({ image_support }, order, slots, images), /风格参考与冻结请求/);
});
