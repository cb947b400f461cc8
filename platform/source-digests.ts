import { isDeepStrictEqual } from 'node:util';
import type { SourceDigests } from '../contract/rounds/frozen-source.ts';
import { canonicalDigest } from './digest.ts';

interface Source {
  facts: unknown;
  skus: unknown;
}

/** Adds its digests to what a prepared product lends its rounds. */
export function withDigests<Content extends Source>(content: Content): Content & SourceDigests {
  return { ...content, ...digestsOf(content) };
}

/** Whether such a record is as the host has made it. */
export function hasOwnDigests(record: Source & SourceDigests): boolean {
  const { facts_digest, sku_digest, snapshot_digest, ...content } = record;
  return isDeepStrictEqual({ facts_digest, sku_digest, snapshot_digest }, digestsOf(content));
}

function digestsOf(content: Source): SourceDigests {
  return {
    facts_digest: canonicalDigest(content.facts),
    sku_digest: canonicalDigest(content.skus),
    snapshot_digest: canonicalDigest(content),
  };
}
