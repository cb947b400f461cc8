import { join } from 'node:path';
import { acceptedImages } from '../../../contract/images/oneclick-adoption.ts';
import { DRAFT_IMAGES } from '../../../contract/listings/drafts.ts';
import { inputDigest } from '../../../images/oneclick/product-input.ts';
import { currentDigest } from '../../../platform/digest.ts';
import type { ProductDraft, ProductJob } from '../record.ts';
import type { Services } from '../work.ts';
import { oneclickInput } from './input.ts';

/** Whether the listing has all images of the last accepted set, and the product is still the one that they were made for. */
export async function hasAcceptedSet(
  { root, oneclick, known }: Services,
  job: ProductJob,
  draft: ProductDraft,
): Promise<boolean> {
  const { id, builder_id, preparation } = job;
  const receipt = preparation.oneclick_main_receipt;
  // Records can be copied to other products.
  if (receipt?.job_id !== id || receipt.builder_id !== builder_id) return false;
  if (receipt.input_digest !== inputDigest(oneclick.input(oneclickInput(root, job, draft)))) return false;
  const listed = acceptedImages(preparation, draft);
  for (const { sha256 } of receipt.assets) {
    const asset = listed.find(asset => asset.sha256 === sha256);
    const path = asset && join(root, DRAFT_IMAGES, builder_id, asset.file);
    if (!path || (await currentDigest(path, known)) !== sha256) return false;
  }
  return true;
}
