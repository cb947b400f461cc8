/*
 * Takes receipts from a claimed order to the saved draft, against a test service. The tests cover
 * a title that is accepted and then repeated, receipts that must leave the product untouched, and
 * prices under two pricing rules. Each test opens its own filled product, and claiming an order
 * confirms that product first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PricingRule } from '../../../../contract/skus/skus-from-tables.ts';
import { OFFERS, openFilledOrders, TITLE } from '../test-order.ts';

test('a title that answers its order gets into the draft once, and then the product has to be confirmed again', async t => {
  const { claim, hand, read, sent, script } = await openFilledOrders(t);
  const order = await claim('title');
  const result = { title: ` ${TITLE} `, facts_confirmed: true };
  // The draft doesn't have the title after its save.
  script({ rules: [{ type: 'builder.get', nth: 2, do: 'merge', result: { form: { title: '' } } }] });
  await assert.rejects(hand(order, result), /与提交的成果不一致/);
  // The same receipt is handed in again. The failed attempt hasn't completed the order or used up
  // the receipt's number.
  script({});
  const { form, preparation } = await hand(order, result);
  const { state, input } = preparation.requests?.[order.id] ?? {};
  assert.deepEqual([form?.title, state, preparation.confirmed], [TITLE, 'completed', null]);
  // Many orders with a copy of the product each would make every read slow.
  assert.deepEqual(input, {});
  assert.ok(!preparation.issues?.some(({ field }) => field === 'title'));

  // Repeating an identical receipt succeeds without another save. The same number with other
  // content is refused, and so is a new number for the completed order.
  const saved = sent('builder.save');
  await hand(order, result);
  assert.equal(sent('builder.save'), saved);
  await assert.rejects(hand(order, { ...result, evidence: '人工核对。' }), /编号已用于其他内容/);
  await assert.rejects(hand(order, { ...result, receipt_id: 'another' }), /已经完成/);
  assert.deepEqual((await read()).preparation.receipts, preparation.receipts);
});

test('a receipt that answers no order of the product as it is now is refused, and nothing changes', async t => {
  const { claim, hand, read, fill, store } = await openFilledOrders(t);
  const order = await claim('title');
  const result = { title: TITLE, facts_confirmed: true };
  const before = await read();
  // Each case spoils one field of a receipt that would otherwise do. "constructor" is a name that
  // plain objects inherit, so it must not be found among the requests. The title is cut by code
  // points, which keeps its last character whole and leaves 29 of 30.
  const cases: [change: object, message: RegExp][] = [
    [{ request_id: 'constructor' }, /没有这项生产请求/],
    [{ producer: 'another' }, /回执任务、版本或执行方不匹配/],
    [{ input_revision: 1 }, /不匹配/],
    [{ receipt_id: 'a/b' }, /回执编号无效/],
    [{ receipt_id: '..' }, /回执编号无效/],
    [{ receipt_id: 'a'.repeat(121) }, /回执编号无效/],
    [{ evidence: ' ' }, /缺少实际生产与审核依据/],
    [{ title: [...TITLE].slice(1).join('') }, /现在有 29 个/],
    [{ facts_confirmed: 'true' }, /已确认的商品事实/],
  ];
  for (const [change, message] of cases) await assert.rejects(hand(order, { ...result, ...change }), message);
  assert.deepEqual(await read(), before);

  // The brand changes after the claim, so the product no longer matches the digest in the order.
  await fill({ brand: '另一个品牌' });
  await assert.rejects(hand(order, result), /回执已过期，不能覆盖当前资料/);
  await fill({ brand: '' });
  // A request marked as stale is refused by requireCurrent whatever its digest is.
  await store({ requests: { [order.id]: { ...order, state: 'stale' } } });
  await assert.rejects(hand(order, result), /回执已过期/);
});

test('SKUs get only prices that the pricing rule gives', async t => {
  const { claim, hand, store } = await openFilledOrders(t);
  const rule = { confirmed: true, source: '成本表' };
  const direct: PricingRule = { ...rule, mode: 'direct' };
  const cost: PricingRule = { ...rule, mode: 'cost_plus', fee: '5.00', multiplier: '1.5' };
  const costs = { quantity: 2, cost: '10.00', cost_source: '成本表 #3' };
  // The first price is one cent below the 37.50 that the rule gives. The last case turns the first
  // row into a copy of the second, so the count is right but one SKU comes twice.
  const refused: [message: RegExp, pricing: PricingRule, change: object][] = [
    [/与成本计价规则不一致/, cost, { ...costs, price: 37.49 }],
    [/缺少成本/, cost, { ...costs, cost_source: '' }],
    [/售价库存无效/, direct, { price: 0 }],
    [/售价库存无效/, direct, { stock: -1 }],
    [/最多两位小数/, direct, { price: 1.234 }],
    [/与当前SKU不一致/, direct, { value1: '红色' }],
    [/与当前SKU不一致/, direct, { ...OFFERS[1] }],
  ];
  const [first, second] = OFFERS;
  for (const [message, pricing, change] of refused) {
    await store({ pricing });
    // The second row stays valid under both rules, so a refusal can only come from the change to
    // the first.
    const skus = [
      { ...first, ...change },
      { ...second, ...costs },
    ];
    await assert.rejects(hand(await claim('skus'), { skus }), message);
  }
  // Both rules end at 37.5: one calculates it from the costs, the other takes it from the row. The
  // refused short receipt leaves the order open for the full one.
  for (const pricing of [cost, direct]) {
    await store({ pricing });
    const order = await claim('skus');
    await assert.rejects(hand(order, { skus: [first] }), /SKU数量不匹配/);
    const { form } = await hand(order, { skus: OFFERS.map(sku => ({ ...sku, ...costs })) });
    assert.deepEqual(
      form?.skus?.map(({ value1, price, stock }) => [value1, price, stock]),
      [
        ['白色', 37.5, 7],
        ['蓝色', 37.5, 7],
      ],
    );
  }
});
