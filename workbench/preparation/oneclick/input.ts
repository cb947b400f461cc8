import { copyInfo } from '../../plan/sop-product-plan/index.ts';
import { anchorRoles, freezeSources } from '../../sources/sop-source-images.ts';
import { attachmentPath, jobFolder } from '../files/index.ts';
import type { ProductDraft, ProductJob } from '../record.ts';
import type { OneclickProduct } from './engine.ts';

/** What the main images are made from that are made with one click. */
export function oneclickInput(root: string, job: ProductJob, { form }: ProductDraft): OneclickProduct {
  const { id, preparation } = job;
  const { attachments, material_template } = preparation;
  const folder = jobFolder(root, id);
  const photos = freezeSources(
    attachments,
    attachment => attachmentPath(folder, attachment),
    material_template?.reference_bindings,
  );
  return {
    ...job,
    job_id: id,
    preparation: { ...preparation, copy_info: copyInfo(preparation, form) },
    form,
    source_images: photos.filter(({ role }) => anchorRoles.has(role)),
  };
}
