import type { ImageSlot } from '../../../contract/image-suite.ts';
import type { PlannedJob } from '../open-product/index.ts';

/** Those on which the seller works follow the product. Without them, it is the plan under review, or the adopted one. */
export function plannedImages({ preparation }: PlannedJob): ImageSlot[] {
  const { image_draft, proposed, adopted } = preparation.operation_plan ?? {};
  if (image_draft?.images.length) return image_draft.images;
  return proposed?.images ?? adopted?.images ?? [];
}
