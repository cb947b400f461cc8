import type { Draft } from '../../contract/listings/drafts.ts';
import { DRAFT_GONE } from '../../contract/recognized-messages.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { type Findings, faultsOf, findingsOf } from '../drafts/faults.ts';
import { readDraft } from '../drafts/records.ts';
import type { Sidecar } from '../sidecar.ts';
import { missingImages, readListing } from './link-listings.ts';
import type { Task } from './task-records.ts';

interface TaskFindings extends Findings {
  /** The digest of everything that was checked. */
  fingerprint: string;
}

/** Errors and warnings of a task. */
export function taskFindings(task: Task, sidecar: Sidecar): TaskFindings {
  const { draft_id, store_record_id: store, link } = task;
  const { root, records } = sidecar;
  const published = link && readListing(records, link);
  const listing = published ?? readDraft(records, draft_id);
  // The draft was deleted after its tasks were made.
  if (!listing) return { errors: [DRAFT_GONE], duplicateCodes: [], lowPrices: [], fingerprint: '' };
  const missing = published ? missingImages(root, published, { frozen: true }) : [];
  const findings = listingFindings(listing, [store], sidecar);
  return {
    ...findings,
    errors: [...missing, ...findings.errors],
    fingerprint: canonicalDigest({ form: listing.form, store }),
  };
}

/** The same for several stores. The publish date may be in the past: a seller may publish later than planned. */
export function listingFindings(
  listing: Pick<Draft, 'form' | 'assets'>,
  stores: readonly string[],
  sidecar: Sidecar,
): Findings {
  return findingsOf(stores.map(store => faultsOf(listing, sidecar, { store, isCreated: true })));
}

/** Why a store that the seller isn't logged in to gets nothing. */
export function loginMissing({ store, link }: Task): string {
  return `请先登录店铺“${store.platform_name}”，再点“${link ? '重试' : '启动'}”`;
}
