import { isQualification } from '../../../contract/products/photos.ts';
import { classify, depictedOf } from '../../../images/design/photos/sop-source-images.ts';
import { isFinished } from '../../../images/plans/sop-image-workbench/index.ts';
import { markChanged } from '../changes.ts';
import { updateListedPhotos, usesPhotos } from '../photos-in-listing.ts';
import { followPhotos, startNextVersion } from '../planned-images.ts';
import { viewProduct } from '../product-view.ts';
import type { ActionStep } from '../work.ts';

/** Changes what the seller's photos show, and which SKUs and how many pieces are in them. */
export const reclassifyPhotos: ActionStep<'source_images_reclassify'> = async (
  { job, draft, body, persist },
  services,
) => {
  const { attachments, material_template, operation_plan: plan } = job.preparation;
  const bindings = material_template?.reference_bindings ?? [];
  const photos = attachments.filter(photo => {
    const rows = bindings.filter(({ attachment_id }) => attachment_id === photo.id);
    // The role may only be what a model has guessed, or a slip of the seller.
    return photo.dimensions && !isQualification([{ kind: photo.kind }, ...rows]);
  });
  const skuIds = draft.form.skus.map(({ id }) => id);
  const depicted = () => JSON.stringify(photos.map(depictedOf));
  const before = depicted();
  classify(photos, body, skuIds);
  const areListed = usesPhotos(job.preparation);
  // The plan's photos have to be confirmed again before anything else is made from it.
  if (plan?.adopted && !areListed) plan.image_anchor_reclassification = true;

  const images = plan?.image_draft;
  const isOutdated = images && isFinished(images) && depicted() !== before;
  if (isOutdated) startNextVersion(job, draft, images, body.images ?? body.source_images);
  markChanged(job, draft);
  if (isOutdated) job.preparation.status = '待重新确认当前图片版本';
  followPhotos(job, draft);
  const listed = await updateListedPhotos(services, job, draft);
  await persist();
  return viewProduct(services, job, listed);
};
