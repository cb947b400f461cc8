import { canonicalJson } from '../../../contract/canonical-json.ts';
import type { Draft, DraftForm } from '../../../contract/drafts.ts';
import { readStored, writeStored } from '../../kit/storage.ts';

/** Edits that the sidecar never got. They wait on this machine until their draft is opened again. */
export interface LostEdits {
  form: DraftForm;
  /** Milliseconds since the epoch. */
  at: number;
}

/** What is not saved yet, in case the page goes before it is. */
const UNSAVED = 'builder.unsaved:';
/** What an earlier visit left, until the seller has decided. */
const OFFERED = 'builder.offered:';

export function keepEdits({ id, form }: Draft): void {
  const edits: LostEdits = { form, at: Date.now() };
  writeStored(UNSAVED + id, JSON.stringify(edits));
}

/** They were saved after all. */
export function forgetEdits(id: string): void {
  writeStored(UNSAVED + id, null);
}

export function forgetOffer(id: string): void {
  writeStored(OFFERED + id, null);
}

/** What earlier visits left for a draft that is being opened, unless it got there after all. */
export function findLostEdits({ id, form, state }: Draft): LostEdits | null {
  const left = readStored(UNSAVED + id);
  if (left) writeStored(OFFERED + id, left);
  forgetEdits(id);
  const edits: LostEdits | null = JSON.parse(readStored(OFFERED + id) ?? 'null');
  if (edits && state === 'editing' && !sameForm(edits.form, form)) return edits;
  forgetOffer(id);
  return null;
}

/** Whether two forms say the same, in whatever order they say it. */
export function sameForm(one: DraftForm, other: DraftForm): boolean {
  return canonicalJson(one) === canonicalJson(other);
}
