import { hash } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { Worker } from 'node:worker_threads';
import { canonicalJson } from '../contract/canonical-json.ts';
import { whenFree } from './files.ts';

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

/** Whether something that came from outside can be a digest. */
export function isDigest(value: unknown): value is string {
  return typeof value === 'string' && /^[\da-f]{64}$/.test(value);
}

/** The digests of files that were read before, by path. `file` is the result of `identify` at that time. */
export type KnownDigests = Map<string, { file: string; sha256: string }>;

/**
 * The digest of a file as it is now. Undefined when there is no file, when a link is in its place, and when it changes
 * while it is read. A known file is read again only when it has changed.
 */
export async function currentDigest(
  path: string,
  known: KnownDigests = new Map(),
): Promise<string | undefined> {
  const file = identify(path);
  if (!file) return undefined;
  const last = known.get(path);
  if (last?.file === file) return last.sha256;
  const read = await readInThread<string>({ path }).catch((error: Error) => error);
  if (identify(path) !== file) return undefined;
  if (read instanceof Error) throw read;
  known.set(path, { file, sha256: read });
  return read;
}

/** The digests of files of any size, in the same order. Fails when one of them can't be read. */
export function fileDigests(paths: string[]): Promise<string[]> {
  return Promise.all(paths.map(path => readInThread<string>({ path })));
}

/** The content of a file, or undefined when there is no file with this digest. */
export async function readUnchanged(path: string, sha256: string): Promise<Buffer<ArrayBuffer> | undefined> {
  try {
    const bytes = await readInThread<Uint8Array<ArrayBuffer> | undefined>({ path, sha256 });
    return bytes && Buffer.from(bytes.buffer);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}

/** Gives the memory of a file back at once. Otherwise, many large files would be held until somebody clears up after them. */
export function release({ buffer }: Buffer<ArrayBuffer>): void {
  buffer.transfer(0);
}

/** A text that changes when the file changes. */
function identify(path: string): string | undefined {
  const file = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  if (!file?.isFile()) return undefined;
  const { ino, size, mtimeNs, ctimeNs } = file;
  return [ino, size, mtimeNs, ctimeNs].join(':');
}

/** Asks for the digest of a file. With the digest that it must have, asks for its bytes. */
export interface FileRequest {
  path: string;
  sha256?: string;
}

let thread: ((request: FileRequest) => Promise<unknown>) | undefined;

function readInThread<T>(request: FileRequest): Promise<T> {
  return whenFree(request.path, () => {
    thread ??= startThread();
    return thread(request) as Promise<T>;
  });
}

/** All calls use the same thread: starting one takes longer than reading a few pictures. */
function startThread(): (request: FileRequest) => Promise<unknown> {
  const worker = new Worker(new URL('./digest.worker.ts', import.meta.url));
  const waiting: PromiseWithResolvers<unknown>[] = [];
  worker.on('message', ({ result, error, code }) => {
    const request = waiting.shift();
    if (waiting.length === 0) worker.unref();
    // An error loses its code on the way between threads.
    if (error) request?.reject(Object.assign(error, { code }));
    else request?.resolve(result);
  });
  worker.on('error', error => {
    thread = undefined;
    for (const request of waiting) request.reject(error);
  });
  return request => {
    const answer = Promise.withResolvers<unknown>();
    if (waiting.length === 0) worker.ref();
    waiting.push(answer);
    worker.postMessage(request);
    return answer.promise;
  };
}

export function same(one: unknown, other: unknown): boolean {
  return canonicalDigest(one) === canonicalDigest(other);
}
