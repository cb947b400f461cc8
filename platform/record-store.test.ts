/*
 * Tests the record store through real files in a temporary folder. A change goes to a journal
 * beside the store's file and is later merged into that file, after which the journal is gone.
 * `openMerged` waits for this merge, and `foundNow` copies the folder to show what a sudden end
 * would leave behind. Faults are made by replacing functions of `fs`, by editing the files, and by
 * killing a child process.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { DamagedFileError } from './files.ts';
import { openRecordStore } from './record-store.ts';

interface Item {
  id: string;
  state?: string;
  [key: string]: unknown;
}

const folder = mkdtempSync(join(tmpdir(), 'record-store-'));
after(() => rmSync(folder, { recursive: true }));

const storeFile = (name: string) => join(folder, name, 'items.json');
const journalOf = (file: string) => `${file}.journal`;
const openStore = (file: string) => openRecordStore<Item>(file, { name: '资料', precaution: '核对资料' });

/** Opens a store as the next start does, and waits until it has settled. */
async function openMerged(file: string) {
  const store = await openStore(file);
  // Once the journal is gone, the file alone holds the records. If a merge failed to remove it,
  // this would wait without end.
  while (existsSync(journalOf(file))) await pause(1);
  return store;
}

/** The store as it would be found if the program ended now. */
function foundNow(file: string): string {
  const copy = mkdtempSync(join(folder, 'copy-'));
  cpSync(dirname(file), copy, { recursive: true });
  return join(copy, 'items.json');
}

function item(id: string, more: Partial<Item> = {}): Item {
  return { id, state: 'new', ...more };
}

function storeText(items: readonly Item[], indent?: number): string {
  // `Object.fromEntries` makes even `__proto__` an ordinary key. Ids must not look like whole
  // numbers, because objects put such keys first.
  return JSON.stringify(Object.fromEntries(items.map(item => [item.id, item])), null, indent);
}

test('the file is the plain JSON of all records in the order in which they were made', async () => {
  const file = storeFile('form');
  const store = await openStore(file);
  assert.deepEqual(store.readAll(), []);
  // The first text contains the border between two records, but JSON escapes its line break, so it
  // is no border in the file. The lone surrogate is escaped too, and `undefined` in a list becomes
  // null.
  const items = [
    item('c', { stage: '红,\n  "a": {\u2028\ud800' }),
    item('a', {
      more: { empty: {}, rows: [], nothing: [null, undefined, []], text: '杯'.repeat(2_000_000) },
    }),
    item('b', { more: JSON.parse('{"__proto__": {"id": "b"}, "constructor": {}}') }),
  ];
  for (const each of items) await store.write(each);
  // The key order is `error`, `id`, `state`, `stage`, `code`, `at`, because setting `state` again
  // keeps its place. In JSON, `code` disappears and the date becomes text. The record was made
  // first, so it stays first.
  const changed = { error: null, ...items[0], state: 'checked', code: undefined, at: new Date(0) } as Item;
  await store.write(changed);

  // Compared as text, because the digests of a record depend on the order of its keys.
  const text = storeText([changed, ...items.slice(1)], 2);
  assert.equal(storeText(store.readAll(), 2), text);
  assert.equal(storeText((await openMerged(file)).readAll(), 2), text);
  assert.equal(readFileSync(file, 'utf8'), text);
  assert.equal(storeText((await openStore(file)).readAll(), 2), text);
});

test('readers see a record as it was written, whatever becomes of the object that was given', async () => {
  const store = await openStore(storeFile('readers'));
  const given = item('a', { keys: ['1'], more: { requests: { x: { state: 'new' } }, rows: [{ price: 1 }] } });
  const writing = store.write(given);
  given.state = 'changed';
  (given.keys as string[]).push('2');
  assert.equal(store.read('a'), undefined);
  await writing;
  const read = store.read('a');
  assert.deepEqual([read?.state, read?.keys], ['new', ['1']]);

  const rows = [{ price: 2 }, undefined, Number.NaN];
  const changing = store.write({ ...read, id: 'a', more: { ...Object(read?.more), gone: undefined, rows } });
  // This removes `NaN` from the given list after the call, so the stored list still has three
  // parts, with null for `undefined` and for `NaN`.
  rows.pop();
  assert.equal(store.read('a'), read);
  await changing;
  const changed = store.read('a');
  assert.deepEqual(changed?.more, { requests: { x: { state: 'new' } }, rows: [{ price: 2 }, null, null] });
  const parts = [read, read?.keys, changed, changed?.keys, changed?.more, Object(changed?.more).rows[0]];
  // `Object.assign` throws on a frozen target, for a new key as well as for an existing one.
  for (const part of parts) assert.throws(() => Object.assign(Object(part), { 0: 'other' }), TypeError);
  assert.equal(store.read('__proto__'), undefined);
});

test('changes during a write share the next one, and fail together without a trace', async t => {
  const file = storeFile('shared');
  const store = await openStore(file);
  await store.write(item('a'));
  const open = fs.open;
  // Each `open` takes one entry: the first write succeeds, the shared one meets a busy file, tries
  // again and then finds the disk full.
  const troubles = ['', 'EBUSY', 'ENOSPC'];
  const fail = (code: string) => {
    throw Object.assign(new Error(code), { code });
  };
  t.mock.method(fs, 'open', async (...opened: Parameters<typeof open>) => {
    const trouble = troubles.shift() ?? '';
    if (trouble === 'EBUSY') fail(trouble);
    const handle = await open(...opened);
    if (trouble !== 'ENOSPC') return handle;
    // The first call writes half of the bytes and reports that number. The call for the rest has
    // an offset above 0 and fails, so a part of the entry stays in the journal.
    const write = handle.write.bind(handle) as (...args: unknown[]) => Promise<unknown>;
    return Object.assign(handle, {
      write: async (bytes: Buffer, offset: number, length: number, place: number) =>
        offset > 0 ? fail(trouble) : write(bytes, offset, Math.floor(length / 2), place),
    });
  });
  // Modules that import `open` by name see the replacement only after this call. The same holds
  // for the restored function below.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });

  const first = store.write(item('a', { state: 'first' }));
  // Lets the first write begin. The three changes after it then wait together for the next one.
  await pause(0);
  const long = item('b', { text: 'x'.repeat(1000) });
  const shared = [item('a', { state: 'second' }), long, item('c')].map(each => store.write(each));
  await first;
  const outcomes = await Promise.allSettled(shared);
  assert.deepEqual(
    outcomes.map(({ status }) => status),
    ['rejected', 'rejected', 'rejected'],
  );
  const kept = item('a', { state: 'first' });
  assert.deepEqual(store.readAll(), [kept]);
  // On the full disk, an entry was written only in part. The next entry replaces that part.
  assert.deepEqual((await openMerged(foundNow(file))).readAll(), [kept]);
  troubles.push('EBUSY');
  await store.write(item('d'));
  assert.deepEqual(troubles, []);
  assert.deepEqual((await openMerged(file)).readAll(), [kept, item('d')]);
});

test('of a list that has kept its length, only what has changed is written', async () => {
  const file = storeFile('list');
  const store = await openStore(file);
  const large = '杯'.repeat(100_000);
  const list = [large, large, { state: 'new' }];
  await store.write(item('a', { list }));
  const { size } = statSync(journalOf(file));
  // The two large texts take 600,000 bytes in UTF-8, so an addition of less than 200 bytes can't
  // contain them again.
  await store.write(item('a', { list: [large, large, { state: 'done' }] }));
  assert.ok(statSync(journalOf(file)).size < size + 200);
  const found = await openStore(foundNow(file));
  assert.deepEqual(found.readAll(), store.readAll());
});

test('changes go on while the journal is merged, and survive a journal that somebody removed', async () => {
  const file = storeFile('merged');
  const store = await openStore(file);
  let count = 0;
  const change = () => {
    count += 1;
    return store.write(item(`item-${count % 3}`, { text: String(count % 10).repeat(1_000_000), count }));
  };
  // An item gets another digit each time, since its count rises by 3, so a change adds about a
  // megabyte. The file appears with the first merge.
  while (!existsSync(file)) await change();
  await change();
  assert.deepEqual((await openMerged(foundNow(file))).readAll(), store.readAll());
  rmSync(journalOf(file));
  await change();
  assert.deepEqual((await openMerged(foundNow(file))).readAll(), store.readAll());
});

test('once a store is closed, its file alone holds every change', async () => {
  const file = storeFile('closed');
  const store = await openStore(file);
  for (let count = 0; !existsSync(file); count += 1)
    await store.write(item('a', { text: String(count % 10).repeat(1_000_000) }));
  await store.write(item('b'));
  await store.close();
  assert.deepEqual(readdirSync(dirname(file)), ['items.json']);
  assert.equal(readFileSync(file, 'utf8'), storeText(store.readAll(), 2));
});

test('a store that another program holds for a moment is opened all the same', async t => {
  const file = storeFile('held');
  await (await openStore(file)).write(item('a'));
  const { readFile } = fs;
  const held = new Set([file, journalOf(file)]);
  t.mock.method(fs, 'readFile', async (path: string) => {
    if (held.delete(path)) throw Object.assign(new Error('held'), { code: 'EBUSY' });
    return readFile(path);
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  assert.deepEqual((await openStore(file)).readAll(), [item('a')]);
  assert.equal(held.size, 0);
});

test('a store in any layout is read, and gets its own form again with the next change', async () => {
  const file = storeFile('edited');
  const items = [item('b', { check: {}, keys: ['1', '2'] }), item('a'), item('__proto__')];
  const own = storeText(items, 2);
  // In the narrow layout, the keys within a record have two spaces, which looks like the border
  // between records. Splitting there gives broken JSON, so `readRecords` falls back to one step.
  // The compact, wide and Windows layouts have no such border at all.
  const layouts = {
    compact: storeText(items),
    narrow: storeText(items, 1),
    wide: storeText(items, 4),
    'by a Windows editor': `\ufeff${own.replaceAll('\n', '\r\n')}\r\n`,
    'one entry by hand': own.replace('"state": "new"', '"state":\n  "\\u006eew"'),
  };
  mkdirSync(dirname(file));
  for (const [layout, text] of Object.entries(layouts)) {
    writeFileSync(file, text);
    await (await openStore(file)).write(item('a'));
    await openMerged(file);
    assert.equal(readFileSync(file, 'utf8'), own, layout);
  }
});

test('a damaged store is named and stays as it is', async () => {
  const file = join(folder, 'damaged.json');
  const whole = storeText([item('a'), item('b', { text: 'e' })], 2);
  // The cut before `b` leaves a complete first record without the closing brace. In Latin-1, `é`
  // is the single byte E9, which is not valid UTF-8 before a quote.
  const damaged = [
    '',
    'null',
    '[]',
    whole.slice(0, -2),
    whole.slice(0, whole.indexOf(',\n  "b"')),
    whole.replace('"id": "b"', '"id": "c"'),
    '{"a": null}',
    '\0'.repeat(100),
    Buffer.from(whole.replace('"e"', '"é"'), 'latin1'),
  ];
  for (const content of damaged) {
    writeFileSync(file, content);
    await assert.rejects(
      openStore(file),
      error => error instanceof DamagedFileError && error.message.includes(file),
    );
    assert.deepEqual(readFileSync(file), Buffer.from(content));
  }
});

test('a torn last entry is dropped, any other damage to the journal is named', async () => {
  const file = storeFile('torn');
  const store = await openStore(file);
  for (const id of ['a', 'b', 'c']) await store.write(item(id));
  const journal = readFileSync(journalOf(file));
  // A negative start counts from the end. `-2` skips the line break that ends the last entry, so
  // this finds the one before it, and `last` is where the last entry starts.
  const last = journal.lastIndexOf('\n', -2) + 1;
  const changed = (place: number, byte: number) => journal.with(place, byte);

  // An unfinished write can leave these: an entry that is cut off, one without its line break, and
  // one with a zero byte inside. The two entries before it stay.
  const torn = [journal.subarray(0, last + 10), journal.subarray(0, -1), changed(last + 10, 0)];
  for (const content of torn) {
    const found = foundNow(file);
    writeFileSync(journalOf(found), content);
    assert.deepEqual((await openMerged(found)).readAll(), [item('a'), item('b')]);
  }
  // Damage is a wrong byte in an earlier entry, a byte 65 in a last entry that has its line break,
  // or an empty journal.
  const damaged = [changed(last - 10, 0), changed(last - 10, 65), changed(last + 1, 65), Buffer.alloc(0)];
  for (const content of damaged) {
    const found = foundNow(file);
    writeFileSync(journalOf(found), content);
    await assert.rejects(
      openStore(found),
      error => error instanceof DamagedFileError && error.message.includes(journalOf(found)),
    );
    assert.deepEqual(readFileSync(journalOf(found)), Buffer.from(content));
  }
});

test('a journal is never applied to another file than its own', async () => {
  const file = storeFile('backup');
  await (await openStore(file)).write(item('a', { state: 'old' }));
  await openMerged(file);
  const backup = readFileSync(file);
  await (await openStore(file)).write(item('a', { state: 'merged' }));
  const store = await openMerged(file);
  await store.write(item('b'));

  const replacements: [replace: (file: string) => void, left: Item[]][] = [
    [found => writeFileSync(found, backup), [item('a', { state: 'old' })]],
    [found => rmSync(found), []],
  ];
  for (const [replace, left] of replacements) {
    const found = foundNow(file);
    replace(found);
    await assert.rejects(
      openStore(found),
      error => error instanceof DamagedFileError && error.message.includes(journalOf(found)),
    );
    // Without the journal, the store opens with what the replaced file holds. Once its own file is
    // back, the same journal applies again.
    renameSync(journalOf(found), `${found}-away`);
    assert.deepEqual((await openMerged(found)).readAll(), left);

    cpSync(file, found);
    renameSync(`${found}-away`, journalOf(found));
    assert.deepEqual((await openMerged(found)).readAll(), store.readAll());
  }
});

test('whatever moment the program is killed at, the store holds every change that it confirmed', async () => {
  const file = storeFile('killed');
  const script = `(${changeWithoutEnd})(${JSON.stringify([import.meta.resolve('./record-store.ts'), file])})`;
  const confirmed = new Map<string, number>();
  for (let round = 0; round < 10; round += 1) {
    const program = spawn(process.execPath, ['--input-type=module', '-e', script], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    const closed = once(program, 'close');
    let output = '';
    program.stdout.on('data', piece => {
      output += piece;
    });
    // Waiting for output first makes sure that something was confirmed. The random pause then lets
    // the kill fall into different steps of the work.
    await once(program.stdout, 'data');
    await pause(Math.random() * 100);
    program.kill('SIGKILL');
    await closed;

    // The pattern requires the line break, so a number that the kill cut short isn't counted.
    for (const [, id, count] of output.matchAll(/(\w+) (\d+)\n/g)) confirmed.set(String(id), Number(count));
    // Only the copy is merged, so the next round goes on from the files as the kill left them.
    const found = foundNow(file);
    const store = await openMerged(found);
    for (const [id, last] of confirmed) {
      const { count, text, list, ...fields } = store.read(id) as Item;
      // A change may be on the disk although the kill came before its confirmation, so the count
      // may be higher.
      assert.ok(Number(count) >= last, `${id} ${count} ${last}`);
      // The other fields must fit the count, or two changes were mixed. For 6, the text has sixes,
      // and `list` and `odd` are absent. For 7, the list is `kept` and 7, and `odd` is true.
      assert.equal(String(text)[0], String(Number(count) % 10));
      assert.deepEqual(list, Number(count) % 3 ? ['kept', count] : undefined);
      assert.deepEqual(fields, Number(count) % 2 ? { id, kept: id, odd: true } : { id, kept: id });
    }
    assert.deepEqual(readdirSync(dirname(found)), ['items.json']);
  }
  assert.notEqual(confirmed.size, 0);
});

/** Runs in a separate process, which gets only the text of this function. */
async function changeWithoutEnd([module, file]: [string, string]) {
  const { openRecordStore }: typeof import('./record-store.ts') = await import(module);
  const store = await openRecordStore<Item>(file, { name: '', precaution: '' });
  for (const id of ['a', 'b', 'c'])
    void (async () => {
      // Goes on from the stored count, so counts rise from round to round and `confirmed` stays
      // valid.
      for (let count = Number(store.read(id)?.count ?? 0) + 1; ; count += 1) {
        const text = String(count % 10).repeat(1_000_000);
        const list = count % 3 ? ['kept', count] : undefined;
        await store.write({ id, kept: id, ...(count % 2 && { odd: true }), count, text, list });
        process.stdout.write(`${id} ${count}\n`);
      }
    })();
}
