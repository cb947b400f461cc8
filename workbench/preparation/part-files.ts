import { existsSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { BlockedFileError, readAtOnce, readIfPresent, replaceFile } from '../../platform/files.ts';
import { compressLarge, decompress } from '../../platform/packed.ts';
import { refuse } from '../../platform/refusal.ts';
import { DAMAGED } from './record.ts';

/**
 * The large parts of products, in files beside the jobs. A file is named by the digest of its JSON, and never changes:
 * other parts get another file. So a job always names the parts that it was stored with, whenever the program ends.
 */
export const PARTS_FOLDER = 'runtime/sop-api/parts';
export const JOBS_FILE = 'runtime/sop-api/jobs.json';
/** Parts are written just before the job that names them. When the program ends in between, no job does. */
const LEFT_OVER_MS = 60_000;
/** Also what is left of a file that was being written when the program ended. */
const OWN_FILE = /^[0-9a-f]{64}\.json\.br(?:\.[0-9a-f-]{36}\.tmp)?$/;

/** Whether the file is there. Its content is checked when it is read. */
export function hasParts(root: string, digest: string): boolean {
  return existsSync(pathOf(root, digest));
}

/** Settles when the file is safely on disk. Only then may a job name it. */
export async function writeParts(root: string, digest: string, json: string): Promise<void> {
  await replaceFile(pathOf(root, digest), await compressLarge(json));
}

/** Waits while another program blocks the file, but not for ever. Whoever reads it then learns what is wrong with it. */
export async function waitForParts(root: string, digest: string): Promise<void> {
  await readIfPresent(pathOf(root, digest)).catch(() => {});
}

/**
 * The JSON in the file. It is read at once: this takes a hundredth of the time that its JSON takes, and whoever asks for a
 * product gets it before anybody can change it.
 */
export function readParts(root: string, digest: string): string {
  const path = pathOf(root, digest);
  try {
    const json = decompress(readAtOnce(path));
    if (bytesDigest(json) !== digest) throw new Error('The file has another content');
    return json.toString();
  } catch (cause) {
    if (cause instanceof BlockedFileError) throw cause;
    const remedy = `请用备份恢复文件“${path}”，再重新打开这个商品`;
    throw Object.assign(refuse(`${DAMAGED}。${remedy}`), { cause });
  }
}

/** Removes the files that no job names any more. Nobody may work on the jobs meanwhile. Files that are in use stay. */
export async function removeUnnamedParts(root: string, jobs: readonly ListingJob[]): Promise<void> {
  const folder = join(root, PARTS_FOLDER);
  const files = (await readdir(folder).catch(() => [])).filter(file => OWN_FILE.test(file));
  const named = new Set(
    jobs.flatMap(({ packed_parts: parts }) => (parts && !parts.content ? fileName(parts.digest) : [])),
  );
  const unnamed = files.filter(file => !named.has(file));
  const hasAll = named.size > 0 && files.length - unnamed.length === named.size;
  // Otherwise, they belong to other jobs: the seller has moved the file with the jobs away, or has put an earlier one in its
  // place, and may bring it back.
  if (!hasAll) return;
  // The same is true of parts that are newer than the jobs.
  const written = await Promise.all(
    [JOBS_FILE, `${JOBS_FILE}.journal`].map(file => changedAt(join(root, file))),
  );
  const latest = Math.max(...written) + LEFT_OVER_MS;
  await Promise.all(
    unnamed.map(async file => {
      const path = join(folder, file);
      if ((await changedAt(path)) <= latest) await rm(path).catch(() => {});
    }),
  );
}

async function changedAt(path: string): Promise<number> {
  return stat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  );
}

function pathOf(root: string, digest: string): string {
  return join(root, PARTS_FOLDER, fileName(digest));
}

function fileName(digest: string): string {
  return `${digest}.json.br`;
}
