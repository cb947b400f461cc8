import type { PlanMaterial } from '../../../contract/images/plan-draft.ts';
import { currentDigest } from '../../../platform/digest.ts';
import { cachedThumbnail } from '../../../platform/thumbnails.ts';
import type { ProductJob } from '../record.ts';
import type { Services } from '../work.ts';
import { attachmentPath, jobFolder } from './job-files.ts';
import { photosOf } from './photos-for-images.ts';

/**
 * The product's photos as a page shows them. Answers carry small versions, because all photos together can have a hundred
 * megabytes, and a page saves every few seconds.
 */
export function materialsOf(
  { root, known }: Services,
  { id, preparation }: ProductJob,
): Promise<PlanMaterial[]> {
  const folder = jobFolder(root, id);
  const materials = photosOf(preparation).map(async (photo): Promise<PlanMaterial> => {
    const { id, asset_id, name, role, sku_ids = [], sha256, dimensions } = photo;
    const path = attachmentPath(folder, photo);
    // A thumbnail that was made before tells nothing about the file as it is now.
    const isIntact = (await currentDigest(path, known)) === sha256;
    const data_url = isIntact ? await cachedThumbnail(path, sha256) : '';
    return { id, asset_id, name, role, sku_ids, sha256, dimensions, data_url, path };
  });
  return Promise.all(materials);
}
