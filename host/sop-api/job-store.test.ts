/*
 * Tests the job store against real files in one temporary folder, which is removed at the end. The
 * expected content comes from `storeText`, which uses plain `JSON.stringify`, so comparing whole
 * files also reveals a change in the order of jobs or keys. One test makes a rename fail through a
 * mock, and the last runs the store in child processes that it kills.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { ListingJob } from '../../contract/jobs.ts';
import { DamagedFileError } from '../../platform/files.ts';
import { openJobStore } from './job-store.ts';

const folder = mkdtempSync(join(tmpdir(), 'job-store-'));
after(() => rmSync(folder, { recursive: true }));

const storeFile = (name: string) => join(folder, name, 'jobs.json');

function job(id: string, more: Partial<ListingJob> = {}): ListingJob {
  return { id, external_request_id: `request-${id}`, state: 'editing', ...more };
}

/**
 * `Object.fromEntries` makes `__proto__` an own key, where an assignment would set the prototype.
 */
function storeText(jobs: ListingJob[], indent?: number): string {
  return JSON.stringify(Object.fromEntries(jobs.map(job => [job.id, job])), null, indent);
}

test('the file is the plain JSON of all jobs in the order in which they were made', async () => {
  const file = storeFile('form');
  const store = await openJobStore(file);
  assert.deepEqual(store.readAll(), []);
  // The ids aren't in alphabetical order, so a store that sorts them would fail. The values are
  // awkward on purpose: text that looks like the start of an entry, a lone surrogate, one string
  // of about 6 MB in UTF-8, and `__proto__` as an own key.
  const jobs = [
    job('c', { stage: '红,\n  "a": {\u2028\ud800' }),
    job('a', { preparation: { requests: {}, rows: [], text: '杯'.repeat(2_000_000) } }),
    job('b', { preparation: JSON.parse('{"__proto__": {"id": "b"}, "constructor": {}}') }),
  ];
  for (const each of jobs) await store.write(each);
  // `error` now comes first among the keys, and `code` is undefined, which JSON leaves out. The
  // job itself keeps its place as the first one in the file.
  const changed = { error: null, ...jobs[0], state: 'checked', code: undefined } as ListingJob;
  await store.write(changed);

  const text = storeText([changed, ...jobs.slice(1)], 2);
  assert.equal(readFileSync(file, 'utf8'), text);
  // As text, since the order of a job's own keys counts in its digests.
  assert.equal(storeText([...store.readAll()], 2), text);
  assert.equal(storeText([...(await openJobStore(file)).readAll()], 2), text);
});

test('readers see a job as it was written, whatever becomes of the object that was given', async () => {
  const store = await openJobStore(storeFile('readers'));
  const given = job('a', {
    task_keys: ['record:1'],
    preparation: { requests: { x: { id: 'x', state: 'pending' } } },
  });
  const writing = store.write(given);
  // These changes come before the write has ended, so the store must have taken its copy during
  // the call.
  given.state = 'executing';
  given.task_keys?.push('record:2');
  assert.equal(store.read('a'), undefined);
  await writing;
  const read = store.read('a');
  assert.deepEqual([read?.state, read?.task_keys], ['editing', ['record:1']]);

  const changing = store.write({ ...given, stage: '检查' });
  // Strict equality: until the change is stored, readers get the very same object.
  assert.equal(store.read('a'), read);
  await changing;
  for (const seen of [read, store.read('a'), store.readAll()[0]]) {
    // If the value were missing, the assignment to `{}` wouldn't throw and the test would fail.
    assert.throws(() => Object.assign(seen?.task_keys ?? {}, ['other']), TypeError);
    assert.throws(() => Object.assign(seen?.preparation?.requests?.x ?? {}, { state: 'done' }), TypeError);
  }
  assert.equal(store.read('__proto__'), undefined);
});

test('changes during a write share the next one, and fail together without a trace', async t => {
  const file = storeFile('shared');
  const store = await openJobStore(file);
  const rename = fs.rename;
  let renames = 0;
  t.mock.method(fs, 'rename', async (from: string, to: string) => {
    renames += 1;
    if (renames === 2) throw Object.assign(new Error('disk full'), { code: 'ENOSPC' });
    await rename(from, to);
  });
  // Carries the mock over to modules that import `rename` by name. The same call is needed again
  // after the restore.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });

  const first = store.write(job('a'));
  // Lets the first write get under way, so the next three have to wait and share the second
  // rename, which fails.
  await pause(0);
  const shared = [job('a', { state: 'checked' }), job('b'), job('c')].map(each => store.write(each));
  await first;
  const outcomes = await Promise.allSettled(shared);
  assert.deepEqual(
    outcomes.map(({ status }) => status),
    ['rejected', 'rejected', 'rejected'],
  );
  assert.deepEqual(store.readAll(), [job('a')]);
  await store.write(job('d'));
  // Five writes took three renames: the first job, the three that failed together, and the last
  // one.
  assert.equal(renames, 3);
  assert.deepEqual(store.readAll(), [job('a'), job('d')]);
  assert.equal(readFileSync(file, 'utf8'), storeText([job('a'), job('d')], 2));
});

test('a store in any layout is read, and gets its own form again with the next change', async () => {
  const file = join(folder, 'edited.json');
  const jobs = [
    job('b', { check: {} as ListingJob['check'], task_keys: ['1', '2'] }),
    job('a'),
    job('__proto__'),
  ];
  const own = storeText(jobs, 2);
  const layouts = {
    compact: storeText(jobs),
    narrow: storeText(jobs, 1),
    wide: storeText(jobs, 4),
    'by a Windows editor': `\ufeff${own.replaceAll('\n', '\r\n')}\r\n`,
    'one entry by hand': own.replace('"state": "editing"', '"state":\n  "\\u0065diting"'),
  };
  for (const [layout, text] of Object.entries(layouts)) {
    writeFileSync(file, text);
    const store = await openJobStore(file);
    // The job equals the stored one, so the content stays the same and just the layout changes to
    // `own`.
    await store.write(job('a'));
    assert.equal(readFileSync(file, 'utf8'), own, layout);
  }
});

test('a damaged store is named and stays as it is', async () => {
  const file = join(folder, 'damaged.json');
  const whole = storeText([job('a'), job('b')], 2);
  // Two of these are cut off before the closing brace, one has an id that differs from its key,
  // and the last holds a byte that isn't valid UTF-8.
  const damaged = [
    '',
    'null',
    '[]',
    whole.slice(0, -2),
    whole.slice(0, whole.indexOf(',\n  "b"')),
    whole.replace('"id": "b"', '"id": "c"'),
    '{"a": null}',
    '\0'.repeat(100),
    Buffer.from(whole.replace('request-b', 'é'), 'latin1'),
  ];
  for (const content of damaged) {
    writeFileSync(file, content);
    await assert.rejects(
      openJobStore(file),
      error => error instanceof DamagedFileError && error.message.includes(file),
    );
    assert.deepEqual(readFileSync(file), Buffer.from(content));
  }
});

test('whatever moment the program is killed at, the store holds every change that it confirmed', async () => {
  const file = storeFile('killed');
  // The function travels as text and so can't use this file's imports. The module's URL and the
  // store's path are passed in as JSON.
  const script = `(${changeWithoutEnd})(${JSON.stringify([import.meta.resolve('./job-store.ts'), file])})`;
  const confirmed = new Map<string, number>();
  for (let round = 0; round < 15; round += 1) {
    const program = spawn(process.execPath, ['--input-type=module', '-e', script], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    const closed = once(program, 'close');
    let output = '';
    program.stdout.on('data', piece => {
      output += piece;
    });
    await once(program.stdout, 'data');
    await pause(Math.random() * 100);
    program.kill('SIGKILL');
    // `close` comes after the output has ended, so `output` is complete here.
    await closed;

    // A line cut off by the kill lacks its newline and is skipped. Later lines replace earlier
    // ones, which leaves the highest count for each id.
    for (const [, id, count] of output.matchAll(/(\w+) (\d+)\n/g)) confirmed.set(String(id), Number(count));
    const store = await openJobStore(file);
    // The store may be ahead, since a change can be on disk before its line was printed.
    for (const [id, count] of confirmed) assert.ok(Number(store.read(id)?.stage) >= count, `${id} ${count}`);
    assert.deepEqual(readdirSync(dirname(file)), ['jobs.json']);
  }
  assert.notEqual(confirmed.size, 0);
});

/** Runs in a process of its own, from its text. */
async function changeWithoutEnd([module, file]: [string, string]) {
  const { openJobStore }: typeof import('./job-store.ts') = await import(module);
  const store = await openJobStore(file);
  for (const id of ['a', 'b', 'c'])
    void (async () => {
      for (let count = Number(store.read(id)?.stage ?? 0) + 1; ; count += 1) {
        // A long text makes the writes take longer, so the kill is more likely to hit one. Count
        // 12 gives a million times `2`.
        const preparation = { text: String(count % 10).repeat(1_000_000) };
        await store.write({
          id,
          external_request_id: id,
          state: 'editing',
          stage: String(count),
          preparation,
        });
        process.stdout.write(`${id} ${count}\n`);
      }
    })();
}
