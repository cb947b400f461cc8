import type { Draft } from '../../../contract/listings/drafts.ts';
import { type DraftForm, storeOptions } from '../../../contract/listings/drafts.ts';
import type { ProductOptions } from '../../../contract/products/preparation.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import type { ProductDraft } from '../record.ts';

/** What is remembered about the recognition of photos. It says nothing about the product. */
const INTAKE_RECORDS = new Set<string>([
  'oneclick_intake_pending',
  'oneclick_intake_receipt',
  'oneclick_intake_receipt_history',
] satisfies (keyof ProductOptions)[]);

/** A check of store, category and names holds only for the form that it was made for. */
export function checkedOptions(
  sent: ProductOptions | undefined,
  stored: ProductOptions,
  form: ProductDraft['form'],
): ProductOptions {
  const options = sent ? allowedOptions(sent, stored) : stored;
  const { mode, store_id, checked_at, verified } = options;
  const signature = optionSignature(form);
  const isNew = mode === 'manual' && store_id === form.store_id && checked_at !== stored.checked_at;
  if (stored.verified && !isNew && stored.signature !== signature)
    return { ...options, verified: false, checked_at: '', error: '店铺、类目或规格需重新核实' };
  return verified ? { ...options, signature, store_id: form.store_id } : options;
}

/** Only a confirmation says that the seller has checked the store. What is known about the SKUs can still be changed. */
function allowedOptions(sent: ProductOptions, stored: ProductOptions): ProductOptions {
  if (sent.mode !== 'operator') return withIntakeRecords(sent, stored);
  return sent.image_intake ? { ...stored, image_intake: sent.image_intake } : stored;
}

/** The recognition of photos was paid for. What is remembered about it isn't the client's to change. */
function withIntakeRecords(sent: ProductOptions, stored: ProductOptions): ProductOptions {
  const isOfIntake = ([key]: [string, unknown]) => INTAKE_RECORDS.has(key);
  return Object.fromEntries([
    ...Object.entries(sent).filter(entry => !isOfIntake(entry)),
    ...Object.entries(stored).filter(isOfIntake),
  ]);
}

export function optionSignature(form: DraftForm): string {
  return canonicalDigest(storeOptions(form));
}

/** A check of store, category and names counts only for what was checked. */
export function shownOptions(options: ProductOptions, form: Draft['form']): ProductOptions {
  if (!options.verified || options.signature === optionSignature(form)) return options;
  return { ...options, verified: false, error: '店铺、类目或规格需重新核实' };
}
