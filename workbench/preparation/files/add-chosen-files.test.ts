/*
 * Adds files to a product as a seller does and checks the view that comes back. `attachNew` takes
 * names with contents and `attach` takes paths; kept files and facts show up in `preparation`,
 * refused files in `not_added`. Where a test needs a record that adding alone doesn't leave
 * behind, it writes one with `store` and then adds files again. Files are matched by the digest of
 * their bytes, so contents and not names decide whether a file is new, known or restored.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { basename, extname, join } from 'node:path';
import { test } from 'node:test';
import sharp from 'sharp';
import type { PlanMaterial } from '../../../contract/images/plan-draft.ts';
import type { Attachment } from '../../../contract/products/attachments.ts';
import type { ProductionRequest } from '../../../contract/products/orders.ts';
import { PIXEL } from '../../../host/sop-api/test-service.ts';
import { bytesDigest } from '../../../platform/digest.ts';
import { noLinks } from '../../../platform/test-system.ts';
import { testTable } from '../../../skus/tables/test-table.ts';
import { openFilledOrders, openOrders } from '../orders/test-order.ts';
import { openProduct, type ProductView } from '../test-opened-product.ts';
import { testPhoto } from './test-photos.ts';

const MOST_BYTES = 20 * 1024 * 1024;

/** What can't be added, as the seller reads it. */
function refusals({ not_added = [] }: ProductView): string[] {
  return not_added.map(({ name, fault }) => name + fault);
}

/**
 * Compares by position, so refusals have to come in the order of the files. The count is checked
 * first, so that a surplus refusal fails with all texts printed.
 */
function assertEachMatches(texts: string[], patterns: RegExp[]): void {
  assert.equal(texts.length, patterns.length, texts.join('\n'));
  for (const [index, pattern] of patterns.entries()) assert.match(texts[index] ?? '', pattern);
}

test('photos, source tables and facts are added, and whatever can’t be used is named and not kept', async t => {
  const { attachNew, root, id } = await openProduct(t);
  const noise = sharp(randomBytes(300 * 300 * 3), { raw: { width: 300, height: 300, channels: 3 } });
  const photo = await noise.jpeg().toBuffer();
  // The order matters: 事实.json brings 3 facts before 过多.json offers 98, and 101 is over the limit
  // of 100, though 98 alone would fit. 正面 - 副本.png has the bytes of 正面.PNG, so it is neither kept
  // twice nor refused. 微信图片.json holds a JPEG, and its bytes count for more than its name. The
  // text in 网页.json is one unit longer than the 5000 that a fact may have.
  const view = await attachNew({
    '正面.PNG': PIXEL,
    '正面 - 副本.png': PIXEL,
    '下载一半.jpg': photo.subarray(0, photo.length / 2),
    '微信图片.json': photo,
    '来源表.json': `\uFEFF${JSON.stringify(testTable([{}, {}]))}`,
    '事实.json': '{"材质":"玻璃","容量":{"ml":500},"__proto__":"x"}',
    '列表.json': '[1]',
    '过多.json': JSON.stringify(Object.fromEntries(numbers(1, 98).map(name => [name, name]))),
    '网页.json': JSON.stringify({ html: 'x'.repeat(5001) }),
    '说明.txt': '双层玻璃',
    大图: new Uint8Array(MOST_BYTES + 1),
    '侧面.jfif': await noise.png().toBuffer(),
  });
  assertEachMatches(refusals(view), [
    /^下载一半.jpg不完整或已损坏，请重新保存/,
    /^列表.json无法使用：.*请换一个文件/,
    /^过多.json无法使用：.*最多 100 条商品事实/,
    /^网页.json无法使用：“html”的内容过长/,
    /^说明.txt不是图片/,
    /^大图超过 20 MB/,
  ]);
  const { attachments = [], facts = [] } = view.preparation;
  // The copy's extension follows the bytes: the JPEG named .json is kept as .jpg, the PNG named
  // .jfif as .png. The third column is a photo's width or a table's SKU count.
  assert.deepEqual(
    attachments.map(({ name, relative = '', dimensions, snapshot, error }) => [
      name,
      extname(relative),
      dimensions?.width ?? snapshot?.spus[0]?.sku_count,
      error,
    ]),
    [
      ['正面.PNG', '.png', 1, ''],
      ['微信图片.json', '.jpg', 300, ''],
      ['来源表.json', '.json', 2, ''],
      ['事实.json', '.json', undefined, ''],
      ['侧面.jfif', '.png', 300, ''],
    ],
  );
  // A nested value becomes its JSON text. `__proto__` is a field like the others, because
  // JSON.parse makes it an own property.
  assert.deepEqual(
    facts.map(({ field, value, status }) => [field, value, status]),
    [
      ['材质', '玻璃', 'pending'],
      ['容量', '{"ml":500}', 'pending'],
      ['__proto__', 'x', 'pending'],
    ],
  );
  const inputs = join(root, 'runtime/sop-api/jobs', id, 'inputs');
  assert.deepEqual(readFileSync(join(inputs, basename(attachments[0]?.relative ?? ''))), PIXEL);
  assert.equal(readdirSync(inputs).length, attachments.length);
});

test('facts that were too many can be added again when the seller has made room', async t => {
  const { attachNew, act } = await openProduct(t);
  const files = ['a', 'b'].map(letter => {
    const facts = numbers(1, 60).map(number => [letter + number, number]);
    return [`${letter}.json`, JSON.stringify(Object.fromEntries(facts))];
  });
  assertEachMatches(refusals(await attachNew(Object.fromEntries(files))), [/最多 100 条商品事实，请先移除/]);
  await act('save', { data: { facts: [] } });
  const { preparation, not_added } = await attachNew(Object.fromEntries(files));
  // At first 60 + 60 = 120 facts were too many, so only a.json was kept. Now it is known by its
  // digest and its removed facts don't return, which leaves the 60 of b.json.
  assert.deepEqual([preparation.facts?.length, preparation.attachments?.length, not_added], [60, 2, []]);
});

test('a product takes 30 files, and those that an earlier version has kept in vain hold no place', async t => {
  const { attachNew, read, store } = await openOrders(t);
  const notes = (from: number, to: number) =>
    Object.fromEntries(numbers(from, to).map(name => [`${name}.json`, `{"${name}":"1"}`]));
  await attachNew(notes(1, 29));
  const [unread, ...others] = (await read()).preparation.attachments ?? [];
  assert.ok(unread);
  // With an error, 1.json holds no place. Only 28 of the 29 files count, so 30.json and 31.json
  // still fit and 32.json is refused, although the list then has 31 entries.
  await store({ attachments: [{ ...unread, error: '仅作留存' }, ...others] });
  const full = await attachNew(notes(30, 32));
  assertEachMatches(refusals(full), [/^32.json放不下了，一个商品最多 30 个文件/]);
  assert.equal(full.preparation.attachments?.length, 31);
  // 1.json is judged like a new file, because its record holds no place, and there is no room.
  // 2.json is held already and passes without a refusal.
  assertEachMatches(refusals(await attachNew(notes(1, 2))), [/^1.json放不下了/]);
});

test('a photo that an earlier version could not use becomes one when it is added again', async t => {
  const { attachNew, store } = await openOrders(t);
  const [added] = (await attachNew({ 'a.png': PIXEL })).preparation.attachments ?? [];
  const { id = '', sha256 = '' } = added ?? {};
  // The digest is still that of PIXEL, so adding the file finds this record. It keeps its id, gets
  // the extension of its real format and loses its error.
  const kept = { id, sha256, name: 'a.heic', relative: `inputs/${id}.heic`, error: '仅作留存' };
  await store({ attachments: [kept] });
  const { attachments = [] } = (await attachNew({ 'a.heic': PIXEL })).preparation;
  assert.deepEqual(
    attachments.map(({ id, relative, error, dimensions }) => [id, relative, error, dimensions?.width]),
    [[id, `inputs/${id}.png`, '', 1]],
  );
});

test('a lost or changed photo stops only what is made from it, until the seller adds it again', async t => {
  const { attachNew, act, read, save, store, confirm, route, sent, root, id } = await openFilledOrders(t);
  await store({ plan_source: { kind: 'materials', pending: [] } });
  const other = Buffer.from((await testPhoto('other.png')).data, 'base64');
  const { attachments = [] } = (await attachNew({ 'a.png': PIXEL, 'b.png': other })).preparation;
  const [photo = '', unused = ''] = attachments.map(({ relative = '' }) =>
    join(root, 'runtime/sop-api/jobs', id, relative),
  );
  const roles = ['product_primary', 'unused'];
  const images = attachments.map((file, index) => {
    return { attachment_id: file.id, role: roles[index], sku_ids: [] };
  });
  await act('source_images_reclassify', { images });
  rmSync(unused);

  const lost = { message: /^原始附件已变化：“a.png”。.*“添加照片”重新添加/ };
  const order = () => act<ProductionRequest>('request', { module: 'images' });
  // A deleted copy and an overwritten one are treated alike. Saving and confirming still work and
  // the workbench shows empty images, while the order and the plan are refused.
  for (const damage of [() => rmSync(photo), () => writeFileSync(photo, 'x')]) {
    damage();
    const { preparation } = await save({ description: photo });
    const shown = (await act<{ materials: PlanMaterial[] }>('image_workbench', { operation: 'get' }))
      .materials;
    assert.deepEqual(
      shown.map(({ data_url }) => data_url),
      ['', ''],
    );
    await confirm();
    await assert.rejects(order(), lost);
    await assert.rejects(act('plan_generate', { content: '生成', scope: 'full' }), lost);
    const restored = await attachNew({ '另一个名称.png': PIXEL });
    // The bytes are recognised under another name and only the copy is written back. That isn't a
    // change to the product, so its revision stays.
    assert.equal(restored.preparation.revision, preparation.revision);
    assert.deepEqual(readFileSync(photo), PIXEL);
  }

  // An earlier version has added a photo that wasn't whole.
  async function replace(bytes: Buffer): Promise<void> {
    // The stored digest is made to fit the new bytes. Otherwise the photo would be refused as
    // changed, and its damage would never be reached.
    writeFileSync(photo, bytes);
    const [first, ...others] = (await read()).preparation.attachments ?? [];
    await store({ attachments: [{ ...(first as Attachment), sha256: bytesDigest(bytes) }, ...others] });
    await confirm();
  }
  await replace(other.subarray(0, other.length / 2));
  const damaged = { message: /^“a.png”不完整或已损坏/ };
  await assert.rejects(order(), damaged);
  await assert.rejects(act('plan_generate', { content: '生成', scope: 'full' }), damaged);
  await assert.rejects(act('oneclick_intake_recognize'), damaged);
  assert.deepEqual([sent('builder.sop_plan'), sent('builder.product_intake_recognize')], [0, 0]);

  await replace(PIXEL);

  const { id: request_id } = await order();
  const claim = () =>
    route('POST', `preparation-jobs/${id}/claim`, { request_id, producer: 'test-producer' });
  // The order was placed while the photo was there, so the claim has to check it again. Once the
  // file is back, the same `request_id` can be claimed.
  rmSync(photo);
  await assert.rejects(claim(), lost);
  await attachNew({ 'a.png': PIXEL });
  await claim();
  // What was begun may be paid for.
  rmSync(photo);
  await claim();
});

test('a file that can’t be read keeps no other one out', async t => {
  const { attach, root } = await openProduct(t);
  writeFileSync(join(root, 'a.png'), PIXEL);
  // The first path is a folder and the second doesn't exist. Both become refusals instead of
  // ending the loop, so the photo after them is still added.
  const view = await attach(root, join(root, '没有'), join(root, 'a.png'));
  assertEachMatches(refusals(view), [/无法读取，请确认文件仍在原处/, /^没有无法读取/]);
  assert.equal(view.preparation.attachments?.length, 1);
});

function numbers(from: number, to: number): string[] {
  return Array.from({ length: to - from + 1 }, (_, index) => String(from + index));
}

test('files are added only to the product that the seller sees', async t => {
  const { attach, service, read, id, root } = await openProduct(t);
  const { revision } = await read();
  const photo = join(root, 'a.png');
  writeFileSync(photo, PIXEL);
  await attach(photo);
  // Stands for a page that was opened before the photo was added. `attachFiles` compares versions
  // before it reads a file, so a readable path doesn't help.
  const old = { revision, preparation_revision: 0 };
  await assert.rejects(service.attach(id, old, [photo]), { message: '资料版本冲突，请重新打开当前任务' });
});

test('files stay in the folder of their product', { skip: noLinks }, async t => {
  const { attachNew, root, id } = await openProduct(t);
  const inputs = join(root, 'runtime/sop-api/jobs', id, 'inputs');
  // A link takes the place of the real folder. Whatever was written through it would land in
  // `elsewhere`, which therefore has to stay empty.
  renameSync(inputs, join(root, 'elsewhere'));
  symlinkSync(join(root, 'elsewhere'), inputs);
  await assert.rejects(attachNew({ 'a.png': PIXEL }), { message: '目录不能为链接' });
  assert.deepEqual(readdirSync(join(root, 'elsewhere')), []);
});
