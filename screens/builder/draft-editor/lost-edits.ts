import { canonicalJson } from '../../../contract/canonical-json.ts';
import type { Draft, DraftForm } from '../../../contract/drafts.ts';
import { parseStored, readStored, writeStored } from '../../kit/storage.ts';

/** Edits that the sidecar never got. They wait on this machine until their draft is opened again. */
export interface LostEdits {
  /** Only the fields that were edited: whatever was saved since stays when they come back. */
  changes: Partial<DraftForm>;
  /** Milliseconds since the epoch. */
  at: number;
}

/** What is not saved yet, in case the page goes before it is. */
const UNSAVED = 'builder.unsaved:';
/** What earlier visits left, until the seller has decided. */
const OFFERED = 'builder.offered:';

export function keepEdits({ id, form }: Draft, stored: DraftForm | null): void {
  const edited = Object.entries(form).filter(([field, value]) => value !== stored?.[field]);
  write(UNSAVED + id, { changes: Object.fromEntries(edited), at: Date.now() });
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
  const offered = read(OFFERED + id);
  const left = read(UNSAVED + id);
  const { changes, at } = { ...offered, ...left, changes: { ...offered?.changes, ...left?.changes } };
  forgetEdits(id);
  forgetOffer(id);
  const missing = Object.entries(changes).filter(([field, value]) => !same(value, form[field]));
  if (state !== 'editing' || missing.length === 0) return null;
  const edits = { changes: Object.fromEntries(missing), at: at ?? Date.now() };
  write(OFFERED + id, edits);
  return edits;
}

/** Whether two values say the same, in whatever order they say it. */
export function same(one: unknown, other: unknown): boolean {
  return canonicalJson(one ?? null) === canonicalJson(other ?? null);
}

function read(key: string): LostEdits | null {
  return parseStored(readStored(key)) as LostEdits | null;
}

function write(key: string, edits: LostEdits): void {
  writeStored(key, JSON.stringify(edits));
}
