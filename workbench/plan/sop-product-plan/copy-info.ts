/*
 * Types the summary of a product's copy and the digest of its facts; both functions throw on every
 * call and return nothing.
 */
import type { CopyInfo } from '../../../contract/copy-skills.ts';
import type { DraftForm } from '../../../contract/drafts.ts';
import type { PreparationRecord, ProductFact } from '../../../contract/preparation.ts';

export function copyInfo(_preparation: PreparationRecord, _form?: DraftForm): CopyInfo {
  throw new Error('not built yet');
}

/** Of what the confirmed facts say. */
export function factsDigest(_facts: ProductFact[]): string {
  throw new Error('not built yet');
}
