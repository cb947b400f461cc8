import { canonicalDigest } from '../../platform/digest.ts';
import { Refusal } from '../../platform/refusal.ts';
import { type Findings, faultsOf, findingsOf } from '../drafts/faults.ts';
import { findDraft } from '../drafts/records.ts';
import { notFound } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { missingImages, readListing } from './link-listings.ts';
import type { Task, TaskLink } from './task-records.ts';

interface TaskFindings extends Findings {
  /** The digest of everything that was checked. */
  fingerprint: string;
}

/** Errors and warnings of a task. Its publish date may be in the past: a seller may publish later than planned. */
export function taskFindings({ draft_id, store_record_id, link }: Task, sidecar: Sidecar): TaskFindings {
  try {
    const { listing, missing } = link
      ? listingOf(link, sidecar)
      : { listing: findDraft(sidecar.records, draft_id), missing: [] };
    const faults = faultsOf(listing, sidecar, { store: store_record_id, ignorePastDate: true });
    const findings = findingsOf([faults]);
    return {
      ...findings,
      errors: [...missing.map(name => `${name}的文件已不在电脑上`), ...findings.errors],
      fingerprint: canonicalDigest({ form: listing.form, store: store_record_id }),
    };
  } catch (error) {
    // The draft was deleted after its tasks were made.
    if (!(error instanceof Refusal)) throw error;
    return { errors: [error.message], duplicateCodes: [], lowPrices: [], fingerprint: '' };
  }
}

function listingOf(link: TaskLink, { root, records }: Sidecar) {
  const listing = readListing(records, link);
  if (!listing) throw notFound();
  return { listing, missing: missingImages(root, listing) };
}
