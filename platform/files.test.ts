/*
 * Tests the file helpers on a real temporary folder, from replacing and reading files to guarding
 * paths. Each test works in its own subfolder from `emptyFolder`, so a listing of it can show that
 * no temporary file was left behind. Where a refusal by the system is needed, a function of `fs`
 * is mocked and `syncBuiltinESMExports` carries the mock to the functions that `files.ts` imports
 * by name. Such a test has to undo both steps, or later tests would run with the mock.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { DISK_FULL } from '../contract/recognized-messages.ts';
import { messageOf } from './failure.ts';
import { DamagedFileError, insideFolder, isBelow, keepDamagedFile, readJson, replaceFile } from './files.ts';
import { blockFile, noLinks } from './test-system.ts';

const folder = mkdtempSync(join(tmpdir(), 'files-'));
after(() => rmSync(folder, { recursive: true }));

function emptyFolder(name: string): string {
  const path = join(folder, name);
  mkdirSync(path);
  return path;
}

test('replacements at the same time leave one whole file: that of the last call', async () => {
  const place = emptyFolder('together');
  const path = join(place, 'new', 'store.json');
  // It takes at least 40 ms. If `replaceFile` didn't queue the calls for one path, this first one
  // could rename its file last, and its content would stay.
  async function* slowly() {
    for (const piece of ['old ', '商品']) {
      await pause(20);
      yield piece;
    }
  }
  const texts = Array.from({ length: 20 }, (_, index) => `${index}`.repeat(100_000));
  await Promise.all([replaceFile(path, slowly()), ...texts.map(text => replaceFile(path, text))]);
  assert.equal(readFileSync(path, 'utf8'), texts.at(-1));
  await replaceFile(path, slowly());
  assert.equal(readFileSync(path, 'utf8'), 'old 商品');
  assert.deepEqual(readdirSync(join(place, 'new')), ['store.json']);
});

test('a replacement that fails halfway leaves the old file and nothing else', async () => {
  const place = emptyFolder('halfway');
  const path = join(place, 'store.json');
  await replaceFile(path, 'old');
  // When this throws, the temporary file exists but is still empty, because `half` is far below
  // the 4 MiB that are collected before a write. The listing below shows that it was removed.
  function* broken() {
    yield 'half';
    throw new Error('no more');
  }
  const failing = replaceFile(path, broken());
  const next = replaceFile(join(place, 'other.json'), 'other');
  await assert.rejects(failing, /no more/);
  await next;
  assert.equal(readFileSync(path, 'utf8'), 'old');
  assert.deepEqual(readdirSync(place).sort(), ['other.json', 'store.json']);
});

test('a rename that is refused for moments is repeated, any other refusal is final', async t => {
  const place = emptyFolder('busy');
  const path = join(place, 'store.json');
  // Taken before the mock is set. Looked up later, it would be the mock, which would then call
  // itself.
  const rename = fs.rename;
  // `whenFree` tries again after each of these four. Its pauses are 20, 50, 100 and 200 ms, so the
  // fifth try comes after about 370 ms, finds the list empty and renames the file.
  const refusals = ['EPERM', 'EBUSY', 'EACCES', 'EROFS'];
  t.mock.method(fs, 'rename', async (from: string, to: string) => {
    const code = refusals.shift();
    if (code) throw Object.assign(new Error(code), { code });
    await rename(from, to);
  });
  syncBuiltinESMExports();
  // The order matters: the sync copies what `fs` holds at that moment, so the real function must
  // be back first.
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });

  await replaceFile(path, 'new');
  assert.equal(readFileSync(path, 'utf8'), 'new');
  for (const full of ['ENOSPC', 'EDQUOT']) {
    refusals.push(full);
    await assert.rejects(replaceFile(path, 'newer'), error => messageOf(error) === DISK_FULL);
  }
  assert.deepEqual(readdirSync(place), ['store.json']);
  assert.equal(readFileSync(path, 'utf8'), 'new');
});

test('a file is read as soon as another program frees it, and a file that stays blocked is named', async t => {
  const path = join(emptyFolder('blocked'), '接入任务.json');
  writeFileSync(path, '[1]');
  let refusals = 3;
  blockFile(t, path, () => refusals-- > 0);
  assert.deepEqual(await readJson(path, { limit: 20 }), [1]);
  // Infinity minus one is still Infinity, so the refusals never end. `whenFree` gives up after six
  // pauses, 1,570 ms in all.
  refusals = Number.POSITIVE_INFINITY;
  await assert.rejects(readJson(path, { limit: 20 }), { message: /^“接入任务\.json”正被其他程序占用/ });
});

test('a new name is flushed with its folder, where there is a way to do that', {
  skip: process.platform === 'win32' && 'Windows can flush no folder',
}, async t => {
  const place = emptyFolder('flushed');
  const path = join(place, 'store.json');
  const open = fs.open;
  const flushed: string[] = [];
  t.mock.method(fs, 'open', async (...opened: Parameters<typeof open>) => {
    const file = await open(...opened);
    if (opened[0] === place) {
      // Reading the file here shows that the rename came before the flush: the name already leads
      // to the new content. The error stands for a file system that can't flush folders, and
      // `replaceFile` must succeed all the same.
      t.mock.method(file, 'sync', async () => {
        flushed.push(readFileSync(path, 'utf8'));
        throw Object.assign(new Error('invalid argument'), { code: 'EINVAL' });
      });
    }
    return file;
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  for (const text of ['old', 'new']) await replaceFile(path, text);
  assert.deepEqual(flushed, ['old', 'new']);
});

test('reading JSON tells a missing file from a damaged one and from one that is too large', async () => {
  const place = emptyFolder('json');
  const path = join(place, 'store.json');
  assert.equal(await readJson(path, { limit: 20 }), undefined);
  writeFileSync(path, '\ufeff{"name":"红"}');
  assert.deepEqual(await readJson(path, { limit: 20 }), { name: '红' });
  // The last one is a byte between quotes that isn't UTF-8. A decoder that isn't `fatal` would
  // replace it, and the JSON would pass as valid.
  for (const damaged of ['', '{"name":', '\0\0\0\0', Buffer.from([0x22, 0xff, 0x22])]) {
    writeFileSync(path, damaged);
    await assert.rejects(readJson(path, { limit: 20 }), DamagedFileError);
  }
  // With its quotes, this has 22 bytes, two above the limit. The JSON is valid, so the file must
  // not be called damaged.
  writeFileSync(path, `"${'x'.repeat(20)}"`);
  await assert.rejects(readJson(path, { limit: 20 }), error => !(error instanceof DamagedFileError));
});

test('damaged files set aside at the same moment are all kept', async t => {
  // The clock stands still, so all three files get the same stem,
  // `store.json.damaged-19700101T000000000Z`. Only the `-2` and `-3` from `reserveName` keep them
  // apart.
  t.mock.timers.enable({ apis: ['Date'], now: 0 });
  const place = emptyFolder('aside');
  const path = join(place, 'store.json');
  const kept: string[] = [];
  for (const text of ['first', 'second', 'third']) {
    writeFileSync(path, text);
    kept.push(await keepDamagedFile(path));
  }
  assert.deepEqual(
    kept.map(file => readFileSync(file, 'utf8')),
    ['first', 'second', 'third'],
  );
  assert.match(basename(kept[0] ?? ''), /^store\.json\.damaged-/);
  // The new name is reserved before the rename fails, so it has to be removed again. Otherwise
  // there would be a fourth, empty file.
  await assert.rejects(keepDamagedFile(path), { code: 'ENOENT' });
  assert.equal(readdirSync(place).length, 3);
});

test('a path inside a folder is let through, every way out of it is refused', () => {
  const place = emptyFolder('guard');
  const job = join(place, 'job');
  mkdirSync(join(job, 'inputs'), { recursive: true });
  writeFileSync(join(job, 'a.png'), '');

  // These look like refused paths but aren't: `..` is resolved before the check, `..name` is an
  // ordinary name, and `console` only begins like the device `con`.
  const allowed: [segments: string[], path: string][] = [
    [['a.png'], 'a.png'],
    [['inputs', '图 1.png'], 'inputs/图 1.png'],
    [['inputs/../a.png'], 'a.png'],
    [['new/folder/..name'], 'new/folder/..name'],
    [['console.log'], 'console.log'],
  ];
  for (const [segments, path] of allowed) assert.equal(insideFolder(job, ...segments), join(job, path));

  // The first two lead to the folder itself, which doesn't count as inside. An absolute path is
  // refused even when it points into the folder.
  const refused: [path: string, message: RegExp][] = [
    ['', /越界/],
    ['.', /越界/],
    ['..', /越界/],
    ['inputs/../../job2/a.png', /越界/],
    [join(job, 'a.png'), /相对路径/],
    ...['NUL', 'inputs/com1.png', 'a.png:stream', 'a.png.', 'inputs /a.png', 'a\0.png'].map(
      (name): [string, RegExp] => [name, /不允许的名称/],
    ),
  ];
  for (const [path, message] of refused) assert.throws(() => insideFolder(job, path), { message }, path);
});

test('only what truly lies below a folder counts as below it', async () => {
  const place = emptyFolder('below');
  const root = join(place, 'root');
  mkdirSync(root);
  // Its path begins with the whole path of `root`, so a plain comparison of the beginnings would
  // take it for a part of `root`.
  mkdirSync(join(place, 'root2'));
  for (const file of ['root/in.png', 'root2/out.png']) writeFileSync(join(place, file), '');
  const cases: [path: string, below: boolean][] = [
    ['root/in.png', true],
    ['root', false],
    ['root2/out.png', false],
    ['root/missing.png', false],
  ];
  for (const [path, below] of cases) assert.equal(await isBelow(root, join(place, path)), below, path);
});

test('no link leads out of a folder', { skip: noLinks }, async () => {
  const place = emptyFolder('links');
  const job = join(place, 'job');
  mkdirSync(job);
  for (const file of ['out.png', 'job/a.png']) writeFileSync(join(place, file), '');
  // This link leads to the parent of `job`, so `out/job/a.png` is a detour back to `job/a.png`.
  // `insideFolder` refuses it for the link on the way, while `isBelow` follows the links and
  // accepts it.
  symlinkSync(place, join(job, 'out'));
  symlinkSync(join(place, 'out.png'), join(job, 'link.png'));
  for (const path of ['out/job/a.png', 'out/missing'])
    assert.throws(() => insideFolder(job, path), { message: /目录不能为链接/ }, path);
  assert.throws(() => insideFolder(job, 'link.png'), { message: /文件不能为链接/ });
  assert.equal(await isBelow(job, join(job, 'link.png')), false);
  assert.equal(await isBelow(job, join(job, 'out/job/a.png')), true);
});
