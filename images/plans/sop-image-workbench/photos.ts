import type { ImageDraft, MaterialSelection } from '../../../contract/image-plans.ts';
import type { ImageSlot, PlanningSource } from '../../../contract/image-suite.ts';
import { referencesOf } from '../../design/sop-image-content-v2/index.ts';
import { type PlannedProduct, skusOf } from '../planned-product.ts';
import { roleOf } from './styles.ts';

/** The photos that an image was last planned with. Its `reference_ids` are different when the seller has chosen others. */
export function boundPhotos({ source_refs = [] }: ImageSlot): string[] {
  return source_refs.filter(({ kind }) => kind === 'asset').map(({ id }) => id);
}

/** Without photos and SKUs that the product hasn't any more. */
export function presentSelection(
  { sources, ...product }: PlannedProduct,
  selection: MaterialSelection,
): MaterialSelection {
  const photos = new Set<string | null>(sources.map(({ asset_id }) => asset_id));
  const skus = new Set(skusOf({ sources, ...product }).map(({ id }) => id));
  const isPresent = (id: string | null) => photos.has(id);
  const { primary_asset_id, sku_bindings, asset_roles } = selection;
  return {
    primary_asset_id: isPresent(primary_asset_id) ? primary_asset_id : null,
    auxiliary_asset_ids: selection.auxiliary_asset_ids.filter(isPresent),
    detail_asset_ids: selection.detail_asset_ids.filter(isPresent),
    sku_bindings: pick(sku_bindings, (sku, photo) => skus.has(sku) && isPresent(photo)),
    asset_roles: pick(asset_roles, isPresent),
  };
}

/** A photo that the seller has chosen for a SKU's image becomes the photo of the SKU. */
export function withSkuPhotos(product: PlannedProduct, draft: ImageDraft): ImageDraft {
  const { material_selection, images } = draft;
  const photos = new Map(product.sources.map(source => [source.asset_id, source]));
  const chosen = images.flatMap(slot => {
    const [sku] = slot.sku_ids;
    if (slot.kind !== 'sku' || !sku) return [];
    const bound = boundPhotos(slot);
    const [photo, ...others] = slot.reference_ids.filter(id => {
      const source = photos.get(id);
      return (
        source && roleOf(source, material_selection.asset_roles) !== 'style_reference' && !bound.includes(id)
      );
    });
    return photo && others.length === 0 ? [[sku, photo] as const] : [];
  });
  if (chosen.length === 0) return draft;
  const sku_bindings = { ...material_selection.sku_bindings, ...Object.fromEntries(chosen) };
  return { ...draft, material_selection: { ...material_selection, sku_bindings } };
}

/** Puts the photos that the seller has chosen for one image on a plan of it. The first one shows the product. */
export function withOwnPhotos(image: ImageSlot, plan: ImageSlot, sources: PlanningSource[]): ImageSlot {
  if (image.kind === 'sku') return plan;
  const usual = usualPhotos(image);
  const isPresent = (id: string) => sources.some(({ asset_id }) => asset_id === id);
  const own = image.reference_ids.filter(id => isPresent(id) && !usual.includes(id));
  const showsProduct = (id: string) =>
    sources.some(({ asset_id, role }) => asset_id === id && role !== 'style_reference');
  const primary_asset_id = own.find(showsProduct) ?? plan.recipe?.planning_primary_asset_id;
  const recipe = { ...plan.recipe, primary_asset_id };
  const designed = [primary_asset_id, ...own, ...plan.reference_ids].filter(id => id !== undefined);
  return {
    ...plan,
    recipe,
    reference_ids: recipe.design ? [...new Set(designed)].filter(isPresent) : referencesOf(recipe),
  };
}

/** Those that an image gets without the seller. */
function usualPhotos({ recipe = {}, style_ref_ids = [] }: ImageSlot): (string | null | undefined)[] {
  const evidence = recipe.design?.evidence_binding ?? [];
  return [
    recipe.planning_primary_asset_id,
    recipe.detail_asset_id,
    ...style_ref_ids,
    ...(recipe.style_ref_ids ?? []),
    ...evidence.map(({ structured }) => (structured as { asset_id?: string } | null)?.asset_id),
  ];
}

function pick<Value>(
  record: Record<string, Value>,
  keeps: (key: string, value: Value) => boolean,
): Record<string, Value> {
  return Object.fromEntries(Object.entries(record).filter(([key, value]) => keeps(key, value)));
}
