import { isDeepStrictEqual } from 'node:util';
import type { ImageDraft, MaterialSelection } from '../../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import type { SourceImage } from '../../../contract/images/source-images.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { type PlannedProduct, skusOf } from '../planned-product.ts';
import { roleOf, showsProduct } from './photo-roles.ts';
import { boundPhotos } from './photos-of-one-image.ts';

/** The photos that a draft's images follow: the main one, those of the SKUs, and others of the product. */

/**
 * The photos that a new draft starts with: those that leave no doubt. The seller chooses the others. A product's only SKU
 * without a photo of its own is shown by the main one.
 */
export function newDraftSelection(
  sources: readonly SourceImage[],
  skus: readonly DraftSku[],
): MaterialSelection {
  const primary = mainPhoto(sources);
  const bound = skus.flatMap(({ id }) => {
    const own = sources.filter(({ sku_ids = [] }) => sku_ids.includes(id));
    // All main photos of a SKU show it. The seller may have added the last one because the SKU lacked a photo.
    const last = own.findLast(({ role }) => role === 'product_primary');
    const photo = own.length === 0 && skus.length === 1 ? primary : (last ?? clearest(own));
    return photo ? [[id, photo.asset_id] as const] : [];
  });
  const chosen = [...(primary ? [primary.asset_id] : []), ...bound.map(([, asset_id]) => asset_id)];
  return {
    primary_asset_id: primary?.asset_id ?? null,
    auxiliary_asset_ids: [],
    detail_asset_ids: [],
    sku_bindings: Object.fromEntries(bound),
    asset_roles: Object.fromEntries(chosen.map(id => [id, 'product_primary'])),
  };
}

/**
 * The photos that a draft still can use. As soon as one is new or shows something else than when the draft was saved, or
 * the product has other SKUs, photos are selected anew for what has none.
 */
export function presentSelection(
  product: PlannedProduct,
  draft: Pick<ImageDraft, 'material_selection' | 'source_bindings' | 'sku_display'>,
): MaterialSelection {
  const { material_selection, source_bindings } = draft;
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
  const anew = changed.length > 0 || hasNews(product, draft) ? newDraftSelection(sources, skus) : undefined;
  // What the seller has just said about a photo counts more than what was chosen for the SKU before.
  const bound = new Map(source_bindings.map(({ asset_id, sku_ids = [] }) => [asset_id, sku_ids]));
  const hasNewPhoto = (sku: string) =>
    sources.some(
      ({ asset_id, sku_ids = [] }) => sku_ids.includes(sku) && !bound.get(asset_id)?.includes(sku),
    );
  const hasMainPhoto = isSame(primary_asset_id) && isUsable(primary_asset_id);
  // The seller may have chosen the main photo for a SKU, too. As long as no other one is clearer, it stays the main photo.
  const isStillMain = photos.get(primary_asset_id)?.role === 'product_primary' && isUsable(primary_asset_id);
  const nextMain = anew?.primary_asset_id ?? (isStillMain ? primary_asset_id : null);
  return {
    primary_asset_id: hasMainPhoto ? primary_asset_id : nextMain,
    auxiliary_asset_ids: auxiliary_asset_ids.filter(isUsable),
    detail_asset_ids: detail_asset_ids.filter(isUsable),
    sku_bindings: {
      ...anew?.sku_bindings,
      ...pick(
        sku_bindings,
        (sku, photo) => skus.some(({ id }) => id === sku) && shows(sku, photo) && !hasNewPhoto(sku),
      ),
    },
    asset_roles,
  };
}

/** Whether the product has a new photo, or other SKUs than when the draft was saved. */
function hasNews(
  product: PlannedProduct,
  { source_bindings, sku_display }: Pick<ImageDraft, 'source_bindings' | 'sku_display'>,
): boolean {
  const known = new Set(source_bindings.map(({ asset_id }) => asset_id));
  const skus = new Set(sku_display.rows.map(({ id }) => id));
  return (
    product.sources.some(({ asset_id }) => !known.has(asset_id)) ||
    !isDeepStrictEqual(skus, new Set(skusOf(product).map(({ id }) => id)))
  );
}

/** A photo that the seller has chosen for a SKU's image becomes the photo of the SKU. The image follows it. */
export function withSkuPhotos(product: PlannedProduct, draft: ImageDraft): ImageDraft {
  const { sku_bindings, asset_roles } = draft.material_selection;
  const products = product.sources
    .filter(source => roleOf(source, asset_roles) !== 'style_reference')
    .map(({ asset_id }) => asset_id);
  const bindings = { ...sku_bindings };
  const images = draft.images.map((slot): ImageSlot => {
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

/**
 * The photo of the whole product. Those of single SKUs don't count, unless one of them is the only main photo that there
 * is: many products look alike in all sizes.
 */
function mainPhoto(sources: readonly SourceImage[]): SourceImage | undefined {
  const general = sources.filter(({ sku_ids = [] }) => sku_ids.length === 0);
  const mains = sources.filter(({ role }) => role === 'product_primary');
  return mains.length === 1 ? mains[0] : clearest(general);
}

/** The only main photo, or without one the only front view. */
function clearest(photos: SourceImage[]): SourceImage | undefined {
  const [main, ...others] = photos.filter(({ role }) => role === 'product_primary');
  if (main) return others.length === 0 ? main : undefined;
  const [front, ...moreFronts] = photos.filter(({ role }) => role === 'product_front');
  return moreFronts.length === 0 ? front : undefined;
}

function subjectOf({ role, sku_ids = [] }: SourceImage): unknown[] {
  return [role, sku_ids];
}

function pick<Value>(
  record: Record<string, Value>,
  keeps: (key: string, value: Value) => boolean,
): Record<string, Value> {
  return Object.fromEntries(Object.entries(record).filter(([key, value]) => keeps(key, value)));
}
