import { existsSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { messageOf } from '../platform/failure.ts';
import { setAside } from '../platform/files.ts';

/** A kind of record. `holds` is only for the type checker. */
export interface Kind<T> {
  readonly name: string;
  readonly holds?: T;
}

/** Everything that the sidecar keeps: plain objects, each below its kind and its id. */
export interface Records {
  /** The database before was damaged and set aside. */
  replacesDamaged: boolean;
  read<T>(kind: Kind<T>, id: string): T | undefined;
  /** In the order in which they were first written. */
  readAll<T>(kind: Kind<T>): T[];
  /** One whose id begins so. */
  readAny<T>(kind: Kind<T>, beginning: string): T | undefined;
  write<T>(kind: Kind<T>, id: string, record: T): void;
  remove(kind: Kind<unknown>, id: string): void;
  /** A new id: the prefix and a number that was never given before. */
  nextId(prefix: string): string;
  /** Whatever `work` writes before it returns lands together, or not at all when it throws. */
  change<R>(work: () => R): R;
  /** Throws when the database can't be read any more. */
  verify(): void;
  close(): void;
}

const COUNTERS: Kind<number> = { name: 'counters' };
/** Where the counters begin. */
const EARLIER = 'earlier';

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS records (
    position INTEGER PRIMARY KEY,
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    body TEXT NOT NULL,
    UNIQUE (kind, id)
  )`;

const DAMAGED = { SQLITE_CORRUPT: 11, SQLITE_NOTADB: 26 };

/** Opens the database. A damaged one is kept under another name, and a new one takes its place. */
export async function openRecords(file: string): Promise<Records> {
  mkdirSync(dirname(file), { recursive: true });
  try {
    return openDatabase(file);
  } catch (error) {
    if (!isDamage(error)) throw error;
    const kept = await setDatabaseAside(file);
    console.error(`${file} is damaged (${error.message}). It is kept as ${kept}; starting afresh.`);
    const records = openDatabase(file);
    // Others still know the ids of the lost records. No new record may be taken for one of them.
    records.write(COUNTERS, EARLIER, Math.floor(Date.now() / 1000));
    return { ...records, replacesDamaged: true };
  }
}

/** The last failure of a change that no request waited for. */
let lastFailure = '';

/** Makes a change that no request waits for. When it fails, as on a full disk, everything else goes on. */
export function changeUnasked(records: Records, work: () => void): void {
  try {
    records.change(work);
    lastFailure = '';
  } catch (error) {
    // It is tried again and again: the log needs it once.
    if (messageOf(error) !== lastFailure) console.error(error);
    lastFailure = messageOf(error);
  }
}

function openDatabase(file: string): Records {
  const database = new DatabaseSync(file, { timeout: 5000 });
  try {
    verify(database);
    database.exec('PRAGMA journal_mode = WAL');
    database.exec(SCHEMA);
    return recordsOf(database);
  } catch (error) {
    database.close();
    throw error;
  }
}

function recordsOf(database: DatabaseSync): Records {
  const one = database.prepare('SELECT body FROM records WHERE kind = ? AND id = ?');
  const all = database.prepare('SELECT body FROM records WHERE kind = ? ORDER BY position');
  const any = database.prepare(
    'SELECT body FROM records WHERE kind = ?1 AND id >= ?2 AND id < ?2 || char(0x10ffff) LIMIT 1',
  );
  const put = database.prepare(
    'INSERT INTO records (kind, id, body) VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET body = excluded.body',
  );
  const drop = database.prepare('DELETE FROM records WHERE kind = ? AND id = ?');
  let changing = false;

  // A change that writes nothing costs no transaction.
  const begin = () => {
    if (changing && !database.isTransaction) database.exec('BEGIN IMMEDIATE');
  };

  // Within a change, a part that fails takes only its own writes back.
  const changePart = <R>(work: () => R): R => {
    begin();
    database.exec('SAVEPOINT part');
    try {
      return work();
    } catch (error) {
      database.exec('ROLLBACK TO part');
      throw error;
    } finally {
      database.exec('RELEASE part');
    }
  };

  const records: Records = {
    replacesDamaged: false,
    read: (kind, id) => {
      const row = one.get(kind.name, id);
      return row && JSON.parse(row.body as string);
    },
    readAny: (kind, beginning) => {
      const row = any.get(kind.name, beginning);
      return row && JSON.parse(row.body as string);
    },
    readAll: kind => all.all(kind.name).map(row => JSON.parse(row.body as string)),
    write: (kind, id, record) => {
      begin();
      put.run(kind.name, id, JSON.stringify(record));
    },
    remove: (kind, id) => {
      begin();
      drop.run(kind.name, id);
    },
    nextId: prefix => {
      // Before the read: another process on the same database must wait for its turn.
      begin();
      const number = (records.read(COUNTERS, prefix) ?? records.read(COUNTERS, EARLIER) ?? 0) + 1;
      records.write(COUNTERS, prefix, number);
      return `${prefix}${String(number).padStart(4, '0')}`;
    },
    change: work => {
      if (changing) return changePart(work);
      changing = true;
      try {
        const result = work();
        if (database.isTransaction) database.exec('COMMIT');
        return result;
      } finally {
        changing = false;
        if (database.isTransaction) database.exec('ROLLBACK');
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

function isDamage(error: unknown): error is Error {
  // The low byte is the kind of failure, the rest its details.
  const code = error instanceof Error && 'errcode' in error ? Number(error.errcode) & 0xff : 0;
  return Object.values(DAMAGED).includes(code);
}

/** The write-ahead log goes with the database: it would be taken for the new one's otherwise. */
async function setDatabaseAside(file: string): Promise<string> {
  for (const companion of [`${file}-wal`, `${file}-shm`]) {
    if (existsSync(companion)) await setAside(companion);
  }
  return setAside(file);
}
