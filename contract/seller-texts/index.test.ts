/*
 * Holds the table of seller texts against the code that sends the refusals. The first test reads
 * the source folders as one text and looks up every refusal of the table in it, so rewording a
 * refusal in the code without changing the table fails here. The second runs whole messages
 * through `sellerText`, where a refusal stands among other words.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { leavesDoubt } from '../unclear-failures.ts';
import { SELLER_TEXTS, sellerText } from './index.ts';

const ROOT = join(import.meta.dirname, '../..');
const FOLDERS = [
  'contract',
  'platform',
  'readers',
  'sourcing',
  'images',
  'skus',
  'workbench',
  'host',
  'sidecar',
  'screens',
];

test('a fixed refusal is still sent, and leaves the same doubt in the words of a shop', () => {
  // The table's own folder and the tests are left out, or each refusal would be found in its own
  // entry.
  const code = FOLDERS.flatMap(folder =>
    readdirSync(join(ROOT, folder), { recursive: true, encoding: 'utf8' })
      .filter(file => file.endsWith('.ts') && !file.endsWith('.test.ts') && !file.startsWith('seller-texts'))
      .map(file => readFileSync(join(ROOT, folder, file), 'utf8')),
  ).join('\n');
  for (const [shown, ...fixed] of SELLER_TEXTS)
    for (const text of fixed) {
      for (const part of text.split('…')) assert.ok(code.includes(part), `“${part}” is sent by nobody`);
      assert.equal(leavesDoubt(shown), leavesDoubt(text), text);
      // “…” also matches itself, so a text with a gap can be passed as it stands.
      assert.equal(sellerText(text), shown);
    }
});

test('refusals are found among others, with what they name', () => {
  // In the last case the refusal's words stand inside a sentence, with no “：”, “；” or “。” before
  // them, so nothing is replaced.
  const cases: [message: string, shown: string][] = [
    [
      '方案还不能执行：缺少平台必填属性：材质；SKU facts changed since this plan version',
      '方案还不能执行：还没有填写必填属性：材质；SKU的规格、编码、售价、库存或图片有改动，请更新SKU规格方案',
    ],
    [
      '图片计划已过期，请先重新生成受影响图片方案：v2-main-1、v2-main-2',
      '商品资料有改动，图片规划要更新。请到“商品图片”处理',
    ],
    ['第 3 张：图片响应无法解码。其余图片都已保留', '第 3 张：图片服务给的文件打不开。其余图片都已保留'],
    ['请先补齐：没有恢复以前的图片响应无法解码的图片', '请先补齐：没有恢复以前的图片响应无法解码的图片'],
  ];
  for (const [message, shown] of cases) assert.equal(sellerText(message), shown);
});
