import type { ImageRights, RightsSnapshot } from '../../../contract/images/rights.ts';
import { isRecord } from '../../../contract/payload.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { isDate, readRights } from './rights.ts';
import { RightsError } from './rights-error.ts';

export function newSnapshot(
  rights: ImageRights,
  revision: number,
  created_at = new Date().toISOString(),
): RightsSnapshot {
  const snapshot = { version: 1 as const, revision, created_at, ...rights };
  return { ...snapshot, digest: canonicalDigest(snapshot) };
}

export function rightsOf(snapshot: RightsSnapshot): ImageRights {
  const { version, revision, created_at, digest, ...rights } = snapshot;
  return rights;
}

/** Fails when a stored snapshot isn't as it was made. */
export function checkSnapshot(stored: unknown): RightsSnapshot {
  if (!isRecord(stored)) throw damaged('snapshot_unknown_field');
  const { version, revision, created_at, digest, ...rights } = stored;
  if (version !== 1 || !Number.isSafeInteger(revision) || Number(revision) < 1)
    throw damaged('snapshot_header_invalid');
  if (!created_at) throw damaged('created_at_required');
  if (!isDate(created_at)) throw damaged('created_at_invalid');
  const snapshot = newSnapshot(readRights(rights), Number(revision), created_at);
  if (digest !== snapshot.digest) throw damaged('snapshot_digest_mismatch');
  return snapshot;
}

function damaged(reason: string): RightsError {
  return new RightsError('图片授权登记已损坏', reason);
}
