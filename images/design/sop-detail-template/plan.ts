/*
 * Builds the detail images of a product, one for each type whose data suffice, and records a
 * decision for every type. `buildDetailPlan` first settles the main photo, then makes a recipe per
 * type with `recipeFor` and a slot from it with `imageOf`. A `NeedsReviewError` inside a recipe
 * declines that type alone, because `orReview` turns it into a value; the same error from the main
 * photo or the canvas version ends the plan. Text and scene of a slot are derived from the recipe
 * through `textForDetail`.
 */
import {
  DETAIL_TITLES,
  DETAIL_TYPES,
  type DetailDecision,
  type DetailPlan,
  type DetailType,
  type ImageSlot,
  type PlanningSource,
  type SlotRecipe,
} from '../../../contract/images/planned-image.ts';
import { DETAIL, LOW_DETAIL } from '../../../contract/images/sizes.ts';
import { isFilled } from '../../../contract/payload.ts';
import { NeedsReviewError } from '../needs-review.ts';
import { closeUpPhoto, primaryPhoto } from './photos.ts';
import { type DetailData, detailText, needsReview } from './texts.ts';

export interface DetailPlanInput extends DetailData {
  /** The levels of the product's category. */
  category?: string[] | null;
  /**
   * Only D4 depends on being requested. The other types are tried whether they are listed or not.
   */
  requested_types?: DetailType[];
  /** The second one is less high. */
  canvas_version?: 1 | 2;
}

/** A detail image of each kind that the product has data for. */
export function buildDetailPlan(input: DetailPlanInput): DetailPlan {
  const { category = null, canvas_version = 1, sources } = input;
  const requested_types = Array.isArray(input.requested_types) ? [...new Set(input.requested_types)] : [];
  // Checked at run time although the type allows nothing else, since a stored plan can carry
  // another number. A missing version counts as 1.
  if (canvas_version !== 1 && canvas_version !== 2)
    throw needsReview('canvas_version_invalid', '这份详情图规划太旧，请重新选择详情图');
  // Stays outside `orReview`, because each recipe needs this photo and no type could be made
  // without it.
  const primary = primaryPhoto(sources);

  const items: ImageSlot[] = [];
  const decisions = DETAIL_TYPES.map((type): DetailDecision => {
    // Comes before the recipe, so a product without a detail photo gets no complaint about it
    // unless the close-up was asked for.
    if (type === 'D4' && !requested_types.includes('D4'))
      return { type, status: 'not_requested', fact_ids: [], reason: 'explicit_detail_purpose_required' };
    const recipe = orReview(() => recipeFor(type, input, primary.asset_id, canvas_version));
    if (recipe instanceof NeedsReviewError) {
      const { reason, message } = recipe.analysis;
      return { type, status: 'needs_review', fact_ids: [], reason, message: String(message) };
    }
    // Numbered by the images made so far, so declined types leave no gap: if D2 is declined, D3
    // gets order 2.
    const image = imageOf(recipe, items.length + 1);
    items.push(image);
    return { type, status: 'available', fact_ids: image.fact_ids };
  });
  return { version: canvas_version, category, requested_types, items, decisions };
}

/** A result, or why a person has to look at the data first. */
export function orReview<T>(make: () => T): T | NeedsReviewError {
  try {
    return make();
  } catch (error) {
    if (error instanceof NeedsReviewError) return error;
    // Other errors go on to the caller; returned here, a programming error would look like
    // incomplete data.
    throw error;
  }
}

export function recipeFor(
  type: DetailType,
  data: DetailData,
  primary_asset_id: string,
  canvas_version: 1 | 2,
): SlotRecipe {
  // Throws when the data don't suffice. For D4 this comes before the search for the photo, so a
  // missing text is reported first.
  const { body, fact_ids, structured, selected_points } = detailText(type, data);
  const recipe: SlotRecipe = {
    version: type === 'D4' ? 2 : 1,
    detail_type: type,
    primary_asset_id,
    fact_ids,
    text: { title: DETAIL_TITLES[type], body },
    ...(type === 'D4' && closeUp(closeUpPhoto(data.sources), fact_ids[0])),
  };
  // Optional keys are added only when there is something to say. `canvas_version` is written for 2
  // alone, and `imageOf` reads its absence as the higher size.
  if (structured) recipe.structured = structured;
  if (selected_points) recipe.selected_points = selected_points;
  if (type === 'D3') recipe.visual = sceneVisual(fact_ids);
  if (canvas_version === 2) recipe.canvas_version = canvas_version;
  return recipe;
}

/**
 * The id follows from the type, such as `detail-d3-1`, so a plan can hold one image per type.
 * `reference_ids` has the main photo and, for a close-up, the detail photo; the filter removes the
 * undefined one.
 */
export function imageOf(recipe: SlotRecipe, order = 1): ImageSlot {
  return {
    id: `detail-${recipe.detail_type?.toLowerCase()}-1`,
    kind: 'detail',
    image_type: 'typed_detail',
    purpose: 'detail',
    order,
    ...(recipe.canvas_version === 2 ? LOW_DETAIL : DETAIL),
    sku_ids: [],
    ...textForDetail(recipe),
    reference_ids: [recipe.primary_asset_id, recipe.detail_asset_id].filter(id => typeof id === 'string'),
    recipe,
  };
}

/** Behind the product photo. It is drawn here unless the seller chooses a generated one. */
export function sceneVisual(fact_ids: string[]): NonNullable<SlotRecipe['visual']> {
  return { mode: 'local', fact_ids, no_product: true, no_text: true };
}

/**
 * The digest ties the recipe to the content of the photo, not just to its id.
 */
function closeUp({ asset_id, sha256 }: PlanningSource, detail_fact_id?: string): Partial<SlotRecipe> {
  return {
    detail_asset_id: asset_id,
    detail_asset_sha256: sha256,
    detail_fact_id,
    detail_purpose: 'product_detail_closeup',
  };
}

/** What an image says according to its recipe. */
export function textForDetail({
  detail_type,
  text,
  fact_ids = [],
}: SlotRecipe): Pick<ImageSlot, 'copy' | 'scene' | 'fact_ids'> {
  // The title must be the one for this type, so a recipe whose type was changed without its text
  // is refused.
  if (!detail_type || text?.title !== DETAIL_TITLES[detail_type] || !isFilled(text.body))
    throw needsReview('text_invalid', '详情图上的文字不完整，请重新选择详情图');
  return {
    copy: `${text.title}\n${text.body}`,
    scene: detailScene(detail_type),
    fact_ids: [...new Set(fact_ids)],
  };
}

export function detailScene(type: DetailType): string {
  return `typed_detail_${type}`;
}
