/*
 * Checks how page data becomes a reference and how long a previewed reference can be fetched. The
 * read function is a stub that returns fixed goods, so no page is opened. The cases vary one
 * complete product, and whatever they leave out or spoil has to appear in the coverage, while the
 * raw price stays as written. The last test goes through preview and get with tokens, where order
 * counts because newer previews push out older ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ReviewEvidence } from '../contract/products/buyer-complaints.ts';
import type { Goods, GoodsSku } from '../contract/products/marketplace-product.ts';
import { create, reference } from './product-reference.ts';

const LINK = 'https://mobile.yangkeduo.com/goods.html?goods_id=123';

function sku(size: string, fields: GoodsSku = {}): GoodsSku {
  return { skuId: size, groupPrice: '12.8', specs: [{ spec_key: '尺寸', spec_value: size }], ...fields };
}

/**
 * Complete on purpose: two SKUs with different sizes, both priced, and a picture in both
 * galleries. A gap reported in a case therefore comes from the fields that the case overrides.
 */
const GOODS: Goods = {
  goodsID: '123',
  goodsName: '保温杯',
  topGallery: [{ url: 'main.jpg' }],
  detailGallery: [{ url: 'detail.jpg' }],
  skus: [sku('大'), sku('小')],
};

test('a preview says what a page did not tell', async () => {
  // Without SKUs only the combination is missing, not the price too, because no SKU is left that
  // could lack one. The values in the mapped list don't count as prices; '0x10' is there because a
  // plain Number() would turn it into 16.
  const cases: [Partial<Goods>, string[]][] = [
    [{}, []],
    [{ skus: undefined, topGallery: [], detailGallery: [] }, ['SKU组合', '主图', '详情图']],
    [{ skus: [sku('大'), sku('大')] }, ['重复SKU的区别']],
    ...[0, ' ', undefined, null, '面议', '0x10'].map((groupPrice): [Partial<Goods>, string[]] => [
      { skus: [sku('大', { groupPrice }), sku('小')] },
      ['SKU价格'],
    ]),
  ];
  for (const [fields, missing] of cases) {
    const { coverage, issues } = await create(async () => ({ ...GOODS, ...fields })).preview({ url: LINK });
    assert.deepEqual(coverage.missing, missing);
    // With nothing missing the message starts with the general warning, so startsWith has to be
    // false.
    assert.equal(
      issues[0]?.message.startsWith(`读取未完整：${missing.join('、')}。全部内容`),
      missing.length > 0,
    );
  }
});

test('the SKUs of a reference keep their values, their price and the ids that the page gave', () => {
  // Only the first SKU has a usable id: the text 'undefined' and the empty string both end as '',
  // hence one observed id below.
  const skus = [sku('大'), sku('小', { skuId: 'undefined', groupPrice: '¥1,299.00' }), { skuId: '' }];
  const { specifications, coverage } = reference({ ...GOODS, skus }, LINK);
  assert.deepEqual(specifications, [
    {
      source_sku_id: '大',
      values: [{ name: '尺寸', value: '大' }],
      raw_group_price: '12.8',
      reference_price_yuan: 12.8,
      image_url: '',
    },
    {
      source_sku_id: '',
      values: [{ name: '尺寸', value: '小' }],
      raw_group_price: '¥1,299.00',
      reference_price_yuan: 1299,
      image_url: '',
    },
    { source_sku_id: '', values: [], raw_group_price: null, reference_price_yuan: null, image_url: '' },
  ]);
  assert.equal(coverage.sku_ids_observed, 1);
  assert.throws(() => reference({ ...GOODS, goodsName: '' }, LINK), /没有读到商品编号或标题/);
});

test('reviews of another product are left out', () => {
  const reviews = (product_id: string): ReviewEvidence => ({
    product_id,
    status: '已读取当前负面标签可见样本',
    tags: [],
    items: [],
    sample_count: 0,
  });
  const read = (product_id: string) =>
    reference({ ...GOODS, reviewEvidence: reviews(product_id) }, LINK).negative_reviews;
  assert.deepEqual(read('123'), reviews('123'));
  // The placeholder carries the id of the product, 123, not the 124 of the reviews that were
  // dropped.
  assert.deepEqual([read('124').product_id, read('124').status], ['123', '未读取']);
});

test('a plan starts with the reference that the seller saw, while it is one of the last 20', async () => {
  const read: string[] = [];
  const references = create(async url => {
    read.push(url);
    return GOODS;
  });
  const { token } = await references.preview({ url: `保温杯 ${LINK}，快来看` });
  references.get(token).title = '改过的标题';
  assert.equal(references.get(token).title, '保温杯');
  await assert.rejects(references.preview({ url: 'https://evil.example/goods.html?goods_id=1' }), /拼多多/);
  // Only the bare link was read: the words around it were cut off, and the foreign address was
  // refused before reading.
  assert.deepEqual(read, [LINK]);

  // Nineteen more make twenty with the first, which is still there. The next one pushes it out,
  // although it has just been fetched.
  for (let count = 1; count < 20; count += 1) await references.preview({ url: LINK });
  assert.ok(references.get(token));
  await references.preview({ url: LINK });
  assert.throws(() => references.get(token), /重新读取/);
});
