import { randomUUID } from 'node:crypto';
import type { ImageProfile } from '../../../contract/images/channels.ts';
import { asText } from '../../../contract/payload.ts';
import { JIMENG, OBJECT_STORAGE } from '../../../contract/service-addresses.ts';
import { refuse } from '../../../platform/refusal.ts';

interface Bucket {
  storage_bucket: string;
  storage_region: string;
}

export interface JimengSettings extends Bucket, Pick<ImageProfile, 'base_url' | 'model'> {
  storage_namespace: string;
}

const BUCKET = /^[a-z0-9][a-z0-9-]{1,61}[a-z0-9]$/;
const REGION = /^cn-[a-z]+(?:-[a-z0-9]+)*$/;

/** What a Jimeng channel takes from here when it is saved. Saved again, it finds the photos that it has stored. */
export function config(
  entered: { [name in keyof Bucket]?: unknown },
  saved?: Pick<ImageProfile, 'storage_namespace'>,
): JimengSettings {
  return {
    base_url: JIMENG.address,
    model: JIMENG.model,
    ...requireBucket(entered),
    storage_namespace: saved?.storage_namespace || randomUUID(),
  };
}

/** Both are parts of the address that photos are sent to, so they are checked again before that. */
export function requireBucket(entered: { [name in keyof Bucket]?: unknown }): Bucket {
  const storage_bucket = asText(entered.storage_bucket);
  const storage_region = asText(entered.storage_region);
  if (!BUCKET.test(storage_bucket))
    throw refuse('请填写参考图存储桶的名称：3至63个小写字母、数字或连字符，首尾不能是连字符');
  if (!REGION.test(storage_region)) throw refuse('请填写参考图存储桶所在的区域，例如cn-beijing');
  if (storage_bucket === OBJECT_STORAGE.exampleBucket) throw refuse('这是示例存储桶，请填写自己的存储桶名称');
  return { storage_bucket, storage_region };
}
