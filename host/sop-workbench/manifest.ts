import { lstat } from 'node:fs/promises';
import { basename, dirname, isAbsolute } from 'node:path';
import type { Payload } from '../../contract/commands/index.ts';
import { IMAGE_EXTENSIONS } from '../../contract/images/formats.ts';
import { LARGEST_IMAGE, LARGEST_IMAGE_MB, MOST_IMAGES, MOST_SKUS } from '../../contract/limits.ts';
import type { MaterialFolder } from '../../contract/listings/drafts.ts';
import { isPrice } from '../../contract/money.ts';
import { isFilled, isRecord } from '../../contract/payload.ts';
import { bytesDigest, textDigest } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { insideFolder, readLimited } from '../../platform/files.ts';
import { readPhoto } from '../../platform/photo.ts';
import { refuse } from '../../platform/refusal.ts';

/** A product that was prepared elsewhere: its title, its SKUs and where its images lie. */
export interface Manifest {
  title: string;
  skuDraft: ManifestSku[];
  /** The store's name in its back office. */
  store?: unknown;
}

export interface ManifestSku {
  specification: string;
  quantityLabel: string;
  /** In yuan. */
  price: number;
  stock: number;
}

export interface ManifestImage {
  /** The path of the file. */
  path: string;
  /** The path below the materials folder, with "/". */
  relative: string;
  sha256: string;
}

export interface ReadManifest {
  data: Manifest;
  assets: ManifestImage[];
  /** The same for the same text, so that it always leads to the same job. */
  requestId: string;
}

const LARGEST_MANIFEST = 1024 * 1024;
const IMAGE_NAME = new RegExp(`\\.(${IMAGE_EXTENSIONS.join('|')})$`, 'i');

/** The kinds of images in a manifest, and the folder for each. */
const FOLDERS = new Map<unknown, MaterialFolder>([
  ['主图', '主图'],
  ['详情图', '详情图'],
  ['详情', '详情图'],
  ['SKU', 'SKU'],
  ['资质', '资质'],
]);

/** Reads a manifest and all its images. Fails when anything is wrong, so that a faulty manifest is never imported. */
export async function readManifest(path: string): Promise<ReadManifest> {
  const { text, data } = parse(await readLimited(path, LARGEST_MANIFEST));
  if (!isFilled(data.title)) throw refuse('清单缺少商品标题', 400);
  const skus = list(data.skuDraft, MOST_SKUS, `清单需包含1至${MOST_SKUS}个SKU`);
  const images = list(data.assets, MOST_IMAGES, `清单需包含1至${MOST_IMAGES}张图片`);

  const assets = images.map(locateImage);
  refuseSharedNames(assets);
  const skuDraft = readSkus(skus);
  for (const asset of assets) await readImage(asset);
  return {
    data: { title: data.title, skuDraft, store: data.store },
    assets,
    requestId: `manifest-${textDigest(text)}`,
  };
}

/** The bytes of an image. Fails when they have changed since the manifest was written. */
export async function readImage({ path, sha256 }: ManifestImage): Promise<Buffer> {
  const name = basename(path);
  const found = await lstat(path).catch(() => null);
  if (found && found.size > LARGEST_IMAGE) throw refuse(`单张图片超过${LARGEST_IMAGE_MB}MB：“${name}”`, 400);
  const bytes = found?.isFile() && (await readLimited(path, LARGEST_IMAGE).catch(() => null));
  if (!bytes) throw refuse(`图片不存在或无法读取：“${name}”`, 400);
  await readPhoto(bytes, `“${name}”`);
  if (bytesDigest(bytes) !== sha256) throw refuse(`图片已变化，请更新准备清单：“${name}”`);
  return bytes;
}

function parse(bytes: Buffer): { text: string; data: Payload } {
  try {
    // The decoder removes the byte-order mark.
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    const data: unknown = JSON.parse(text);
    if (isRecord(data)) return { text, data };
  } catch {}
  throw refuse('所选文件不是有效的商品准备清单', 400);
}

function list(value: unknown, most: number, message: string): unknown[] {
  if (!Array.isArray(value) || value.length === 0 || value.length > most) throw refuse(message, 400);
  return value;
}

function locateImage(entry: unknown, index: number): ManifestImage {
  const { kind, path, sha256 } = isRecord(entry) ? entry : {};
  const folder = FOLDERS.get(kind);
  if (!folder || typeof path !== 'string' || !isAbsolute(path) || !IMAGE_NAME.test(path)) {
    throw refuse(
      `清单图片需使用有效分类及绝对图片路径：${isFilled(path) ? `“${path}”` : `第${index + 1}张`}`,
      400,
    );
  }
  const name = basename(path);
  try {
    insideFolder(dirname(path), name);
  } catch (error) {
    throw refuse(`图片“${name}”不能导入：${messageOf(error)}`, 400);
  }
  return { path, relative: `${folder}/${name}`, sha256: String(sha256).toLowerCase() };
}

/** Some systems treat names as equal when only their case or the encoding of an accent differs. */
function refuseSharedNames(images: ManifestImage[]): void {
  const taken = new Set<string>();
  for (const { relative } of images) {
    const name = relative.normalize().toUpperCase();
    if (taken.has(name)) throw refuse(`清单存在同分类同名图片：“${relative}”`, 400);
    taken.add(name);
  }
}

function readSkus(entries: unknown[]): ManifestSku[] {
  const taken = new Set<string>();
  return entries.map((entry, index) => {
    if (!isSku(entry)) throw refuse(`SKU规格、数量、售价或库存不完整：第${index + 1}个SKU`, 400);
    const name = `${entry.specification}，${entry.quantityLabel}`;
    if (!isPrice(entry.price)) throw refuse(`SKU售价最多两位小数：“${name}”`, 400);
    const pair = JSON.stringify([entry.specification, entry.quantityLabel]);
    if (taken.has(pair)) throw refuse(`清单存在规格和数量都相同的SKU：“${name}”`, 400);
    taken.add(pair);
    return entry;
  });
}

function isSku(entry: unknown): entry is ManifestSku {
  if (!isRecord(entry)) return false;
  const { specification, quantityLabel, price, stock } = entry;
  return (
    isFilled(specification) &&
    isFilled(quantityLabel) &&
    Number.isFinite(price) &&
    Number(price) > 0 &&
    Number.isSafeInteger(stock) &&
    Number(stock) >= 0
  );
}
