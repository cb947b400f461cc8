/*
 * Checks how the data of a marketplace page becomes the form, the pictures and the warnings of a
 * listing. `sku` turns a plain record into the spec pairs of a page, and `contentOf` completes a
 * product, converts it and flattens the result into rows that compare easily. The defaults lead to
 * no warning, so an expected list holds only what the test itself provokes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Goods, GoodsSku } from '../../contract/products/marketplace-product.ts';
import { goodsContent } from './taken-from-page.ts';

const PICTURE = 'https://img.pddpic.com/1.jpg';

function sku(specs: Record<string, string>, more: GoodsSku = {}): GoodsSku {
  const pairs = Object.entries(specs).map(([spec_key, spec_value]) => ({ spec_key, spec_value }));
  return { groupPrice: '19.90', thumbUrl: PICTURE, specs: pairs, ...more };
}

function contentOf(goods: Partial<Goods>) {
  const gallery = [{ url: PICTURE }];
  const known = { goodsID: '1', goodsName: '收纳箱', topGallery: gallery, detailGallery: gallery };
  const { form, pictures, warnings } = goodsContent({ ...known, ...goods });
  const rows = form.skus.map(({ value1, value2, price }) => [value1, value2, price]);
  const stocks = form.skus.map(({ stock }) => stock);
  return { title: form.title, names: [form.spec1, form.spec2], rows, stocks, pictures, warnings };
}

test('a SKU has a price only when its page names exactly one', () => {
  // The thousands separator and "¥" are fine. The last five give null: nothing to pay, words, a
  // range, a third decimal and no entry.
  const prices = ['19.90', 9.9, '¥1,299', 0, '面议', '9.9-12', '1.999', null];
  const { rows, warnings } = contentOf({
    skus: prices.map((groupPrice, index) => sku({ 颜色: `${index}` }, { groupPrice })),
  });
  assert.deepEqual(
    rows.map(([, , price]) => price),
    [19.9, 9.9, 1299, null, null, null, null, null],
  );
  assert.deepEqual(warnings, ['5 个SKU没有读到价格。']);
});

test('whatever specs a product has, its SKUs keep all that tells them apart', () => {
  // The second SKU lists its specs in another order. The names keep the order in which they first
  // appear, and the third spec joins the second with a space: "大 布".
  const box = contentOf({
    skus: [sku({ 颜色: '白', 尺寸: '大', 材质: '布' }), sku({ 尺寸: '小', 颜色: '白', 材质: '布' })],
  });
  assert.deepEqual(box.names, ['颜色', '尺寸']);
  assert.deepEqual(box.rows, [
    ['白', '大 布', 19.9],
    ['白', '小 布', 19.9],
  ]);
  assert.deepEqual(box.warnings, ['“材质”已并入规格“尺寸”。']);

  // "白" and "白 " are equal once trimmed. Both rows stay, and only the repetition is counted.
  const odd = contentOf({
    skus: [...['白', '白 '].map(颜色 => sku({ 颜色 })), sku({ 款式: '带盖' })],
  });
  assert.deepEqual([odd.names, odd.rows.length, odd.rows[2]], [['颜色', '款式'], 3, ['', '带盖', 19.9]]);
  assert.deepEqual(odd.warnings, ['1 个SKU没有读到规格文字。', '1 个SKU的规格与其他SKU相同。']);
  // A SKU without specs keeps its price. Without SKUs, the one row is an empty SKU, so its price
  // is null.
  assert.deepEqual(contentOf({ skus: [sku({})] }).rows, [['', '', 19.9]]);
  assert.deepEqual(contentOf({ skus: [] }).rows, [['', '', null]]);
});

test('texts come without emojis, unless only these tell two SKUs apart', () => {
  const { title, rows } = contentOf({
    goodsName: '🔥【包邮】手持挂烫机 ⚡',
    skus: [sku({ 颜色: '🤍奶油白', 数量: '1️⃣0️⃣ 支❤️装' }), sku({ 颜色: '奶油白+🧤手套', 数量: '👨‍👩‍👧' })],
  });
  assert.equal(title, '【包邮】手持挂烫机');
  // The other values lose their emojis, so the plain list was taken as a whole. The family is left
  // by `withoutEmoji` itself.
  assert.deepEqual(rows, [
    ['奶油白', '10 支装', 19.9],
    ['奶油白+手套', '👨‍👩‍👧', 19.9],
  ]);
  // Both would become "款", one repetition more than before, so the whole list keeps its emojis.
  const hearts = contentOf({ skus: [sku({ 颜色: '❤️款' }), sku({ 颜色: '💙款' })] });
  assert.equal(hearts.rows[1]?.[0], '💙款');
});

test('a SKU that buyers can’t get any more has no stock', () => {
  // A page that doesn't mention the state counts as on sale.
  const states = [1, true, undefined, 0, '0', false];
  const { stocks, warnings } = contentOf({
    skus: states.map((isOnsale, index) => sku({ 颜色: `${index}` }, { isOnsale })),
  });
  assert.deepEqual(stocks, [5000, 5000, 5000, 0, 0, 0]);
  assert.deepEqual(warnings, ['3 个SKU已停售，库存会填为 0。上架前请补库存或移除。']);
});

test('pictures come once each, and only from the marketplace', () => {
  const { pictures, warnings } = contentOf({
    topGallery: [
      '//img.pddpic.com/1.jpg',
      PICTURE,
      'http://img.pddpic.com/2.jpg',
      'https://127.0.0.1/3.jpg',
    ].map(url => ({ url })),
    detailGallery: Array.from({ length: 260 }, (_, index) => ({
      url: `https://img.pddpic.com/d${index}.jpg`,
    })),
    skus: [sku({ 颜色: '白' }), sku({ 颜色: '蓝' }), sku({ 颜色: '红' }, { thumbUrl: '' })],
  });
  // Repeated addresses are dropped within a category only: the same picture is a main image and a
  // SKU image.
  assert.deepEqual(
    pictures.slice(0, 4).map(({ name, url, skus }) => [name, url, skus.length]),
    [
      ['主图1', PICTURE, 0],
      ['主图2', 'https://img.pddpic.com/2.jpg', 0],
      ['SKU图1', PICTURE, 2],
      ['详情图1', 'https://img.pddpic.com/d0.jpg', 0],
    ],
  );
  // 2 main images, 1 SKU image and 260 of the description make 263, so 13 are cut off at the end.
  assert.equal(pictures.length, 250);
  assert.deepEqual(warnings, [
    '1 个SKU没有读到图片。',
    '1 张图片不在拼多多网站上，不会带入。',
    '图片最多 250 张，最后 13 张不会带入。',
  ]);
});
