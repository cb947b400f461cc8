/*
 * Checks which product an instruction means and which part of its plan. The tests are tables of
 * instructions with the expected result, and the instruction is also the assertion's message, so a
 * failure shows its row. The products are bare objects with an id and a name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import { planScopeOf } from './meant-part.ts';
import { meantProduct } from './meant-product.ts';

/**
 * The ids are the places, “0” to “4”. “保鲜盒” is contained in “玻璃保鲜盒”, and “杯刷” stands there twice,
 * as “2” and “3”.
 */
const PRODUCTS = ['保鲜盒', '玻璃保鲜盒', '杯刷', '杯刷', 'LED台灯'].map(
  (name, index) => ({ id: `${index}`, preparation: { name } }) as JobView,
);

test('an instruction means the product that it names, or the open one', () => {
  // Instruction, open product, and the expected id or error. In the first row “玻璃保鲜盒” begins at 1
  // and “保鲜盒” at 3, so the earlier one wins. In the second, the text is cut at “改成”, so the name
  // after it doesn't count.
  for (const [text, open, meant] of [
    ['把玻璃保鲜盒的标题改短一点', '0', '1'],
    ['把保鲜盒的标题改成玻璃保鲜盒', '3', '0'],
    ['修改本款标题，参考玻璃保鲜盒', '3', '3'],
    ['标题改成玻璃保鲜盒家用', '3', /哪个商品/],
    ['标题为：玻璃保鲜盒家用', '3', /哪个商品/],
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
  // The same words fail above with five products and none open. A single product counts as the
  // open one.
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

test('a question about a part of a plan is not an instruction', () => {
  // Null means no instruction. “好吗” is polite and passes, “改过吗” is a question. “新建商品方案，标题：” means
  // a whole new plan, but “刚生成的商品方案标题改为” a title, since “成” is followed by “的”.
  for (const [text, scope] of [
    ['亲，帮我改一下本款标题好吗？', 'title'],
    ['图片不要重做，标题重写', 'title'],
    ['修改本款标题为：多规格收纳盒家用带盖', 'title'],
    ['帮我新做一个商品方案', 'full'],
    ['新建商品方案，标题：陶瓷猫碗，材质：陶瓷', 'full'],
    ['把刚生成的商品方案标题改为：陶瓷猫碗', 'title'],
    ['本款标题改过吗？', null],
    ['本款标题为什么这么长', null],
    ['怎么修改SKU文案', null],
    ['优化本款SKU文案一次多少钱', null],
    ['本款标题不用改', null],
  ] as const)
    assert.equal(planScopeOf(text, PRODUCTS), scope, text);
});
