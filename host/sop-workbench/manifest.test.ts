/*
 * Writes real manifests and images to a temporary folder and reads them with readManifest, or
 * imports them with importChosenManifest into a workbench made of plain objects. manifestFolder
 * supplies a valid manifest, and the cases change parts of it. The workbench keeps the order that
 * an import relies on: prepare first collects the images, then fills the draft, and marks the job
 * as prepared last. Its lists show afterwards what reached the service and the sidecar.
 */
import assert from 'node:assert/strict';
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import type { Draft, DraftForm } from '../../contract/listings/drafts.ts';
import type { ListingJob } from '../../contract/products/listing-jobs.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { noLinks } from '../../platform/test-system.ts';
import type { Filling, Host, Workbench } from '../collaborators.ts';
import { readManifest } from './manifest.ts';
import { importChosenManifest } from './manifest-import.ts';

const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
const SKU = { specification: '奶油白', quantityLabel: '2件装', price: 39.9, stock: 120 };

/** A folder with images. `write` adds a valid manifest with some changes. */
async function manifestFolder(t: { after(end: () => Promise<void>): void }) {
  const folder = await mkdtemp(join(tmpdir(), 'manifest-'));
  t.after(() => rm(folder, { recursive: true }));
  const path = join(folder, 'manifest.json');
  const image = async (kind: string, name: string) => {
    const bytes = Buffer.concat([PNG, Buffer.from(name)]);
    await mkdir(join(folder, kind), { recursive: true });
    await writeFile(join(folder, kind, name), bytes);
    // A digest in upper case has to match too, because locateImage lowers it before readImage
    // compares.
    return { kind, path: join(folder, kind, name), sha256: bytesDigest(bytes).toUpperCase() };
  };
  const main = await image('主图', '正面.png');
  // The changes come last and win. A field set to undefined vanishes from the JSON, which is how a
  // case leaves out the store.
  const write = (changes: Payload = {}) =>
    writeFile(
      path,
      JSON.stringify({
        title: '北欧陶瓷花瓶',
        skuDraft: [SKU],
        assets: [main],
        store: '暖屿家居旗舰店',
        ...changes,
      }),
    );
  return { folder, path, image, main, write };
}

test('a wrong manifest is refused, and the error names the wrong place', async t => {
  const { folder, path, image, main, write } = await manifestFolder(t);
  const detail = await image('详情', 'a.png');
  // The kinds 详情 and 详情图 share one folder, so both images would land there under names that differ
  // only in case.
  const sameName = await image('详情图', 'A.PNG');
  // The accented letter is one code point here, and an e with a combining mark in the next name.
  // refuseSharedNames normalizes both to the same name.
  const composed = await image('SKU', 'caf\u00e9.png');
  const decomposed = await image('SKU', 'cafe\u0301.png');
  // No such file is written. The name is refused in locateImage, before any image is read.
  const device = { ...main, path: join(folder, 'con.png') };
  const large = await image('主图', 'large.png');
  // Grows the file to 20,971,521 bytes, one more than 20 MB. Its digest no longer fits either, but
  // the size is tested first.
  await truncate(large.path, 20 * 1024 * 1024 + 1);
  const text = { ...main, path: join(folder, 'text.png') };
  await writeFile(text.path, 'no picture');
  await mkdir(join(folder, 'folder.png'));

  // The messages also fix the order of the checks. The 101 equal SKUs fail by their number before
  // the duplicates are noticed, and so do the 251 equal images. A second SKU with another price is
  // still a duplicate, as only specification and quantity are compared.
  const cases: [changes: Payload, message: string][] = [
    [{ title: ' ' }, '清单缺少商品标题'],
    [{ skuDraft: [] }, '清单需包含1至100个SKU'],
    [{ skuDraft: Array(101).fill(SKU) }, '清单需包含1至100个SKU'],
    [{ assets: Array(251).fill(main) }, '清单需包含1至250张图片'],
    [{ skuDraft: [SKU, { ...SKU, stock: 1.5 }] }, 'SKU规格、数量、售价或库存不完整：第2个SKU'],
    [{ skuDraft: [{ ...SKU, price: '39.9' }] }, 'SKU规格、数量、售价或库存不完整：第1个SKU'],
    [{ skuDraft: [{ ...SKU, price: 39.905 }] }, 'SKU售价最多两位小数：“奶油白，2件装”'],
    [{ skuDraft: [SKU, { ...SKU, price: 1 }] }, '清单存在规格和数量都相同的SKU：“奶油白，2件装”'],
    [{ assets: [{ ...main, kind: '视频' }] }, `清单图片需使用有效分类及绝对图片路径：“${main.path}”`],
    [
      { assets: [{ ...main, path: '主图/正面.png' }] },
      '清单图片需使用有效分类及绝对图片路径：“主图/正面.png”',
    ],
    [{ assets: [main, { ...main, path: path }] }, `清单图片需使用有效分类及绝对图片路径：“${path}”`],
    [{ assets: [detail, sameName] }, '清单存在同分类同名图片：“详情图/A.PNG”'],
    [{ assets: [composed, decomposed] }, '清单存在同分类同名图片：“SKU/cafe\u0301.png”'],
    [{ assets: [device] }, '图片“con.png”不能导入：文件路径包含不允许的名称'],
    [{ assets: [{ ...main, path: join(folder, 'gone.png') }] }, '图片不存在或无法读取：“gone.png”'],
    [{ assets: [{ ...main, path: join(folder, 'folder.png') }] }, '图片不存在或无法读取：“folder.png”'],
    [{ assets: [large] }, '单张图片超过20MB：“large.png”'],
    [{ assets: [text] }, '“text.png”不是图片，或者已损坏，请换一张'],
    [{ assets: [{ ...main, sha256: detail.sha256 }] }, '图片已变化，请更新准备清单：“正面.png”'],
  ];
  for (const [changes, message] of cases) {
    await write(changes);
    await assert.rejects(readManifest(path), { message });
  }

  await writeFile(path, '[]');
  await assert.rejects(readManifest(path), /不是有效的商品准备清单/);
  await writeFile(path, ' '.repeat(1024 * 1024 + 1));
  await assert.rejects(readManifest(path), /文件“manifest.json”过大/);
});

test('an image that is a link is refused', { skip: noLinks }, async t => {
  const { folder, path, main, write } = await manifestFolder(t);
  // The digest fits the picture behind the link, so the link itself is the reason to refuse.
  const link = { ...main, path: join(folder, 'link.png') };
  await symlink(main.path, link.path);
  await write({ assets: [link] });
  await assert.rejects(readManifest(path), { message: '图片“link.png”不能导入：文件不能为链接' });
});

test('a byte-order mark does not change the request id of a manifest', async t => {
  const { path, write } = await manifestFolder(t);
  await write();
  const { requestId } = await readManifest(path);
  // The id comes from the decoded text and not from the bytes of the file, so the added mark
  // leaves it the same.
  await writeFile(path, `\uFEFF${await readFile(path, 'utf8')}`);
  assert.equal((await readManifest(path)).requestId, requestId);
  assert.match(requestId, /^[\w.-]{1,120}$/);
});

/** A service with one job that is filled once, and a sidecar with the job's draft. */
async function workbench(
  folder: string,
  manifest: string,
  { stores = () => [], meanwhile }: { stores?: () => Payload[]; meanwhile?: () => Promise<void> } = {},
) {
  const materials = join(folder, '商品素材', 'P7');
  const job = { id: 'job', code: 'P7', builder_id: 'draft', materials_directory: materials } as ListingJob;
  const requests = new Set<unknown>();
  const sent: [type: string, payload: { form?: DraftForm }][] = [];
  const draft = { id: 'draft', code: 'P7', revision: 1, form: { brand: '暖屿' } } as Draft;
  const jobs = {
    async prepare(source: string, { collect, fill }: Filling) {
      requests.add(source);
      // A prepared job is returned as it is, without collecting or filling again. The mark is set
      // at the very end, so a failed import leaves the job open for another try.
      if (job.prepared) return job;
      await mkdir(materials, { recursive: true });
      // Runs after readManifest has accepted the images and before they are copied, the gap in
      // which a file can change.
      await meanwhile?.();
      await collect(materials);
      await fill(job, draft);
      job.prepared = true;
      return job;
    },
    async invoke(type: string, payload: Payload) {
      if (type === 'stores.list') return stores();
      sent.push([type, payload]);
      // The draft starts at revision 1, so a save with revision 2 shows that it uses the answer of
      // the folder import.
      return { ...draft, revision: 2 };
    },
  };
  const host = {
    jobs,
    desktop: { chooseFiles: async () => [manifest] },
    resources: folder,
  } as unknown as Host & Workbench;
  return { importIt: () => importChosenManifest(host), materials, requests, sent, job };
}

const store = (record_id: string, name: string) => ({ record_id, fields: { 店铺后台名称: name } });

test('a manifest becomes only one job, also when it is imported again', async t => {
  const { folder, path, image, main, write } = await manifestFolder(t);
  // 100 SKUs are the most that a manifest may have. Their labels differ because equal pairs are
  // refused.
  const skuDraft = Array.from({ length: 100 }, (_, index) => ({ ...SKU, quantityLabel: `${index + 1}件装` }));
  await write({ skuDraft, assets: [main, await image('详情', 'a.png')] });
  const stores = [store('rec1', '小满厨房生活馆'), store('rec2', '暖屿家居旗舰店')];
  const { importIt, materials, requests, sent, job } = await workbench(folder, path, {
    stores: () => stores,
  });

  assert.equal(await importIt(), job);
  assert.equal(await importIt(), job);

  assert.equal(requests.size, 1);
  const copied = ['主图', join('主图', '正面.png'), '详情图', join('详情图', 'a.png')];
  assert.deepEqual((await readdir(materials, { recursive: true })).sort(), copied);
  assert.deepEqual(await readFile(join(materials, '主图/正面.png')), await readFile(main.path));

  const [imported, saved, ...more] = sent;
  assert.deepEqual(imported, ['builder.import_folder', { id: 'draft', folder: materials }]);
  assert.deepEqual(more, []);
  const { form, ...draft } = saved?.[1] ?? {};
  assert.deepEqual([saved?.[0], draft], ['builder.save', { id: 'draft', revision: 2 }]);
  const { skus = [], ...listing } = form ?? {};
  assert.deepEqual(listing, {
    brand: '暖屿',
    title: '北欧陶瓷花瓶',
    spec1: '规格',
    spec2: '数量',
    store_id: 'rec2',
    store_ids: ['rec2'],
  });
  assert.equal(new Set(skus.map(sku => sku.id)).size, 100);
  // Numbers are padded to two digits: index 0 gives 01, index 10 gives 11, and index 99 gives 100
  // uncut.
  assert.deepEqual([skus[0]?.code, skus[10]?.code, skus[99]?.code], ['P7-01', 'P7-11', 'P7-100']);
  const { id: _, ...first } = skus[0] ?? {};
  assert.deepEqual(first, {
    code: 'P7-01',
    value1: '奶油白',
    value2: '1件装',
    price: 39.9,
    stock: 120,
    image: '',
  });
});

test('a listing gets no store unless exactly one has the name in the manifest', async t => {
  const { folder, path, write } = await manifestFolder(t);
  const twice = [store('rec1', '暖屿家居旗舰店'), store('rec2', '暖屿家居旗舰店')];
  // Neither the record nor its manifest has a store name. Two missing names must not count as a
  // match.
  const unnamed = [{ record_id: 'rec1' }];
  const cases: [stores: () => Payload[], manifest: Payload][] = [
    [() => twice, {}],
    [() => unnamed, { store: undefined }],
    [
      () => {
        // fillDraft turns a failed store list into an empty one, so the import still saves the
        // draft.
        throw new Error('请先完成飞书连接设置');
      },
      {},
    ],
  ];
  for (const [stores, changes] of cases) {
    await write(changes);
    const { importIt, sent } = await workbench(folder, path, { stores });
    await importIt();
    const { store_id, store_ids } = sent[1]?.[1].form ?? {};
    assert.deepEqual({ store_id, store_ids }, { store_id: '', store_ids: [] });
  }
});

test('an image that changes during the import is never copied to the draft', async t => {
  const { folder, path, main, write } = await manifestFolder(t);
  await write();
  // Without the name that manifestFolder appends, the file has another digest, so the second
  // readImage, in copyImages, refuses it.
  const { importIt, sent } = await workbench(folder, path, { meanwhile: () => writeFile(main.path, PNG) });
  await assert.rejects(importIt(), { message: '图片已变化，请更新准备清单：“正面.png”' });
  // Filling starts after the images are copied, so the draft received no command.
  assert.deepEqual(sent, []);
});
