/*
 * Hands in receipts for claimed orders and checks which ones reach the draft. Each case claims an
 * order, builds a result that would be accepted and changes one thing about it. The title tests
 * cover repeated, foreign and outdated receipts, and the SKU test goes through the pricing rules.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftSku } from '../../../contract/drafts.ts';
import type { PricingRule } from '../../../contract/sku-matrix.ts';
import { openOrders } from '../test-order.ts';

/**
 * The phrase has 15 characters, so twice is 30, cut to 29, and the last one makes 30. That one
 * takes two UTF-16 units, so length would say 31, and the title passes only if characters are
 * counted.
 */
const TITLE = `${'折叠收纳箱家用大容量衣物整理箱'.repeat(2).slice(0, 29)}𠮷`;
const SKUS: DraftSku[] = ['白色', '蓝色'].map((value1, index) => ({
  id: `s${index + 1}`,
  code: `A1-0${index + 1}`,
  value1,
  value2: '大号',
  price: null,
  stock: 5000,
  image: '',
}));
/**
 * The price is sent as the text '37.5', while the draft has to hold the number 37.5.
 */
const OFFERS = SKUS.map(({ image, ...sku }) => ({ ...sku, price: '37.5', stock: 7 }));
const DIRECT: PricingRule = { mode: 'direct', confirmed: true, source: '老板定价' };

test('a title that answers its order gets into the draft once, and then the product has to be confirmed again', async t => {
  const { claim, hand, read, sent, store } = await openOrders(t);
  // Sets a confirmation first, so that the null below shows it was taken back and not merely
  // absent.
  await store({ confirmed: { revision: 0 } });
  const order = await claim('title');
  const result = { title: ` ${TITLE} `, facts_confirmed: true };
  const { form, preparation } = await hand(order, result);
  const { state, outcome } = preparation.requests?.[order.id] ?? {};
  assert.deepEqual(
    [form?.title, state, preparation.confirmed, Boolean(outcome)],
    [TITLE, 'completed', null, true],
  );

  // The same receipt again is accepted but saves nothing. Other evidence under the same receipt id
  // is refused, and so is a new receipt id for an order that is already completed.
  const saved = sent('builder.save');
  await hand(order, result);
  assert.equal(sent('builder.save'), saved);
  await assert.rejects(hand(order, { ...result, evidence: '人工核对。' }), /编号已用于其他内容/);
  await assert.rejects(hand(order, { ...result, receipt_id: 'another' }), /已经完成/);
  assert.deepEqual((await read()).preparation.receipts, preparation.receipts);
});

test('a receipt that answers no order of the product as it is now is refused, and nothing changes', async t => {
  const { claim, hand, read, fill } = await openOrders(t);
  const order = await claim('title');
  const result = { title: TITLE, facts_confirmed: true };
  const before = await read();
  // Every case changes one field of a good result. 'constructor' is a name that plain objects
  // inherit, so a careless lookup would find something there. Without its first character the
  // title has 29, which the message reports.
  const cases: [change: object, message: RegExp][] = [
    [{ request_id: 'constructor' }, /没有这项生产请求/],
    [{ producer: 'another' }, /回执任务、版本或执行方不匹配/],
    [{ input_revision: 1 }, /不匹配/],
    [{ receipt_id: 'a/b' }, /回执编号无效/],
    [{ receipt_id: '..' }, /回执编号无效/],
    [{ receipt_id: 'a'.repeat(121) }, /回执编号无效/],
    [{ evidence: ' ' }, /缺少实际生产与审核依据/],
    [{ title: TITLE.slice(1) }, /现在有29个/],
    [{ facts_confirmed: 'true' }, /已确认的商品事实/],
  ];
  for (const [change, message] of cases) await assert.rejects(hand(order, { ...result, ...change }), message);
  // The whole view is compared, so a refusal may not even leave a trace of the receipt.
  assert.deepEqual(await read(), before);

  // The result is still good, but the product is no longer the one the order was made for.
  await fill({ brand: '另一个品牌' });
  await assert.rejects(hand(order, result), /回执已过期，不能覆盖当前资料/);
});

test('SKUs get only prices that the pricing rule gives', async t => {
  const { claim, hand, fill } = await openOrders(t);
  const cost: PricingRule = {
    mode: 'cost_plus',
    confirmed: true,
    source: '成本表',
    fee: '5.00',
    multiplier: '1.5',
  };
  const costs = { quantity: 2, cost: '10.00', cost_source: '成本表 #3' };
  // The change applies to the first SKU only. With cost_plus the price is (2 × 10.00 + 5.00) × 1.5
  // = 37.5, so 37.49 is refused. The case with id 's2' offers that SKU twice and s1 not at all.
  const cases: [result: number | RegExp, pricing: PricingRule, change?: object][] = [
    [37.5, DIRECT],
    [37.5, cost, costs],
    [/与成本计价规则不一致/, cost, { ...costs, price: 37.49 }],
    [/缺少成本/, cost, { ...costs, cost_source: '' }],
    [/计价规则尚未确认/, { ...DIRECT, confirmed: false }],
    [/售价库存无效/, DIRECT, { price: 0 }],
    [/售价库存无效/, DIRECT, { stock: -1 }],
    [/最多两位小数/, DIRECT, { price: 1.234 }],
    [/与当前SKU不一致/, DIRECT, { value1: '红色' }],
    [/与当前SKU不一致/, DIRECT, { id: 's2', code: 'A1-02', value1: '蓝色' }],
    [/来源选择或映射变化/, { ...DIRECT, mode: 'source_plus' }],
  ];
  for (const [result, pricing, change] of cases) {
    // The draft is filled and the order claimed anew for each case, so no case depends on how the
    // one before it ended.
    await fill({ skus: SKUS }, { pricing });
    const order = await claim('skus');
    const [first, second] = OFFERS;
    // The promise is kept without waiting, because a case expects either a refusal or a result.
    const receipt = hand(order, {
      skus: [
        { ...first, ...change },
        { ...second, ...costs },
      ],
    });
    if (typeof result !== 'number') {
      await assert.rejects(receipt, result);
      continue;
    }
    const { form } = await receipt;
    // Only price and stock are taken over. The cost figures sent along don't appear in the draft's
    // SKUs.
    assert.deepEqual(
      form?.skus,
      SKUS.map(sku => ({ ...sku, price: result, stock: 7 })),
    );
  }
  await fill({ skus: SKUS }, { pricing: DIRECT });
  await assert.rejects(hand(await claim('skus'), { skus: OFFERS.slice(1) }), /SKU数量不匹配/);
});
