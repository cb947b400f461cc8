import { hash } from 'node:crypto';

/** Of a value's JSON with the keys of every object sorted: equal values have equal digests, however they were built. */
export function canonicalDigest(value: unknown): string {
  return textDigest(JSON.stringify(value, sortedKeys));
}

/** Of a value's JSON as it stands, key order included. */
export function writtenDigest(value: unknown): string {
  return textDigest(JSON.stringify(value));
}

export function textDigest(text: string): string {
  return hash('sha256', text, 'hex');
}

export function bytesDigest(bytes: Uint8Array): string {
  return hash('sha256', bytes, 'hex');
}

function sortedKeys(_key: string, value: unknown): unknown {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value;
  const record = value as Record<string, unknown>;
  return Object.fromEntries(
    Object.keys(record)
      .sort()
      .map(key => [key, record[key]]),
  );
}
