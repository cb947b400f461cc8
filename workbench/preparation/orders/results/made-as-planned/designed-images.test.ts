/*
 * Pins down which receipts for designed images are accepted and which are refused. A plan is
 * opened, edited and ordered through openPlan, and a matching receipt is then written by hand from
 * that order. One test rebuilds each prompt from the order and compares its digest with the stored
 * one. The other reads the untouched receipt first and then changes one part per case, so that the
 * refusal's wording shows which check stopped it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../../../../contract/commands/index.ts';
import type { ImageSlot } from '../../../../../contract/images/planned-image.ts';
import type { ProductionInput } from '../../../../../contract/products/orders.ts';
import { sourceImages } from '../../../../../images/design/photos/sop-source-images.ts';
import {
  buildContext,
  buildPrompt,
  promptProduct,
} from '../../../../../images/design/sop-image-prompt-orchestrator/index.ts';
import { create } from '../../../../../images/plans/sop-image-lineage.ts';
import { testPlannedProduct } from '../../../../../images/plans/test-planned-product.ts';
import { capabilityFor } from '../../../../../images/providers/sop-image-capabilities.ts';
import { textDigest, writtenDigest } from '../../../../../platform/digest.ts';
import { openPlan } from './test-ordered-plan.ts';

/** A product whose designed images were changed by the seller: one is moved, one removed. Then they are ordered. */
function orderImages() {
  const { plan, order } = openPlan(testPlannedProduct());
  const { images } = plan('create', { image_system_version: 2 });
  // Of the images that need no processing, the first goes to the end and the second is deleted: a,
  // b, c, d is saved as c, d, a. Places within a kind shift by this, so an order taken from the
  // old places would be noticed.
  const [first, removed, ...others] = images.filter(({ needs_processing }) => !needs_processing);
  const waiting = images.filter(({ needs_processing }) => needs_processing);
  const style = { asset_ids: ['style'], primary_asset_id: 'style' };
  // The images that still need processing are deleted as well, so the order holds just images that
  // need none.
  const patch = {
    images: [...others, first],
    deleted_images: [removed, ...waiting],
    reference_mode: 'reference',
    style_references: { hero: style, detail: style, sku: style },
  };
  plan('save', { patch });
  return order();
}

/** What the producer of paid images delivers. It numbers them as the order does. */
function deliver(order: ProductionInput) {
  const { image_plan, source_images = [], count_contract, design_qa_version, visual_dna, director } = order;
  const slots = image_plan as ImageSlot[];
  // Each digest is derived from the slot's id, so two images never share one, and the quality
  // review below can name the same digest without looking the asset up.
  const assets = slots.map(slot => {
    const { id, kind, order, width, height, sku_ids } = slot;
    const sha256 = textDigest(id);
    const lineage = create(slot, { sha256 }, source_images);
    const reviewed = { visual_checked: true, visual_evidence: '已看图' };
    return { kind, order, path: `${id}.png`, sha256, width, height, sku_ids, lineage, ...reviewed };
  });
  // These records are tied to the plan by slot_id, not by their position. The design digest is
  // computed just as requireDesigned computes it.
  const planned_slots = slots.map(slot => {
    const { id, role, role_label, image_type, persuasion_stage, main_decision_task, visual_dna_id } = slot;
    const observed = [{ observed_role_id: role, observed_image_type: image_type }];
    return {
      slot_id: id,
      role,
      role_label,
      image_type,
      persuasion_stage,
      main_decision_task,
      visual_dna_id,
      design_digest: writtenDigest(slot.recipe?.design),
      quality_review: { passed: true, anchor_verified: true, asset_sha256: textDigest(id), observed },
    };
  });
  const suite = { image_system_version: 2, image_content_version: 3, count_contract, design_qa_version };
  return { ...suite, visual_dna, director, set_qa: { status: 'passed' }, planned_slots, assets };
}

test('an order leads to the prompts that the seller has seen', () => {
  const { order } = orderImages();
  const input = promptProduct(order);
  const capability = capabilityFor('ark_seedream_5_flash');
  for (const slot of order.image_plan as ImageSlot[]) {
    // An id without a source image is dropped here instead of failing; the prompt would then be
    // built from fewer references than the plan names.
    const references = slot.reference_ids.flatMap(
      id => sourceImages(order).find(({ asset_id }) => asset_id === id) ?? [],
    );
    const { prompt_digest } = buildPrompt(buildContext({ input, slot, references, capability }));
    // Equal digests show that the order alone carries all that the prompt needs, after it was
    // edited and saved.
    assert.equal(prompt_digest, slot.prompt_bundle?.prompt_digest);
  }
});

test('paid images are accepted as they were ordered, also when the seller has moved and removed some', () => {
  const { order, read } = orderImages();
  const receipt = deliver(order);
  assert.equal(read(receipt).length, receipt.assets.length);

  const { assets, planned_slots } = receipt;
  const [image, other] = assets;
  // A reference that belongs to a SKU's image. Put into the lineage of the first main image, it
  // leaves out the photos planned for that one.
  const ofSku = assets.find(({ kind }) => kind === 'sku')?.lineage.source_refs.slice(0, 1);
  const [made] = planned_slots;
  const { quality_review: review } = made ?? {};
  // Only the first asset is changed and the others stay, so the number of images still fits the
  // plan and the refusal comes from the change itself.
  const withImage = (changes: object) => ({ assets: [{ ...image, ...changes }, ...assets.slice(1)] });
  const withRecord = (changes: object) => ({
    planned_slots: [{ ...made, ...changes }, ...planned_slots.slice(1)],
  });
  // The plan is matched before the designs are checked, and the photos come after both. Order 99
  // therefore fails because slotOf finds no 99th main image. With the digest of another image, the
  // place still fits, but the review of the first slot names the old digest, so that image counts
  // as not reviewed.
  const cases: [changes: Payload, message: RegExp][] = [
    [{ assets: assets.slice(1) }, /缺少图片计划中的图片：主图第1张/],
    [withImage({ order: 99 }), /图片计划中没有这张图片/],
    [withImage({ sha256: other?.sha256, lineage: other?.lineage }), /尚未通过复核：主图第1张/],
    [withImage({ lineage: undefined }), /缺少lineage/],
    [withImage({ lineage: { ...image?.lineage, source_refs: ofSku } }), /所选的照片：主图第1张/],
    [{ set_qa: { status: 'failed' } }, /整套图片尚未通过复核/],
    [{ director: null }, /整套设计说明/],
    [{ planned_slots: planned_slots.slice(1) }, /设计记录/],
    [withRecord({ design_digest: '' }), /不是按已采用的设计制作/],
    [withRecord({ role: 'notice' }), /用途与已采用的设计不一致/],
    [withRecord({ quality_review: { ...review, passed: false } }), /尚未通过复核/],
    [withRecord({ quality_review: { ...review, observed: [] } }), /复核看到的图片用途/],
  ];
  // The changes replace whole top-level parts of a copy, so the receipt is intact again for the
  // next case.
  for (const [changes, message] of cases) assert.throws(() => read({ ...receipt, ...changes }), message);
});
