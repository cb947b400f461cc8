/*
 * Checks that only a failure's own words raise a doubt, not the names it quotes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { leavesDoubt } from './unclear-failures.ts';

test('a failure leaves a doubt by what it says, whatever the files and products are called', () => {
  // Quotes are removed from the inside out: “网红” goes first, then “超时尚水杯”, and 超时 with it.
  const cases: [failure: string, inDoubt: boolean][] = [
    ['图片“unknown.jpg”已损坏，或不是图片，请换一张', false],
    ['SKU“超时尚红”：缺少对应图片', false],
    ['标题““网红”超时尚水杯”太长', false],
    ['图片“正面.jpg”上传超时，请到“素材”核对', true],
    ['“红色”的结果未知：“蓝色”没有提交', true],
    ['助手服务退出(代码 3)', true],
    ['上次识别的费用未结清，请重新识别', true],
    ['Request timed out', true],
  ];
  for (const [failure, inDoubt] of cases) assert.equal(leavesDoubt(failure), inDoubt, failure);
});
