import { anchorRoles, freezeSources } from '../../../images/design/photos/sop-source-images.ts';
import type { InputProduct } from '../../../images/oneclick/product-input.ts';
import { copyInfo } from '../../plan/sop-product-plan/index.ts';
import { attachmentPath, jobFolder } from '../files/job-files.ts';
import type { Preparation, ProductDraft, ProductJob } from '../record.ts';

/** A product as its set of main images is made from it. Its photos are only those of the product itself. */
export interface OneclickProduct extends InputProduct {
  preparation: Preparation;
}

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
    preparation: { ...preparation, copy_info: copyInfo(preparation, form) },
    form,
    source_images: photos.filter(({ role }) => anchorRoles.has(role)),
  };
}
