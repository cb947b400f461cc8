import { hash } from 'node:crypto';
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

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

/** Of files of any size, in their order. Fails when one of them can't be read. */
export async function fileDigests(paths: string[]): Promise<string[]> {
  const worker = new Worker(new URL('./digest.worker.ts', import.meta.url), { workerData: paths });
  const [digests] = await once(worker, 'message');
  return digests;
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
