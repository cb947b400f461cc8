import {
  type Draft,
  type DraftCheck,
  type DraftCheckRequest,
  type ReviewItem,
  type StoreReview,
  targetStores,
} from '../../contract/listings/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { codedSkus } from '../../contract/skus/codes.ts';
import { storeName } from '../../contract/stores.ts';
import { timestamp } from '../clock.ts';
import type { Records } from '../database.ts';
import type { Sidecar } from '../sidecar.ts';
import { readStore } from '../stores.ts';
import { type Fault, faultsOf, faultText, findingsOf } from './faults.ts';
import { findDraft, saveDraft } from './records.ts';

export function checkDraft(request: DraftCheckRequest, sidecar: Sidecar): DraftCheck {
  const { records } = sidecar;
  const draft = fillCodes(findDraft(records, requiredText(request, 'id')), records);
  // A creation that stopped half-way may continue on a later day: the publish date can't be changed any more.
  const isCreated = draft.state !== 'editing';
  const stores = targetStores(draft.form);
  // Without a store, the rest of the draft is checked all the same.
  const checked = stores.length > 0 ? stores : [undefined];
  const faults = checked.map(store => faultsOf(draft, sidecar, { store, isCreated }));
  const { errors, duplicateCodes, lowPrices } = findingsOf(faults);
  const { approve_duplicates, approve_low_prices } = request;
  const warnings = [...(approve_duplicates ? [] : duplicateCodes), ...(approve_low_prices ? [] : lowPrices)];
  const last_check: DraftCheck = {
    ok: errors.length === 0 && warnings.length === 0,
    requires_confirmation: warnings.length > 0,
    errors,
    warnings,
    store_count: stores.length,
    sku_count: draft.form.skus?.length ?? 0,
    image_count: draft.assets.filter(({ category }) => category !== 'unused').length,
    checked_at: timestamp(sidecar),
    store_reviews: stores.map((store, index) => {
      const name = storeName(readStore(records, store) ?? { record_id: store, name: store });
      return reviewStore(name, faults[index] ?? [], warnings);
    }),
  };
  saveDraft(records, { ...draft, last_check });
  return last_check;
}

/** What was found for one store, without the warnings that the seller has approved. */
function reviewStore(store_name: string, faults: Fault[], warnings: string[]): StoreReview {
  return {
    store_name,
    blocking_items: faults.filter(({ kind }) => kind === 'error').map(reviewItem),
    warnings: faults.filter(fault => warnings.includes(faultText(fault))).map(reviewItem),
  };
}

function reviewItem({ field_label, affected_field, reason, suggestion }: Fault): ReviewItem {
  return { field_label, affected_field, reason, suggestion };
}

/**
 * Gives a code to every SKU that has none. The revision stays the same, because the page continues with the draft that
 * it had before the check. When it saves that draft without the codes, the next check makes the same codes again.
 */
function fillCodes(draft: Draft, records: Records): Draft {
  const { skus = [] } = draft.form;
  if (draft.state !== 'editing' || skus.every(({ code }) => code)) return draft;
  return saveDraft(records, { ...draft, form: { ...draft.form, skus: codedSkus(draft) } });
}
