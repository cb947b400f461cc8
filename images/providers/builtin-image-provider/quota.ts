import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { localDay } from '../../../contract/days.ts';
import { QUOTA_USED_UP } from '../../../contract/images/single-image.ts';
import { isRecord } from '../../../contract/payload.ts';
import { DamagedFileError, readJson, replaceFile, whenFree } from '../../../platform/files.ts';
import { createTurns } from '../../../platform/turns.ts';
import { ProviderError } from '../provider-error.ts';

/** Images of the built-in channel that may be ordered now. */
export interface Reservation {
  day: string;
  count: number;
  /** All images of the day, with these. */
  reserved: number;
  remaining: number;
  dailyLimit: number;
}

interface QuotaRecord {
  day: string;
  reserved: number;
}

/** When the operator doesn't say how many images a day may have. */
export const DEFAULT_DAILY_LIMIT = 300;

const LARGEST = 64 * 1024;

/** Several runtimes may share one file. */
const inTurn = createTurns();

/** Counts images before they are ordered. Nothing gives them back, because nobody knows what was charged. */
export function reserveImages(state: string, count: number, dailyLimit: number): Promise<Reservation> {
  const file = join(state, 'image-connector/quota.json');
  return inTurn(file, async () => {
    if (!isPositive(count)) throw new ProviderError('预占图片数量无效', 'BUILTIN_ERROR');
    const now = new Date();
    const day = localDay(now);
    const last = await readQuota(file);
    const today = last?.day === day ? last : { day, reserved: 0 };
    const reserved = today.reserved + count;
    if (reserved > dailyLimit)
      throw new ProviderError(
        `软件自带的图片渠道每天最多做 ${dailyLimit} 张，${QUOTA_USED_UP}，请明天再试。这次没有扣费`,
        'BUILTIN_QUOTA_EXCEEDED',
      );
    await replaceFile(file, JSON.stringify({ ...today, reserved }, null, 2));
    const events = join(state, 'image-connector/quota.events.jsonl');
    const event = JSON.stringify({ at: now.toISOString(), day, count, reserved });
    await whenFree(events, () => appendFile(events, `${event}\n`));
    return { day, count, reserved, remaining: dailyLimit - reserved, dailyLimit };
  });
}

export function isPositive(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}

/** A damaged record is never taken for an empty one: it would allow a second quota for the day. */
async function readQuota(file: string): Promise<QuotaRecord | undefined> {
  const record = await readJson(file, { limit: LARGEST }).catch(error => {
    if (error instanceof DamagedFileError) return null;
    throw error;
  });
  if (record === undefined || isQuota(record)) return record;
  throw new ProviderError(
    `内置图片配额记录损坏，这次没有扣费。请把这个文件移到别处，再试一次：${file}`,
    'BUILTIN_ERROR',
  );
}

function isQuota(record: unknown): record is QuotaRecord {
  if (!isRecord(record) || typeof record.day !== 'string') return false;
  return record.reserved === 0 || isPositive(record.reserved);
}
