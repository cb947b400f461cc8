import { isRecord } from './payload.ts';

/** A value's JSON with the keys of every object sorted: equal values have equal texts, however they were built. */
export function canonicalJson(value: unknown): string {
  return JSON.stringify(value, (_, member) =>
    isRecord(member)
      ? Object.fromEntries(
          Object.keys(member)
            .sort()
            .map(key => [key, member[key]]),
        )
      : member,
  );
}
