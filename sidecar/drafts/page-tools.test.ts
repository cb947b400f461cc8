/*
 * Runs the tools of a draft's page through sidecar.invoke and compares their answers with
 * hand-worked results: titles and their check, the video text, image suggestions for SKUs and the
 * tidy-up. A test gets its own sidecar and draft from withDraft, so nothing is shared between
 * tests. Within a test the order of calls matters, because a save gives the draft its next
 * revision and later calls have to send that one.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { DraftForm } from '../../contract/listings/drafts.ts';
import { FORM, png, sku, withDraft, writeFiles } from './test-draft.ts';

test('titles have the full length, are different, and name the product', async t => {
  const { sidecar, id, draft } = await withDraft(t);
  // Reassigned after each save in the loop below.
  let { revision } = draft;
  // The draft has no title yet, and the titles are made from the one the seller has saved.
  await assert.rejects(sidecar.invoke('builder.titles', { id, revision }), /请先填写商品标题/);
  const cases = [
    ['免打孔厨房置物架', '免打孔厨房置物架'],
    [' 台灯😀 USB ', '台灯'],
    ['折叠收纳箱'.padEnd(30, '加厚大号家用衣物整理'), '折叠收纳箱'],
    ['折叠收纳箱家用衣物整理'.repeat(20), '折叠收纳箱'],
    ['宿舍床上桌面办公室家用大风力超静音立式落地智能无叶扇遥控定时款', '无叶扇'],
    ['家用加厚大号洗脸洗澡男女通用纯棉吸水新疆长绒毛巾不掉毛加大加厚款', '毛巾'],
    ['纯棉毛巾家用洗脸成人吸水不掉毛加厚全棉男女士情侣款大号擦头发面巾洗澡', '毛巾'],
  ];
  for (const [title = '', product = ''] of cases) {
    ({ revision } = await sidecar.invoke('builder.save', { id, revision, form: { ...FORM, title } }));
    const { titles, recommended } = await sidecar.invoke('builder.titles', { id, revision });
    // With three proposals, the set reaches 4 only if they differ from one another and from the
    // seller's own title.
    assert.equal(new Set([title, ...titles]).size, 4);
    assert.ok(titles.includes(recommended));
    for (const text of titles) {
      // Spreading counts code points, so a character outside the basic plane counts as 1, where
      // text.length would count 2.
      assert.equal([...text].length, 30);
      assert.ok(text.includes(product), text);
      // 擦 may only stand before 头发, as in the last case. Alone it would be a word cut in two. The
      // emoji of the 台灯 case must be gone too.
      assert.doesNotMatch(text, /\p{Emoji_Presentation}|擦(?!头发)/u);
    }
  }
});

test('titles are ordered by the name of the product, are new each time, and pass the check', async t => {
  const { sidecar, id, draft } = await withDraft(t);
  const { revision } = draft;
  // Asking for titles leaves the draft as it is, so one revision serves for all these calls.
  const order = (source_title: string) =>
    sidecar.invoke('builder.sop_titles', { id, revision, source_title }).then(({ titles }) => titles);
  await assert.rejects(order(' '), /请先填写商品名称/);
  const titles: string[] = [];
  // The first name begins with a banned phrase, which must not reach the titles. The second
  // already has 25 of the 30 characters, which leaves little room for variety.
  for (const name of ['全网最低价玻璃保鲜盒', '折叠收纳箱加厚大号家用衣物整理可视透明带盖防尘特大']) {
    for (let run = 0; run < 5; run += 1) titles.push(...(await order(name)));
  }
  // 2 names × 5 runs × 3 titles make 30, so a single repeat between runs would fail here. Half of
  // them belong to the glass box.
  assert.equal(new Set(titles).size, 30);
  assert.equal(titles.filter(title => title.includes('玻璃保鲜盒')).length, 15);

  const check = (title: string) => sidecar.invoke('builder.sop_title_validate', { id, revision, title });
  for (const title of titles) assert.deepEqual(await check(title), { valid: true, title, reasons: [] });
  // 4 characters of the banned phrase and 27 more make 31. Both faults must be reported at once,
  // the length first.
  const faulty = await check(`全网最低${'收'.repeat(27)}`);
  assert.deepEqual(
    [faulty.valid, faulty.reasons],
    [false, ['标题要正好 30 个字，现在有 31 个', '标题不能包含“全网最低”']],
  );
});

test('a video text has three shots with what is known of the product', async t => {
  const { sidecar, id, draft } = await withDraft(t);
  const { id: empty } = await sidecar.invoke('builder.create', {});
  const order = (id: string, revision: number) =>
    sidecar.invoke('builder.ai_video', { id, revision, scene: 'video_ad' });
  // A created draft starts at revision 1, so this is refused for the missing image and not for its
  // revision.
  await assert.rejects(order(empty, 1), /请先添加一张主图/);
  // Without a saved title, the video gets a general one.
  assert.equal((await order(id, draft.revision)).title, '15秒商品短片');
  const { revision } = await sidecar.invoke('builder.save', { id, revision: draft.revision, form: FORM });
  await assert.rejects(order(id, draft.revision), /版本冲突/);
  const { title, script } = await order(id, revision);
  assert.equal(title, FORM.title);
  // Without the s and m flags, a dot stops at a line break and the anchors mean the whole text, so
  // this allows exactly three lines.
  assert.match(script, /^1\. .*免打孔厨房置物架.*\n2\. .*“材质：金属”.*\n3\. .*$/);
});

test('an image is suggested only when no other one has the name of the SKU or of its colour', async t => {
  const { root, sidecar, id } = await withDraft(t);
  const names = ['红色-大号', '大号 蓝色', '蓝色', '绿色', '墨绿色', '黑_L', '1-23', 'blue'];
  const files = Object.fromEntries(names.map(name => [`SKU/${name}.png`, png(name)]));
  // 黑L and 黑_L differ only in a separator and lie in different folders, which makes a tie for the
  // SKU 黑 / L.
  const folder = writeFiles(join(root, '配图'), { ...files, '主图/黑L.png': png('the same name') });
  const { revision, assets } = await sidecar.invoke('builder.import_folder', { id, folder });
  const idOf = (name: string) => assets.find(asset => asset.name === `${name}.png`)?.id ?? '';

  const values = [
    ['红色', '大号'],
    ['蓝色', '大号'],
    ['蓝色', '小号'],
    ['绿色', '小号'],
    ['墨绿色', '小号'],
    ['黑', 'L'],
    ['12', '3'],
    ['1', '23'],
    ['', ''],
  ];
  // The first SKU already has the image “blue”, which must not influence what is suggested for it.
  const skus = values.map(([value1 = '', value2 = ''], index) => {
    return sku(`s${index}`, { value1, value2, image: index === 0 ? idOf('blue') : '' });
  });
  await sidecar.invoke('builder.save', { id, revision, form: { ...FORM, skus } });
  const match = async () => {
    const { rows } = await sidecar.invoke('builder.match_images', { id });
    const nameOf = (image: string) => assets.find(asset => asset.id === image)?.name ?? '';
    return rows.map(row => [nameOf(row.suggested), row.candidates.map(({ name }) => name).join(' ')]);
  };
  // Both values in either order win, as in 大号 蓝色. 蓝色 / 小号 gets nothing, since two files have its
  // colour and none its size. 绿色 beats 墨绿色, which merely contains it. 12 / 3 must not match 1-23,
  // though the digits are the same once joined.
  assert.deepEqual(await match(), [
    ['红色-大号.png', '红色-大号.png 大号 蓝色.png'],
    ['大号 蓝色.png', '大号 蓝色.png 红色-大号.png 蓝色.png'],
    ['', '大号 蓝色.png 蓝色.png'],
    ['绿色.png', '绿色.png 墨绿色.png'],
    ['墨绿色.png', '墨绿色.png'],
    ['', '黑L.png 黑_L.png'],
    ['', ''],
    ['1-23.png', '1-23.png'],
    ['', ''],
  ]);
  // An unused image is no candidate any more, which resolves the tie in row 5.
  await sidecar.invoke('builder.classify', { id, asset_id: idOf('黑L'), category: 'unused' });
  assert.deepEqual((await match())[5], ['黑_L.png', '黑_L.png']);
});

test('a tidy-up changes only what rules can decide, and leaves the rest to the seller', async t => {
  const { root, sidecar, id } = await withDraft(t);
  const folder = writeFiles(join(root, '配图'), { 'SKU/红.png': png('red'), '主图/1.png': png('main') });
  const { revision, assets } = await sidecar.invoke('builder.import_folder', { id, folder });
  // Relies on the import listing the main image before the SKU image.
  const [main = '', red = ''] = assets.map(asset => asset.id);
  // Has one example of each case: a repeated title word, a missing code, an image that a file name
  // can settle and one that it can't, and attribute rows that are blank, repeated, contradictory
  // or without a value.
  const form: DraftForm = {
    ...FORM,
    title: ' 置物架  置物架 厨房厨房',
    skus: [
      sku('红', { code: '', image: '', price: 1 }),
      sku('蓝', { image: main }),
      sku('绿', { image: '' }),
    ],
    attributes: [
      { name: '材质', value: '金属' },
      { name: ' ', value: '' },
      { name: '材质 ', value: '金属' },
      { name: '材质', value: '塑料' },
      { name: '产地', value: '' },
    ],
  };
  const saved = await sidecar.invoke('builder.save', { id, revision, form });
  const preview = await sidecar.invoke('builder.organize', { id, revision: saved.revision });
  // 厨房厨房 stays, because only words between spaces are compared. Of the five attribute rows, the
  // blank one goes and “材质 ” merges with the first after trimming. 金属 and 塑料 contradict each
  // other, so both rows stay and the seller gets a conflict.
  assert.deepEqual(preview, {
    id,
    changes: [
      '标题去掉多余空格和重复词：置物架 厨房厨房',
      '补齐 1 个SKU编码',
      '按文件名为 1 个SKU配上图片',
      '删除 1 行空白属性',
      '合并 1 行重复属性',
    ],
    to_check: ['1 个SKU没有图片，按文件名也无法确定，请手动选择', '属性“产地”没有填写'],
    conflicts: [{ name: '材质', alternatives: ['金属', '塑料'] }],
    attribute_candidates: [],
    patch: {
      title: '置物架 厨房厨房',
      skus: [{ ...form.skus?.[0], code: 'SP-0001-1', image: red }, ...(form.skus ?? []).slice(1)],
      attributes: [
        { name: '材质', value: '金属' },
        { name: '材质', value: '塑料' },
        { name: '产地', value: '' },
      ],
    },
  });
  // The answer is a preview: the stored draft must still equal what was saved.
  assert.deepEqual(await sidecar.invoke('builder.get', { id }), saved);

  // The patch replaces whole fields, so its lists must also contain the rows that did not change.
  const tidy = { ...form, ...preview.patch };
  const tidied = await sidecar.invoke('builder.save', { id, revision: saved.revision, form: tidy });
  const again = await sidecar.invoke('builder.organize', { id, revision: tidied.revision });
  // A second run on the tidied form finds nothing more to change.
  assert.deepEqual([again.changes, again.patch], [[], {}]);
});
