/*
 * Exercises the reading and filling of materials folders on real files in temporary folders.
 * `folder` gives a test a fresh root with helpers that write a file and read the materials of
 * product A1. Most tests spoil the folder and expect a refusal with a telling message. The last
 * one follows a folder from its claim to its filling.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import { noLinks } from '../../platform/test-system.ts';
import { readMaterials } from './check-materials.ts';
import { claimMaterialsFolder, fillMaterialsFolder } from './materials-folder.ts';

function folder(t: TestContext) {
  // `readMaterials` refuses a folder whose real path differs from the given one. If the system's
  // temporary folder is itself reached through a link, an unresolved root would make every read
  // fail.
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), 'vendara-')));
  t.after(() => rmSync(root, { recursive: true }));
  const materials_directory = join(root, '商品素材', 'A1');
  const put = (path: string): string => {
    const file = join(materials_directory, path);
    mkdirSync(dirname(file), { recursive: true });
    // The path also serves as the content. No real image is needed, because the reader looks only
    // at the name, the kind of entry, the size and the digest.
    writeFileSync(file, path);
    return file;
  };
  const read = () => readMaterials(root, { code: 'A1', materials_directory } as ListingJob);
  return { root, materials_directory, put, read };
}

test('the images of the four folders always have the same order', async t => {
  const { put, read } = folder(t);
  for (const path of ['资质/证.BMP', '主图/10.png', 'SKU/蓝.webp', '主图/2.jpg']) put(path);
  const listed = await read();
  // The names are compared as text, not as numbers, so "10.png" comes before "2.jpg".
  assert.deepEqual(
    listed.map(({ path }) => path),
    ['主图/10.png', '主图/2.jpg', '资质/证.BMP', 'SKU/蓝.webp'],
  );
});

test('a folder with any other file is refused, and the error names the file', async t => {
  const cases: [name: string, spoil: (place: ReturnType<typeof folder>) => void, message: RegExp][] = [
    ['nothing', ({ materials_directory }) => mkdirSync(materials_directory, { recursive: true }), /1至250张/],
    ['a loose file', ({ put }) => put('a.png'), /a\.png/],
    ['a deeper folder', ({ put }) => put('主图/更多/a.png'), /主图\/更多\/a\.png/],
    ['another format', ({ put }) => put('主图/a.gif'), /主图\/a\.gif/],
    ['a large file', ({ put }) => truncateSync(put('主图/a.png'), 20 * 1024 * 1024 + 1), /超过20MB/],
    [
      'too many',
      ({ put }) => Array.from({ length: 251 }, (_, index) => put(`主图/${index}.png`)),
      /1至250张/,
    ],
  ];
  // Each case gets its own root, so a bad file of one can't cause the refusal of the next. The
  // size and the count are each one above the limit: 20 MB plus one byte, and 251 images.
  for (const [name, spoil, message] of cases) {
    const place = folder(t);
    spoil(place);
    await assert.rejects(place.read(), message, name);
  }
});

test('a folder outside the materials folder is refused', async t => {
  const { root } = folder(t);
  // This folder doesn't exist, but its place is checked first, so the error is about the place.
  const job = { materials_directory: join(root, 'elsewhere') } as ListingJob;
  await assert.rejects(readMaterials(root, job), /不在项目的素材目录/);
});

test('a folder that is a link or has one is refused', { skip: noLinks }, async t => {
  const { root, materials_directory, put, read } = folder(t);
  const image = put('主图/a.png');
  // The link has an allowed name and leads to a valid image, so only its being a link can cause
  // the refusal.
  symlinkSync(image, join(dirname(image), 'b.png'));
  await assert.rejects(read(), /不能包含链接：“主图\/b\.png”/);

  rmSync(join(dirname(image), 'b.png'));
  // The moved folder is complete and its old path still works through the link. Only the
  // comparison with the real path notices the difference.
  renameSync(materials_directory, join(root, 'elsewhere'));
  symlinkSync(join(root, 'elsewhere'), materials_directory);
  await assert.rejects(read(), /商品目录不能为目录联接/);
});

test('a listing gets its own folder, and either all of its images or none', async t => {
  const { root, materials_directory, put } = folder(t);
  const older = put('主图/older.png');
  const own = await claimMaterialsFolder(root, 'A1');
  assert.notEqual(own, materials_directory);

  const collect = async (place: string) => writeFileSync(join(place, '主图/new.png'), '');
  await fillMaterialsFolder(own, collect);
  assert.deepEqual(readdirSync(join(own, '主图')), ['new.png']);
  const failing = async (place: string) => {
    await collect(place);
    throw new Error('磁盘空间不足');
  };
  // The image is written before the error is thrown, so this is a failure halfway. The error must
  // reach the caller unchanged.
  await assert.rejects(fillMaterialsFolder(await claimMaterialsFolder(root, 'B1'), failing), /磁盘空间不足/);
  await assert.rejects(fillMaterialsFolder(own, collect), /已有其他文件/);
  assert.deepEqual(readdirSync(join(own, '主图')), ['new.png']);
  // "A1" was taken, so the claim gave "A1-2". The failed filling leaves no further folder beside
  // the claimed ones.
  assert.deepEqual(readdirSync(dirname(own)).toSorted(), ['A1', 'A1-2', 'B1']);
  assert.ok(existsSync(older));
});
