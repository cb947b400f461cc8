import { hash } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import { basename } from 'node:path';
import { Worker } from 'node:worker_threads';
import { canonicalJson } from '../contract/canonical-json.ts';
import { LARGEST_IMAGE } from '../contract/drafts.ts';
import { refuse } from './refusal.ts';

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

/** The digests of files that were read before, by path. `file` is the result of `identify` at that time. */
export type KnownDigests = Map<string, { file: string; sha256: string }>;

/**
 * The digests of images, or of other files that a seller has added. A known file is read again only when it has changed.
 * Fails when a file changes while it is read.
 */
export async function digestImages(paths: string[], known: KnownDigests = new Map()): Promise<string[]> {
  const found = new Map(await Promise.all(paths.map(async path => [path, await identify(path)] as const)));
  const unread = paths.filter(path => known.get(path)?.file !== found.get(path));
  const digests = unread.length > 0 ? await fileDigests(unread).catch(() => []) : [];
  for (const [index, path] of unread.entries()) {
    const file = await identify(path);
    const sha256 = digests[index];
    if (!sha256 || file !== found.get(path)) throw refuse(`图片在读取时发生变化，请重试：${basename(path)}`);
    known.set(path, { file, sha256 });
  }
  return paths.map(path => known.get(path)?.sha256 ?? '');
}

/** A text that changes when the file changes. */
async function identify(path: string): Promise<string> {
  const file = await lstat(path, { bigint: true }).catch(() => null);
  if (!file?.isFile()) throw refuse(`图片无法读取：${basename(path)}`);
  if (file.size > LARGEST_IMAGE) throw refuse('单张图片超过20MB', 400);
  const { ino, size, mtimeNs, ctimeNs } = file;
  return [ino, size, mtimeNs, ctimeNs].join(':');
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
