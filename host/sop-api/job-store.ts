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

/** Changes that go to disk together. */
interface Batch {
  changes: Map<string, StoredJob>;
  written: Promise<void>;
}

const ENTRY_BORDER = ',\n  "';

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
      const change = storedJob(job, stored.get(job.id)?.job);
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
    throw new DamagedFileError(`接入任务文件已损坏，无法读取。文件已原样保留：${file}`, { cause });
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
      jobs.set(id, storedJob(job as unknown as ListingJob));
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

/** Readers get what the next start would load, so the job is taken from its own text. */
function storedJob(job: ListingJob, before?: ListingJob): StoredJob {
  const text = JSON.stringify({ [job.id]: job }, null, 2);
  const [written] = Object.values<ListingJob>(JSON.parse(text));
  return { job: frozen(written as ListingJob, before), entry: Buffer.from(text.slice(1, -2)) };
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

function frozen<Value>(value: Value, before: unknown): Value {
  if (typeof value !== 'object' || value === null) return value;
  const parts = value as Record<string, unknown>;
  const partsBefore = new Map(Object.entries(before ?? {}));
  const keys = Object.keys(parts);
  let same = keys.length === partsBefore.size && Array.isArray(value) === Array.isArray(before);
  for (const key of keys) {
    const b = partsBefore.get(key);
    parts[key] = frozen(parts[key], b);
    same &&= parts[key] === b;
  }
  return same ? (before as Value) : Object.freeze(value);
}
