import type { PlanMaterial } from '../../../contract/image-plans.ts';
import { cachedThumbnail } from '../../../platform/thumbnails.ts';
import type { ProductJob } from '../record.ts';
import { attachmentPath, jobFolder, photosOf } from './index.ts';

/**
 * The product's photos as a page shows them. Answers carry small versions, because all photos together can have a hundred
 * megabytes, and a page saves every few seconds.
 */
export function materialsOf(root: string, { id, preparation }: ProductJob): Promise<PlanMaterial[]> {
  const folder = jobFolder(root, id);
  const materials = photosOf(preparation).map(async photo => {
    const { id, asset_id, name, role, sku_ids = [], sha256, dimensions } = photo;
    const path = attachmentPath(folder, photo);
    const data_url = await cachedThumbnail(path, sha256);
    return { id, asset_id, name, role, sku_ids, sha256, dimensions, data_url, path };
  });
  return Promise.all(materials);
}
