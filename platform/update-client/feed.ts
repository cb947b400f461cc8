import { isRecord } from '../../contract/payload.ts';
import { isSigned } from '../signature.ts';
import { parseAddress } from './connection.ts';
import type { UpdateInfo } from './index.ts';

/** An update that the feed offers. The downloaded file must have this size and digest. */
export interface Offer extends UpdateInfo, ExpectedFile {
  address: URL;
}

export interface ExpectedFile {
  size: number;
  /** In lower-case hex. */
  sha256: string;
}

const VERSION = /^\d+\.\d+\.\d+$/;
const SHA256 = /^[\da-f]{64}$/;

/**
 * Reads the feed, which is the JSON document {`signed`, `signature`}. Both are in one document, so that they always
 * belong to the same version.
 */
export function readOffer(document: string, { feed, publicKey }: { feed: URL; publicKey: string }): Offer {
  const { signed, signature } = parse(document);
  if (typeof signed !== 'string' || typeof signature !== 'string') throw unreadable();
  if (!isSigned(Buffer.from(signed), signature, publicKey))
    throw new Error('更新信息的签名不正确，已停止更新');

  const { version, notes, file, size, sha256 } = parse(signed);
  if (!matches(VERSION, version) || !matches(SHA256, sha256)) throw unreadable();
  if (typeof file !== 'string' || typeof size !== 'number') throw unreadable();
  return { version, notes, size, sha256, address: parseAddress(file, feed) };
}

/** An older version is never an update. Someone could send an old feed again: its signature stays valid. */
export function isNewer(offered: string, running: string): boolean {
  return offered.localeCompare(running, 'en', { numeric: true }) > 0;
}

function parse(json: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(json);
    if (isRecord(value)) return value;
  } catch {}
  throw unreadable();
}

function matches(pattern: RegExp, value: unknown): value is string {
  return typeof value === 'string' && pattern.test(value);
}

function unreadable(): Error {
  return new Error('更新信息的内容有误，请稍后重试');
}
