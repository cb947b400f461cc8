/*
 * Checks which photos an image is made from, in what order, and when it is refused for want of
 * one. The two version numbers in the context pick the path: designed images, images drawn by a
 * template, or older ones without versions. Plans built by the real planners are run through the
 * first two paths, while handmade slots cover the older path and the refusals. The last tests
 * cover the list of SKU problems and the text about the photos.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageInProduction, ImageSlot, PlanningSource } from '../../contract/images/planned-image.ts';
import { build as buildContents } from './sop-image-content-v2/index.ts';
import { build as buildDesigns } from './sop-image-director/index.ts';
import { photo, product, sku } from './sop-image-director/test-suite.ts';
import {
  anchorPrompt,
  referencesForSlot,
  requirePrimary,
  skuReferenceIssues,
} from './sop-product-anchors.ts';

/**
 * Leads to the path where the recipe has to name a main photo that is still a primary one.
 */
const DESIGNED = { image_system_version: 2, image_content_version: 3 };
/**
 * Leads to the template path, which needs a primary photo among the named ones but doesn't compare
 * it with the plan's.
 */
const DRAWN = { image_system_version: 2, image_content_version: 2 };
const form = { skus: [sku('s1', '3米'), sku('s2', '5米')] };

/**
 * A slot without photos, SKUs or recipe, so each case states just what matters to it; the changes
 * are spread last and win.
 */
function slot(kind: ImageSlot['kind'], changes: Partial<ImageInProduction> = {}): ImageInProduction {
  const texts = { copy: '', scene: '', fact_ids: [] };
  return {
    id: kind,
    kind,
    order: 1,
    width: 1,
    height: 1,
    sku_ids: [],
    reference_ids: [],
    ...texts,
    ...changes,
  };
}

const idsOf = (photos: PlanningSource[]) => photos.map(({ asset_id }) => asset_id);

test('an image that was planned gets the photos that it was planned with, whatever their roles', () => {
  const input = product({
    sources: [
      photo('chosen', 'product_front', { planning_primary: true }),
      photo('side', 'product_side', { sku_ids: ['s1'] }),
      photo('style', 'style_reference'),
    ],
  });
  const { sources = [] } = input;
  // The SKUs have to be those of the planned product, or its SKU images would be refused as no
  // longer current.
  const context = { form: { skus: input.skus } };
  const designs = buildDesigns(input).images;
  const drawn = buildContents(input).images;
  // The seller has chosen another photo for one image.
  const own = {
    ...drawn[0],
    recipe: { ...drawn[0]?.recipe, primary_asset_id: 'side' },
    reference_ids: ['side'],
  };
  // The changed image is tried on the template path only: on the designed path it would be
  // refused, as its recipe's main photo isn't among its references.
  const planned: [ImageSlot[], object][] = [
    [designs, DESIGNED],
    [[...drawn, own as ImageSlot], DRAWN],
  ];
  requirePrimary(sources);
  for (const [images, versions] of planned) {
    // A plan with no images would let the loop below pass without checking anything.
    assert.ok(images.length > 1);
    for (const image of images)
      assert.deepEqual(
        idsOf(referencesForSlot(sources, image, { ...versions, ...context })),
        image.reference_ids,
        image.id,
      );
    // No versions are passed, since this check reads nothing but the form from its context.
    assert.deepEqual(skuReferenceIssues(sources, images, context), []);
  }
});

test('older images get all photos of the product or of their SKU, the main one first', () => {
  const sources = [
    photo('style', 'style_reference'),
    photo('front', 'product_front'),
    photo('main', 'reference', { planning_primary: true }),
    photo('of-s2', 'product_primary', { sku_ids: ['s2'] }),
    photo('light', 'reference'),
    photo('unused', 'unused'),
  ];
  // Primary photos come first, then other photos of the product, then the rest, each group in
  // source order. 'light' has a plain reference role, so it lands in the last group. Naming it
  // drops 'style' but none of the product photos, and a slot for s1 loses 'of-s2'.
  const cases: [ImageSlot, string[]][] = [
    [slot('main'), ['main', 'of-s2', 'front', 'style', 'light']],
    [slot('main', { reference_ids: ['light'] }), ['main', 'of-s2', 'front', 'light']],
    [slot('sku', { sku_ids: ['s1'] }), ['main', 'front', 'style', 'light']],
    [slot('sku', { sku_ids: ['s2'] }), ['main', 'of-s2', 'front', 'style', 'light']],
  ];
  // Without version numbers the context leads to the path for older images.
  for (const [image, ids] of cases) assert.deepEqual(idsOf(referencesForSlot(sources, image, { form })), ids);
});

test('no image is made without the photo that shows what it is about', () => {
  const sources = [
    photo('main', 'product_primary'),
    photo('front', 'product_front'),
    photo('of-s2', 'product_primary', { sku_ids: ['s2'] }),
    photo('style', 'style_reference'),
  ];
  // By default a sound image of s2, planned with 'main'; each case then breaks one condition.
  const designed = (reference_ids: string[], primary: string, changes: Partial<ImageSlot> = {}) =>
    slot('sku', {
      sku_ids: ['s2'],
      reference_ids,
      recipe: { primary_asset_id: primary, planning_primary_asset_id: 'main' },
      ...changes,
    });
  const unbound = /还没有商品照片/;
  // The order of the checks shows in the messages: missing or repeated references first, then
  // unknown ones, then the main photo, then the SKU. An image with both s2 and s1 is refused even
  // though s2 has its photo, because a designed SKU image may have one SKU only.
  const cases: [ImageSlot, object, RegExp][] = [
    [designed([], 'of-s2'), DESIGNED, /^V2图片缺少独立素材绑定$/],
    [designed(['main', 'gone'], 'of-s2'), DESIGNED, /^V2图片引用不属于当前商品素材$/],
    [designed(['of-s2'], 'of-s2'), DESIGNED, /主照片换过/],
    [
      slot('main', { reference_ids: ['front'], recipe: { planning_primary_asset_id: 'front' } }),
      DESIGNED,
      /主照片换过/,
    ],
    [designed(['main', 'of-s2'], 'main'), DESIGNED, /^V2 SKU图片缺少本规格真实主体图$/],
    [designed(['main', 'of-s2'], 'of-s2', { sku_ids: ['s2', 's1'] }), DESIGNED, /^V2 SKU图片缺少/],
    [designed(['main', 'of-s2'], 'of-s2', { sku_ids: ['gone'] }), DESIGNED, /^V2 SKU图片缺少/],
    [slot('main', { reference_ids: ['main', 'main'] }), DRAWN, unbound],
    [slot('main', { reference_ids: ['front', 'style'] }), DRAWN, /没有可以用的商品照片/],
    [slot('sku', { reference_ids: ['main'], sku_ids: ['s2'] }), DRAWN, /SKU还没有照片/],
    [slot('sku', { sku_ids: ['s1', 'gone'] }), {}, /SKU已经删除/],
  ];
  for (const [image, versions, message] of cases)
    assert.throws(() => referencesForSlot(sources, image, { ...versions, form }), { message });

  // 'of-s2' still satisfies the general demand for a primary photo, so the refusal comes from the
  // SKU check: 'front' belongs to no SKU and isn't primary, which isn't enough for s1.
  const bound = sources.filter(({ asset_id }) => asset_id !== 'main');
  const first = slot('sku', { sku_ids: ['s1'] });
  assert.throws(() => referencesForSlot(bound, first, { form }), /SKU还没有照片/);
  // Its own photo is enough when the main one shows another SKU.
  const own = [...bound, photo('of-s1', 'product_side', { sku_ids: ['s1'] })];
  assert.deepEqual(idsOf(referencesForSlot(own, first, { form })), ['front', 'of-s1', 'style']);
  // The slice holds 'front' alone, which shows the product but isn't a primary photo.
  assert.throws(() => requirePrimary(sources.slice(1, 2)), /还没有主照片/);
});

test('a SKU image tells apart what the product lacks for each of its SKUs', () => {
  const images = [slot('main'), slot('sku', { id: 'none' }), slot('sku', { sku_ids: ['s1', 'gone'] })];
  // The main slot is skipped. 'gone' is reported twice, once as unknown and once as lacking a
  // photo, and unknown SKUs are listed before lacking ones within a slot. The primary photo names
  // no SKU, so it doesn't count for s1 either.
  const issues = skuReferenceIssues([photo('main', 'product_primary')], images, { form });
  assert.deepEqual(
    issues.map(({ slot_id, sku_id, code }) => [slot_id, sku_id, code]),
    [
      ['none', '', 'sku_reference_missing'],
      ['sku', 'gone', 'sku_fact_missing'],
      ['sku', 's1', 'sku_anchor_missing'],
      ['sku', 'gone', 'sku_anchor_missing'],
    ],
  );
});

test('an image model is told which photos show the product, and a part of what was wrong before', () => {
  const photos = [photo('a', 'product_primary'), photo('b', 'product_front'), photo('c', 'style_reference')];
  // Thirty issues of 10 characters with 29 separators make 329 characters, well over the limit of
  // 180. The cut falls inside the 17th issue, as 16 issues with their separators take 176.
  const retry_issues = Array.from({ length: 30 }, (_, index) => `${index}`.padStart(10, '偏'));
  const text = anchorPrompt(slot('main', { retry_issues }), photos);
  assert.match(text, /^【真实产品参考】输入前2张为产品锚点/);
  assert.equal(text.split('须修正：')[1], retry_issues.join('；').slice(0, 180));
  assert.doesNotMatch(anchorPrompt(slot('main'), photos), /质检/);
});
