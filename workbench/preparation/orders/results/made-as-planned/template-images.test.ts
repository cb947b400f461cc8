/*
 * Tests the acceptance of images that templates draw from photos and recipes. The order is built
 * with different styles for each kind, and draw then makes for each slot the image that its
 * template would deliver, with lineage, reviews and background receipt. The complete receipt is
 * read once as a whole. After that, single images are spoiled one at a time and given to
 * requirePlanned directly, where the message tells which rule was broken.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../../../../contract/commands/index.ts';
import type { ImageSlot } from '../../../../../contract/images/planned-image.ts';
import type { SourceImage } from '../../../../../contract/images/source-images.ts';
import type { DeliveredAsset } from '../../../../../contract/products/orders.ts';
import { sourceImages } from '../../../../../images/design/photos/sop-source-images.ts';
import { create } from '../../../../../images/plans/sop-image-lineage.ts';
import { testAttachment, testPlannedProduct } from '../../../../../images/plans/test-planned-product.ts';
import { textDigest, writtenDigest } from '../../../../../platform/digest.ts';
import { plannedSlots, requirePlanned } from './index.ts';
import { openPlan } from './test-ordered-plan.ts';

/**
 * The image, its background receipt, the review, the journal and the fee entry must all name this
 * digest. It also serves as a wrong digest in the review of another image.
 */
const BACKGROUND = textDigest('background');

/** Images that templates draw: the main ones in a warm style, those of the SKUs in a cold one. One is moved, one removed. */
function orderImages() {
  // The two style photos differ, so a SKU image coloured by the style of the main images wouldn't
  // match.
  const { plan, order: orderPlan } = openPlan(
    testPlannedProduct({
      attachments: [
        testAttachment('front', 'product_primary'),
        testAttachment('small', 'product_primary', ['s1']),
        testAttachment('large', 'product_front', ['s2']),
        testAttachment('warm', 'style_reference'),
        testAttachment('cold', 'style_reference'),
      ],
    }),
  );
  const styled = (id: string) => ({ asset_ids: [id], primary_asset_id: id });
  const none = { asset_ids: [], primary_asset_id: null };
  const style_references = { hero: styled('warm'), detail: none, sku: styled('cold') };
  plan('create');
  // The styles are given here, and the edits below start from the images that this step returns,
  // not from those of the first one.
  const { images } = plan('generate', { patch: { reference_mode: 'reference', style_references } });
  const details = images.filter(({ kind }) => kind === 'detail');
  const [first, removed] = details;
  // The first detail image goes behind all others and the second is left out: details a, b, c
  // become c, a.
  const others = images.filter(image => image !== first && image !== removed);
  plan('save', { patch: { images: [...others, first], deleted_images: [removed] } });

  const { order, read } = orderPlan();
  // This is the same object and not a copy, so the recipes changed below are those of the order
  // that is returned.
  const planned = order;
  // Backgrounds are generated for the images that show the use.
  for (const { recipe } of [...plannedSlots(order), ...(planned.detail_plan?.items ?? [])])
    if (recipe?.visual) recipe.visual.mode = 'ai_background';
  return { order: planned, read };
}

/** Draws an image as it was planned. */
function draw(slot: ImageSlot, sources: SourceImage[]): DeliveredAsset {
  const { id, kind, order, width, height, sku_ids, recipe, fact_ids, image_type } = slot;
  const sha256 = textDigest(id);
  const review = { passed: true, anchor_verified: true, asset_sha256: sha256 };
  const journal = { status: 'completed', output_sha256: sha256, result: review };
  const [source_asset_id = ''] = slot.reference_ids;
  // The photo's digest must be the one that the planning context holds for it, because the recipe
  // check compares both the id and the digest.
  const drawn = { recipe, source_asset_id, source_sha256: textDigest(source_asset_id) };
  const texts = {
    fact_ids,
    recipe_digest: writtenDigest(recipe ?? null),
    transform: { version: 2, width, height },
  };
  // All variants are built and one is picked: by kind for a SKU, otherwise by image type. The cast
  // only satisfies the compiler; a type without an entry gives undefined, which adds nothing when
  // it is spread.
  const made = {
    sku: {
      source: 'local_sku_standardization',
      transform: {
        style_palette_version: 2,
        style_palette: { asset_id: 'cold', sha256: textDigest('cold') },
      },
    },
    standard_hero: { source: 'local_standard_hero' },
    marketing_hero: {
      ...texts,
      source: 'local_marketing_v2',
      template_id: 'M2',
      recipe_version: 2,
      local_quality_review: review,
      local_quality_journal: journal,
    },
    typed_detail: {
      ...texts,
      source: 'local_detail_template',
      image_type,
      detail_type: recipe?.detail_type,
      detail_quality_review: review,
      detail_quality_journal: journal,
      ...(recipe?.visual && { background_sha256: BACKGROUND, detail_visual_receipts: [backgroundReceipt()] }),
    },
  }[kind === 'sku' ? kind : (image_type as 'typed_detail')];
  const image = { kind, order, sku_ids, width, height, path: `${id}.png`, sha256, ...drawn, ...made };
  // The lineage is made from the image with its source and digest, so it has to come after them.
  const lineage = create(slot, image, sources);
  return { ...image, lineage, visual_checked: true, visual_evidence: '已看图' };
}

/**
 * The id a1 links the attempt to its fee entry. A text given here changes only what the reviewer
 * saw, while passed stays true, so such a receipt can fail only because of the text.
 */
function backgroundReceipt(observed_text = '') {
  const review = { passed: true, anchor_verified: true, asset_sha256: BACKGROUND };
  const result = { ...review, checks: { observed_text } };
  return {
    id: 'background',
    asset_sha: BACKGROUND,
    attempt: { id: 'a1' },
    review,
    qa_journal: [{ status: 'completed', output_sha256: BACKGROUND, result }],
    fee_ledger: [{ attempt_id: 'a1', generated_asset_sha: BACKGROUND }],
  };
}

test('images that templates draw are accepted only as they were planned, with their styles and reviews', () => {
  const { order, read } = orderImages();
  const slots = plannedSlots(order);
  const images = slots.map(slot => draw(slot, sourceImages(order)));
  const { style_references, image_support } = order;
  // Only these two parts have to be repeated for content version 2.
  const receipt = { style_references, image_support };
  assert.equal(read({ ...receipt, assets: images }).length, images.length);

  const isMain = ({ template_id }: DeliveredAsset) => template_id === 'M2';
  const isStandard = ({ source }: DeliveredAsset) => source === 'local_standard_hero';
  const isSku = ({ kind }: DeliveredAsset) => kind === 'sku';
  const hasBackground = ({ background_sha256 }: DeliveredAsset) => background_sha256 === BACKGROUND;
  const isPlain = (image: DeliveredAsset) => image.kind === 'detail' && !hasBackground(image);
  const otherReview = { passed: true, anchor_verified: true, asset_sha256: BACKGROUND };
  // The checks run in a fixed order, which decides the messages: layout, then photos, then recipe
  // and review. A SKU image with the source photo front keeps its layout and fails at the photos.
  // An empty transform has no palette although a style was chosen, so it already fails at the
  // layout. The main image with only front in its lineage is refused because its plan names a
  // further photo.
  const cases: [which: (image: DeliveredAsset) => boolean, changes: Payload, message: RegExp][] = [
    [isMain, { recipe: {} }, /新营销主图回执缺少/],
    [isMain, { source_sha256: textDigest('small') }, /新营销主图回执缺少/],
    [isMain, { local_quality_review: otherReview }, /新营销主图回执缺少/],
    [isMain, { lineage: { source_refs: [{ id: 'front' }] } }, /所选的照片：主图第3张/],
    [isStandard, { recipe: { version: 1, background: '#f5f5f5' } }, /按图片计划用商品照片制作的：主图第1张/],
    [isSku, { source_asset_id: 'front' }, /所选的照片：SKU图第1张/],
    [isSku, { source: 'provider' }, /按图片计划用商品照片制作的：SKU图第1张/],
    [isSku, { transform: {} }, /未安全应用已选参考图配色/],
    [isPlain, { detail_quality_journal: { status: 'started' } }, /详情回执缺少/],
    [isPlain, { background_sha256: BACKGROUND }, /未授权底图/],
    [hasBackground, { detail_visual_receipts: [] }, /底图回执与已采用计划不一致/],
    [hasBackground, { detail_visual_receipts: [backgroundReceipt('新品')] }, /底图缺少/],
  ];
  for (const [which, changes, message] of cases) {
    const index = images.findIndex(which);
    // with returns a new array, so each case starts from the images that were accepted above.
    const changed = images.with(index, { ...images[index], ...changes } as DeliveredAsset);
    assert.throws(() => requirePlanned(receipt, order, slots, changed), message);
  }
  // All images are right here; the missing styles alone cause the refusal, as no value differs
  // from the styles of the order.
  assert.throws(() => requirePlanned({ image_support }, order, slots, images), /风格参考与冻结请求/);
});
