import type { SourceImage } from '../../../contract/images/source-images.ts';
import type { Attachment } from '../../../contract/products/attachments.ts';
import { isQualification } from '../../../contract/products/photos.ts';
import type { WithFields } from '../../../contract/with-fields.ts';
import { freezeSources } from '../../../images/design/photos/sop-source-images.ts';
import { currentPlan } from '../../../images/plans/planned-product.ts';
import { openDraftSources, resolveDraftSources } from '../../../images/plans/sop-image-workbench/index.ts';
import { readUnchanged } from '../../../platform/digest.ts';
import { type Photo, readPhoto, UnusableFile } from '../../../platform/photo.ts';
import { refuse } from '../../../platform/refusal.ts';
import { attachmentChanged, attachmentPath, type JobFiles, jobFolder } from './job-files.ts';

type AttachedPhoto = WithFields<Attachment, 'asset_id' | 'dimensions'>;

/** The attachments that images are made from with these photos. Those that the seller doesn't use aren't among them. */
export function usedPhotos(
  { attachments }: JobFiles['preparation'],
  photos: readonly Partial<SourceImage>[] = [],
): Attachment[] {
  const used = new Set(photos.filter(({ role }) => role !== 'unused').map(({ asset_id }) => asset_id));
  return attachments.filter(({ asset_id, id }) => used.has(asset_id || id));
}

/** The photos of a product. Certificates aren't among them. */
export function photosOf({ attachments }: JobFiles['preparation']): AttachedPhoto[] {
  return attachments.flatMap(attachment => {
    const { id, asset_id, dimensions } = attachment;
    return dimensions && !isQualification([attachment])
      ? { ...attachment, asset_id: asset_id || id, dimensions }
      : [];
  });
}

/**
 * A photo that something is paid for. Fails when it isn't the file any more that the seller has added, or when it isn't
 * whole: earlier versions have added photos that were only half downloaded.
 */
export async function readAttachedPhoto(root: string, jobId: string, photo: Attachment): Promise<Photo> {
  const bytes = await readUnchanged(attachmentPath(jobFolder(root, jobId), photo), photo.sha256);
  if (!bytes) throw attachmentChanged(photo);
  return readPhoto(bytes).catch(error => {
    if (!(error instanceof UnusableFile)) throw error;
    throw refuse(
      `“${photo.name}”不完整或已损坏。请到商品方案的“基础资料”添加完整的照片，再把这一张的用途改为“不用这张”`,
    );
  });
}

/** The photos that images are made from: those of the adopted plan, else those that would be adopted now. */
export function photosForImages(root: string, job: JobFiles): SourceImage[] {
  return job.preparation.operation_plan?.adopted?.source_images ?? freezeImages(root, job);
}

/** The photos that images are made from now: those that the plan in force has selected, or all. */
export function freezeImages(root: string, { id, preparation }: JobFiles): SourceImage[] {
  const { operation_plan, attachments, material_template } = preparation;
  const plan = currentPlan({ preparation });
  const { image_draft_version_id: version } = plan;
  // A plan under review is adopted with the images on which the seller works.
  const takesOpen = operation_plan?.state === '待审核方案' || !version;
  // As soon as the seller works on other images, nobody knows the selection of an adopted plan any more.
  const isKnown = version === operation_plan?.image_draft?.version_id;
  const selected =
    (takesOpen && openDraftSources(preparation)) || (isKnown && resolveDraftSources(plan, preparation));
  const files = new Map(attachments.map(file => [file.asset_id || file.id, file]));
  const folder = jobFolder(root, id);
  const photos = freezeSources(
    selected ? selected.map(photo => ({ ...files.get(photo.asset_id), ...photo })) : attachments,
    attachment => attachmentPath(folder, attachment),
    material_template?.reference_bindings,
  );
  if (!selected) return photos;
  return photos.map((photo): SourceImage => {
    const entry = selected.find(({ asset_id, id: own }) => (asset_id || own) === photo.asset_id);
    return { ...photo, planning_primary: entry?.planning_primary === true };
  });
}
