import type { PlanQualification } from '../../contract/images/making.ts';
import type { DeliveredAsset, ProductionRequest } from '../../contract/products/orders.ts';
import { isQualification } from '../../contract/products/photos.ts';
import { bytesDigest, readUnchanged } from '../../platform/digest.ts';
import { insideFolder, replaceFile } from '../../platform/files.ts';
import { nativeImage } from '../../platform/images.ts';
import { refuse } from '../../platform/refusal.ts';
import type { ConnectorPlan } from './plan-fields.ts';

/** In pixels a side. All of a certificate can be read then, and the listing takes each PNG of this size. */
const LARGEST_CERTIFICATE = 2400;

/** The certificates of a plan, as pictures that are delivered with its images. */
export async function certificates(
  { qualifications }: ConnectorPlan,
  { input, output_directory }: ProductionRequest,
  evidence: string,
): Promise<DeliveredAsset[]> {
  const places = new Map(input.attachments?.map(({ id, asset_id, path }) => [asset_id || id, path]));
  const images: DeliveredAsset[] = [];
  for (const { id, name, sha256, path } of qualifications) {
    const bytes = await readUnchanged(places.get(id) ?? path, sha256);
    if (!bytes) throw refuse(`资质图“${name}”已被改动或删除，请到“基础资料”重新添加这个文件`);
    const within = { width: LARGEST_CERTIFICATE, height: LARGEST_CERTIFICATE };
    const picture = await nativeImage.decode(bytes, within);
    const order = images.length + 1;
    const relative = `connector/qualification-${order}.png`;
    const image = await picture.png();
    await replaceFile(insideFolder(output_directory, relative), image);
    const { width, height } = picture;
    images.push({
      kind: 'qualification',
      order,
      path: relative,
      width,
      height,
      sha256: bytesDigest(image),
      original_document: name,
      source_evidence: `原始资质文件：${name} SHA256 ${sha256}`,
      visual_checked: true,
      visual_evidence: evidence,
    });
  }
  return images;
}

/** The certificates that the store demands together with the images. */
export function qualificationsOf({ input }: ProductionRequest): PlanQualification[] {
  const { qualification, attachments = [] } = input;
  if (qualification?.status !== 'required') return [];
  return attachments
    .filter(file => isQualification([file]))
    .map(({ id, asset_id, name, sha256, path = '' }) => ({ id: asset_id || id, name, sha256, path }));
}
