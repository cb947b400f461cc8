import { existsSync, lstatSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { dirname, extname, join } from 'node:path';
import { acceptedImages } from '../../../../contract/images/oneclick-adoption.ts';
import type { ImageSize } from '../../../../contract/images/sizes.ts';
import { LARGEST_IMAGE, LARGEST_IMAGE_MB } from '../../../../contract/limits.ts';
import {
  type AssetCategory,
  DRAFT_IMAGES,
  type DraftAsset,
  MATERIAL_FOLDERS,
} from '../../../../contract/listings/drafts.ts';
import type { DeliveredAsset } from '../../../../contract/products/orders.ts';
import { currentDigest, readUnchanged, release } from '../../../../platform/digest.ts';
import { renameSafely, replaceFile } from '../../../../platform/files.ts';
import { ImageError, nativeImage } from '../../../../platform/images.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { madeImages } from '../../outdated-results.ts';
import type { Preparation, ProductDraft, ProductJob } from '../../record.ts';

/** An image in the materials of a listing. */
export interface Material {
  kind: AssetCategory;
  /** Its place in their folder, such as "主图/001.png". */
  material_relative: string;
  sha256: string;
  /** The file that it is copied from. */
  source: string;
  /** The next three are only in a delivered image. */
  width?: number;
  height?: number;
  sku_ids?: string[];
}

/** Makes a folder with exactly these images, or leaves it as it was: it may have the last copy of some. */
export async function fillFolder(folder: string, images: Material[]): Promise<void> {
  // No receipt can have these names.
  const [incoming, outgoing] = [join(dirname(folder), '~new'), `${folder}~old`];
  const remove = (place: string) => rm(place, { recursive: true, force: true, maxRetries: 5 });
  // The program may have ended while the new folder took the old one's place.
  if (existsSync(outgoing) && !existsSync(folder)) await renameSafely(outgoing, folder);
  // An earlier delivery may have been interrupted for good.
  await remove(incoming);
  try {
    for (const image of images) {
      const bytes = await readReviewed(image, folder);
      await replaceFile(join(incoming, image.material_relative), bytes);
      release(bytes);
    }
    await remove(outgoing);
    if (existsSync(folder)) await renameSafely(folder, outgoing);
    await renameSafely(incoming, folder);
  } catch (error) {
    await remove(incoming).catch(() => {});
    throw error;
  }
  await remove(outgoing).catch(() => {});
}

/**
 * A listing's materials are copies of the images in its draft. When they are any others, they are made again. The
 * seller's certificates are needed there only for the import.
 */
export async function restoreMaterials(
  root: string,
  { materials_directory: folder }: ProductJob,
  draft: ProductDraft,
): Promise<void> {
  if (!folder) return;
  const images = draftMaterials(root, draft);
  const copies = images.map(({ material_relative }) => currentDigest(join(folder, material_relative)));
  const digests = await Promise.all(copies);
  const isSame = images.every(({ sha256 }, index) => sha256 === digests[index]);
  if (!isSame || (await countFiles(folder)) !== images.length) await fillFolder(folder, images);
}

/** The images of a draft as its materials have them. */
export function draftMaterials(root: string, draft: ProductDraft): Material[] {
  return madeImages(draft).map(asset => draftImage(root, draft, asset, asset.name));
}

async function countFiles(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries.filter(entry => !entry.isDirectory()).length;
}

/** The certificates that the seller has added to the draft. New images would remove them, so they go with these. */
export function ownCertificates(root: string, draft: ProductDraft, delivered: DeliveredAsset[]): Material[] {
  const others = delivered.filter(({ kind }) => kind === 'qualification');
  const known = new Set(others.map(({ sha256 }) => sha256));
  const last = Math.max(0, ...others.map(({ order }) => order));
  return draft.assets
    .filter(({ category, sha256 }) => category === 'qualification' && !known.has(sha256))
    .map((asset, index) => draftImage(root, draft, asset, numbered(last + index + 1, asset.file)));
}

/**
 * The main images that were made with one click. New images would remove them, too. They stay the first ones, in the order that
 * the seller has given them.
 */
export function oneclickImages(root: string, preparation: Preparation, draft: ProductDraft): Material[] {
  return acceptedImages(preparation, draft).map((asset, index) =>
    draftImage(root, draft, asset, `000-${numbered(index + 1, asset.file)}`),
  );
}

/** A SKU without an image of its own shows the first main image. Its copy is among the images of the SKUs. */
export function skuImagesFromMain(
  images: (Material & Partial<Pick<DeliveredAsset, 'order'>>)[],
  { form }: ProductDraft,
): Material[] {
  const ofSkus = images.filter(({ kind }) => kind === 'sku');
  const shown = new Set(ofSkus.flatMap(({ sku_ids = [] }) => sku_ids));
  const sku_ids = form.skus.map(({ id }) => id).filter(id => !shown.has(id));
  const mainImages = images.filter(({ kind }) => kind === 'main');
  const main = mainImages.find(({ order }) => order === 1) ?? mainImages[0];
  if (!main || sku_ids.length === 0) return [];
  const last = Math.max(0, ...ofSkus.map(({ order = 0 }) => order));
  const material_relative = below('sku', numbered(last + 1, main.material_relative));
  return [{ ...main, kind: 'sku', material_relative, sku_ids }];
}

/** Where a delivered image is in the materials. */
export function placeOf({ kind, order, path }: DeliveredAsset): string {
  return below(kind, numbered(order, path));
}

function draftImage(
  root: string,
  { id }: ProductDraft,
  { category: kind, file, sha256 }: DraftAsset,
  name: string,
): Material {
  return {
    kind,
    material_relative: below(kind, name),
    sha256,
    source: join(root, DRAFT_IMAGES, id, file),
  };
}

function below(kind: AssetCategory, name: string): string {
  const [folder] = Object.entries(MATERIAL_FOLDERS).find(([, own]) => own === kind) ?? [];
  return `${folder}/${name}`;
}

function numbered(order: number, file: string): string {
  return String(order).padStart(3, '0') + extname(file).toLowerCase();
}

/** Reads an image as it was reviewed. When its file is lost, the copy in the folder is as good. */
async function readReviewed(image: Material, folder: string): Promise<Buffer<ArrayBuffer>> {
  const { source, material_relative, sha256, width, height } = image;
  for (const file of [source, join(folder, material_relative)]) {
    const entry = lstatSync(file, { throwIfNoEntry: false });
    if (entry && entry.size > LARGEST_IMAGE) throw refuse(`图片超过${LARGEST_IMAGE_MB}MB`);
    const bytes = entry?.isFile() && (await readUnchanged(file, sha256));
    if (!bytes) continue;
    // The import would refuse all images because of a damaged one. Those of the draft were imported before.
    const size = width && (await sizeOfWhole(bytes).catch(error => refuseImage(error, image)));
    if (size && (size.width !== width || size.height !== height))
      throw refuse(`图片的实际尺寸与回执不一致：“${material_relative}”`);
    return bytes;
  }
  const reason = width ? '图片类型或哈希不匹配' : '商品图片被改动或删除了，请在商品填写页重新添加';
  throw refuse(`${reason}：“${material_relative}”`);
}

/** Fails when a picture isn't whole. All of it is decoded for that, but small ones need little memory. */
async function sizeOfWhole(bytes: Buffer): Promise<ImageSize> {
  await nativeImage.decode(bytes, { width: 1 });
  return nativeImage.size(bytes);
}

function refuseImage(error: unknown, { material_relative }: Material): never {
  throw error instanceof ImageError ? refuse(`${error.message}：“${material_relative}”`) : error;
}
