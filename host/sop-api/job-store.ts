import { readFile } from 'node:fs/promises';
import { setImmediate as breathe } from 'node:timers/promises';
import type { ListingJob } from '../../contract/jobs.ts';
import { isRecord } from '../../contract/payload.ts';
import { DamagedFileError, removeUnfinished, replaceFile } from '../../platform/files.ts';

/** All listing jobs, in one file. A large store must hold up neither the window nor the job that changes. */
export interface JobStore {
  /** As it was last safely written. Nobody can change what comes back. */
  read(id: string): ListingJob | undefined;
  /** In the order in which the jobs were made. */
  readAll(): readonly ListingJob[];
  /** Settles once the job is safely on disk; only then do readers see it. The given object stays the caller's. */
  write(job: ListingJob): Promise<void>;
}

interface StoredJob {
  job: ListingJob;
  /** Its entry in the file. */
  entry: Buffer;
}

type StoredJobs = ReadonlyMap<string, StoredJob>;

/** Changes that go to disk together: those that arrived during the write before. */
interface Batch {
  changes: Map<string, StoredJob>;
  written: Promise<void>;
}

const ENTRY_BORDER = ',\n  "';
const NOTHING: Record<string, unknown> = Object.freeze({});

/** Fails with a `DamagedFileError` that names the file when it can't be understood; the file stays as it is. */
export async function openJobStore(file: string): Promise<JobStore> {
  await removeUnfinished(file);
  let stored = await load(file);
  let waiting: Batch | undefined;
  let lastWrite = Promise.resolve();

  function nextBatch(): Batch {
    const changes: Batch['changes'] = new Map();
    const written = lastWrite.then(async () => {
      waiting = undefined;
      const changed = new Map([...stored, ...changes]);
      await replaceFile(file, fileText(changed));
      stored = changed;
    });
    lastWrite = written.catch(() => {});
    return { changes, written };
  }

  return {
    read: id => stored.get(id)?.job,
    readAll: () => Array.from(stored.values(), ({ job }) => job),
    async write(job) {
      const entry = entryText(job.id, job);
      // Readers get what the next start would load.
      const [written] = Object.values(JSON.parse(`{${entry}}`));
      const change = {
        job: freeze(written, stored.get(job.id)?.job) as ListingJob,
        entry: Buffer.from(entry),
      };
      waiting ??= nextBatch();
      waiting.changes.set(job.id, change);
      await waiting.written;
    },
  };
}

async function load(file: string): Promise<StoredJobs> {
  let bytes: Buffer;
  try {
    bytes = await readFile(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return new Map();
    throw error;
  }
  try {
    // Somebody may have edited the file and changed its layout: then it is read in one go.
    return await storedJobs(jsonParts(bytes)).catch(() => storedJobs([decode(bytes)]));
  } catch (cause) {
    throw new DamagedFileError(
      `接入任务文件已损坏，无法读取。文件已原样保留：${file}。请用备份恢复它，再重新打开软件；没有备份时先移走它，并在店铺后台核对已上架的商品，以免重复上架`,
      { cause },
    );
  }
}

/** Reads JSON objects that together make up the store, and lets the window go on after each job. */
async function storedJobs(parts: Iterable<string>): Promise<StoredJobs> {
  const jobs = new Map<string, StoredJob>();
  for (const part of parts) {
    const content: unknown = JSON.parse(part);
    if (!isRecord(content)) throw new Error('The store is no object');
    for (const [id, job] of Object.entries(content)) {
      if (!isRecord(job) || job.id !== id) throw new Error(`The entry ${id} is not that job`);
      jobs.set(id, { job: freeze(job) as ListingJob, entry: Buffer.from(entryText(id, job)) });
      await breathe();
    }
  }
  return jobs;
}

/** Cuts the file between its entries, each part a whole JSON object again. */
function* jsonParts(bytes: Buffer): Generator<string> {
  let opening = '';
  let start = 0;
  for (;;) {
    const border = bytes.indexOf(ENTRY_BORDER, start);
    if (border === -1) break;
    yield `${opening}${decode(bytes.subarray(start, border))}}`;
    opening = '{';
    start = border + 1;
  }
  yield opening + decode(bytes.subarray(start));
}

function decode(bytes: Buffer): string {
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
}

/** A job's part of the whole store's JSON. */
function entryText(id: string, job: object): string {
  return JSON.stringify({ [id]: job }, null, 2).slice(1, -2);
}

function* fileText(jobs: StoredJobs): Generator<string | Buffer> {
  let border = '{';
  for (const { entry } of jobs.values()) {
    yield border;
    yield entry;
    border = ',';
  }
  yield '\n}';
}

/**
 * Freezes a value that JSON gave. What is as it was `before` is taken over from there: the fewer objects a change
 * leaves behind, the shorter the memory's clean-up holds up everything.
 */
function freeze(value: unknown, before?: unknown): unknown {
  if (!isObject(value)) return value;
  const known = isObject(before) ? before : NOTHING;
  const names = Object.keys(value);
  const knownNames = Object.keys(known);
  let same = names.length === knownNames.length && Array.isArray(value) === Array.isArray(known);
  for (const [place, name] of names.entries()) {
    const knownPart = Object.hasOwn(known, name) ? known[name] : undefined;
    value[name] = freeze(value[name], knownPart);
    same &&= name === knownNames[place] && value[name] === knownPart;
  }
  return same ? known : Object.freeze(value);
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}
