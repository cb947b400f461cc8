/*
 * Exercises the records database on real SQLite files, one fresh temporary file per test. The
 * tests share the kind `NOTES` and check the outcome through `readAll`, because that shows both
 * what is stored and in which order. Full disks and blocked files are imitated by wrapping
 * `DatabaseSync.prototype.exec`, so the code under test runs unchanged. The wrapper has to be in
 * place before `openRecords`, which does its setup through `exec`.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import { isDiskFull } from '../platform/failure.ts';
import { changeInBackground, type Kind, openRecords } from './database.ts';

const NOTES: Kind<string> = { name: 'notes' };

/**
 * Tests close their databases before they end, because Windows doesn't delete a folder with open
 * files in it.
 */
function newDatabase(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'vendara-records-'));
  t.after(() => rmSync(folder, { recursive: true }));
  return join(folder, 'app.db');
}

test('a failed change stores nothing, and inside another change only its own writes are undone', async t => {
  const records = await openRecords(newDatabase(t));
  const note = (text: string) => records.write(NOTES, text, text);
  const failing = (text: string) => () => {
    note(text);
    throw new Error(text);
  };

  records.change(() => {
    note('before');
    // The error is caught inside the outer change, so that one goes on. The inner one has undone
    // "part" by rolling back to its savepoint.
    assert.throws(() => records.change(failing('part')));
    records.change(() => note('after'));
  });
  assert.throws(() => records.change(failing('whole')));
  assert.deepEqual(records.readAll(NOTES), ['before', 'after']);
  records.close();
});

test('on a full disk a change fails as a whole, also when only the last part of it needed room', async t => {
  const { exec } = DatabaseSync.prototype;
  t.mock.method(DatabaseSync.prototype, 'exec', function (this: DatabaseSync, sql: string) {
    exec.call(this, sql);
    // The limit belongs to the connection, not to the file. With SQLite's usual pages of 4096
    // bytes, 50 pages are about 200 KB, far less than the 3 MB written below.
    if (sql.includes('WAL')) exec.call(this, 'PRAGMA max_page_count = 50');
  });
  const records = await openRecords(newDatabase(t));
  const change = () => {
    records.write(NOTES, 'a', 'one');
    // The error ends in `changeInBackground`, so `change` itself never sees it. SQLite has dropped
    // "a" too by then, and "c" begins a new transaction. Without the remembered error, "c" alone
    // would be committed.
    changeInBackground(records, () => records.write(NOTES, 'b', 'two'.repeat(1_000_000)));
    records.write(NOTES, 'c', 'three');
  };
  assert.throws(() => records.change(change), isDiskFull);
  assert.deepEqual(records.readAll(NOTES), []);
  records.change(() => records.write(NOTES, 'a', 'one'));
  assert.deepEqual(records.readAll(NOTES), ['one']);
  records.close();
});

test('a list is read again only after a change, whoever has made it, and never shows what was undone', async t => {
  const file = newDatabase(t);
  const records = await openRecords(file);
  const other = await openRecords(file);
  let read = 0;
  // Has the name of `NOTES` and therefore reads the same records. The counter shows how many of
  // them were parsed.
  const lengths: Kind<string, number> = {
    name: NOTES.name,
    listed(text) {
      read += 1;
      return text.length;
    },
  };
  const list = () => records.readAll(lengths);
  records.write(NOTES, 'a', 'one');
  assert.deepEqual([list(), list(), read], [[3], [3], 1]);

  // The write comes from another connection, so `records` learns of it only through SQLite's
  // `data_version`.
  other.write(NOTES, 'b', 'three');
  assert.deepEqual(list(), [3, 5]);
  const undone = () => {
    records.remove(NOTES, 'a');
    // A list read inside a transaction isn't kept, or it would outlive the rollback.
    assert.deepEqual(list(), [5]);
    throw new Error('undone');
  };
  assert.throws(() => records.change(undone), /undone/);
  assert.deepEqual(list(), [3, 5]);

  const fails = () => {
    records.write(NOTES, 'a', 'changed');
    records.write(NOTES, 'd', 'new');
    // A changed record keeps its place: "changed" (7) stands where "one" was, and "new" (3) comes
    // last.
    assert.deepEqual(list(), [7, 5, 3]);
    throw new Error('undone');
  };
  assert.throws(() => records.change(fails), /undone/);
  records.write(NOTES, 'c', 'fourth');
  records.write(NOTES, 'd', 'new');
  // Here "d" comes after "c". Had the undone list survived, "d" would still stand before it.
  assert.deepEqual(list(), [3, 5, 6, 3]);
  read = 0;
  records.write(NOTES, 'b', 'x');
  // Of four records, only the changed one is parsed again.
  assert.deepEqual([list(), read], [[3, 1, 6, 3], 1]);
  other.close();
  records.close();
});

test('a database that another program has blocked for a moment still takes changes', async t => {
  const file = newDatabase(t);
  // Creates the database first, so that the blocked attempt below meets a finished file.
  (await openRecords(file)).close();
  const { exec } = DatabaseSync.prototype;
  let blocked = true;
  t.mock.method(DatabaseSync.prototype, 'exec', function (this: DatabaseSync, sql: string) {
    // Windows lets SQLite open a blocked file only for reading.
    if (blocked) exec.call(this, 'PRAGMA query_only = ON');
    // Only the first connection is read-only. `openRecords` has to close it and open another one
    // to get a writable database.
    blocked = false;
    exec.call(this, sql);
  });
  const records = await openRecords(file);
  records.write(NOTES, 'after', 'after');
  records.close();
});
