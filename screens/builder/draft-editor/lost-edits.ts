import { canonicalJson } from '../../../contract/canonical-json.ts';
import type { Draft, DraftForm } from '../../../contract/drafts.ts';
import { isRecord } from '../../../contract/payload.ts';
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

/** Parts of a record by their keys, or parts of a list by the ids of its rows. Null stands for a removed row. */
type Parts = Record<string, unknown>;

/** Edits that are not saved yet, in case the page closes before that. */
const UNSAVED = 'builder.unsaved:';
/** Edits of earlier visits, until the seller restores or drops them. */
const OFFERED = 'builder.offered:';

export function keepEdits({ id, form }: Draft, stored: DraftForm | null): void {
  const [changes, before] = [differing(form, stored ?? {}), differing(stored ?? {}, form)];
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
  const missing = differing(withLostEdits(form, edits), form);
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
  const replaced = differing(form, withLostEdits(form, edits));
  return Object.keys(replaced).filter(field => {
    const before = edits.before[field];
    return !same(withPart(before, replaced[field]), before);
  });
}

/** The parts of a record that are missing or different in the other one; null for parts that only the other one has. */
function differing(record: Parts, other: Parts): Parts {
  const keys = Object.keys({ ...other, ...record }).filter(
    key => record[key] !== other[key] && !same(record[key], other[key]),
  );
  return Object.fromEntries(
    keys.map(key => {
      const [own, others] = [partsOf(record[key]), partsOf(other[key])];
      return [key, own && others ? differing(own, others) : (record[key] ?? null)];
    }),
  );
}

/** The record with some of its parts replaced. */
function withParts<R extends Parts>(record: R, parts: Parts): R {
  const replaced = Object.entries(parts).map(([key, part]) => [key, withPart(record[key], part)]);
  return { ...record, ...Object.fromEntries(replaced) };
}

function withPart(value: unknown, part: unknown): unknown {
  const parts = partsOf(value);
  if (!parts || !isRecord(part)) return part;
  const whole = withParts(parts, part);
  if (!Array.isArray(value)) return whole;
  const ids = new Set([...value.map(({ id }) => id), ...Object.keys(part)]);
  // Single values don't bring back a row that was removed.
  return [...ids].map(id => whole[id]).filter(isRow);
}

/** Null for a value that has no parts, such as a text or a list without ids. */
function partsOf(value: unknown): Parts | null {
  if (isRecord(value)) return value;
  if (!Array.isArray(value) || !value.every(isRow)) return null;
  const rows = Object.fromEntries(value.map(row => [row.id, row]));
  return Object.keys(rows).length === value.length ? rows : null;
}

function isRow(value: unknown): value is { id: string } {
  return isRecord(value) && typeof value.id === 'string';
}

/** Whether two values have the same content. The order of keys doesn't matter. */
export function same(one: unknown, other: unknown): boolean {
  return canonicalJson(one ?? null) === canonicalJson(other ?? null);
}

function read(key: string): LostEdits | null {
  return parseStored(readStored(key)) as LostEdits | null;
}

function write(key: string, edits: LostEdits): void {
  writeStored(key, JSON.stringify(edits));
}
