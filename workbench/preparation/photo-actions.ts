import type { JobView } from '../../contract/jobs.ts';
import { classify, isQualification } from '../sources/sop-source-images.ts';
import { changed } from './changes.ts';
import { viewProduct } from './view.ts';
import type { Step } from './work.ts';

/** Changes what the seller's photos show, and which SKUs and how many pieces are in them. */
export const reclassifyPhotos: Step<JobView> = async (work, services) => {
  const { job, draft, body } = work;
  const { attachments, material_template } = job.preparation;
  const bindings = material_template?.reference_bindings ?? [];
  const photos = attachments.filter(photo => {
    const rows = bindings.filter(({ attachment_id }) => attachment_id === photo.id);
    // The role may only be what a model has guessed, or a slip of the seller.
    return photo.dimensions && !isQualification([{ kind: photo.kind }, ...rows]);
  });
  const skuIds = draft.form.skus.map(({ id }) => id);
  classify(photos, body, skuIds);
  await changed(work, draft);
  return viewProduct(services, job, draft);
};
