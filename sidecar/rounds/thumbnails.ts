import { join } from 'node:path';
import { requiredText } from '../../contract/payload.ts';
import type { RoundContent } from '../../contract/rounds/actions.ts';
import { readIfPresent, replaceFile } from '../../platform/files.ts';
import { nativeImage } from '../../platform/images.ts';
import { dataUrl, readStoredImage } from '../drafts/image-files.ts';
import { queueImageWork } from '../drafts/image-queue.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { readListing } from '../tasks/link-listings.ts';
import { findLink, findSlot } from './records.ts';

const FOLDER = 'runtime/multi-link/thumbnails';
/** Of the longer side, in pixels. The seller judges an image by it. */
const SIZE = 800;
const QUALITY = 85;

/** An image of a link. It is made smaller once. */
export async function thumbnail(
  content: RoundContent<'v2_thumbnail'>,
  { root, records }: Sidecar,
): Promise<{ data_url: string }> {
  const { path, sha256, name } = findImage(content, records);
  const file = join(root, FOLDER, `${sha256}.jpg`);
  const made = await readIfPresent(file);
  if (made) return { data_url: dataUrl(made) };
  return queueImageWork(async () => {
    const image = await readStoredImage(join(root, path), name);
    const smaller = await (await nativeImage.decode(image, { width: SIZE, height: SIZE })).jpeg(QUALITY);
    // When the disk is full, it is made again the next time.
    await replaceFile(file, smaller).catch(() => {});
    return { data_url: dataUrl(smaller) };
  });
}

/** A version of a main image, or another image that is published with the link. */
function findImage(content: RoundContent<'v2_thumbnail'>, records: Sidecar['records']) {
  const link = findLink(records, content);
  if ('source_path' in content) {
    const asset = readListing(records, link)?.assets.find(({ id }) => id === content.source_path);
    if (!asset) throw refuse('这张图片已不存在，请重新打开商品', 'not_found');
    return asset;
  }
  const slot = findSlot(link, content);
  const id = requiredText(content, 'version_id');
  const version = slot.versions.find(({ version_id }) => version_id === id);
  if (!version) throw refuse('这张图片已不在历史版本里', 'not_found');
  return { ...version, name: `图片${slot.display_index}` };
}
