/*
 * Pins down which part of a plan an instruction in the seller's words is taken to mean. The pairs
 * cover wishes, negations, questions and sentences that name several parts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { productInstructionScope } from './rewrite-scope.ts';

test('an instruction changes only the part of a plan that it is about', () => {
  // Near pairs show the borders: 优化SKU文案 gives sku_copy, but 修改SKU价格 gives full. The text serves
  // as the assertion's message, so a failure names its sentence.
  for (const [text, scope] of [
    ['只改标题', 'title'],
    ['把本款标题改短一点', 'title'],
    ['帮我换个标题', 'title'],
    ['本款标题优化一下', 'title'],
    ['把风格改得清新，标题突出密封', 'full'],
    ['本款标题不用改，主图换成白底', 'images'],
    ['怎么改本款标题？', 'full'],
    ['分别优化标题和卖点', 'title'],
    ['重做第三张图', 'images'],
    ['主图换成白底', 'images'],
    ['优化SKU文案', 'sku_copy'],
    ['修改SKU价格', 'full'],
    ['本款SKU价格优化一下', 'full'],
    ['优化SKU文案，SKU价格不变', 'sku_copy'],
    ['商品方案的标题改短一点', 'full'],
    ['不改标题，主图换成白底', 'images'],
    ['把描述和标题都改短一点', 'full'],
    ['标题重新写一个，标题要短', 'title'],
    ['主图重新做一张白底的', 'images'],
    ['根据标题重新写卖点', 'full'],
    ['标题太长了，改短一点', 'title'],
  ])
    assert.equal(productInstructionScope(text ?? ''), scope, text);
});
