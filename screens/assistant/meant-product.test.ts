import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JobView } from '../../contract/listing-jobs.ts';
import { meantProduct } from './meant-product.ts';
import { planScopeOf } from './send-plan-instruction.ts';

const PRODUCTS = ['保鲜盒', '玻璃保鲜盒', '杯刷', '杯刷', 'LED台灯'].map(
  (name, index) => ({ id: `${index}`, preparation: { name } }) as JobView,
);

test('an instruction means the product that it names, or the open one', () => {
  for (const [text, open, meant] of [
    ['把玻璃保鲜盒的标题改短一点', '0', '1'],
    ['把保鲜盒的标题改成玻璃保鲜盒', '3', '0'],
    ['修改本款标题，参考玻璃保鲜盒', '3', '3'],
    ['标题改成玻璃保鲜盒家用', '3', /哪个商品/],
    ['led台灯换个标题', '3', '4'],
    ['修改杯刷的标题', '3', '3'],
    ['修改杯刷的标题', '0', /几个商品都叫/],
    ['把本款标题改短一点', '0', '0'],
    ['优化SKU文案', '0', '0'],
    ['把SKU文案改写得更吸引人', '0', /哪个商品/],
    ['改一下标题', '1', '1'],
    ['重做第三张图', '1', '1'],
    ['修改本款标题', null, /还没有当前商品/],
  ] as const) {
    const find = () => meantProduct(text, PRODUCTS, open).id;
    if (typeof meant === 'string') assert.equal(find(), meant, text);
    else assert.throws(find, meant, text);
  }
  assert.equal(meantProduct('修改本款标题', PRODUCTS.slice(0, 1), null).id, '0');
});

test('the name of a product tells nothing of the part that is meant', () => {
  const named = ['标题贴纸', '加厚高硼硅玻璃保鲜盒三件套'].map(
    name => ({ id: name, preparation: { name } }) as JobView,
  );
  for (const [text, scope] of [
    ['修改标题贴纸的价格', null],
    ['重做标题贴纸的主图', 'images'],
    ['修改加厚高硼硅玻璃保鲜盒三件套的标题', 'title'],
  ] as const)
    assert.equal(planScopeOf(text, named), scope, text);
});

test('paid work begins only with an instruction for one part of a plan', () => {
  const named = [{ id: '1', preparation: { name: '马克杯' } } as JobView];
  for (const [text, scope] of [
    ['能不能把这款的标题改短一点？', 'title'],
    ['亲，本款标题帮忙改一下哈', 'title'],
    ['本款标题改成“什么都能装”', 'title'],
    ['把“马克杯”的标题改短', 'title'],
    ['修改保温杯的标题', 'title'],
    ['请把本款SKU文案改得更清楚', 'sku_copy'],
    ['图片不要重做，标题重写', 'title'],
    ['本款第2张图重做，要白底', 'images'],
    ['帮我新做一个商品方案', 'full'],
    // Questions, reports, complaints and what is put off
    ['本款标题改过吗', null],
    ['SKU文案是什么意思', null],
    ['优化本款SKU文案一次多少钱', null],
    ['修改本款标题收费', null],
    ['本款标题修改记录', null],
    ['本款标题改了，店铺里还是旧的', null],
    ['你把本款标题改坏了', null],
    ['我自己改本款标题', null],
    ['取消修改本款标题', null],
    ['商品方案在哪里看', null],
    // One would be left out.
    ['本款标题改短，顺便把SKU文案也改了', null],
  ] as const)
    assert.equal(planScopeOf(text, named), scope, text);
});
