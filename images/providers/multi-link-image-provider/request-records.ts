import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isFilled, isRecord } from '../../../contract/payload.ts';
import { insideFolder, readIfPresent, renameSafely, replaceFile } from '../../../platform/files.ts';
import type { decrypt, encrypt } from '../../../platform/secrets.ts';
import { ProviderError } from '../provider-error.ts';
import type { CredentialSource } from './channel-and-key.ts';
import type { BoundChannel } from './same-request.ts';

/** All that is remembered of a request. It is on disk before anything is sent. */
export interface RequestRecord extends BoundChannel {
  request_id: string;
  body_hash: string;
  /** Whose key was used. */
  credential_source: CredentialSource;
  rate_limit_attempts: RateLimitAttempt[];
  /** Absent once there is an answer. What was sent without a clear result stays `submitting`. */
  state?: 'submitting' | 'not_sent' | 'rate_limited_not_accepted' | 'rejected';
  http_status?: number;
  /** What the seller read when the request failed. */
  error?: string;
  /** As it was received. */
  response?: Record<string, unknown>;
  provider_request_id?: string;
  /** Only with a service that works in tasks. */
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
  /** Fails when the record isn't safely on disk. */
  write(record: RequestRecord): Promise<void>;
  /** For what a service has answered: it never fails. What can't be written stays in memory, and is written later. */
  keep(record: RequestRecord): Promise<void>;
  /** Puts a record aside, also one that can't be read. Its request is never worked on again. */
  giveUp(requestId: string): Promise<void>;
  isGivenUp(requestId: string): boolean;
}

/** By file. Engines are created for a moment, so all of them share it. */
const unwritten = new Map<string, RequestRecord>();

export function openRecords(state: string, { encrypt, decrypt }: Credential): RequestRecords {
  const folder = join(state, 'image-connector/requests');
  const fileOf = (requestId: string) => requestFile(folder, requestId, '.dpapi');
  const asideOf = (requestId: string) => `${fileOf(requestId)}.given-up`;

  async function write(record: RequestRecord): Promise<void> {
    const file = fileOf(record.request_id);
    await replaceFile(file, await encrypt(JSON.stringify(record)));
    unwritten.delete(file);
  }

  async function keep(record: RequestRecord): Promise<void> {
    unwritten.set(fileOf(record.request_id), record);
    await write(record).catch(() => {});
  }

  return {
    write,
    keep,
    async read(requestId) {
      const file = fileOf(requestId);
      const kept = unwritten.get(file);
      if (kept) {
        await keep(kept);
        return kept;
      }
      const bytes = await readIfPresent(file);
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
    async giveUp(requestId) {
      await renameSafely(fileOf(requestId), asideOf(requestId)).catch(error => {
        if (error.code !== 'ENOENT') throw error;
      });
      unwritten.delete(fileOf(requestId));
    },
    isGivenUp: requestId => existsSync(asideOf(requestId)),
  };
}

/** The id of a request names its files. So it must be a plain file name on every system. */
export function requestFile(folder: string, requestId: string, suffix: string): string {
  if (!isFilled(requestId) || /[\\/]|[. ]$/.test(requestId))
    throw new ProviderError('图片请求编号缺失或无效，未提交请求', 'PROVIDER_NOT_SUBMITTED');
  return insideFolder(folder, `${requestId}${suffix}`);
}

function isRecordOf(record: unknown, requestId: string): record is RequestRecord {
  if (!isRecord(record)) return false;
  return record.request_id === requestId && isFilled(record.body_hash) && isFilled(record.profile_id);
}
