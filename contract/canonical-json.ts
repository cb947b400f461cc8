import { isRecord } from './payload.ts';

/** A value's JSON with the keys of every object sorted: equal values have equal texts, however they were built. */
export function canonicalJson(value: unknown): string {
  return JSON.stringify(value, sorted);
}

/** Plans with many images are digested while the seller waits, so this makes no list of entries. */
function sorted(_: string, member: unknown): unknown {
  if (!isRecord(member)) return member;
  // Without a prototype, a key such as "__proto__" is one like any other.
  const copy: Record<string, unknown> = Object.create(null);
  for (const key of Object.keys(member).sort()) copy[key] = member[key];
  return copy;
}
