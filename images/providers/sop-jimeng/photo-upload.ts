import type { ImageProfile } from '../../../contract/images/channels.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { LARGEST, readBody } from '../largest-answers.ts';
import type { ImageTransport } from '../transport.ts';
import type { JimengCredential } from './credential.ts';
import { requireBucket } from './settings.ts';
import { makeStorageClient, type StorageClient, StorageError, type StoredPhoto } from './storage-client.ts';

export interface UploadJob {
  /** The plan. Its photos are stored together. */
  id: string;
  profile: Pick<ImageProfile, 'storage_bucket' | 'storage_region' | 'storage_namespace'>;
  /** As PNG or JPEG. The next one is taken only when the last one is stored. */
  photos: AsyncIterable<Buffer> | Iterable<Buffer>;
}

const FOLDER = 'vendara-references';
const LINK_SECONDS = 12 * 60 * 60;
const TIME_LIMIT_MS = 60_000;

/** The proxy was spoken to in a way that it doesn't know. */
const PROXY_MISMATCH = /^(?:ERR_SSL_WRONG_VERSION_NUMBER|UND_ERR_SOCKS5)/;

/** Stores the photos where the service can read them, and returns their addresses. Those that are there already stay. */
export async function uploadReferences(
  { id, profile, photos }: UploadJob,
  credential: JimengCredential,
  transport: ImageTransport = fetch,
): Promise<string[]> {
  const { storage_bucket: bucket, storage_region: region } = requireBucket(profile);
  const storage = makeStorageClient({
    bucket,
    region,
    keyId: credential.storage_access_key_id || credential.access_key_id,
    secret: credential.storage_secret_access_key || credential.secret_access_key,
    transport,
  });
  const urls: string[] = [];
  for await (const photo of photos) {
    const bytes = Buffer.from(photo);
    const sha256 = bytesDigest(bytes);
    const key = [FOLDER, profile.storage_namespace, id, sha256].join('/');
    if (!(await isStored(storage, key))) await store(storage, key, { bytes, sha256 });
    const url = storage.link(key, LINK_SECONDS);
    await requireReadable(url, sha256, transport);
    urls.push(url);
  }
  return urls;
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
  return status ? `存储返回 HTTP ${status}，请稍后再试` : '存储网络连接失败，请检查网络与区域';
}
