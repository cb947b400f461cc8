import type { ImageSlot } from '../../contract/images/planned-image.ts';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import type { ProductPlan } from '../../contract/products/plan.ts';
import { canonicalDigest } from '../../platform/digest.ts';

/** Digests that tell whether an adopted plan and its draft are still the ones that the seller has adopted. */

/** Images are marked when the product changes. That doesn't change the plan. */
export function planHash({ images, ...plan }: ProductPlan): string {
  return canonicalDigest({ ...plan, images: images?.map(unmarked) });
}

export function imagePlanHash({ images = [] }: ProductPlan): string {
  return canonicalDigest(images.map(unmarked));
}

export function skuFactsHash(form: DraftForm): string {
  return canonicalDigest(offeredSkus(form));
}

/** What buyers choose and pay. */
export function offeredSkus({ skus = [] }: DraftForm) {
  return skus.map(({ id, code, value1, value2, price, stock }) => ({
    id,
    code,
    value1,
    value2,
    price,
    stock,
  }));
}

function unmarked({ needs_refresh: _, ...image }: ImageSlot): Omit<ImageSlot, 'needs_refresh'> {
  return image;
}
