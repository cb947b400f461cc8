/*
 * Runs the image commands of a draft against a sidecar, with real files written below the test's
 * root. Each test gets its draft from withDraft, sends orders with invoke, and compares the
 * replies, in places also the stored draft and the files in its image folder. An order that names
 * a revision needs the current one, so the steps within a test build on each other and can't be
 * swapped. After several refusals, draft and files are compared with what was there before.
 */
import assert from 'node:assert/strict';
import { readdirSync, renameSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { test } from 'node:test';
import sharp from 'sharp';
import { bytesDigest } from '../../platform/digest.ts';
import { nativeImage } from '../../platform/images.ts';
import { startSidecar } from '../test-process.ts';
import { FORM, imagesOf, png, withDraft, writeFiles } from './test-draft.ts';

/**
 * Gives a sharp pipeline of one plain colour. Nothing is encoded until the caller picks a format,
 * so the same helper serves for JPEG, PNG and GIF. An alpha below 1 makes the picture see-through.
 */
function picture(width: number, height: number, alpha = 1) {
  return sharp({ create: { width, height, channels: 4, background: { r: 200, g: 80, b: 40, alpha } } });
}

test('images are copied unchanged under new names, and a failed import changes nothing', async t => {
  const { root, sidecar, id } = await withDraft(t);
  const sources = {
    '主图/2.png': png('second'),
    '主图/10.JPG': await picture(8, 8).jpeg().toBuffer(),
    '详情图/2.png': png('detail'),
    '资质/说明.txt': Buffer.from('no image, and nobody takes it for one'),
    '主图/._2.png': Buffer.from('what some systems put beside a file'),
  };
  const folder = writeFiles(join(root, '新素材'), sources);
  const draft = await sidecar.invoke('builder.import_folder', { id, folder });
  // The file ._2.png must be skipped by its name: its extension alone would make isImage say yes.
  assert.deepEqual(
    draft.assets.map(({ name, category }) => `${category}/${name}`),
    ['main/2.png', 'main/10.JPG', 'detail/2.png'],
  );
  // String keys like these keep their order of insertion, so the first three sources are the three
  // images, already in the expected order: 2 before 10, main before detail.
  const images = Object.values(sources).slice(0, 3);
  assert.deepEqual(imagesOf(root, draft), images);
  assert.deepEqual(
    draft.assets.map(({ sha256 }) => sha256),
    images.map(bytesDigest),
  );

  const kept = join(root, 'runtime/task-builder', id);
  // Listed before the orders that fail, so that the comparisons below show that copyFiles has
  // removed whatever it had already written.
  const files = readdirSync(kept);
  // The extension makes this count as a picture. Only decoding it shows that it is none, when good
  // images may be copied already.
  writeFiles(folder, { '详情图/坏图.png': Buffer.from('<html>') });
  await assert.rejects(sidecar.invoke('builder.import_folder', { id, folder }), {
    message: '“坏图.png”不是图片，或者已损坏，请换一张',
  });
  const { revision } = draft;
  const paths = [join(folder, '主图'), join(folder, '详情图')];
  await assert.rejects(sidecar.invoke('builder.add_images', { id, revision, paths }), /坏图\.png/);
  assert.deepEqual(await sidecar.invoke('builder.get', { id }), draft);
  assert.deepEqual(readdirSync(kept), files);

  // When an import and a save run at the same time, the slower one is refused.
  const importing = sidecar.invoke('builder.import_folder', { id, folder: join(folder, '主图') });
  // Both start from the same revision. The save is done while the import still copies files, so
  // findRevision refuses the import inside records.change, and its copies are removed again.
  const saving = sidecar.invoke('builder.save', { id, revision, form: FORM });
  await assert.rejects(importing, { message: '资料版本冲突，请重新打开当前任务' });
  assert.deepEqual(await sidecar.invoke('builder.get', { id }), await saving);
  assert.deepEqual(readdirSync(kept), files);
});

test('a folder that is imported again keeps the images of the SKUs', async t => {
  const { root, sidecar, id, draft } = await withDraft(t);
  const folder = writeFiles(join(root, '素材'), { '主图/0.png': png('new') });
  const { assets } = await sidecar.invoke('builder.import_folder', { id, folder });
  const ids = (images: typeof assets) => images.map(({ id, name }) => `${name} ${id}`);
  // 0.png comes before the earlier images, so slice(1) leaves just those. An import makes a new
  // asset for each copy, and one with the same name and sha256 takes over the former id. With a
  // new id, the SKUs would refer to an image that is gone.
  assert.deepEqual(ids(assets).slice(1), ids(draft.assets));
});

test('single images are added, replaced, sorted and shown', async t => {
  const { root, sidecar, id, draft } = await withDraft(t);
  const folder = writeFiles(join(root, '更多'), { 'a.png': png('a'), 'b.png': png('b') });
  const saved = await sidecar.invoke('builder.save', { id, revision: draft.revision, form: FORM });
  const added = await sidecar.invoke('builder.add_images', { id, revision: saved.revision, paths: [folder] });
  const [first = '', skuImage = '', a = '', b = ''] = added.assets.map(asset => asset.id);

  const order = { id, revision: added.revision };
  // Three ids, as many as in the valid order below, but one is there twice and the first image is
  // left out. Counting them would not be enough.
  await assert.rejects(sidecar.invoke('builder.reorder_images', { ...order, order: [a, a, b] }));
  const sorted = await sidecar.invoke('builder.reorder_images', { ...order, order: [b, first, a] });
  // The SKU image isn't named in the order and keeps its place at index 1. The three named ids
  // fill the places 0, 2 and 3 in turn.
  assert.deepEqual(
    sorted.assets.map(asset => asset.id),
    [b, skuImage, first, a],
  );

  // This order takes no revision but returns a new one, which the replacement below needs.
  const { revision } = await sidecar.invoke('builder.classify', { id, asset_id: a, category: 'sku' });
  const paths = [join(folder, 'b.png')];
  const replaced = await sidecar.invoke('builder.add_images', {
    id,
    revision,
    paths,
    replace_id: a,
    sku_id: '蓝',
  });
  // The replaced image keeps its id, place and category; only its name and content are new. Both a
  // and b are now called b.png, so names can't tell images apart.
  assert.deepEqual(
    replaced.assets.map(asset => [asset.id, asset.name, asset.category]),
    [
      [b, 'b.png', 'main'],
      [skuImage, '1.png', 'sku'],
      [first, '1.png', 'main'],
      [a, 'b.png', 'sku'],
    ],
  );
  assert.deepEqual(
    replaced.form.skus?.map(({ image }) => image),
    ['img0002', a],
  );
  assert.equal(
    await sidecar.invoke('builder.preview', { id, asset_id: a }),
    `data:image/png;base64,${png('b').toString('base64')}`,
  );
});

test('without its image library, the program says so and blames no image', async t => {
  const { root, id } = await withDraft(t);
  // The hook sends the import of sharp to a file that doesn't exist. It works only in the process
  // started with these options, so the test itself can still use sharp.
  const withoutLibrary = `import { registerHooks } from 'node:module';
    registerHooks({ resolve: (name, context, next) => next(name === 'sharp' ? './gone.js' : name, context) });`;
  // Spaces separate the options in NODE_OPTIONS, so the script has to be encoded to stay in one
  // piece.
  const options = `--import=data:text/javascript,${encodeURIComponent(withoutLibrary)}`;
  const sidecar = startSidecar(t, root, { NODE_OPTIONS: options });
  const folder = join(root, '素材');
  await assert.rejects(sidecar.invoke('builder.import_folder', { id, folder }), /图片组件无法加载/);
});

test('images that lie in one folder are sorted by their names, as long as there is a main image', async t => {
  const { root, sidecar, id } = await withDraft(t);
  const sorted = async (...names: string[]) => {
    const folder = writeFiles(
      join(root, names.join('')),
      Object.fromEntries(names.map(name => [name, png(name)])),
    );
    const { assets } = await sidecar.invoke('builder.import_folder', { id, folder, usable_only: true });
    return assets.map(({ category, name }) => `${category} ${name}`);
  };
  assert.deepEqual(await sorted('1.jpg', '本白.jpg', '细节 (1).jpg', '质检报告.jpg'), [
    'main 1.jpg',
    'main 本白.jpg',
    'detail 细节 (1).jpg',
    'qualification 质检报告.jpg',
  ]);
  // 主图.jpg comes first because its name marks it as the main image, although Chinese names
  // otherwise come last, as 白色.jpg does. IMG_9 comes before IMG_10 because digits are compared as
  // numbers.
  assert.deepEqual(await sorted('白色.jpg', '主图.jpg', 'IMG_10.jpg', 'IMG_9.jpg'), [
    'main 主图.jpg',
    'main IMG_9.jpg',
    'main IMG_10.jpg',
    'main 白色.jpg',
  ]);
  // In the first case, such a name makes a detail image. Here that would leave no main image, so
  // it becomes one.
  assert.deepEqual(await sorted('细节.jpg'), ['main 细节.jpg']);
});

test('a folder as sellers have it gives all usable images, and names each other file with the remedy', async t => {
  const { root, sidecar, id } = await withDraft(t);
  const photo = await picture(300, 300).jpeg().toBuffer();
  // Only the start of such a file, without any pixels. The size, ftyp and heic take 4 bytes each,
  // just the 12 that isImage reads.
  const heic = Buffer.from('\0\0\0\x18ftypheic\0\0\0\0mif1heic', 'latin1');
  // The halved photos still begin like a JPEG, so they count as damaged pictures and not as other
  // files; 23 has only its first bytes to show it. The last one is a whole photo with 20 MB of
  // zeros behind it, which puts it just over the limit.
  const unusable = {
    '20.HEIC': heic,
    '21.heic': heic,
    '22.jpg': photo.subarray(0, photo.length / 2),
    '23.jpg.crdownload': photo.subarray(0, photo.length / 2),
    '24.gif': await picture(9, 9).gif().toBuffer(),
    '25.jpg': Buffer.concat([photo, Buffer.alloc(20 * 1024 * 1024)]),
  };
  // The system files hold a real photo, so only their names can keep them out. The video also
  // begins with ftyp, but what follows isn't a picture's.
  const folder = writeFiles(join(root, '收纳箱'), {
    ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`${index}.png`, png(`${index}`)])),
    'a.jfif': photo,
    'b.png_400x400': png('without a usual extension'),
    c: png('without any'),
    ...unusable,
    '说明.txt': Buffer.from('BMI 3 到 5 层可选'),
    '视频/主图.mp4': Buffer.from('\0\0\0\x18ftypisom', 'latin1'),
    ...Object.fromEntries(
      ['Thumbs.db', 'desktop.ini', '~$尺寸.xlsx', '.DS_Store', '__MACOSX/1.png'].map(name => [name, photo]),
    ),
  });
  const left_out = [
    '“20.HEIC”、“21.heic”是 HEIC 图片，请另存为 JPG 后再添加',
    '“22.jpg”、“23.jpg.crdownload”不完整或已损坏，请重新保存后再添加',
    '“24.gif”是 GIF 图片，请另存为 JPG 后再添加',
    '“25.jpg”超过 20 MB，请把图片缩小后再添加',
  ];
  const others = '“说明.txt”、“主图.mp4”不是图片，没有加入';

  const imported = await sidecar.invoke('builder.import_folder', { id, folder, usable_only: true });
  // Files with the same fault share a sentence. The files that are no pictures come last, because
  // importImages puts the notes after the reasons.
  assert.deepEqual(imported.left_out, [...left_out, others]);
  assert.deepEqual(
    imported.assets.map(({ name }) => name),
    [...Array.from({ length: 12 }, (_, index) => `${index}.png`), 'a.jfif', 'b.png_400x400', 'c'],
  );
  // What was left out is only part of the reply. The stored draft doesn't have it, so it is taken
  // off before the comparison.
  const { left_out: _, ...stored } = imported;
  assert.deepEqual(await sidecar.invoke('builder.get', { id }), stored);

  // Without a single usable image, and for orders that need each one, nothing changes.
  const kept = join(root, 'runtime/task-builder', id);
  const files = readdirSync(kept);
  const message = left_out.join('；');
  // Without usable_only, one bad file refuses all. The message has only the reasons: the note
  // about other files goes with a successful import.
  await assert.rejects(sidecar.invoke('builder.import_folder', { id, folder }), { message });
  const { revision, assets } = imported;
  const paths = Object.keys(unusable).map(name => join(folder, name));
  const adding = { id, revision, paths, usable_only: true };
  await assert.rejects(sidecar.invoke('builder.add_images', adding), { message });
  // A replacement needs its one picture, so usable_only doesn't help here either.
  const replacing = { ...adding, paths: paths.slice(0, 1), replace_id: assets[0]?.id };
  await assert.rejects(sidecar.invoke('builder.add_images', replacing), /“20.HEIC”是 HEIC 图片/);
  assert.deepEqual(await sidecar.invoke('builder.get', { id }), stored);
  assert.deepEqual(readdirSync(kept), files);

  // The seller follows the advice, and adds the same folder again.
  writeFiles(folder, { '20.jpg': png('20') });
  // The revision from before still holds, since the refused orders changed nothing. Images with a
  // known name and sha256 are skipped, which leaves the new file alone.
  const again = await sidecar.invoke('builder.add_images', { ...adding, paths: [folder] });
  assert.deepEqual(
    again.assets.slice(assets.length).map(({ name }) => name),
    ['20.jpg'],
  );
  await assert.rejects(
    sidecar.invoke('builder.add_images', {
      ...adding,
      revision: again.revision,
      paths: [join(folder, '20.jpg')],
    }),
    { message: '这些图片都已经添加过了' },
  );

  // One file named 251 times will do, because importImages counts the paths before it reads any of
  // them.
  const tooMany = Array.from({ length: 251 }, () => join(folder, '1.png'));
  await assert.rejects(
    sidecar.invoke('builder.add_images', { ...adding, revision: again.revision, paths: tooMany }),
    {
      message: '一次最多添加 250 张图片，现在有 251 张。请只留下要用的，再选择一次',
    },
  );
  const empty = writeFiles(join(root, '空'), { '说明.txt': Buffer.from('') });
  await assert.rejects(sidecar.invoke('builder.import_folder', { id, folder: empty }), /没有图片/);
});

test('every image of a product folder is taken or listed, however its folders are arranged', async t => {
  const { root, sidecar, id } = await withDraft(t);
  // Each case has the files below 箱子, the images taken, and the folders that wait. In the second
  // one, 主图 has an image, so the loose 1.png waits under 箱子 itself, and 主图/白底 waits, too. In the
  // third, 主图 holds only a text, so 1.png becomes the main image.
  const cases: [files: string[], taken: string[], waiting: string[]][] = [
    [['1.png', '详情图/2.png'], ['main/1.png', 'detail/2.png'], []],
    [['1.png', '主图/2.png', '主图/白底/3.png'], ['main/2.png'], ['main 箱子', 'main 箱子/主图/白底']],
    [['1.png', '主图/说明.txt', 'SKU/红/3.png'], ['main/1.png', 'sku/3.png'], []],
    [['1.png', '细节 (2)/2.png', '新建文件夹/3.png'], ['main/1.png', 'detail/2.png', 'detail/3.png'], []],
    [['01主图/1.png', '主图片/2.png', '详情/3.png'], ['main/1.png', 'main/2.png', 'detail/3.png'], []],
    [['箱子/主图/1.png', '箱子/细节/2.png'], ['main/1.png'], ['detail 箱子/箱子/细节']],
    [['场景/1.png', '红色/主图/2.png'], ['main/2.png', 'detail/1.png'], []],
    [['产品图/1.png', '宝贝详情/2.png', '其他/3.png'], ['main/1.png', 'detail/2.png', 'detail/3.png'], []],
    [['灯/1.png', '颜色图/2.png'], ['main/1.png', 'sku/2.png'], []],
  ];
  for (const [index, [files, taken, waiting]] of cases.entries()) {
    // The number keeps the cases apart, while the product folder is called 箱子 in each, as the
    // expected paths say.
    const folder = join(root, `${index}`, '箱子');
    writeFiles(
      folder,
      Object.fromEntries(files.map(name => [name, name.endsWith('.png') ? png(name) : Buffer.of()])),
    );
    // All cases use one draft. That works because an import replaces both the images and the list
    // of waiting folders.
    const { assets, folder_batches = [] } = await sidecar.invoke('builder.import_folder', { id, folder });
    assert.deepEqual(
      [
        assets.map(({ category, name }) => `${category}/${name}`),
        folder_batches.map(
          ({ category, folder }) =>
            `${category} ${relative(join(root, `${index}`), folder).replaceAll(sep, '/')}`,
        ),
      ],
      [taken, waiting],
      files.join(),
    );
  }

  const folder = writeFiles(join(root, '全部'), { '杯子/主图/1.png': png('1'), '箱子/主图/1.png': png('2') });
  await assert.rejects(sidecar.invoke('builder.import_folder', { id, folder }), {
    message: '“杯子”、“箱子”里各有一套图片，请只选择其中一个文件夹',
  });
});

test('a preview is small, and keeps the proportions and the transparency', async t => {
  const { root, sidecar, id, draft } = await withDraft(t);
  const folder = writeFiles(join(root, '大图'), {
    '1.png': await picture(600, 1200).png().toBuffer(),
    '2.png': await picture(1200, 300, 0.5).png().toBuffer(),
  });
  const { assets } = await sidecar.invoke('builder.add_images', {
    id,
    revision: draft.revision,
    paths: [folder],
  });
  const previews = [];
  // The first two images came with the draft from withDraft.
  for (const { id: asset_id } of assets.slice(2)) {
    const [head = '', content = ''] = (await sidecar.invoke('builder.preview', { id, asset_id })).split(',');
    previews.push({ head, ...(await nativeImage.size(Buffer.from(content, 'base64'))) });
  }
  // The longer side shrinks to 480 and the other in proportion: 600 × 1200 becomes 240 × 480, and
  // 1200 × 300 becomes 480 × 120. Only the see-through picture stays PNG.
  assert.deepEqual(previews, [
    { head: 'data:image/jpeg;base64', width: 240, height: 480 },
    { head: 'data:image/png;base64', width: 480, height: 120 },
  ]);
});

test('folders with unusual names in a product folder are imported only when the seller wants them', async t => {
  const { root, sidecar, id } = await withDraft(t);
  const folder = writeFiles(join(root, '商品'), {
    '主图/1.png': png('main'),
    '质检证书/a.png': png('certificate'),
    '场景/b.png': png('scene'),
    '场景/c.png': png('scene, too'),
    '文案/说明.txt': Buffer.from('no image'),
  });
  const imported = await sidecar.invoke('builder.import_folder', { id, folder });
  assert.equal(imported.assets.length, 1);
  // 场景 has none of the known words and counts as detail, while 质检 makes the other one
  // qualification. 文案 has no images and isn't listed.
  assert.deepEqual(imported.folder_batches, [
    { folder: join(folder, '场景'), category: 'detail', count: 2 },
    { folder: join(folder, '质检证书'), category: 'qualification', count: 1 },
  ]);

  const { revision } = imported;
  renameSync(join(folder, '场景'), join(folder, '别处'));
  await assert.rejects(sidecar.invoke('builder.folder_batch', { id, revision }), {
    message: '文件夹“场景”已不在原处，请重新选择商品文件夹',
  });
  // The refused order leaves the list and the revision alone, so the same order works once the
  // folder is back.
  assert.deepEqual(await sidecar.invoke('builder.get', { id }), imported);
  renameSync(join(folder, '别处'), join(folder, '场景'));
  const complete = await sidecar.invoke('builder.folder_batch', { id, revision });
  assert.deepEqual(complete.folder_batches, []);
  assert.deepEqual(
    complete.assets.map(({ name, category }) => `${category}/${name}`),
    ['main/1.png', 'detail/b.png', 'detail/c.png', 'qualification/a.png'],
  );

  // Without any usual folder, all folders are imported at once.
  const own = writeFiles(join(root, '自定'), { '白底图/1.png': png('1'), '细节/1.png': png('2') });
  const { assets, folder_batches } = await sidecar.invoke('builder.import_folder', { id, folder: own });
  assert.deepEqual([assets.map(({ category }) => category), folder_batches], [['main', 'detail'], []]);
});
