import type { ImageInProduction, PlanningSource } from '../../contract/images/planned-image.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import { sourceImages } from '../design/photos/sop-source-images.ts';
import { isPrimary, referencesForSlot } from '../design/sop-product-anchors.ts';

/** The photos that a picture is made from, and compared with. A part of an image only has the light and the colours of its photo. */
export function photosFor(slot: ImageInProduction, input: ProductionInput): PlanningSource[] {
  const sources = sourceImages(input);
  if (!slot.scene_card && !slot.detail_background) return referencesForSlot(sources, slot, input);
  return sources.filter(({ asset_id }) => slot.reference_ids.includes(asset_id));
}

/** Photos that show a style can be done without, and after them further views of the product. */
export function fittingPhotos(photos: PlanningSource[], limit: number): PlanningSource[] {
  const rankOf = (photo: PlanningSource) => {
    if (isPrimary(photo)) return 0;
    return photo.role === 'style_reference' ? 2 : 1;
  };
  const kept = photos.toSorted((one, other) => rankOf(one) - rankOf(other)).slice(0, limit);
  return photos.filter(photo => kept.includes(photo));
}
