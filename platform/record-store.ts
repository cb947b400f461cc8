import { createHash } from 'node:crypto';
import { basename } from 'node:path';
import { asList, isRecord } from '../contract/payload.ts';
import { DamagedFileError, readIfPresent, removeUnfinished, replaceFile } from './files.ts';
import { frozen } from './frozen.ts';
import { openJournal } from './journal.ts';
import { addRecords, digestOf, fileContent, readRecords } from './record-file.ts';
import { createTurns } from './turns.ts';

/**
 * Records in one JSON file. Only what has changed in a record is added to a journal beside the file, so that a change
 * costs as little in a large store as in a small one. From time to time the journal is merged into the file, while
 * changes go on.
 */
export interface RecordStore<R> {
  /** The record as it was last safely stored. Nobody can change the returned object. */
  read(id: string): R | undefined;
  /** In the order in which the records were created. The list stays the same object until something is written. */
  readAll(): readonly R[];
  /**
   * Settles when the record is safely on disk. Only then do readers see it. The caller may still change the given
   * object.
   */
  write(record: R): Promise<void>;
  /**
   * Merges the journal into the file. Earlier versions of the program know only the file, and many backups have only
   * the file.
   */
  close(): Promise<void>;
}

/** For the message that the records can't be read. */
export interface StoreWords {
  /** What the records are. */
  name: string;
  /** What the user has to do before the work goes on without some of them. */
  precaution: string;
  /** A folder beside the file that a backup has to bring back with it. */
  folder?: string;
}

type Fields = Record<string, unknown>;
/**
 * A change lists all fields of the record, in their order. A field without a value here has kept its earlier value. One with
 * `parts` is a list in which only these have changed, by their places.
 */
type FieldChange = [name: string, value?: unknown, parts?: Record<number, unknown>];
type Changes = Record<string, FieldChange[]>;

/** Changes that are written together. They have arrived during the last write. */
interface Batch<R> {
  changes: Map<string, R>;
  written: Promise<void>;
}

interface StoreFile {
  digest: string;
  size: number;
}

/** The content of a store that has no file yet. */
const EMPTY_FILE = Buffer.from('{}');
/** A journal is merged when it is larger than the file, but not before it has this size. */
const SMALL_JOURNAL = 8 * 1024 * 1024;

/**
 * Fails with a `DamagedFileError` when the file or its journal is damaged, or when the journal belongs to another file.
 * Both files stay as they are. The message says what the user can do.
 */
export async function openRecordStore<R extends { id: string }>(
  path: string,
  words: StoreWords,
): Promise<RecordStore<R>> {
  await removeUnfinished(path);
  const loaded = await load(path, words);
  const records = loaded.records as Map<string, R>;
  const { journal } = loaded;
  let { file } = loaded;
  let all = Array.from(records.values());
  let waiting: Batch<R> | undefined;
  let largestJournal = Math.max(file.size, SMALL_JOURNAL);
  const inTurn = createTurns();

  function nextBatch(): Batch<R> {
    const changes: Batch<R>['changes'] = new Map();
    const written = inTurn(path, async () => {
      waiting = undefined;
      const entry = Array.from(changes, ([id, record]) => [id, changeOf(record, records.get(id))]);
      await addToJournal(Object.fromEntries(entry));
      for (const [id, record] of changes) records.set(id, record);
      all = Array.from(records.values());
      if (journal.size() > largestJournal) merging = merge();
    });
    return { changes, written };
  }

  /** An entry is the digest of a file that the journal belongs to, or changes of records. */
  async function addToJournal(entry: string | Changes): Promise<void> {
    const begun = journal.size() > 0;
    try {
      if (begun) return await journal.append(entry);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
    // There is no journal. If somebody has removed it, only the memory has its content. Then all records are
    // written again.
    await journal.replace([file.digest, ...(begun ? all : []).map(creationOf), entry]);
  }

  /** Writes the file again, with everything that is in the journal so far. */
  async function merge(): Promise<void> {
    largestJournal = Number.POSITIVE_INFINITY;
    const merged = all;
    const next: StoreFile = { digest: '', size: 0 };
    async function* content() {
      const digest = createHash('sha256');
      for await (const piece of fileContent(merged)) {
        digest.update(piece);
        next.size += piece.length;
        yield piece;
      }
      next.digest = digest.digest('hex');
      // The program may end at any moment. So the journal belongs to the old file and to the new one.
      await inTurn(path, () => addToJournal(next.digest));
    }
    try {
      await replaceFile(path, content());
      file = next;
      await inTurn(path, () => {
        const later = all.filter((record, place) => record !== merged[place]);
        return later.length > 0 ? journal.replace([file.digest, ...later.map(creationOf)]) : journal.remove();
      });
    } catch {
      // This happens on a full disk, for example. The journal still has everything, and is merged when it has grown
      // further.
    }
    largestJournal = journal.size() + Math.max(file.size, SMALL_JOURNAL);
  }

  let merging = journal.size() > 0 ? merge() : undefined;
  return {
    read: id => records.get(id),
    readAll: () => all,
    async write(record) {
      waiting ??= nextBatch();
      waiting.changes.set(record.id, storedForm(record, records.get(record.id)) as R);
      await waiting.written;
    },
    async close() {
      await merging;
      if (journal.size() > 0) await merge();
    },
  };
}

function changeOf(record: object, before: object = {}): FieldChange[] {
  const known = before as Fields;
  return Object.entries(record).map(([name, value]) => {
    if (value === known[name]) return [name];
    const parts = changedParts(value, known[name]);
    return parts ? [name, null, parts] : [name, value];
  });
}

/** Undefined unless the list is as long as it was, and has kept some of its parts. */
function changedParts(list: unknown, before: unknown): Record<number, unknown> | undefined {
  if (!Array.isArray(list) || !Array.isArray(before) || list.length !== before.length) return undefined;
  const changed = Object.entries(list).filter(([place, part]) => part !== before[Number(place)]);
  return changed.length < list.length ? Object.fromEntries(changed) : undefined;
}

/** The change that creates a record. */
function creationOf(record: { id: string }): Changes {
  return { [record.id]: changeOf(record) };
}

function applyChanges(records: Map<string, object>, changes: Changes): void {
  for (const [id, change] of Object.entries(changes)) {
    const before = (records.get(id) ?? {}) as Fields;
    // After a merge that was cut off, the file can be ahead of the journal: then a later change puts the list right.
    const fields = change.map(([name, value = before[name], parts]) => {
      return [name, parts ? Object.assign([...asList(before[name])], parts) : value];
    });
    addRecords(records, { [id]: Object.fromEntries(fields) });
  }
}

async function load(path: string, { name, precaution, folder }: StoreWords) {
  const journalPath = `${path}.journal`;
  const failure = (reason: string, kept: string, remedy: string, cause?: unknown) =>
    new DamagedFileError(
      `${reason}。文件已原样保留：${kept}。请${remedy}，再重新打开软件。继续工作前先${precaution}`,
      { cause },
    );

  const bytes = (await readIfPresent(path)) ?? EMPTY_FILE;
  const records = await readRecords(bytes).catch(cause => {
    const restored = folder ? `它和旁边的 ${folder} 文件夹` : '它';
    const remedy = `用备份恢复${restored}，没有备份时把它移到别处`;
    throw failure(`${name}文件已损坏，无法读取`, path, remedy, cause);
  });
  const file: StoreFile = { digest: await digestOf(bytes), size: bytes.length };

  const owners = new Set<string>();
  const journal = await openJournal(journalPath, entry => {
    if (typeof entry === 'string') owners.add(entry);
    else applyChanges(records, entry as Changes);
  }).catch(cause => {
    if (!(cause instanceof DamagedFileError)) throw cause;
    // A backup of the journal hardly ever belongs to the present file.
    throw failure(`${name}的最近修改已损坏，无法读取`, journalPath, '把它移到别处', cause);
  });
  if (journal.size() > 0 && !owners.has(file.digest)) {
    throw failure(
      `${name}文件已被替换或移走，最近的修改不属于现在的文件`,
      journalPath,
      `放回原来的${name}文件，无法放回时把 ${basename(journalPath)} 移到别处`,
    );
  }
  return { records, file, journal };
}

/**
 * The record as the next start will read it. Parts that are still those of the stored record aren't copied, because
 * that would take longer than writing the change.
 */
function storedForm(value: unknown, stored: unknown): unknown {
  if (value === stored) return stored;
  if (isRecord(value) && isRecord(stored)) {
    const parts = Object.entries(value).map(([name, part]) => [name, storedForm(part, stored[name])]);
    return Object.freeze(Object.fromEntries(parts.filter(([, part]) => part !== undefined)));
  }
  if (Array.isArray(value) && Array.isArray(stored)) {
    return Object.freeze(value.map((part, place) => storedForm(part, stored[place]) ?? null));
  }
  const text = JSON.stringify(value);
  return text && frozen(JSON.parse(text));
}
