/*
 * Works out which images go with which SKU rows of a stored draft. The revision in the answer
 * tells which state of the draft the rows describe.
 */
import { matchRows } from '../../contract/images/sku-image-names.ts';
import type { SkuImageMatch } from '../../contract/listings/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import type { Sidecar } from '../sidecar.ts';
import { findDraft } from './records.ts';

export function matchSkuImages(request: { id: string }, { records }: Sidecar): SkuImageMatch {
  const draft = findDraft(records, requiredText(request, 'id'));
  return { id: draft.id, revision: draft.revision, rows: matchRows(draft) };
}
