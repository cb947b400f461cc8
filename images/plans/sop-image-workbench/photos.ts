import { isDeepStrictEqual } from 'node:util';
import type { ImageDraft, MaterialSelection } from '../../../contract/image-plans.ts';
import type { ImageSlot, PlanningSource } from '../../../contract/image-suite.ts';
import type { SourceImage } from '../../../contract/source-images.ts';
import { referencesOf } from '../../design/sop-image-content-v2/index.ts';
import { type PlannedProduct, skusOf } from '../planned-product.ts';
import { newDraftSelection } from './sources.ts';
import { roleOf, showsProduct } from './styles.ts';

/** The photos that an image was last planned with. Its `reference_ids` are different when the seller has chosen others. */
export function boundPhotos({ source_refs = [] }: ImageSlot): string[] {
  return source_refs.filter(({ kind }) => kind === 'asset').map(({ id }) => id);
}

/**
 * The photos that a draft still can use. As soon as one shows something else than when the draft was saved, photos are
 * selected anew for what has lost its own.
 */
export function presentSelection(
  product: PlannedProduct,
  { material_selection, source_bindings }: Pick<ImageDraft, 'material_selection' | 'source_bindings'>,
): MaterialSelection {
  const { primary_asset_id, auxiliary_asset_ids, detail_asset_ids, sku_bindings } = material_selection;
  const { sources } = product;
  const skus = skusOf(product);
  const photos = new Map<string | null, SourceImage>(sources.map(source => [source.asset_id, source]));
  const changed = source_bindings.filter(before => {
    const photo = photos.get(before.asset_id);
    return photo && !isDeepStrictEqual(subjectOf(photo), subjectOf(before));
  });
  const isSame = (id: string | null) => photos.has(id) && !changed.some(({ asset_id }) => asset_id === id);
  const asset_roles = pick(material_selection.asset_roles, isSame);
  const isUsable = (id: string | null) => {
    const photo = photos.get(id);
    return photo !== undefined && showsProduct(photo, asset_roles);
  };
  const shows = (sku: string, id: string) => {
    const { sku_ids = [] } = photos.get(id) ?? {};
    return isSame(id) && isUsable(id) && (sku_ids.length === 0 || sku_ids.includes(sku));
  };
  const anew = changed.length > 0 ? newDraftSelection(sources, skus) : undefined;
  const hasMainPhoto = isSame(primary_asset_id) && isUsable(primary_asset_id);
  return {
    primary_asset_id: hasMainPhoto ? primary_asset_id : (anew?.primary_asset_id ?? null),
    auxiliary_asset_ids: auxiliary_asset_ids.filter(isUsable),
    detail_asset_ids: detail_asset_ids.filter(isUsable),
    sku_bindings: {
      ...anew?.sku_bindings,
      ...pick(sku_bindings, (sku, photo) => skus.some(({ id }) => id === sku) && shows(sku, photo)),
    },
    asset_roles,
  };
}

function subjectOf({ role, sku_ids = [] }: SourceImage): unknown[] {
  return [role, sku_ids];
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
  const primary_asset_id = own.find(showsProduct) ?? mainPhotoOf(plan);
  if (isDrawnAlone(plan)) return { ...plan, reference_ids: primary_asset_id ? [primary_asset_id] : [] };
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
    ...evidence.map(({ structured }) => (structured as { asset_id?: string } | null)?.asset_id),
  ];
}

function pick<Value>(
  record: Record<string, Value>,
  keeps: (key: string, value: Value) => boolean,
): Record<string, Value> {
  return Object.fromEntries(Object.entries(record).filter(([key, value]) => keeps(key, value)));
}
