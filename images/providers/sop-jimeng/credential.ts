import { isRecord } from '../../../contract/payload.ts';
import { refuse } from '../../../platform/refusal.ts';
import { isKey } from '../../channels/key-file.ts';

/** The keys of a Jimeng channel. Without a pair of its own, the object storage gets the same as the visual API. */
export interface JimengCredential {
  access_key_id: string;
  secret_access_key: string;
  storage_access_key_id?: string;
  storage_secret_access_key?: string;
}

/** Reads the key text of a channel. No message shows any of it. */
export function readCredential(text: string): JimengCredential {
  const keys = parse(text);
  if (!isRecord(keys)) throw invalid();
  const { access_key_id, secret_access_key, storage_access_key_id, storage_secret_access_key } = keys;
  const needed = [access_key_id, secret_access_key];
  const storage = [storage_access_key_id, storage_secret_access_key].filter(Boolean);
  if (storage.length === 1 || ![...needed, ...storage].every(isKey)) throw invalid();
  return keys as unknown as JimengCredential;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function invalid(): Error {
  return refuse('即梦密钥不完整或格式无效，请在图片渠道里重新填写');
}
