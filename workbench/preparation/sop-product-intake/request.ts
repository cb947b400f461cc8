import { type ImageFormat, imageFormat } from '../../../contract/images/formats.ts';
import {
  LARGEST_IMAGE,
  LARGEST_IMAGE_MB,
  LARGEST_PHOTOS,
  LARGEST_PHOTOS_MB,
  LONGEST_UNIT,
  MOST_PHOTOS,
} from '../../../contract/limits.ts';
import { asList, asText, isFilled, isRecord } from '../../../contract/payload.ts';
import {
  type IntakePhoto,
  type IntakeRequest,
  type IntakeSku,
  isQuantity,
} from '../../../contract/products/photo-recognition.ts';
import type { PhotoRole } from '../../../contract/products/photo-roles.ts';
import { isPhotoRole } from '../../../images/design/photos/photo-role-ranks.ts';
import { bytesDigest, canonicalDigest } from '../../../platform/digest.ts';
import { ImageError, nativeImage } from '../../../platform/images.ts';
import { photoForModels } from '../../../platform/photo.ts';
import { refuse } from '../../../platform/refusal.ts';
import { photoExtension, uploadedBytes } from '../files/photo-formats.ts';

/** An `IntakeRequest` as it has come in. Nothing of it is certain. */
export type SentRequest = Partial<Record<keyof IntakeRequest, unknown>>;

/** A request that can be sent to the model. */
export interface CheckedRequest {
  request_id: string;
  /** Of everything that is asked. */
  request_digest: string;
  /** The product, or the dialog in which it is created. Only its newest recognition goes on. */
  product: string;
  text: string;
  /** What the photos are of. Other answers are expected when it changes. */
  subject: string;
  images: CheckedPhoto[];
  skus: IntakeSku[];
}

export interface CheckedPhoto extends Omit<IntakePhoto, 'data' | 'mime'> {
  /** Its content as the model gets it. */
  read(): Promise<Pick<IntakePhoto, 'data' | 'mime'>>;
  /** In bytes. */
  size: number;
  role: PhotoRole;
  sku_ids: string[];
  /** The seller has chosen the role. */
  manual_override: boolean;
  /** The seller has chosen the SKUs. */
  sku_manual_override: boolean;
}

const LONGEST_TEXT = 20_000;

/**
 * Refuses everything that the model couldn't use, so that nothing is paid for it. In place of its content, a photo can
 * have a function that reads it: all photos together need much memory, and the model takes minutes. The remedy is what the
 * seller can do about photos that are refused.
 */
export async function normalizedInput(request: SentRequest, remedy = ''): Promise<CheckedRequest> {
  const request_id = asText(request.request_id);
  if (!/^[\w-]{1,80}$/.test(request_id)) throw refuse('本次商品请求标识无效', 400);

  const images: CheckedPhoto[] = [];
  for (const [index, image] of asList(request.images).entries())
    images.push(await normalizeImage(image, index, remedy));
  requireFewPhotos(
    images.map(({ size }) => size),
    remedy,
  );
  if (hasRepeats(images)) throw refuse('图片ref_key必须唯一', 400);

  const skus = asList(request.skus).map(normalizeSku);
  if (hasRepeats(skus)) throw refuse('SKU ref_key必须唯一', 400);
  const text = firstCharacters(asText(request.text), LONGEST_TEXT);
  const asked = images.map(({ read, size, name, ...image }) => image);
  const request_digest = canonicalDigest({ request_id, text, images: asked, skus });
  return { request_id, request_digest, product: request_id, text, subject: text, images, skus };
}

/** The sizes are in bytes. */
function requireFewPhotos(sizes: number[], remedy: string): void {
  if (sizes.length === 0 || sizes.length > MOST_PHOTOS)
    throw refuse(`请添加 1 至 ${MOST_PHOTOS} 张照片${remedy}`, 400);
  if (sizes.reduce((sum, size) => sum + size, 0) > LARGEST_PHOTOS)
    throw refuse(`全部照片合计不能超过 ${LARGEST_PHOTOS_MB} MB，请减少照片${remedy}`, 400);
}

async function normalizeImage(image: unknown, index: number, remedy: string): Promise<CheckedPhoto> {
  const refusal = (problem: string) => refuse(`第${index + 1}张图片${problem}${remedy}`, 400);
  if (!isRecord(image)) throw refusal('无效，请重新添加');
  const name = asText(image.name).trim();
  const { data } = image;
  // The seller can't rename a photo that is stored already. Then only its content counts.
  const isStored = typeof data === 'function';
  if (!isStored && !photoExtension(name)) throw refusal('格式无效');
  const read = async () => (isStored ? data() : data);
  const bytes = uploadedBytes(await read());
  if (!bytes) throw refusal('编码无效');
  if (bytes.length === 0 || bytes.length > LARGEST_IMAGE) throw refusal(`超过${LARGEST_IMAGE_MB}MB`);
  const format = imageFormat(bytes);
  if (!format || (!isStored && !fits(name, format))) throw refusal('内容与扩展名不匹配');
  const sha256 = bytesDigest(bytes);
  const expected = asText(image.sha256).trim().toLowerCase();
  if (expected && expected !== sha256) throw refusal('内容已变化，请重新添加');
  const dimensions = await nativeImage.size(bytes).catch(error => {
    throw error instanceof ImageError ? refusal('尺寸无法读取，请换一张') : error;
  });
  return {
    ref_key: asText(image.ref_key) || `image-${index + 1}`,
    name,
    async read() {
      const shown = await photoForModels({ bytes: Buffer.from(await read(), 'base64'), format, dimensions });
      return { data: shown.bytes.toString('base64'), mime: shown.mime };
    },
    size: bytes.length,
    sha256,
    dimensions,
    role: isPhotoRole(image.role) ? image.role : 'unused',
    sku_ids: [...new Set(asList(image.sku_ids).filter(isFilled))],
    manual_override: image.manual_override === true,
    sku_manual_override: image.sku_manual_override === true,
  };
}

function fits(name: string, { extensions }: ImageFormat): boolean {
  return extensions.includes(photoExtension(name) ?? '');
}

/** Whether the model can name a SKU so. */
export function isRefKey(value: string): boolean {
  return /^[\w-]{1,120}$/.test(value);
}

function normalizeSku(row: unknown, index: number): IntakeSku {
  const sku = isRecord(row) ? row : {};
  const ref_key = asText(sku.ref_key) || `row-${index + 1}`;
  if (!isRefKey(ref_key)) throw refuse(`第 ${index + 1} 个SKU没有读到，请重新打开这个商品，再试一次`, 400);
  const source_quantity = sku.source_quantity ?? null;
  if (source_quantity !== null && !isQuantity(source_quantity)) throw refuse('SKU数量必须为正整数', 400);
  const unit = sku.source_unit ?? '';
  if (typeof unit !== 'string' || unit.trim().length > LONGEST_UNIT)
    throw refuse(`第 ${index + 1} 个SKU的单位太长，最多 ${LONGEST_UNIT} 个字`, 400);
  return {
    ref_key,
    id: asText(sku.id) || null,
    source_template_row: asText(sku.source_template_row),
    source_origin: asText(sku.source_origin),
    source_specification: asText(sku.source_specification),
    source_quantity,
    source_unit: unit.trim(),
    title_context: asText(sku.title_context),
  };
}

function hasRepeats(entries: { ref_key: string }[]): boolean {
  return new Set(entries.map(({ ref_key }) => ref_key)).size < entries.length;
}

/** Some characters have two UTF-16 units. They stay whole or are left out. */
function firstCharacters(text: string, units: number): string {
  return text.slice(0, units).replace(/[\uD800-\uDBFF]$/, '');
}
