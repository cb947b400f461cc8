import { isRecord } from '../../contract/payload.ts';

/**
 * Returns `next`, in which all parts with the same content as before are the old objects. So a component finds out
 * whether its part has changed by comparing the objects. Works for everything that JSON can contain.
 */
export function keepEqual<T>(before: T, next: T): T;
export function keepEqual(before: unknown, next: unknown): unknown {
  if (Object.is(before, next)) return before;
  if (Array.isArray(before) && Array.isArray(next)) {
    const kept = next.map((part, index) => keepEqual(before[index], part));
    return kept.length === before.length && kept.every((part, index) => part === before[index])
      ? before
      : kept;
  }
  if (isRecord(before) && isRecord(next)) {
    const kept = Object.entries(next).map(([key, part]) => [key, keepEqual(before[key], part)] as const);
    return kept.length === Object.keys(before).length &&
      kept.every(([key, part]) => Object.hasOwn(before, key) && part === before[key])
      ? before
      : Object.fromEntries(kept);
  }
  return next;
}
