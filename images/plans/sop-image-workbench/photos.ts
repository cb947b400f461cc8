import { isDeepStrictEqual } from 'node:util';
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

/** A photo that the seller has chosen for a SKU's image becomes the photo of the SKU. The image follows it. */
export function withSkuPhotos(product: PlannedProduct, draft: ImageDraft): ImageDraft {
  const { sku_bindings, asset_roles } = draft.material_selection;
  const products = product.sources
    .filter(source => roleOf(source, asset_roles) !== 'style_reference')
    .map(({ asset_id }) => asset_id);
  const bindings = { ...sku_bindings };
  const images = draft.images.map(slot => {
    const bound = boundPhotos(slot);
    if (slot.kind !== 'sku' || isDeepStrictEqual(slot.reference_ids, bound)) return slot;
    const left = slot.reference_ids.filter(id => products.includes(id));
    const added = left.filter(id => !bound.includes(id));
    const [photo, ...others] = added.length > 0 ? added : left;
    const [sku] = slot.sku_ids;
    if (sku && photo && others.length === 0) bindings[sku] = photo;
    return { ...slot, reference_ids: bound };
  });
  return { ...draft, images, material_selection: { ...draft.material_selection, sku_bindings: bindings } };
}

/** Puts the photos that the seller has chosen for one image on a plan of it. The first one shows the product. */
export function withOwnPhotos(image: ImageSlot, plan: ImageSlot, sources: PlanningSource[]): ImageSlot {
  const isPresent = (id: string) => sources.some(({ asset_id }) => asset_id === id);
  if (image.kind === 'sku') return { ...plan, reference_ids: plan.reference_ids.filter(isPresent) };
  const own = ownPhotos(image).filter(isPresent);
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

/** The photos that the seller has chosen for one image. That of a SKU's image is chosen for the SKU. */
export function ownPhotos(image: ImageSlot): string[] {
  if (image.kind === 'sku') return [];
  const usual = usualPhotos(image);
  return image.reference_ids.filter(id => !usual.includes(id));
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
