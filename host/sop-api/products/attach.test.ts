/*
 * Checks how files added to a product are stored, read, refused and repaired. Each test opens a
 * product, adds files and then looks at the attachments, the facts or the `inputs` folder.
 * `attachNew` takes names with their contents, while `attach` takes a path, so that a folder or a
 * missing file can be offered too. Attachments are told apart by their bytes, which several tests
 * rely on when they add the same picture under another name.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { noLinks } from '../../../platform/test-system.ts';
import { testTable } from '../../../workbench/sources/test-table.ts';
import { openProduct } from '../test-product.ts';
import { PIXEL } from '../test-service.ts';

const MOST_BYTES = 20 * 1024 * 1024;

// Nine files go in and eight attachments come out, because the copy has the same bytes as the
// first photo. The first facts file gives 3 facts, so the 98 of the larger one would make 101,
// over the limit of 100, and none of them is taken.
test('photos are measured, source tables are recognised, and other records become facts to confirm', async t => {
  const { attachNew, root, id } = await openProduct(t);
  const { preparation } = await attachNew({
    '正面.PNG': PIXEL,
    '正面 - 副本.png': PIXEL,
    '损坏.jpg': 'no picture',
    '来源表.json': `\uFEFF${JSON.stringify(testTable([{}, {}]))}`,
    '事实.json': '{"材质":"玻璃","容量":{"ml":500},"__proto__":"x"}',
    '列表.json': '[1]',
    '过多.json': JSON.stringify(Object.fromEntries(numbers(1, 98).map(name => [name, name]))),
    '网页.json': JSON.stringify({ html: 'x'.repeat(5001) }),
    '说明.txt': '双层玻璃',
  });
  const { attachments = [], facts = [] } = preparation;
  // The middle value is the width for a photo and the number of SKUs for a source table. Errors
  // are cut at the full-width colon, so that only their fixed part is compared.
  assert.deepEqual(
    attachments.map(({ name, dimensions, snapshot, error }) => [
      name,
      dimensions?.width ?? snapshot?.spus[0]?.sku_count,
      error?.split('：')[0],
    ]),
    [
      ['正面.PNG', 1, ''],
      ['损坏.jpg', undefined, '图片无法使用'],
      ['来源表.json', 2, ''],
      ['事实.json', undefined, ''],
      ['列表.json', undefined, 'JSON解析失败'],
      ['过多.json', undefined, 'JSON解析失败'],
      ['网页.json', undefined, 'JSON解析失败'],
      ['说明.txt', undefined, '只能读取图片和JSON文件，这个文件仅作留存'],
    ],
  );
  // A nested value is kept as its JSON text. `__proto__` must arrive as an ordinary field, which
  // an assignment to a plain object would lose.
  assert.deepEqual(
    facts.map(({ field, value, status }) => [field, value, status]),
    [
      ['材质', '玻璃', 'pending'],
      ['容量', '{"ml":500}', 'pending'],
      ['__proto__', 'x', 'pending'],
    ],
  );
  const photo = join(root, 'runtime/sop-api/jobs', id, attachments[0]?.relative ?? '');
  assert.deepEqual(readFileSync(photo), PIXEL);
});

test('facts that were too many can be added again when the seller has made room', async t => {
  const { attachNew, act } = await openProduct(t);
  const files = ['a', 'b'].map(letter => {
    // Two files of 60 facts make 120, so the second one is refused as a whole.
    const facts = numbers(1, 60).map(number => [letter + number, number]);
    return [`${letter}.json`, JSON.stringify(Object.fromEntries(facts))];
  });
  const { preparation: full } = await attachNew(Object.fromEntries(files));
  assert.match(full.attachments?.[1]?.error ?? '', /最多100条商品事实/);
  await act('save', { data: { facts: [] } });
  const { preparation } = await attachNew(Object.fromEntries(files));
  // 60 facts, not 120: the first file was already read and isn't read again, so only the refused
  // one adds its facts.
  assert.deepEqual([preparation.facts?.length, preparation.attachments?.[1]?.error], [60, '']);
});

test('a file that could not be read because of its name is read when it comes with another one', async t => {
  const { attachNew } = await openProduct(t);
  const { preparation } = await attachNew({ '正面.jfif': PIXEL });
  assert.match(preparation.attachments?.[0]?.error ?? '', /仅作留存/);
  // The bytes are the same, so the entry gets the new name and is read, and no second attachment
  // appears.
  const [photo, another] = (await attachNew({ '正面.png': PIXEL })).preparation.attachments ?? [];
  assert.deepEqual(
    [photo?.name, photo?.error, photo?.dimensions?.width, another],
    ['正面.png', '', 1, undefined],
  );
});

test('a lost or changed photo stops every action until the seller adds it again', async t => {
  const { attachNew, act, root, id } = await openProduct(t);
  const { preparation } = await attachNew({ 'a.png': PIXEL });
  const photo = join(root, 'runtime/sop-api/jobs', id, preparation.attachments?.[0]?.relative ?? '');
  // The second round expects “a.png” again: adding the bytes under another name restores the photo
  // but keeps the name of a file that was read.
  for (const damage of [() => rmSync(photo), () => writeFileSync(photo, 'x')]) {
    damage();
    await assert.rejects(act('review'), { message: '原始附件已变化：“a.png”' });
    await attachNew({ '另一个名称.png': PIXEL });
    await act('review');
  }
});

test('a refused file keeps those before it, and leaves nothing behind', async t => {
  const { attachNew, attach, read, root, id } = await openProduct(t);
  const changing = '/proc/sys/kernel/random/uuid';
  const cases: [message: RegExp, refused: () => Promise<unknown>][] = [
    [/超过20MB或不是文件/, () => attachNew({ 'a.txt': 'a', 大图: new Uint8Array(MOST_BYTES + 1), b: 'b' })],
    [/不是文件/, () => attach(root)],
    [/不是文件/, () => attach(join(root, '没有'))],
    [
      /最多30个附件，没有添加：“31/,
      () => attachNew(Object.fromEntries(numbers(2, 31).map(name => [name, name]))),
    ],
  ];
  // A file of Linux that is another one with each read.
  if (existsSync(changing)) cases.unshift([/发生变化/, () => attach(changing)]);
  // One after another, because the later cases count on what the earlier ones left.
  for (const [message, refused] of cases) await assert.rejects(refused(), { message });

  const { preparation } = await read();
  const names = preparation.attachments?.map(({ name }) => name);
  // `a.txt` and the names 2 to 30 make 30 files, and 31 is the one too many. The revision is 2
  // because only two of the calls kept something; `b`, after the file that was too large, was
  // never reached.
  assert.deepEqual([preparation.revision, names], [2, ['a.txt', ...numbers(2, 30)]]);
  assert.equal(readdirSync(join(root, 'runtime/sop-api/jobs', id, 'inputs')).length, 30);
});

/**
 * Both ends are included: `numbers(2, 4)` gives '2', '3' and '4'.
 */
function numbers(from: number, to: number): string[] {
  return Array.from({ length: to - from + 1 }, (_, index) => String(from + index));
}

test('files are added only to the product that the seller sees', async t => {
  const { attach, service, read, id, root } = await openProduct(t);
  const { revision } = await read();
  const photo = join(root, 'a.png');
  writeFileSync(photo, PIXEL);
  await attach(photo);
  // The attachment above has moved the preparation on from revision 0, so this request speaks for
  // a state that is no longer shown.
  const old = { revision, preparation_revision: 0 };
  await assert.rejects(service.attach(id, old, [photo]), { message: '资料版本冲突，请重新打开当前任务' });
});

test('files stay in the folder of their product', { skip: noLinks }, async t => {
  const { attachNew, root, id } = await openProduct(t);
  const inputs = join(root, 'runtime/sop-api/jobs', id, 'inputs');
  renameSync(inputs, join(root, 'elsewhere'));
  symlinkSync(join(root, 'elsewhere'), inputs);
  await assert.rejects(attachNew({ 'a.png': PIXEL }), { message: '目录不能为链接' });
  // The refusal must come before anything is written through the link.
  assert.deepEqual(readdirSync(join(root, 'elsewhere')), []);
});
