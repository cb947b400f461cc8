import type { Draft, DraftForm } from '../../../contract/listings/drafts.ts';
import { changedParts, type Parts, same, withPart, withParts } from '../../kit/merge-changes.ts';
import { parseStored, readStored, writeStored } from '../../kit/storage.ts';

/** Edits that the sidecar has not received. This computer keeps them until their draft is opened again. */
export interface LostEdits {
  /** The new values: only those that differ from the stored form, down to a single value of a SKU. */
  changes: Parts;
  /** The values that the stored form had in the same places. */
  before: Parts;
  /** Milliseconds since the epoch. */
  at: number;
}

/** Edits that are not saved yet, in case the page closes before that. */
const UNSAVED = 'builder.unsaved:';
/** Edits of earlier visits, until the seller restores or drops them. */
const OFFERED = 'builder.offered:';

export function keepEdits({ id, form }: Draft, stored: DraftForm | null): void {
  const [changes, before] = [changedParts(form, stored ?? {}), changedParts(stored ?? {}, form)];
  write(UNSAVED + id, { changes, before, at: Date.now() });
}

/** The edits were saved, or nobody needs them any more. */
export function forgetEdits(id: string): void {
  writeStored(UNSAVED + id, null);
}

export function forgetOffer(id: string): void {
  writeStored(OFFERED + id, null);
}

/** The edits of earlier visits that a draft doesn't have, when it is opened. */
export function findLostEdits({ id, form, state }: Draft): LostEdits | null {
  const offered = read(OFFERED + id);
  const left = read(UNSAVED + id);
  forgetEdits(id);
  forgetOffer(id);
  const edits: LostEdits = {
    changes: withParts(offered?.changes ?? {}, left?.changes ?? {}),
    before: withParts(offered?.before ?? {}, left?.before ?? {}),
    at: left?.at ?? offered?.at ?? Date.now(),
  };
  const missing = changedParts(withLostEdits(form, edits), form);
  if (state !== 'editing' || Object.keys(missing).length === 0) return null;
  edits.changes = missing;
  write(OFFERED + id, edits);
  return edits;
}

/** The form with the edits. Other values that were saved later stay. */
export function withLostEdits(form: DraftForm, { changes }: LostEdits): DraftForm {
  return withParts(form, changes);
}

/** The fields in which the edits would replace newer changes. */
export function fieldsChangedSince(form: DraftForm, edits: LostEdits): string[] {
  const replaced = changedParts(form, withLostEdits(form, edits));
  return Object.keys(replaced).filter(field => {
    const before = edits.before[field];
    return !same(withPart(before, replaced[field]), before);
  });
}

function read(key: string): LostEdits | null {
  return parseStored(readStored(key)) as LostEdits | null;
}

function write(key: string, edits: LostEdits): void {
  writeStored(key, JSON.stringify(edits));
}
