import { join } from 'node:path';
import { isFilled, isRecord } from '../../../contract/payload.ts';
import { insideFolder, readIfPresent, replaceFile } from '../../../platform/files.ts';
import type { decrypt, encrypt } from '../../../platform/secrets.ts';
import { ProviderError } from '../provider-error.ts';

/** All that is remembered of a request. It is on disk before anything is sent, and nobody ever removes it. */
export interface RequestRecord {
  request_id: string;
  body_hash: string;
  profile_id: string;
  profile_protocol: string;
  profile_model: string;
  profile_base_url: string;
  profile_revision: string;
  /** Whose key was used. */
  credential_source: 'builtin' | 'channel';
  rate_limit_attempts: RateLimitAttempt[];
  /** Without an answer. A request that was only sent is `submitting`. */
  state?: 'submitting' | 'rate_limited_not_accepted' | 'rejected' | 'given_up';
  http_status?: number;
  error?: string;
  response?: { data?: unknown };
  provider_request_id?: string;
  provider_task_id?: string;
}

export interface RateLimitAttempt {
  at: string;
  http_status: 429;
  provider_request_id: string;
  accepted: false;
}

export interface Credential {
  encrypt: typeof encrypt;
  decrypt: typeof decrypt;
}

export interface RequestRecords {
  /** Undefined when there is none. A record that can't be read blocks its request: it may have been paid. */
  read(requestId: string): Promise<RequestRecord | undefined>;
  write(record: RequestRecord): Promise<void>;
}

export function openRecords(state: string, { encrypt, decrypt }: Credential): RequestRecords {
  const folder = join(state, 'cache/image-requests');
  const fileOf = (requestId: string) => insideFolder(folder, `${requestId}.dpapi`);
  return {
    async read(requestId) {
      const bytes = await readIfPresent(fileOf(requestId));
      if (!bytes) return undefined;
      try {
        const record: unknown = JSON.parse(await decrypt(bytes));
        if (!isRecordOf(record, requestId)) throw new Error('The record belongs to another request');
        return record;
      } catch (cause) {
        throw new ProviderError('图片请求缓存无法核验，结果未知；禁止重提', 'PROVIDER_OUTCOME_UNKNOWN', {
          cause,
        });
      }
    },
    async write(record) {
      await replaceFile(fileOf(record.request_id), await encrypt(JSON.stringify(record)));
    },
  };
}

function isRecordOf(record: unknown, requestId: string): record is RequestRecord {
  if (!isRecord(record)) return false;
  return record.request_id === requestId && isFilled(record.body_hash) && isFilled(record.profile_id);
}
