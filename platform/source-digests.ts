import type { SourceDigests } from '../contract/rounds/frozen-source.ts';
import { canonicalDigest } from './digest.ts';

interface Source extends Partial<SourceDigests> {
  facts: unknown;
  skus: unknown;
}

/** Gives what a prepared product lends its rounds the digests of its content. */
export function withDigests<Record extends Source>(record: Record): Record & SourceDigests {
  const { facts_digest, sku_digest, snapshot_digest, ...content } = record;
  return {
    ...record,
    facts_digest: canonicalDigest(content.facts),
    sku_digest: canonicalDigest(content.skus),
    snapshot_digest: canonicalDigest(content),
  };
}

/** Whether such a record is as the host has made it. */
export function isUnchanged(record: Source): boolean {
  return canonicalDigest(withDigests(record)) === canonicalDigest(record);
}
