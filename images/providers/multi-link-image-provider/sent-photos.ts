import { isAbsolute } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { isFilled, isRecord } from '../../../contract/payload.ts';
import { readUnchanged, writtenDigest } from '../../../platform/digest.ts';
import { insideFolder, partBelow } from '../../../platform/files.ts';
import type { ImageCodec, Picture } from '../../../platform/images.ts';
import { refuse } from '../../../platform/refusal.ts';
import { capabilityFor } from '../sop-image-capabilities.ts';
import type { ImageRequest, Reference } from './order-types.ts';

/** A photo in the list of all photos of a request. */
export interface ListedReference extends Required<Reference> {
  index: number;
}

export interface SelectedReferences {
  /** The digest of the whole list. */
  manifest_digest: string;
  /** The photos that are sent, and their ids. */
  selected: ListedReference[];
  ids: string[];
}

const SHA256 = /^[\da-f]{64}$/i;

/** The model makes no larger images. */
const LARGEST = { width: 2048, height: 2048 };
/** The service takes 10 MB a photo. A fine texture, such as that of a knitted fabric, needs more. */
const MOST_BYTES = 9_970_000;
/** Nothing else can run while a piece of a photo becomes text and is encrypted. Three bytes become four letters. */
const PIECE_BYTES = 3 * 16 * 1024;

/** The photos of a request in the form that its digests are made from. */
export function manifest(references: unknown): ListedReference[] {
  if (!Array.isArray(references) || references.length === 0) throw refuse('没有参考图，请先添加商品图片');
  return references.map((reference: unknown, index) => {
    const { asset_id, name, path, sha256 } = isRecord(reference) ? reference : {};
    if (!isFilled(asset_id) || typeof sha256 !== 'string' || !SHA256.test(sha256))
      throw refuse('参考图资料不完整，请重新选择图片');
    return {
      asset_id,
      name: String(name ?? ''),
      path: typeof path === 'string' ? path : '',
      sha256: sha256.toLowerCase(),
      index,
    };
  });
}

/** The photos that a service gets. When it takes fewer than there are, each image of a plan gets the next ones. */
export function selectReferences(order: ImageRequest, protocol: string): SelectedReferences {
  const { references = order.reference_manifest, selected_reference_ids: wanted = [], slot_index } = order;
  const all = manifest(references);
  const limit = capabilityFor(protocol).reference_input_limit;
  const chosen = all.filter(({ asset_id }) => wanted.includes(asset_id));
  if (chosen.length > limit) throw refuse('本slot参考图超过provider上限，请显式分配参考图');
  const turn = wanted.length > 0 ? 0 : Math.max(1, Number(slot_index) || 1) - 1;
  const start = (turn * limit) % all.length;
  const selected = chosen.length > 0 ? chosen : all.slice(start, start + limit);
  return { manifest_digest: writtenDigest(all), selected, ids: selected.map(({ asset_id }) => asset_id) };
}

/** The photos as they stand in the JSON of a request: data URLs in quotes. */
export async function readPhotos(...wanted: Parameters<typeof sentCopies>): Promise<Blob[]> {
  const photos: Blob[] = [];
  for await (const copy of sentCopies(...wanted)) photos.push(await photoData(copy));
  return photos;
}

/**
 * The photos as services get them: PNG pictures of a size that each service takes. Each is read once, so exactly the bytes are
 * sent that were checked.
 */
export async function* sentCopies(
  selected: ListedReference[],
  { reference_paths = {} }: Pick<ImageRequest, 'reference_paths'>,
  { root, imageDecoder }: { root: string; imageDecoder: ImageCodec },
): AsyncGenerator<Buffer> {
  // One after the other, because decoding needs much memory.
  for (const { asset_id, path, sha256 } of selected) {
    const bytes = await readUnchanged(managedPhoto(root, reference_paths[asset_id] || path), sha256);
    if (!bytes) throw refuse('图片被改动或删除了，没有扣费。请重新添加这张图片');
    yield await smallPng(await imageDecoder.decode(bytes, LARGEST));
  }
}

async function smallPng(photo: Picture): Promise<Buffer> {
  const png = await photo.png();
  return png.length > MOST_BYTES
    ? smallPng(await photo.resize({ width: Math.round(photo.width * 0.75) }))
    : png;
}

async function photoData(png: Buffer): Promise<Blob> {
  const pieces: BlobPart[] = ['"data:image/png;base64,'];
  for (let start = 0; start < png.length; start += PIECE_BYTES) {
    await setImmediate();
    pieces.push(new Blob([png.toString('base64', start, start + PIECE_BYTES)]));
  }
  return new Blob([...pieces, '"']);
}

/** Only files of the project are sent, and never what a link leads to. */
function managedPhoto(root: string, path: string): string {
  if (!isAbsolute(path)) throw refuse('参考图必须使用绝对受管路径');
  const below = partBelow(root, path);
  if (!below) throw refuse('参考图路径不在受管目录');
  try {
    return insideFolder(root, below);
  } catch (cause) {
    throw Object.assign(refuse('拒绝读取符号链接参考图'), { cause });
  }
}
