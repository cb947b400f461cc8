/*
 * Compares `factPieces` with a table of facts and their exact pieces, in order. A text is split
 * only where each piece stays true alone, so negations, conditions and exceptions hold their lists
 * together.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { factPieces } from './fact-pieces.ts';

test('no piece of a fact says something else than the fact', () => {
  // For example, 不易变形、褪色 stays whole, because 褪色 alone would claim that the product fades.
  const cases: [value: unknown, pieces: string[]][] = [
    ['防水，轻便、不占地、可折叠', ['防水', '轻便', '不占地', '可折叠']],
    ['挂相框，不适用于墙纸、木板', ['挂相框', '不适用于墙纸、木板']],
    ['不易变形、褪色，柔软', ['不易变形、褪色', '柔软']],
    ['不锈钢、硅胶', ['不锈钢', '硅胶']],
    ['孕妇、儿童禁用', ['孕妇、儿童禁用']],
    ['除墙纸、木板外都能贴', ['除墙纸、木板外都能贴']],
    ['含小麦、花生', ['含小麦、花生']],
    ['防水，但不可浸泡', ['防水，但不可浸泡']],
    ['如需水洗，先拆下内胆', ['如需水洗，先拆下内胆']],
    [
      '承重5公斤（墙纸、木板除外）、主机1台（不含电池）、线1根',
      ['承重5公斤（墙纸、木板除外）', '主机1台（不含电池）', '线1根'],
    ],
    ['Not for wallpaper, wood; easy to cut', ['Not for wallpaper, wood', 'easy to cut']],
    ['3、5米可选，重1,200克', ['3、5米可选', '重1,200克']],
    ['1、擦净墙面 2、剪下5、6厘米 3、贴上', ['擦净墙面', '剪下5、6厘米', '贴上']],
    ['["擦净墙面","贴好后，按压30秒"]', ['擦净墙面', '贴好后，按压30秒']],
    ['[{"防水":"是"}]', []],
    [5, ['5']],
  ];
  for (const [value, pieces] of cases) assert.deepEqual(factPieces(value), pieces);
});
