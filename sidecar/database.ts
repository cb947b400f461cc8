import { existsSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';
import { messageOf } from '../platform/failure.ts';
import { BlockedFileError, keepDamagedFile } from '../platform/files.ts';
import { frozen } from '../platform/frozen.ts';

/** A kind of record. `holds` exists only for the type checker. */
export interface Kind<T, Listed = T> {
  readonly name: string;
  readonly holds?: T;
  /** What `readAll` takes of each record. Large records need this, because lists stay in memory. */
  listed?(record: T): Listed;
}

/** The sidecar's database: plain objects, each stored by its kind and its id. */
export interface Records {
  /** Whether this database is new because the last one was damaged. */
  replacesDamaged: boolean;
  read<T>(kind: Kind<T, unknown>, id: string): T | undefined;
  /**
   * In the order in which they were first written. Screens ask the same every few seconds, so only records that have changed
   * are read again. Nobody can change what is in the list.
   */
  readAll<T, Listed>(kind: Kind<T, Listed>): readonly Listed[];
  /** One of the records whose id begins with the prefix. */
  readByPrefix<T>(kind: Kind<T>, prefix: string): T | undefined;
  write<T>(kind: Kind<T, unknown>, id: string, record: T): void;
  remove(kind: Kind<unknown>, id: string): void;
  /** A new id: the prefix and a number that was never used with it. */
  nextId(prefix: string): string;
  /** Stores everything that `work` writes before it returns, or nothing when it throws. */
  change<R>(work: () => R): R;
  /** Throws when the database is damaged. */
  verify(): void;
  close(): void;
}

const COUNTERS: Kind<number> = { name: 'counters' };
/** The id of the number that new counters continue from. */
const FIRST_NUMBER = 'earlier';

/** What was read of a kind. */
interface List {
  byId: ReadonlyMap<unknown, unknown>;
  all: readonly unknown[];
  /** The ids of records that were written since. */
  changed: Set<string>;
}

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS records (
    position INTEGER PRIMARY KEY,
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    body TEXT NOT NULL,
    UNIQUE (kind, id)
  )`;

const DAMAGED = { SQLITE_CORRUPT: 11, SQLITE_NOTADB: 26 };
/** Another program blocks the file on Windows. Then SQLite opens it only for reading, or not at all. */
const BLOCKED = { SQLITE_READONLY: 8, SQLITE_CANTOPEN: 14 };
/** Virus scanners block a file for moments, and backups for seconds. */
const BLOCKED_LIMIT_MS = 10_000;

/** Opens the database. A damaged one is renamed, and a new one replaces it. */
export async function openRecords(file: string): Promise<Records> {
  mkdirSync(dirname(file), { recursive: true });
  try {
    return await openWhenFree(file);
  } catch (error) {
    if (!isOneOf(DAMAGED, error)) throw error;
    const kept = await setDatabaseAside(file);
    console.error(`${file} is damaged (${error.message}). It is kept as ${kept}; starting afresh.`);
    const records = openDatabase(file);
    // Other files still name the lost records by their ids. No new record may get one of these ids.
    records.write(COUNTERS, FIRST_NUMBER, Math.floor(Date.now() / 1000));
    return { ...records, replacesDamaged: true };
  }
}

/** The last error of a change in the background. */
let lastFailure = '';

/** Makes a change that no request waits for. When it fails, for example on a full disk, only this change is lost. */
export function changeInBackground(records: Records, work: () => void): void {
  try {
    records.change(work);
    lastFailure = '';
  } catch (error) {
    // The same change is tried again and again. The log needs its error only once.
    if (messageOf(error) !== lastFailure) console.error(error);
    lastFailure = messageOf(error);
  }
}

async function openWhenFree(file: string): Promise<Records> {
  const deadline = Date.now() + BLOCKED_LIMIT_MS;
  for (;;) {
    try {
      return openDatabase(file);
    } catch (error) {
      if (!isOneOf(BLOCKED, error)) throw error;
      if (Date.now() > deadline) throw new BlockedFileError(file, error);
    }
    await pause(100);
  }
}

function openDatabase(file: string): Records {
  const database = new DatabaseSync(file, { timeout: 5000 });
  try {
    verify(database);
    database.exec('PRAGMA journal_mode = WAL');
    database.exec(SCHEMA);
    // This fails when the file is open only for reading. Without it, all changes would fail until the next start.
    database.exec('BEGIN; PRAGMA user_version = 0; ROLLBACK');
    return recordsOf(database);
  } catch (error) {
    database.close();
    throw error;
  }
}

function recordsOf(database: DatabaseSync): Records {
  const selectOne = database.prepare('SELECT body FROM records WHERE kind = ? AND id = ?');
  const selectAll = database.prepare('SELECT id, body FROM records WHERE kind = ? ORDER BY position');
  const selectByPrefix = database.prepare(
    'SELECT body FROM records WHERE kind = ?1 AND id >= ?2 AND id < ?2 || char(0x10ffff) LIMIT 1',
  );
  const save = database.prepare(
    'INSERT INTO records (kind, id, body) VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET body = excluded.body',
  );
  const remove = database.prepare('DELETE FROM records WHERE kind = ? AND id = ?');
  const selectVersion = database.prepare('PRAGMA data_version');
  /** By the names of their kinds. They hold only what is stored for good. */
  const lists = new Map<string, List>();
  let listsVersion: unknown;
  let changing = false;
  /** Why SQLite has undone the whole change by itself, as it does on a full disk. */
  let lost: unknown;

  // The transaction begins with the first write: a change that writes nothing needs none.
  const begin = () => {
    if (changing && !database.isTransaction) database.exec('BEGIN IMMEDIATE');
  };

  const undo = (command: string) => {
    if (database.isTransaction) database.exec(command);
    for (const [name, { changed }] of lists) if (changed.size > 0) lists.delete(name);
  };

  // A change inside another one. When it fails, only its own writes are undone, unless all of them are lost.
  const changePart = <R>(work: () => R): R => {
    begin();
    database.exec('SAVEPOINT part');
    try {
      const result = work();
      database.exec('RELEASE part');
      return result;
    } catch (error) {
      if (!database.isTransaction) lost = error;
      undo('ROLLBACK TO part; RELEASE part');
      throw error;
    }
  };

  const records: Records = {
    replacesDamaged: false,
    read: (kind, id) => {
      const row = selectOne.get(kind.name, id);
      return row && JSON.parse(row.body as string);
    },
    readByPrefix: (kind, prefix) => {
      const row = selectByPrefix.get(kind.name, prefix);
      return row && JSON.parse(row.body as string);
    },
    readAll: <T, Listed>({ name, listed }: Kind<T, Listed>) => {
      // It changes when another process has changed the records.
      const version = selectVersion.get()?.data_version;
      if (version !== listsVersion) lists.clear();
      listsVersion = version;
      const known = lists.get(name);
      if (known?.changed.size === 0) return known.all as readonly Listed[];
      const parsed = (body: unknown) => {
        const record = JSON.parse(body as string);
        return frozen(listed ? listed(record) : record);
      };
      const byId = new Map(known?.byId ?? selectAll.all(name).map(({ id, body }) => [id, parsed(body)]));
      for (const id of known?.changed ?? []) byId.set(id, parsed(selectOne.get(name, id)?.body));
      const all = [...byId.values()] as Listed[];
      if (!database.isTransaction) lists.set(name, { byId, all, changed: new Set() });
      return all;
    },
    write: (kind, id, record) => {
      begin();
      save.run(kind.name, id, JSON.stringify(record));
      lists.get(kind.name)?.changed.add(id);
    },
    remove: (kind, id) => {
      begin();
      lists.delete(kind.name);
      remove.run(kind.name, id);
    },
    nextId: prefix => {
      // Before the read, so that another process on the same database can't get the same number.
      begin();
      const number = (records.read(COUNTERS, prefix) ?? records.read(COUNTERS, FIRST_NUMBER) ?? 0) + 1;
      records.write(COUNTERS, prefix, number);
      return `${prefix}${String(number).padStart(4, '0')}`;
    },
    change: work => {
      if (changing) return changePart(work);
      changing = true;
      try {
        const result = work();
        if (lost) throw lost;
        if (database.isTransaction) database.exec('COMMIT');
        return result;
      } catch (error) {
        undo('ROLLBACK');
        throw error;
      } finally {
        changing = false;
        lost = undefined;
      }
    },
    verify: () => verify(database),
    close: () => database.close(),
  };
  return records;
}

function verify(database: DatabaseSync): void {
  const { quick_check: found } = database.prepare('PRAGMA quick_check(1)').get() ?? {};
  if (found !== 'ok') throw Object.assign(new Error(String(found)), { errcode: DAMAGED.SQLITE_CORRUPT });
}

function isOneOf(kinds: Record<string, number>, error: unknown): error is Error {
  // The low byte is the kind of error, the rest its details.
  const code = error instanceof Error && 'errcode' in error ? Number(error.errcode) & 0xff : 0;
  return Object.values(kinds).includes(code);
}

/** Renames the database with its write-ahead log. SQLite would use the old log for the new database otherwise. */
async function setDatabaseAside(file: string): Promise<string> {
  for (const companion of [`${file}-wal`, `${file}-shm`]) {
    if (existsSync(companion)) await keepDamagedFile(companion);
  }
  return keepDamagedFile(file);
}
