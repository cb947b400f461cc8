import type { Attachment } from '../../contract/products/attachments.ts';
import { keepsImages } from '../../contract/products/plan.ts';
import { refuse } from '../../platform/refusal.ts';
import { assertAttachmentsUnchanged } from './files/job-files.ts';
import { photosForImages, usedPhotos } from './files/photos-for-images.ts';
import { restoreMaterials } from './orders/results/materials.ts';
import { currentMatrix, readinessIssues } from './readiness.ts';
import type { ProductJob } from './record.ts';
import { readDraft, type Services } from './work.ts';

/** Fails with all reasons why the listing can't be published yet. Every byte of the files that it was made from is read. */
export async function requirePublishable(services: Services, job: ProductJob): Promise<void> {
  const { root } = services;
  const draft = await readDraft(services, job);
  await assertAttachmentsUnchanged(root, job.id, filesOfListing(root, job));
  const issues = readinessIssues(job, draft, true);
  if (issues.length > 0) throw refuse(issues.map(({ field, message }) => `${field}：${message}`).join('；'));
  await restoreMaterials(root, job, draft);
}

/**
 * The photos of its images, without those that the seller has left out since, and the source table of its SKUs. A refreshed
 * table doesn't count: the seller can't add it again.
 */
function filesOfListing(root: string, job: ProductJob): Attachment[] {
  const { preparation } = job;
  const table = currentMatrix(preparation)?.source_attachment_id;
  const photos = keepsImages(preparation.operation_plan?.adopted)
    ? []
    : usedPhotos(preparation, photosForImages(root, job));
  return [
    ...photos.filter(({ role }) => role !== 'unused'),
    ...preparation.attachments.filter(({ id, refreshed_from }) => id === table && !refreshed_from),
  ];
}
