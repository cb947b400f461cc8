import type { ImageSlot, PlanningSource, SlotRecipe } from '../../../contract/images/planned-image.ts';
import { referencesOf } from '../../design/sop-image-content-v2/index.ts';

/** The photos that an image was last planned with. Its `reference_ids` are different when the seller has chosen others. */
export function boundPhotos({ source_refs = [] }: ImageSlot): string[] {
  return source_refs.filter(({ kind }) => kind === 'asset').map(({ id }) => id);
}

/** Puts the photos that the seller has chosen for one image on a plan of it. The first one shows the product. */
export function withOwnPhotos(image: ImageSlot, plan: ImageSlot, sources: PlanningSource[]): ImageSlot {
  const isPresent = (id: string) => sources.some(({ asset_id }) => asset_id === id);
  if (image.kind === 'sku') return { ...plan, reference_ids: plan.reference_ids.filter(isPresent) };
  const own = ownPhotos(image).filter(isPresent);
  const ofProduct = own.filter(id =>
    sources.some(({ asset_id, role }) => asset_id === id && role !== 'style_reference'),
  );
  // A template has room for one photo of the product: the one that the seller has just chosen.
  const bound = boundPhotos(image);
  const latest = plan.recipe?.design ? undefined : ofProduct.find(id => !bound.includes(id));
  const primary_asset_id = latest ?? ofProduct[0] ?? mainPhotoOf(plan);
  if (isDrawnAlone(plan)) return { ...plan, reference_ids: primary_asset_id ? [primary_asset_id] : [] };
  const recipe: SlotRecipe = { ...plan.recipe, primary_asset_id };
  // A design always follows the main photo, also when the seller has chosen only others.
  const designed = [primary_asset_id, ...own, ...plan.reference_ids, mainPhotoOf(plan)].filter(
    id => id !== undefined,
  );
  return {
    ...plan,
    recipe,
    reference_ids: recipe.design ? [...new Set(designed)].filter(isPresent) : referencesOf(recipe),
  };
}

/** The photos that the seller has chosen for one image. That of a SKU's image is chosen for the SKU. */
export function ownPhotos(image: ImageSlot): string[] {
  if (image.kind === 'sku') return [];
  const usual = usualPhotos(image);
  return image.reference_ids.filter(id => !usual.includes(id));
}

/** The photo of the whole product that an image was planned with. */
export function mainPhotoOf({ recipe, planning_primary_asset_id }: ImageSlot): string | undefined {
  return recipe?.planning_primary_asset_id ?? planning_primary_asset_id;
}

/** A template draws a standard image from the product's photo and nothing else. */
export function isDrawnAlone({ image_type, recipe }: ImageSlot): boolean {
  return image_type === 'standard_hero' && !recipe?.design;
}

/** Those that an image gets without the seller. */
function usualPhotos(image: ImageSlot): (string | null | undefined)[] {
  const { recipe = {}, style_ref_ids = [] } = image;
  const evidence = recipe.design?.evidence_binding ?? [];
  return [
    mainPhotoOf(image),
    recipe.detail_asset_id,
    ...style_ref_ids,
    ...(recipe.style_ref_ids ?? []),
    ...evidence.map(({ structured }) => structured?.asset_id),
  ];
}
