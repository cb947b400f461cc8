/*
 * Tests how product photos are turned into finished ones for a store, with real image files in a
 * test root. enter makes a listing from generated photos, materials.import processes it, and
 * photosIn reads back what lies in the finished folder. The first test covers sizes, broken files,
 * folder names and limits, the second a process that dies halfway.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import sharp from 'sharp';
import type { MaterialOptions } from '../contract/materials.ts';
import { writeFiles } from './drafts/test-draft.ts';
import { startSidecar, testRoot, writeIn } from './test-process.ts';

/**
 * & and < have a meaning in markup such as SVG, so this text also shows that a watermark with them
 * doesn't stop the processing.
 */
const OPTIONS: MaterialOptions = { width: 300, height: 300, quality: 85, watermark: 'A&B <家居>' };
const STORE = { store_record_id: 'recstore01' };

type Sidecar = ReturnType<typeof startSidecar>;

function photo(width: number, height: number, background = '#e8e4dc'): Promise<Buffer> {
  return sharp({ create: { width, height, channels: 3, background } })
    .png()
    .toBuffer();
}

/** A listing with these images, by their paths in a product folder. */
async function enter(sidecar: Sidecar, root: string, title: string, images: Record<string, Buffer>) {
  const { id } = await sidecar.invoke('builder.create', {});
  const folder = writeFiles(join(root, '素材', id), images);
  const { revision, form, assets } = await sidecar.invoke('builder.import_folder', { id, folder });
  await sidecar.invoke('builder.save', { id, revision, form: { ...form, title } });
  // These are the copies the sidecar keeps, not the files in the source folder, so a test can
  // damage or compare them.
  return assets.map(({ file }) => join(root, 'runtime/task-builder', id, file));
}

/** What lies in a folder, with the sizes of its photos. */
async function photosIn(folder: string): Promise<Record<string, string>> {
  const names = readdirSync(folder).toSorted();
  const sizes = names.map(async name => {
    // The format is read from the content and not from the name, so a PNG saved as .jpg still
    // shows up as png.
    const { format, width, height } = await sharp(join(folder, name)).metadata();
    return [name, `${format} ${width}x${height}`];
  });
  return Object.fromEntries(await Promise.all(sizes));
}

test('the photos of each product come out in the wanted size, and a broken one stops only its own product', async t => {
  const root = testRoot();
  writeIn(root, 'runtime/sidecar-fixtures/stores.json', [
    { record_id: 'recstore01', fields: { 店铺编号: 'ST01' } },
    // No folder can have this name.
    { record_id: 'recstore02', fields: { 店铺编号: 'A/1' } },
    { record_id: 'recstore03', fields: { 店铺编号: 'B1' } },
    { record_id: 'recstore04', fields: { 店铺编号: 'b1' } },
  ]);
  const sidecar = startSidecar(t, root);
  // Takes the code SP-0001 for an empty listing, which must not appear in the list below.
  await sidecar.invoke('builder.create', {});
  const [original = ''] = await enter(sidecar, root, '玻璃保鲜盒', {
    '主图/1.png': await photo(900, 600),
    '主图/2.png': await photo(200, 100),
    '详情图/1.png': await photo(300, 1200),
    'SKU/1.png': await photo(300, 300),
    '资质/1.png': await photo(600, 600),
  });
  await enter(sidecar, root, '玻璃保鲜盒', { '主图/1.png': await photo(400, 400) });
  const broken = await enter(sidecar, root, '', {
    '详情图/1.png': await photo(400, 400, '#123456'),
    '详情图/2.png': await photo(400, 400),
  });
  const { items } = await sidecar.invoke('materials.list');
  // After code and name come the number of photos of each kind, their sum and the stores that have
  // them finished. For SP-0002 that is 2 + 1 + 1 + 1 = 5.
  assert.deepEqual(
    items.map(({ product_code, name, ...counts }) => [product_code, name, ...Object.values(counts)]),
    [
      ['SP-0004', '', 0, 2, 0, 0, 2, []],
      ['SP-0003', '玻璃保鲜盒', 1, 0, 0, 0, 1, []],
      ['SP-0002', '玻璃保鲜盒', 2, 1, 1, 1, 5, []],
    ],
  );

  const product_codes = items.map(({ product_code }) => product_code);
  const finished = (code: string) => join(root, 'runtime/materials', `ST01-${code}`);
  const before = readFileSync(original);
  const first = { ...STORE, product_codes, options: { ...OPTIONS, width: 200 } };
  // At a width of 200 no photo counts as small. At 300, further down, the one that is 200 wide
  // does.
  assert.deepEqual(await sidecar.invoke('materials.import', first), {
    count: 3,
    refused: [],
    small_photos: 0,
  });

  // A file that the sidecar didn't make, put among the finished photos. It has to outlast the next
  // run.
  writeFileSync(join(finished('SP-0002'), '我改过的.jpg'), await photo(10, 10));
  // With 100 bytes left, these can't be opened any more. The first run had already finished their
  // product.
  for (const path of broken) writeFileSync(path, (await photo(400, 400)).subarray(0, 100));
  // A second start of the same while the first one still runs does no harm.
  const again = { ...STORE, product_codes, options: OPTIONS };
  const answers = [sidecar.invoke('materials.import', again), sidecar.invoke('materials.import', again)];
  for (const answer of await Promise.all(answers)) {
    const reason = '第 1 张详情图、第 2 张详情图打不开。请到“商品填写”更换，再处理这个商品。';
    const refused = [{ product_code: 'SP-0004', reason }];
    assert.deepEqual(answer, { count: 2, refused, small_photos: 1 });
  }
  // The photo of 900x600 comes out as 300x300. The one of 200x100 isn't enlarged to the wanted
  // size and becomes 200x200, and the detail photo keeps its 300x1200.
  assert.deepEqual(await photosIn(finished('SP-0002')), {
    'SKU图-01.jpg': 'jpeg 300x300',
    '主图-01.jpg': 'jpeg 300x300',
    '主图-02.jpg': 'jpeg 200x200',
    '我改过的.jpg': 'png 10x10',
    '详情图-01.jpg': 'jpeg 300x1200',
    '资质图-01.jpg': 'jpeg 300x300',
  });
  // The broken product still has its photos from the first run, 200 wide, so a refusal doesn't
  // empty the folder.
  assert.deepEqual(await photosIn(finished('SP-0004')), {
    '详情图-01.jpg': 'jpeg 200x200',
    '详情图-02.jpg': 'jpeg 200x200',
  });
  // The processing writes new files and leaves the photo of the listing as it was.
  assert.deepEqual(readFileSync(original), before);
  // None of these can use its store number as a folder name: A/1 contains a separator, and B1 and
  // b1 would be one folder where case doesn't count. Their record ids take its place.
  const others = ['recstore02', 'recstore03', 'recstore04'];
  for (const store_record_id of others)
    await sidecar.invoke('materials.import', { ...again, store_record_id, product_codes: ['SP-0002'] });
  const folders = ['ST01-SP-0002', 'ST01-SP-0003', 'ST01-SP-0004', ...others.map(id => `${id}-SP-0002`)];
  assert.deepEqual(readdirSync(join(root, 'runtime/materials')).toSorted(), folders);
  const { items: finishedItems } = await sidecar.invoke('materials.list');
  assert.deepEqual(
    finishedItems.map(({ finished_stores }) => finished_stores),
    [['recstore01'], ['recstore01'], ['recstore01', ...others]],
  );

  // This code would lead out of the folder of listings. It is refused as a single product, while a
  // width out of range makes the whole command fail.
  const outside = { ...again, product_codes: ['../SP-0002'] };
  assert.equal((await sidecar.invoke('materials.import', outside)).refused.length, 1);
  const huge = { ...again, options: { ...OPTIONS, width: 5000 } };
  await assert.rejects(sidecar.invoke('materials.import', huge), /超出范围/);
});

test('a process that is killed in between leaves the earlier photos', async t => {
  const root = testRoot();
  const first = startSidecar(t, root);
  await enter(first, root, '保鲜盒', {
    '主图/1.png': await photo(400, 400),
    '主图/2.png': await photo(400, 400),
  });
  const request = { ...STORE, product_codes: ['SP-0001'] };
  await first.invoke('materials.import', { ...request, options: OPTIONS });
  await first.end();
  const folder = join(root, 'runtime/materials/ST01-SP-0001');
  const earlier = await photosIn(folder);

  const killed = new URL('../platform/test-killed.ts', import.meta.url);
  // One place is a photo in the folder of new ones, with the product half done, the other is the
  // finished folder itself.
  for (const place of ['new/ST01-SP-0001/主图-02', 'materials/ST01-SP-0001']) {
    const script = `import { killBefore } from '${killed}'; killBefore(['${place}'])`;
    // --import with a data: URL runs the script in the new process before the sidecar's own code,
    // so no extra file is needed.
    const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(script)}`;
    const sidecar = startSidecar(t, root, { NODE_OPTIONS });
    // No answer is awaited, as the process is meant to die first. The width of 200 would show if
    // any new photo had got through.
    void sidecar.invoke('materials.import', { ...request, options: { ...OPTIONS, width: 200 } });
    await sidecar.exited;
    // Another process has to start before the comparison, so that it can put right what the killed
    // one left.
    await startSidecar(t, root).invoke('materials.list');
    assert.deepEqual(await photosIn(folder), earlier, place);
  }
  // Nothing half done may stay behind next to the finished folder.
  assert.deepEqual(
    readdirSync(join(root, 'runtime')).filter(name => name.startsWith('materials')),
    ['materials'],
  );
});
