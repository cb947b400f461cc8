import type { ImageAsset, PlanReference } from '../../../contract/image-production.ts';
import type { ImageInProduction } from '../../../contract/image-suite.ts';
import { anchorRoles } from '../../../workbench/sources/sop-source-images.ts';
import type { ConnectorPlan, ConnectorSlot } from '../plan-record.ts';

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

/** How many checks an image needs. When its plan doesn't name photos for each image, all of the product or of its SKU count. */
export function reviewGroups(
  slot: ConnectorSlot,
  { references, image_content_version }: Pick<ConnectorPlan, 'references' | 'image_content_version'>,
): number {
  const { kind, reference_ids, sku_ids } = slot;
  const isShown = ({ sku_ids: shown }: PlanReference) =>
    kind !== 'sku' || shown.length === 0 || shown.some(id => sku_ids.includes(id));
  const photos = references.filter(photo =>
    image_content_version ? reference_ids.includes(photo.id) : isShown(photo),
  );
  return comparedPhotos(photos, mainPhotoId(slot)).length;
}
