import { IMAGE_FORMATS, imageFormat } from '../../../contract/image-formats.ts';
import type { ImageProfile } from '../../../contract/image-profiles.ts';
import { bytesDigest, readUnchanged } from '../../../platform/digest.ts';
import { type ImageCodec, ImageError } from '../../../platform/images.ts';
import { refuse } from '../../../platform/refusal.ts';
import { LARGEST, readBody } from '../bounded-body.ts';
import { PROTOCOLS } from '../sop-image-capabilities.ts';
import type { ImageTransport } from '../transport.ts';
import type { JimengCredential } from './credential.ts';
import { requireBucket } from './settings.ts';
import {
  type MakeStorageClient,
  makeStorageClient,
  type StorageClient,
  StorageError,
  type StoredPhoto,
} from './storage-client.ts';

/** A photo that an image is made from. */
export interface JimengReference {
  name: string;
  /** An absolute path. */
  path: string;
  /** Of the photo that was confirmed. */
  sha256: string;
}

export interface UploadJob {
  /** The plan. Its photos are stored together. */
  id: string;
  profile: Pick<ImageProfile, 'storage_bucket' | 'storage_region' | 'storage_namespace'>;
  references: JimengReference[];
}

export interface UploadedReferences {
  /** Where the service reads the photos, in their order. */
  urls: string[];
  objects: { key: string; sha256: string; expires_at: string }[];
}

const MOST_REFERENCES = PROTOCOLS.jimeng46_cv.reference_input_limit;
const LONGEST_SIDE = 4096;

const FOLDER = 'vendara-references';
const LINK_SECONDS = 12 * 60 * 60;
const TIME_LIMIT_MS = 60_000;

const TAKEN_FORMATS: unknown[] = [IMAGE_FORMATS.png, IMAGE_FORMATS.jpeg];
/** The proxy was spoken to in a way that it doesn't know. */
const PROXY_MISMATCH = /^(?:ERR_SSL_WRONG_VERSION_NUMBER|UND_ERR_SOCKS5)/;

/** Refuses photos that the service would refuse, and those that have changed since they were confirmed. */
export async function validateReferences(references: JimengReference[], decoder: ImageCodec): Promise<void> {
  if (references.length < 1 || references.length > MOST_REFERENCES)
    throw refuse('即梦需1至14张本款参考图，建议不超过6张');
  for (const reference of references) {
    const { name } = reference;
    const bytes = await readReference(reference);
    if (!TAKEN_FORMATS.includes(imageFormat(bytes)) || bytes.length > LARGEST.reference)
      throw refuse(`即梦参考图只支持JPEG/PNG且每张不超过15MB：“${name}”`);
    const { width, height } = await decoder.decode(bytes).catch(error => {
      throw error instanceof ImageError ? refuse(`${error.message}：“${name}”`) : error;
    });
    if (Math.min(width, height) < 1 || Math.max(width, height) > LONGEST_SIDE)
      throw refuse(`即梦参考图宽高需在1至4096像素内：“${name}”`);
  }
}

/** Stores the photos where the service can read them. Those that are there already are used as they are. */
export async function uploadReferences(
  { id, profile, references }: UploadJob,
  credential: JimengCredential,
  transport: ImageTransport = fetch,
  openStorage: MakeStorageClient = makeStorageClient,
): Promise<UploadedReferences> {
  const { storage_bucket: bucket, storage_region: region } = requireBucket(profile);
  const storage = openStorage({
    bucket,
    region,
    keyId: credential.storage_access_key_id || credential.access_key_id,
    secret: credential.storage_secret_access_key || credential.secret_access_key,
    transport,
  });
  const uploaded: UploadedReferences = { urls: [], objects: [] };
  for (const reference of references) {
    const { sha256 } = reference;
    const bytes = await readReference(reference);
    const key = [FOLDER, profile.storage_namespace, id, sha256].join('/');
    if (!(await isStored(storage, key))) await store(storage, key, { bytes, sha256 });
    const url = storage.link(key, LINK_SECONDS);
    await requireReadable(url, sha256, transport);
    uploaded.urls.push(url);
    uploaded.objects.push({
      key,
      sha256,
      expires_at: new Date(Date.now() + LINK_SECONDS * 1000).toISOString(),
    });
  }
  return uploaded;
}

async function readReference({ name, path, sha256 }: JimengReference): Promise<Buffer<ArrayBuffer>> {
  const bytes = await readUnchanged(path, sha256);
  if (!bytes) throw refuse(`参考图已丢失或改变，请重新选择，未调用模型：“${name}”`);
  return bytes;
}

async function isStored(storage: StorageClient, key: string): Promise<boolean> {
  try {
    return await storage.exists(key);
  } catch (cause) {
    throw new Error(`参考图无法上传：${reasonOf(cause)}；未调用模型`, { cause });
  }
}

/** Only the storage knows whether a photo has arrived whose upload failed. */
async function store(storage: StorageClient, key: string, photo: StoredPhoto): Promise<void> {
  try {
    await storage.put(key, photo);
  } catch (cause) {
    const hasArrived = await storage.exists(key).catch(() => false);
    if (!hasArrived)
      throw new Error(`参考图上传结果待核对，保留相同对象路径，未调用模型：${reasonOf(cause)}`, { cause });
  }
}

/** Reads a photo as the service will do it. Another one may be stored in its place. */
async function requireReadable(url: string, sha256: string, transport: ImageTransport): Promise<void> {
  const signal = AbortSignal.timeout(TIME_LIMIT_MS);
  const response = await transport(url, { method: 'GET', redirect: 'error', signal }).catch(cause => {
    throw new Error('参考图已上传，但无法读回核对，请检查网络；未调用模型', { cause });
  });
  const isSame = response.ok && bytesDigest(await readBody(response, LARGEST.reference)) === sha256;
  if (!isSame) throw new Error('存储桶里的参考图与本机不一致或无法读取，请检查桶权限；未调用模型');
}

function reasonOf(error: unknown): string {
  const { status, code } = error instanceof StorageError ? error : {};
  if (code && PROXY_MISMATCH.test(code)) return '代理协议与存储连接不兼容';
  if (status === 403) return '存储访问被拒绝，请检查桶权限与区域';
  return status ? `存储返回 HTTP ${status}` : '存储网络连接失败，请检查网络与区域';
}
