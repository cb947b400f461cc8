import { hash } from 'node:crypto';
import { Worker } from 'node:worker_threads';
import { canonicalJson } from '../contract/canonical-json.ts';

/** Equal values have equal digests, also when their keys are in another order. */
export function canonicalDigest(value: unknown): string {
  return textDigest(canonicalJson(value));
}

/** The digest of a value's JSON. The order of the keys counts. */
export function writtenDigest(value: unknown): string {
  return textDigest(JSON.stringify(value));
}

export function textDigest(text: string): string {
  return hash('sha256', text, 'hex');
}

export function bytesDigest(bytes: Uint8Array): string {
  return hash('sha256', bytes, 'hex');
}

/** The digests of files of any size, in the same order. Fails when one of them can't be read. */
export function fileDigests(paths: string[]): Promise<string[]> {
  reader ??= startReader();
  return reader(paths);
}

let reader: ((paths: string[]) => Promise<string[]>) | undefined;

/** All calls use the same thread: starting one takes longer than reading a few pictures. */
function startReader(): (paths: string[]) => Promise<string[]> {
  const worker = new Worker(new URL('./digest.worker.ts', import.meta.url));
  const waiting: PromiseWithResolvers<string[]>[] = [];
  worker.on('message', ({ digests, error }) => {
    const request = waiting.shift();
    if (waiting.length === 0) worker.unref();
    if (error) request?.reject(error);
    else request?.resolve(digests);
  });
  worker.on('error', error => {
    reader = undefined;
    for (const request of waiting) request.reject(error);
  });
  return paths => {
    const request = Promise.withResolvers<string[]>();
    waiting.push(request);
    worker.ref();
    worker.postMessage(paths);
    return request.promise;
  };
}
