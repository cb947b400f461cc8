/*
 * Checks a stored detail image by making it again from the product's current data and comparing
 * the two. `validateDetail` passes images of content version 2 on to `validateSlot`. For the
 * others it looks up the type and the main photo, builds the image anew and goes through
 * `COMPARED`. The first part that differs decides the reason that the seller sees.
 */
import { canonicalJson } from '../../../contract/canonical-json.ts';
import {
  DETAIL_TITLES,
  DETAIL_TYPES,
  type ImageSlot,
  type SlotRecipe,
  type StyleReferences,
} from '../../../contract/images/planned-image.ts';
import { validateSlot } from '../sop-image-content-v2/validate-image.ts';
import { imageOf, recipeFor } from './plan.ts';
import { type DetailData, needsReview } from './texts.ts';

export interface DetailContext extends DetailData {
  style_references?: StyleReferences | null;
  /** Older close-ups showed the whole product with its name. */
  allow_legacy_d4?: boolean;
}

/** Whether the product's current data would give the same detail image. */
export function validateDetail(item: ImageSlot, context: DetailContext): true {
  const { recipe } = item;
  if (recipe?.content_version === 2) return validateSlot(item, context);
  const type = DETAIL_TYPES.find(known => known === recipe?.detail_type);
  // The photo must still be among the sources and still count as a main photo. Having the same id
  // is not enough.
  const primary = context.sources?.find(
    ({ asset_id, role, planning_primary }) =>
      asset_id === recipe?.primary_asset_id && (role === 'product_primary' || planning_primary),
  );
  if (!recipe || !type) throw needsReview('recipe_invalid', '认不出这张详情图的种类，请重新选择详情图');
  if (!primary) throw needsReview('primary_missing', '这张图照着的主照片已经删除，请重新选择详情图');

  const legacy = type === 'D4' && recipe.version === 1 && context.allow_legacy_d4;
  // The points stored with the image replace those of the product, so adopting further points
  // doesn't make an existing image outdated.
  const data = type === 'D2' ? { ...context, selling_points: recipe.selected_points } : context;
  // Any other value, also a missing one, counts as canvas 1.
  const canvas = recipe.canvas_version === 2 ? 2 : 1;
  const current = imageOf(
    legacy ? legacyCloseUp(data, primary.asset_id, canvas) : recipeFor(type, data, primary.asset_id, canvas),
  );
  // Canonical JSON compares the contents, as the stored and the new image are different objects.
  const changed = COMPARED.find(({ part }) => canonicalJson(part(item)) !== canonicalJson(part(current)));
  if (changed) throw needsReview(changed.reason, `${changed.message}，请重新选择详情图`);
  return true;
}

/** The most telling difference comes first. */
const COMPARED: { reason: string; message: string; part: (image: ImageSlot) => unknown }[] = [
  {
    reason: 'reference_binding',
    message: '这张图用的照片有改动',
    part: ({ reference_ids, recipe }) => [
      reference_ids,
      recipe?.detail_asset_id,
      recipe?.detail_asset_sha256,
    ],
  },
  {
    reason: 'text_not_derived',
    message: '图上的文字与当前资料不同',
    part: ({ copy, fact_ids, recipe }) => [copy, fact_ids, recipe?.text, recipe?.fact_ids],
  },
  {
    reason: 'structured_binding',
    message: '规格、细节或卖点的依据有改动',
    part: ({ recipe }) => [recipe?.structured, recipe?.selected_points],
  },
  {
    reason: 'item_invalid',
    message: '这张图的记录不完整',
    // This compares the whole recipe, including what the entries above look at. Placed earlier, it
    // would hide their more helpful messages.
    part: ({ kind, image_type, width, height, scene, recipe }) => [
      [kind, image_type, width, height, scene],
      withoutMode(recipe),
    ],
  },
];

/** The seller chooses how the background is made. */
function withoutMode(recipe: SlotRecipe = {}): SlotRecipe {
  const { visual } = recipe;
  // Both known modes become `local` before the comparison, so switching between them is no change.
  // An unknown mode stays as it is and shows up as a difference.
  const known = visual?.mode === 'local' || visual?.mode === 'ai_background';
  return known ? { ...recipe, visual: { ...visual, mode: 'local' } } : recipe;
}

/**
 * Builds the overview image D1 and relabels it as D4, with the title of D4 over the body of D1.
 */
function legacyCloseUp(data: DetailData, primary_asset_id: string, canvas_version: 1 | 2): SlotRecipe {
  const recipe = recipeFor('D1', data, primary_asset_id, canvas_version);
  return { ...recipe, detail_type: 'D4', text: { title: DETAIL_TITLES.D4, body: recipe.text?.body ?? '' } };
}
