/*
 * Reduces a draft to the config that a version stores and that `rebuild` later plans from again.
 * Fields are picked from fixed lists, so anything not named there is dropped, and `compactDraft`
 * checks count and size before a config leaves it.
 */
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { ImageSlot, SlotRecipe } from '../../../contract/images/planned-image.ts';
import type { ImagePlanConfig } from '../../../contract/images/saved-plans.ts';
import { Refusal } from '../../../platform/refusal.ts';
import { only } from '../fields.ts';
import { checkCount } from '../sop-image-plan-capacity.ts';
import { ownPhotos } from '../sop-image-workbench/index.ts';

/** What is stored of a version: which images it has, and what the seller has made of them. */

export type SavedSlot = ImagePlanConfig['images'][number];

/**
 * A field missing here is lost on the next rebuild. reference_ids and recipe are added by
 * `compactSlot`, which reduces them first.
 */
const SLOT_FIELDS = [
  'id',
  'kind',
  'image_type',
  'detail_type',
  'purpose',
  'role',
  'width',
  'height',
  'order',
  'sku_ids',
  'copy',
  'manual',
  'manual_theme',
  'selling_point_binding_id',
  'description_ref',
  'audience_ids',
  'fact_ids',
] as const satisfies (keyof ImageSlot)[];

const RECIPE_FIELDS = [
  'type',
  'background',
  'style_domain',
  'template_id',
  'detail_type',
  'theme_kind',
  'version',
  'canvas_version',
  'instance_key',
] as const satisfies (keyof SlotRecipe)[];

const DRAFT_FIELDS = [
  'image_system_version',
  'image_content_version',
  'count_contract',
  'material_selection',
  'style_references',
  'reference_mode',
  'style_domains',
  'style_primary_edits',
  'design_qa_version',
  'image_support',
  'visual_dna',
  'director',
] as const satisfies (keyof ImageDraft)[];

/**
 * Counts UTF-8 bytes, not characters: at three bytes for a Chinese character, about 349,500 of
 * them fill it.
 */
const MOST_BYTES = 1024 * 1024;

/**
 * Refuses instead of cutting anything off. A draft without image_system_version is stored as
 * version 1, and detail_plan is kept with its items emptied.
 */
export function compactDraft(draft: ImageDraft): ImagePlanConfig {
  const { images, deleted_images, detail_plan } = draft;
  checkCount(draft);
  const config: ImagePlanConfig = {
    version: draft.image_system_version ?? 1,
    ...only(draft, DRAFT_FIELDS),
    ...(detail_plan && ({ detail_plan: { ...detail_plan, items: [] } } satisfies Partial<ImagePlanConfig>)),
    images: images.map(compactSlot),
    deleted_images: deleted_images.map(compactSlot),
  };
  if (Buffer.byteLength(JSON.stringify(config)) > MOST_BYTES)
    throw new Refusal('图片规划配置异常偏大，请在图片明细检查重复的人工内容；已保存资料保持不变', {
      code: 'image_plan_config_limit',
    });
  return config;
}

/** Of the photos only those that the seller has chosen for this image. All others follow from the plan. */
function compactSlot(slot: ImageSlot): SavedSlot {
  // A slot without a recipe gets an empty one.
  return {
    ...only(slot, SLOT_FIELDS),
    reference_ids: ownPhotos(slot),
    recipe: only(slot.recipe ?? {}, RECIPE_FIELDS),
  };
}
