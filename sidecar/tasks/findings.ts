import { canonicalDigest } from '../../platform/digest.ts';
import { Refusal } from '../../platform/refusal.ts';
import { type Findings, faultsOf, findingsOf } from '../drafts/faults.ts';
import { findDraft } from '../drafts/records.ts';
import type { Sidecar } from '../sidecar.ts';
import type { Task } from './task-records.ts';

interface TaskFindings extends Findings {
  /** The digest of everything that was checked. */
  fingerprint: string;
}

/** Errors and warnings of a task. Its publish date may be in the past: a seller may publish later than planned. */
export function taskFindings({ draft_id, store_record_id }: Task, sidecar: Sidecar): TaskFindings {
  try {
    const draft = findDraft(sidecar.records, draft_id);
    const faults = faultsOf(draft, sidecar, { store: store_record_id, ignorePastDate: true });
    return {
      ...findingsOf([faults]),
      fingerprint: canonicalDigest({ form: draft.form, store: store_record_id }),
    };
  } catch (error) {
    // The draft was deleted after its tasks were made.
    if (!(error instanceof Refusal)) throw error;
    return { errors: [error.message], duplicateCodes: [], lowPrices: [], fingerprint: '' };
  }
}
