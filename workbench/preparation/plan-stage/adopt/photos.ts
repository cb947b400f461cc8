import type { SourceImage } from '../../../../contract/images/source-images.ts';
import type { ProductPlan, ProductPlanRecord } from '../../../../contract/products/plan.ts';
import { imageSnapshots } from '../../../../images/design/photos/sop-source-images.ts';
import { same } from '../../../../platform/digest.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { planHash } from '../../../plan/plan-hashes.ts';
import { changed } from '../../changes.ts';
import { imageDigestIdentity } from '../../outdated-results.ts';
import type { Adoption } from './plan-to-adopt.ts';

/**
 * Lets an adopted plan follow what the seller has said about the photos since. When no image shows anything of it, the plan
 * keeps its photos, and with them the images that were ordered.
 */
export async function takeOverPhotos({ work, record, product }: Adoption): Promise<void> {
  const { body, draft, persist } = work;
  if (!record.image_anchor_reclassification) return;
  if (body.refreeze_source_images !== true) {
    delete record.image_anchor_reclassification;
    return persist();
  }
  const { sources } = product;
  if (!sources.some(({ role }) => role === 'product_primary'))
    throw refuse('还没有主照片。请在“基础资料”把一张照片设为主照片');
  freezePhotos(record, sources);
  record.revision += 1;
  record.source_images_refrozen_at = new Date().toISOString();
  delete record.image_anchor_reclassification;
  await changed(work, draft);
}

/**
 * The photos of an adopted plan, as long as each of them is still the same among those of the product. Its images were made
 * without the others, which would only outdate them.
 */
export function unchangedPhotos(
  { source_images = [] }: ProductPlan,
  photos: SourceImage[],
): SourceImage[] | undefined {
  const now = photos.map(imageDigestIdentity);
  const isSame = (photo: SourceImage) => now.some(known => same(known, imageDigestIdentity(photo)));
  return source_images.length > 0 && source_images.every(isSame) ? source_images : undefined;
}

/** Makes these photos the ones that an adopted plan's images are made from. It stays the same version. */
export function freezePhotos(record: ProductPlanRecord, source_images: SourceImage[]): void {
  const adopted: ProductPlan = { ...record.adopted, source_images, ...imageSnapshots(source_images) };
  record.adopted = adopted;
  if (record.adopted_version) record.adopted_version.plan_hash = planHash(adopted);
}
