/*
 * Lays out a product's images from templates. The photos are projected first, because the standard
 * and SKU images are picked by the marks `planning_primary` and `planning_sku_ids` on them. These
 * images are the base that `build` gets together with the product's data, and each image it
 * returns then passes through `withBackground`. The result is a new bundle, and the draft is only
 * read.
 */
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { ContentBundle, ImageSlot, PlanningSource } from '../../../contract/images/planned-image.ts';
import { SQUARE } from '../../../contract/images/sizes.ts';
import { skuImageText } from '../../../contract/images/sku-image-wording.ts';
import { build } from '../../design/sop-image-content-v2/index.ts';
import { STANDARD_BACKGROUNDS, standardHero } from '../../design/standard-backgrounds.ts';
import { audiencesOf, imageData, type PlannedProduct, sellingPointsOf } from '../planned-product.ts';
import { projectSources } from './photos-in-plan.ts';
import { skuDisplay } from './planned-values.ts';
import { noStyles } from './style-photos.ts';

/** The images that templates would draw now: two standard ones, one for each SKU, and what the product's data support. */
export function layOut(
  product: PlannedProduct,
  { material_selection, style_references: chosen, reference_mode }: ImageDraft,
): ContentBundle {
  // Outside the reference mode the chosen style photos are ignored, both in the projection and in
  // the build, though the draft keeps them.
  const style_references = reference_mode === 'reference' ? chosen : noStyles();
  const sources = projectSources(product.sources, { ...material_selection, style_references });
  const bundle = build({
    base: { images: [...standardImages(sources), ...skuImages(product, sources)] },
    ...imageData(product),
    sources,
    selling_points: sellingPointsOf(product),
    style_references,
  });
  // The draft stores null for no primary photo, while an image leaves the field undefined.
  const planning_primary_asset_id = material_selection.primary_asset_id ?? undefined;
  // SKU images are left without the primary photo, since theirs is found by SKU.
  const images = bundle.images
    .map(slot => withBackground(slot, product))
    .map((slot): ImageSlot => (slot.kind === 'sku' ? slot : { ...slot, planning_primary_asset_id }));
  return { ...bundle, images };
}

/**
 * Without a primary photo there are no standard images at all, rather than images that refer to
 * nothing. Otherwise each background gives one, numbered from 1: the first is `main-standard-1`
 * with order 1.
 */
function standardImages(sources: PlanningSource[]): ImageSlot[] {
  const primary = sources.find(({ planning_primary }) => planning_primary);
  if (!primary) return [];
  return STANDARD_BACKGROUNDS.map(
    (background, index): ImageSlot => ({
      id: `main-standard-${index + 1}`,
      kind: 'main',
      purpose: 'standard',
      order: index + 1,
      ...SQUARE,
      sku_ids: [],
      ...standardHero(primary.asset_id, background),
    }),
  );
}

/**
 * Each row gets an image even if no photo belongs to its SKU; `reference_ids` is then empty. When
 * several photos match, the first in the order of `sources` is taken. The id comes from the row
 * and not from its position, so a row `s2` gives `sku-s2` wherever it stands.
 */
function skuImages(product: PlannedProduct, sources: PlanningSource[]): ImageSlot[] {
  return skuDisplay(product).rows.map((row, index): ImageSlot => {
    const photo = sources.find(({ planning_sku_ids = [] }) => planning_sku_ids.includes(row.id));
    return {
      id: `sku-${row.id}`,
      kind: 'sku',
      purpose: 'sku',
      order: index + 1,
      ...SQUARE,
      sku_ids: [row.id],
      copy: skuImageText(row),
      scene: '本规格商品单独居中，与其他规格构图一致',
      fact_ids: [],
      reference_ids: photo ? [photo.asset_id] : [],
    };
  });
}

/** Some images are planned from more than their texts say: the description, and who may buy the product. */
function withBackground(slot: ImageSlot, product: PlannedProduct): ImageSlot {
  // A detail type takes precedence over the theme of the recipe. A D1 image without an adopted
  // description falls through and is returned unchanged below.
  const type = slot.detail_type ?? slot.recipe?.theme_kind;
  if (type === 'D1' && product.preparation.copy_skills?.description?.adopted)
    return {
      ...slot,
      description_ref: true,
      planning_note: '采用商品描述作为总览规划背景；可见功效和规格仍只使用确认事实。',
    };
  const audiences = audiencesOf(product);
  if (audiences.length === 0 || (type !== 'D3' && type !== 'scene')) return slot;
  const guesses = audiences.map(({ description }) => `${description}（推断）`).join('；');
  // An audience is named by its binding id, or else by its own id. One with neither is left out of
  // `audience_ids` but still appears in the note, so the two can differ in length.
  return {
    ...slot,
    audience_ids: audiences.flatMap(({ binding_id, id }) => binding_id || id || []),
    planning_note: `场景参考人群：${guesses}。场景正文仍按已确认用途生成。`,
  };
}
