import type { Draft } from '../../contract/listings/drafts.ts';
import type { PreparationRecord } from '../../contract/products/preparation.ts';
import { withOwnCodes } from '../../contract/skus/codes.ts';
import { canonicalDigest } from '../../platform/digest.ts';

/** What the seller confirms of a draft. */
export function formDigest(draft: Pick<Draft, 'code' | 'form'>): string {
  const { form } = draft;
  return canonicalDigest({ ...form, skus: withOwnCodes(draft, form.skus ?? []) });
}

/** Whether the seller has confirmed the product as it is now. */
export function isConfirmed(
  { confirmed, revision }: Pick<PreparationRecord, 'confirmed' | 'revision'>,
  draft: Pick<Draft, 'code' | 'form'>,
): boolean {
  return confirmed?.revision === revision && confirmed?.builder_digest === formDigest(draft);
}
