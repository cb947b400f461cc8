import { canonicalJson } from '../../contract/canonical-json.ts';
import { isRecord } from '../../contract/payload.ts';

/** Parts of a record by their keys, or parts of a list by the ids of its rows. Null stands for a removed row. */
export type Parts = Record<string, unknown>;

/** The parts of a record that are missing or different in the other one; null for parts that only the other one has. */
export function changedParts(record: object, other: object): Parts {
  const parts: Parts = { ...record };
  const others: Parts = { ...other };
  const keys = Object.keys({ ...others, ...parts }).filter(
    key => parts[key] !== others[key] && !same(parts[key], others[key]),
  );
  return Object.fromEntries(
    keys.map(key => {
      const [one, another] = [partsOf(parts[key]), partsOf(others[key])];
      return [key, one && another ? changedParts(one, another) : (parts[key] ?? null)];
    }),
  );
}

/** The record with some of its parts replaced. */
export function withParts<R extends object>(record: R, parts: Parts): R {
  const before = new Map(Object.entries(record));
  const replaced = Object.entries(parts).map(([key, part]) => [key, withPart(before.get(key), part)]);
  return { ...record, ...Object.fromEntries(replaced) };
}

/** A record with what two sides have changed in it. Null when both have changed the same value. */
export function withBothChanges<R extends object>(one: R, other: R, before: R): R | null {
  const merged = withParts(one, changedParts(other, before));
  return same(merged, withParts(other, changedParts(one, before))) ? merged : null;
}

export function withPart(value: unknown, part: unknown): unknown {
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
