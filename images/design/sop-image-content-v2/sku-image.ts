/*
 * Plans and checks the reference photos of a SKU image. skuImage rebuilds the list from the SKU's
 * photo and the current styles, and marks the image when no single photo is settled; checkSkuImage
 * throws when a stored image breaks that arrangement. Both find the candidates with skuPhotos.
 */
import { canonicalJson } from '../../../contract/canonical-json.ts';
import type { ImageSlot, PlanningSource, StyleReferences } from '../../../contract/images/planned-image.ts';
import { SKU_PHOTO } from '../../../contract/recognized-messages.ts';
import { refuse } from '../../../platform/refusal.ts';

/** A SKU's image follows the one photo of the SKU. */
export function skuImage(image: ImageSlot, sources: PlanningSource[], styles: StyleReferences): ImageSlot {
  // Old marks are removed first, so an image whose photo is now settled loses them.
  const { needs_input: _, needs_processing: __, ...rest } = image;
  const style_ref_ids = styles.sku.asset_ids;
  const own = image.reference_ids.filter(id =>
    sources.some(source => source.asset_id === id && !isStyle(source)),
  );
  const photos = skuPhotos(image, sources);
  const chosen = photos.filter(id => own.includes(id));
  // With nothing chosen, a lone candidate is filled in. Two candidates leave the choice open, and
  // the image is marked.
  const added = chosen.length === 0 && photos.length === 1 ? photos : [];
  const reference_ids = [...new Set([...own, ...added, ...style_ref_ids])];
  const planned: ImageSlot = { ...rest, style_ref_ids, reference_ids };
  if (chosen.length + added.length === 1) return planned;
  const needs_processing = `${image.copy || 'SKU图'}：请选一张${SKU_PHOTO}`;
  return { ...planned, needs_input: true, needs_processing };
}

/** An image that says itself that its photo is missing doesn't hold up the others. */
export function checkSkuImage(image: ImageSlot, sources: PlanningSource[], styles: string[]): void {
  // The order counts too: style ids must stand in reference_ids as they do in the chosen styles.
  const references = image.reference_ids.filter(id =>
    sources.some(source => source.asset_id === id && isStyle(source)),
  );
  const photos = skuPhotos(image, sources).filter(id => image.reference_ids.includes(id));
  if (
    canonicalJson([image.style_ref_ids, references]) !== canonicalJson([styles, styles]) ||
    (photos.length !== 1 && !image.needs_input)
  )
    throw refuse(`SKU图片参考图未绑定同规格真实主体及SKU分域：“${image.copy}”`);
}

/** The photos that show the SKU of this image. */
function skuPhotos({ sku_ids }: ImageSlot, sources: PlanningSource[]): string[] {
  const [sku_id, ...others] = sku_ids;
  // An image for no SKU or for several has no candidates.
  if (sku_id === undefined || others.length > 0) return [];
  return sources
    .filter(({ role }) => role === 'product_primary')
    .filter(source => (source.sku_ids ?? source.planning_sku_ids ?? []).includes(sku_id))
    .map(({ asset_id }) => asset_id);
}

function isStyle({ role }: PlanningSource): boolean {
  return role === 'style_reference';
}
