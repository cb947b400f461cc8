import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { LARGEST_IMAGE } from '../contract/limits.ts';
import type { OfferExtract } from '../contract/sourcing/offers.ts';
import {
  type ImageSummary,
  PICTURE_KINDS,
  type SourcingImage,
  type SourcingPreview,
} from '../contract/sourcing/preview.ts';
import { bytesDigest } from '../platform/digest.ts';
import { isDiskFull } from '../platform/failure.ts';
import { insideFolder, replaceFile } from '../platform/files.ts';
import { type Photo, readPhoto } from '../platform/photo.ts';
import { downloadPicture } from '../platform/picture-download.ts';
import { refuse } from '../platform/refusal.ts';
import { imageURL } from '../readers/offer-reader/links.ts';

type WholePicture = Pick<Photo, 'bytes' | 'format'>;

export type OfferPictures = Pick<SourcingPreview, 'images' | 'omitted' | 'image_summary'>;

/** Below the project root. Each offer has a folder in it. */
const PICTURES = 'runtime/sop-api/source-reads/1688';

const MEGABYTE = 1024 * 1024;
/** Of one offer. */
const MOST_SAVED = 200;
const LARGEST_SUM = 300 * MEGABYTE;
/** The seller waits for the offer, and nearly all of the time goes by until the site answers. */
const MOST_AT_ONCE = 4;
/** When no picture has come for so long, the seller doesn't wait for the others. */
const PATIENCE_MS = 60_000;

/** Where the pictures of an offer are, as an absolute path. An id that isn't a number could lead elsewhere. */
export function pictureFolder(root: string, offerId: string | null): string {
  if (!isOfferId(offerId)) throw refuse('1688 商品编号无效', 400);
  return insideFolder(root, PICTURES, offerId);
}

function isOfferId(id: string | null): id is string {
  return id !== null && /^\d+$/.test(id);
}

/** Fetches the pictures of an offer, each once. One that can't be fetched or used keeps no other one back. */
export async function imagesFor(
  { id, images }: Pick<OfferExtract, 'id' | 'images'>,
  root: string,
  signal?: AbortSignal,
): Promise<OfferPictures> {
  const folder = pictureFolder(root, id);
  await mkdir(folder, { recursive: true });
  const wanted = new Map<string, SourcingImage['kind']>();
  for (const kind of ['primary', 'sku', 'detail'] as const)
    for (const url of images[kind]) if (!wanted.has(url)) wanted.set(url, kind);

  const urls = [...wanted.keys()];
  /** Those after the one that is saved now. */
  const downloads: Promise<WholePicture | undefined>[] = [];
  const names = new Set<string>();
  let begun = 0;
  let saved = 0;
  let written = 0;
  let lastSaved = Date.now();

  /** Whether there is room for one more picture, however large those are that are on their way. */
  const hasRoom = () =>
    saved + downloads.length < MOST_SAVED && written + downloads.length * LARGEST_IMAGE < LARGEST_SUM;

  async function save({ bytes, format }: WholePicture): Promise<Partial<SourcingImage>> {
    const sha256 = bytesDigest(bytes);
    const name = `${sha256}.${format.extensions[0]}`;
    if (!names.has(name)) {
      if (written + bytes.length > LARGEST_SUM) return { status: 'limited' };
      await replaceFile(join(folder, name), bytes);
      names.add(name);
      written += bytes.length;
    }
    saved += 1;
    lastSaved = Date.now();
    return { status: 'saved', name, sha256, size: bytes.length };
  }

  async function fetchNext(): Promise<WholePicture | undefined> {
    const url = urls[begun++] as string;
    return Date.now() - lastSaved < PATIENCE_MS ? fetchPhoto(url, signal) : undefined;
  }

  const found: SourcingImage[] = [];
  for (const [url, kind] of wanted) {
    signal?.throwIfAborted();
    while (begun < urls.length && downloads.length < MOST_AT_ONCE && hasRoom()) downloads.push(fetchNext());
    const entry = { kind, url, order: found.length, name: '', size: 0, sha256: '', selected_for_ai: false };
    const download = downloads.shift();
    const photo = await download;
    const outcome = photo && (await save(photo).catch(unlessDiskIsFull));
    found.push({ ...entry, status: download ? 'failed' : 'limited', ...outcome });
  }
  signal?.throwIfAborted();
  return { images: found, omitted: omittedNotes(found), image_summary: summaryOf(found) };
}

/** Undefined when there is none, or none that can be used. */
async function fetchPhoto(url: string, signal?: AbortSignal): Promise<WholePicture | undefined> {
  try {
    // The small picture isn't needed, and would be kept in memory until its turn.
    const { bytes, format } = await readPhoto(await downloadPicture(url, { secured, signal }));
    return { bytes, format };
  } catch {
    return undefined;
  }
}

/** Else the seller would pay for a plan without pictures, and look for the reason in their connection. */
function unlessDiskIsFull(error: unknown): undefined {
  if (isDiskFull(error)) throw error;
}

function secured(address: string): string | undefined {
  try {
    return imageURL(address);
  } catch {
    return undefined;
  }
}

function omittedNotes(images: SourcingImage[]): string[] {
  const failed = Map.groupBy(
    images.filter(({ status }) => status === 'failed'),
    ({ kind }) => kind,
  );
  const notes = [...failed].map(([kind, { length }]) => `${PICTURE_KINDS[kind]} ${length} 张下载失败`);
  const limited = images.filter(({ status }) => status === 'limited').length;
  return limited > 0 ? [...notes, `图片太多，没有保存最后 ${limited} 张`] : notes;
}

function summaryOf(images: SourcingImage[]): ImageSummary {
  const count = (status: SourcingImage['status']) => images.filter(image => image.status === status).length;
  return {
    total: images.length,
    saved: count('saved'),
    failed: count('failed'),
    limited: count('limited'),
    ai_selected: 0,
    selected_counts: { primary: 0, sku: 0, detail: 0 },
  };
}

/** Says of each picture where its file lies, for a page that shows it. */
export async function located(
  root: string,
  offerId: string | null,
  images: SourcingImage[],
): Promise<SourcingImage[]> {
  const present = isOfferId(offerId)
    ? new Set(await readdir(pictureFolder(root, offerId)).catch(() => []))
    : new Set();
  return images.map(image => ({
    ...image,
    src: present.has(image.name) ? `${PICTURES}/${offerId}/${image.name}` : null,
  }));
}

/** As a record keeps them. */
export function withoutPlaces(images: SourcingImage[]): SourcingImage[] {
  return images.map(({ src: _, ...image }) => image);
}
