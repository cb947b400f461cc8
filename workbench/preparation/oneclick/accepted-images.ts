import type { Draft, DraftAsset } from '../../../contract/drafts.ts';
import type { PreparationRecord } from '../../../contract/preparation.ts';

/** The main images of a draft that were made with one click. */
export function acceptedImages(
  { oneclick_main_receipts = {} }: PreparationRecord,
  { assets }: Pick<Draft, 'assets'>,
): DraftAsset[] {
  const accepted = new Set(
    Object.values(oneclick_main_receipts).flatMap(({ assets }) => assets.map(({ sha256 }) => sha256)),
  );
  return assets.filter(({ category, sha256 }) => category === 'main' && accepted.has(sha256));
}
