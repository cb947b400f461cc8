import {
  type Draft,
  type DraftCheck,
  type DraftCheckRequest,
  type DraftSku,
  productCode,
  type ReviewItem,
  targetStores,
} from '../../contract/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { timestamp } from '../clock.ts';
import type { Records } from '../records.ts';
import type { Sidecar } from '../sidecar.ts';
import { readStores } from '../stores.ts';
import { type Fault, faultsOf, faultText } from './faults.ts';
import { findDraft, keepDraft } from './records.ts';

export interface Faults {
  errors: string[];
  /** What the seller may approve. */
  duplicateCodes: string[];
  lowPrices: string[];
}

/** Judges a draft for one store, or for all that it is meant for. */
export function findFaults(
  draft: Draft,
  sidecar: Sidecar,
  { store, ignorePastDate }: { store?: string; ignorePastDate?: boolean } = {},
): Faults {
  const targets = store ? [store] : targetStores(draft.form);
  // Without a store, the rest of the draft is judged all the same.
  const stores = targets.length > 0 ? targets : [undefined];
  const faults = stores.flatMap(target => faultsOf(draft, sidecar, { store: target, ignorePastDate }));
  const texts = (kind: Fault['kind']) => {
    // Most faults are the same in every store.
    const found = Map.groupBy(
      faults.filter(fault => fault.kind === kind),
      faultText,
    );
    return [...found].map(([text, same]) => (same.length < stores.length ? text + demandText(same) : text));
  };
  return { errors: texts('error'), duplicateCodes: texts('duplicate_code'), lowPrices: texts('low_price') };
}

/** Says nothing of a store as such: the page would take that for a fault of the target stores. */
function demandText(faults: Fault[]): string {
  const names = faults.flatMap(({ demanded_by }) => (demanded_by ? `“${demanded_by}”` : []));
  return names.length > 0 ? `（${names.join('、')}要求）` : '';
}

export function checkDraft(request: DraftCheckRequest, sidecar: Sidecar): DraftCheck {
  const { records } = sidecar;
  const draft = fillCodes(findDraft(records, requiredText(request, 'id')), records);
  // A creation that stopped half-way goes on whatever day it is: its date can't be changed any more.
  const ignorePastDate = draft.state !== 'editing';
  const { errors, duplicateCodes, lowPrices } = findFaults(draft, sidecar, { ignorePastDate });
  const { approve_duplicates, approve_low_prices } = request;
  const warnings = [...(approve_duplicates ? [] : duplicateCodes), ...(approve_low_prices ? [] : lowPrices)];
  const last_check: DraftCheck = {
    ok: errors.length === 0 && warnings.length === 0,
    requires_confirmation: warnings.length > 0,
    errors,
    warnings,
    store_count: targetStores(draft.form).length,
    sku_count: draft.form.skus?.length ?? 0,
    image_count: draft.assets.filter(({ category }) => category !== 'unused').length,
    checked_at: timestamp(sidecar),
    store_reviews: reviewStores(draft, new Set(warnings), ignorePastDate, sidecar),
  };
  keepDraft(records, { ...draft, last_check });
  return last_check;
}

/** What was found, store by store. Warnings that were approved are left out. */
function reviewStores(
  draft: Draft,
  warnings: Set<string>,
  ignorePastDate: boolean,
  sidecar: Sidecar,
): DraftCheck['store_reviews'] {
  const names = new Map(readStores(sidecar.records).map(({ record_id, name }) => [record_id, name]));
  return targetStores(draft.form).map(store => {
    const faults = faultsOf(draft, sidecar, { store, ignorePastDate });
    return {
      store_name: names.get(store) ?? store,
      blocking_items: faults.filter(({ kind }) => kind === 'error').map(reviewItem),
      warnings: faults.filter(fault => warnings.has(faultText(fault))).map(reviewItem),
    };
  });
}

function reviewItem({ field_label, affected_field, reason, suggestion }: Fault): ReviewItem {
  return { field_label, affected_field, reason, suggestion };
}

/**
 * Gives a code to every SKU that has none. The revision stays: whoever asks for a check goes on with the draft that
 * they hold, and codes that they save over are made again, the same ones, with the next check.
 */
function fillCodes(draft: Draft, records: Records): Draft {
  const { skus = [] } = draft.form;
  if (draft.state !== 'editing' || skus.every(({ code }) => code)) return draft;
  return keepDraft(records, { ...draft, form: { ...draft.form, skus: codedSkus(draft) } });
}

/** The SKUs with a code each: that of the product, and their place or the next one that is free. */
export function codedSkus(draft: Draft): DraftSku[] {
  const { skus = [] } = draft.form;
  const taken = new Set(skus.map(({ code }) => code));
  return skus.map((sku, index) => {
    if (sku.code) return sku;
    let place = index + 1;
    while (taken.has(`${productCode(draft)}-${place}`)) place += 1;
    const code = `${productCode(draft)}-${place}`;
    taken.add(code);
    return { ...sku, code };
  });
}
