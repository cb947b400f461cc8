import { isDrawnHere } from '../../../contract/images/costs.ts';
import type { ImageAsset } from '../../../contract/images/making.ts';
import type { ImageInProduction } from '../../../contract/images/planned-image.ts';
import { anchorRoles } from '../../design/photos/sop-source-images.ts';
import type { ConnectorPlan, ConnectorSlot } from '../plan-fields.ts';

/** Beside the main photo, which is in each group. */
const MOST_IN_GROUP = 3;

/** The photo of the product that an image was designed or drawn from. */
export function mainPhotoId({
  recipe,
  asset,
}: Pick<ImageInProduction, 'recipe'> & { asset?: Pick<ImageAsset, 'source_asset_id'> }): string | undefined {
  return recipe?.planning_primary_asset_id ?? asset?.source_asset_id;
}

/** The photos of the product that an image is compared with, in groups that a model can look at together. */
export function comparedPhotos<P extends { id: string; role: string }>(photos: P[], main?: string): P[][] {
  const primary =
    photos.find(({ id }) => id === main) ?? photos.find(({ role }) => role === 'product_primary');
  if (!primary) return [];
  const others = photos.filter(photo => photo !== primary && anchorRoles.has(photo.role as never));
  const count = Math.max(1, Math.ceil(others.length / MOST_IN_GROUP));
  return Array.from({ length: count }, (_, group) => [
    primary,
    ...others.slice(group * MOST_IN_GROUP, (group + 1) * MOST_IN_GROUP),
  ]);
}

/** An image that a template draws shows only the photos that it names, and the one that it was drawn from. */
export function shownPhotos<P extends { id: string }>(slot: ConnectorSlot, photos: P[]): P[] {
  if (!isDrawnHere(slot.production)) return photos;
  const main = mainPhotoId(slot);
  return photos.filter(({ id }) => id === main || slot.reference_ids.includes(id));
}

/** How many checks an image needs. One that doesn't name its photos is made from all of the product. */
export function reviewGroups(
  slot: ConnectorSlot,
  { references, image_content_version }: Pick<ConnectorPlan, 'references' | 'image_content_version'>,
): number {
  const photos = references.filter(({ id }) => !image_content_version || slot.reference_ids.includes(id));
  return Math.max(1, comparedPhotos(shownPhotos(slot, photos), mainPhotoId(slot)).length);
}
