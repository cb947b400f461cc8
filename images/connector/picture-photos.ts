import type { ImageInProduction, PlanningSource } from '../../contract/images/suite.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import { sourceImages } from '../../skus/photos/sop-source-images.ts';
import { referencesForSlot } from '../design/sop-product-anchors.ts';

/** The photos that a picture is made from, and compared with. A part of an image only has the light and the colours of its photo. */
export function photosFor(slot: ImageInProduction, input: ProductionInput): PlanningSource[] {
  const sources = sourceImages(input);
  if (!slot.scene_card && !slot.detail_background) return referencesForSlot(sources, slot, input);
  return sources.filter(({ asset_id }) => slot.reference_ids.includes(asset_id));
}
