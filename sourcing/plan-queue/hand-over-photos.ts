import { readFile } from 'node:fs/promises';
import type { Invoke } from '../../contract/commands/index.ts';
import type { PhotoRole } from '../../contract/products/photo-roles.ts';
import type { EntryPhoto } from '../../contract/products/plan-start.ts';
import { PICTURE_KINDS, type SourcingImage } from '../../contract/sourcing/preview.ts';
import type { QueuedPreview } from '../../contract/sourcing/records.ts';
import { insideFolder } from '../../platform/files.ts';
import { pictureFolder } from '../pictures.ts';
import { selectedImages } from '../plan-pictures.ts';
import { requestId } from './request-id.ts';
import type { PlanSurroundings } from './surroundings.ts';

/** A photo of the new product, with the name that the seller reads there. */
interface HandedPicture extends EntryPhoto {
  name: string;
  /** The file of the offer. */
  file: string;
  kind: SourcingImage['kind'];
}

/** In bytes. More at once would hold up everything else. */
export const PART = 3 * 1_000_000;

/** Hands over the pictures one by one. One that can't be read any more stays behind. */
export async function handOverPictures(
  { root, invoke }: PlanSurroundings,
  preview: QueuedPreview,
): Promise<HandedPicture[]> {
  const folder = pictureFolder(root, preview.source.id);
  const handed: HandedPicture[] = [];
  const counts = { primary: 0, sku: 0, detail: 0 };
  for (const { name: file, kind } of selectedImages(preview)) {
    const bytes = await readPicture(folder, file);
    if (!bytes) continue;
    counts[kind] += 1;
    const ref_key = `picture-${handed.length + 1}`;
    const photo = await handOver(invoke, { request_id: requestId(preview), ref_key }, bytes);
    const ending = file.slice(file.lastIndexOf('.'));
    const role = preview.image_mode === 'reference' ? 'style_reference' : roleOf(kind, handed.length === 0);
    handed.push({ name: `${PICTURE_KINDS[kind]}${counts[kind]}${ending}`, file, kind, role, sha256: photo });
  }
  return handed;
}

/** Undefined when it can't be read any more, and for a name that leads elsewhere. */
export async function readPicture(folder: string, name: string): Promise<Buffer | undefined> {
  try {
    return await readFile(insideFolder(folder, name));
  } catch {
    return undefined;
  }
}

export async function handOver(
  invoke: Invoke,
  product: { request_id: string; ref_key: string },
  bytes: Buffer,
): Promise<string> {
  for (let offset = 0; ; offset += PART) {
    const end = offset + PART;
    const data = bytes.subarray(offset, end).toString('base64');
    const photo = await invoke('sop.product_photo', {
      ...product,
      offset,
      data,
      isLast: end >= bytes.length,
    });
    if (photo) return photo.sha256;
  }
}

/** All images of a product follow its one main photo. Where an offer has none, a SKU's picture shows the product, too. */
export function roleOf(kind: SourcingImage['kind'], isFirst: boolean): PhotoRole {
  if (kind === 'detail') return 'product_detail';
  return isFirst ? 'product_primary' : 'product_front';
}
