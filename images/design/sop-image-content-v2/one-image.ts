/*
 * Turns the content of one image into a planned slot: a recipe with an identity key, and the copy,
 * facts and references that follow from it. validateSlot rebuilds a slot through contentSlot and
 * compares it with the stored one, so a change in what is built here makes stored images count as
 * outdated. withEvidence takes the same path for a new text and lays the result over the old slot.
 * contentType goes the other way, from a stored recipe back to its type.
 */
import {
  DETAIL_TYPES,
  type DetailRow,
  type DetailType,
  type Evidence,
  type FactStructure,
  type ImageKind,
  type ImageSlot,
  type SlotRecipe,
  type ThemeKind,
} from '../../../contract/images/planned-image.ts';
import { LOW_DETAIL, SQUARE } from '../../../contract/images/sizes.ts';
import type { WithFields } from '../../../contract/with-fields.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { detailScene, sceneVisual } from '../sop-detail-template/plan.ts';
import type { EvidenceOption } from './possible-texts.ts';

const THEMES: readonly ThemeKind[] = ['scene', 'product_detail', 'selling_point', 'function_value'];

/** What an image shows: a theme for a marketing image, else the kind of detail image. */
export type ContentType = ThemeKind | DetailType;

export interface SlotContent {
  type: ContentType;
  /** From 1, among the images of this type. Marketing images are counted together. */
  number: number;
  title: string;
  body: string;
  evidence: Evidence[];
  /** The part of the product that the image shows. */
  closeUp?: Pick<EvidenceOption, 'source_asset_id' | 'source_sha256' | 'region' | 'structured'>;
  /**
   * Table rows for the recipe. They end up in its structured field.
   */
  rows?: { rows: DetailRow[] };
  primary_asset_id: string;
  style_ref_ids: string[];
}

/** An image that a template draws always says what it is for, and what it is drawn from. */
type ContentImage = WithFields<ImageSlot, 'purpose' | 'image_type' | 'recipe'>;

/**
 * The recipe is built first, and the slot's fact_ids and reference_ids are read from it, so the
 * two agree.
 */
export function contentSlot(content: SlotContent): ContentImage {
  const { type, number, title, body } = content;
  const recipe = recipeOf(content);
  const shared: Pick<ContentImage, 'order' | 'sku_ids' | 'copy' | 'fact_ids' | 'reference_ids' | 'recipe'> = {
    order: number,
    sku_ids: [],
    copy: `${title}\n${body}`,
    fact_ids: recipe.fact_ids ?? [],
    reference_ids: referencesOf(recipe),
    recipe,
  };
  // Marketing images share one count across the themes, so the number alone keeps their ids apart:
  // number 3 gives main-m2-3.
  if (!isDetailType(type))
    return {
      id: `main-m2-${number}`,
      kind: 'main',
      purpose: 'marketing',
      ...SQUARE,
      image_type: 'marketing_hero',
      scene: `marketing_v2_${type}`,
      ...shared,
    };
  // Detail numbers start again for each type, so the type has to be in the id: the second D4 image
  // gets detail-d4-2.
  const id = `detail-${type.toLowerCase()}-${number}`;
  return {
    id,
    kind: 'detail',
    purpose: 'detail',
    ...LOW_DETAIL,
    image_type: 'typed_detail',
    detail_type: type,
    scene: detailScene(type),
    ...shared,
    detail_plan_item_id: id,
  };
}

/** The same image with another text. */
export function withEvidence(slot: ImageSlot, option: EvidenceOption): ImageSlot {
  const { recipe = {} } = slot;
  const type = contentType(recipe);
  // A recipe without a known content type is left as it is.
  if (!type) return slot;
  // The number goes only into the id and order of the fresh slot, and neither is taken over below.
  const fresh = contentSlot({
    type,
    number: slot.order,
    title: recipe.text?.title ?? '',
    body: option.text,
    evidence: [evidenceOf(option)],
    ...(option.source_asset_id && { closeUp: option }),
    primary_asset_id: recipe.primary_asset_id ?? '',
    style_ref_ids: recipe.style_ref_ids ?? [],
  });
  const { copy, fact_ids, reference_ids } = fresh;
  const kept = { ...recipe };
  // Fields that the new recipe doesn't set, such as an old selling_point_binding_id, would
  // otherwise survive the merge. Fields outside RECIPE_FIELDS stay.
  for (const field of RECIPE_FIELDS) delete kept[field];
  const next: SlotRecipe = { ...kept, ...fresh.recipe };
  // The fresh visual would replace choices stored in the old one, such as its mode. The old one is
  // put back with the new facts.
  if (recipe.visual) next.visual = { ...recipe.visual, fact_ids };
  return { ...slot, copy, fact_ids, reference_ids, recipe: next };
}

/** Everything in a recipe that decides how the image looks. */
export const RECIPE_FIELDS: readonly (keyof SlotRecipe)[] = [
  'template_id',
  'theme_kind',
  'version',
  'content_version',
  'canvas_version',
  'detail_type',
  'instance_key',
  'primary_asset_id',
  'fact_ids',
  'evidence',
  'selling_point_binding_id',
  'text',
  'style_ref_ids',
  'detail_asset_id',
  'detail_asset_sha256',
  'detail_region',
  'structured',
  'detail_fact_id',
  'detail_purpose',
  'visual',
];

export function evidenceOf({ fact_id, text, binding_id }: Evidence): Evidence {
  // Further fields of an EvidenceOption, such as region or authored, are dropped here, so they
  // reach neither the recipe nor the key.
  return { fact_id, text, ...(binding_id && ({ binding_id } satisfies Partial<Evidence>)) };
}

/** Undefined when the image doesn't follow the content rules. */
export function contentType({
  template_id,
  theme_kind,
  content_version,
  detail_type,
}: SlotRecipe): ContentType | undefined {
  if (template_id === 'M2') return THEMES.find(theme => theme === theme_kind);
  return content_version === 2 ? DETAIL_TYPES.find(type => type === detail_type) : undefined;
}

export function isDetailType(type: ContentType): type is DetailType {
  return DETAIL_TYPES.some(known => known === type);
}

/** Changes when the image shows something else. Its headline and its style don't count. */
export function keyFor(
  kind: ImageKind,
  type: ContentType,
  evidence: Evidence[],
  sourceId?: string | null,
  region?: FactStructure['region'],
): string {
  // A missing or empty source id becomes null, as does a missing region, so these cases give the
  // same key.
  const identity = {
    kind,
    type,
    evidence: evidence.map(evidenceOf),
    sourceId: sourceId || null,
    region: region ?? null,
  };
  return writtenDigest(identity).slice(0, 24);
}

/** The photos that an image is made from. */
export function referencesOf({
  primary_asset_id,
  detail_asset_id,
  style_ref_ids = [],
}: SlotRecipe): string[] {
  const ids = [primary_asset_id, detail_asset_id, ...style_ref_ids];
  // A Set keeps the order of first appearance: a close-up from the primary photo 'p' with style
  // 's' turns ['p', 'p', 's'] into ['p', 's'].
  return [...new Set(ids.filter(id => typeof id === 'string' && id !== ''))] as string[];
}

function recipeOf({
  type,
  title,
  body,
  evidence,
  closeUp,
  rows,
  primary_asset_id,
  style_ref_ids,
}: SlotContent): SlotRecipe {
  const fact_ids = [...new Set(evidence.map(({ fact_id }) => fact_id))];
  // The first evidence with a binding gives the id for the whole recipe.
  const binding = evidence.find(({ binding_id }) => binding_id)?.binding_id;
  const recipe: SlotRecipe = isDetailType(type)
    ? { version: type === 'D4' ? 2 : 1, content_version: 2, canvas_version: 2, detail_type: type }
    : { template_id: 'M2', version: 2, theme_kind: type };
  recipe.instance_key = keyFor(
    isDetailType(type) ? 'detail' : 'main',
    type,
    evidence,
    closeUp?.source_asset_id,
    closeUp?.region,
  );
  recipe.primary_asset_id = primary_asset_id;
  recipe.fact_ids = fact_ids;
  recipe.evidence = evidence;
  if (binding) recipe.selling_point_binding_id = binding;
  recipe.text = { title, body };
  recipe.style_ref_ids = style_ref_ids;
  if (closeUp) {
    recipe.detail_asset_id = closeUp.source_asset_id;
    recipe.detail_asset_sha256 = closeUp.source_sha256;
    // Null stands for the whole photo.
    recipe.detail_region = closeUp.region ?? null;
    recipe.structured = closeUp.structured;
  }
  if (type === 'D4') {
    recipe.detail_fact_id = fact_ids[0];
    recipe.detail_purpose = 'product_detail_closeup';
  }
  if (type === 'D3') recipe.visual = sceneVisual(fact_ids);
  // This comes after the close-up, so rows win when both are given.
  if (rows) recipe.structured = rows;
  return recipe;
}
