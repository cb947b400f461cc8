/*
 * Checks the pure functions that rebuild a marketing form when its kind, type or number of tiers
 * changes. Each test starts from testForm with a few fields overridden, so the expected values
 * also rest on the defaults of that helper. The lists of times, stocks and values must always have
 * the length that the new form calls for.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MarketingPlanForm } from '../../contract/marketing.ts';
import { lostWithKind, normalizeMarketingForm, switchMarketingKind } from './change-form.ts';
import { testForm, testItem } from './test-plan.ts';

const [START, END] = ['2027-02-01 08:00', '2027-02-04 23:59'];

test('another kind of activity begins without what belonged to the old one', () => {
  const form = testForm({ tiers: 3, times: [START, END, '', ''], extra_full: true, extra_full_amount: 5 });
  const next = switchMarketingKind(form, 'new_customer');
  assert.deepEqual([next.times, next.tiers, next.items, next.name], [[''], 1, [], '']);
  // Only the switch is turned off; the amount 5 stays in the form.
  assert.deepEqual([next.extra_full, next.extra_full_amount], [false, 5]);
  // The number of times follows the kind: one for new_customer, two for a promotion with one tier.
  assert.deepEqual(switchMarketingKind(next, 'promotion').times, ['', '']);
});

test('the question about another kind names what is lost', () => {
  // Each change empties more of the default form, until nothing is left to lose and the text is
  // empty.
  const cases: [change: Partial<MarketingPlanForm>, lost: string][] = [
    [{}, '名称、时间和 1 个商品'],
    [{ name: '', items: [] }, '时间'],
    [{ name: '', items: [], times: ['', ''] }, ''],
  ];
  for (const [change, lost] of cases) assert.equal(lostWithKind(testForm(change)), lost);
});

test('a change of the type or the tiers keeps in its place what still counts', () => {
  // Three tiers take four times, so going back to one tier cuts off 'a' and 'b'.
  const tiers3: Partial<MarketingPlanForm> = { tiers: 3, times: [START, END, 'a', 'b'] };
  const cases: [
    before: Partial<MarketingPlanForm>,
    patch: Partial<MarketingPlanForm>,
    after: Partial<MarketingPlanForm>,
  ][] = [
    [{ renew: true }, { tiers: 3 }, { times: [START, END, '', ''], renew: false }],
    [{ daily: true }, { tiers: 2 }, { times: [START, END, ''], daily: false }],
    [tiers3, { tiers: 1 }, { times: [START, END] }],
    [{ renew: true }, { daily: true }, { daily: true, renew: false, times: [START, END] }],
    [{ daily: true }, { promotion_type: 'stock' }, { daily: false }],
    [{ renew: true }, { promotion_type: 'stock' }, { renew: true }],
    [{ promotion_type: 'stock', extra_full: true }, { promotion_type: 'time' }, { extra_full: false }],
    [{ template_discount: { mode: 'reduction', values: [5] } }, { tiers: 2 }, { template_discount: null }],
  ];
  for (const [before, patch, after] of cases) {
    const form = normalizeMarketingForm(testForm(before), patch);
    // Laying the expected fields over the result must change nothing, so a case names just the
    // fields it is about.
    assert.deepEqual({ ...form, ...after }, form, JSON.stringify([before, patch]));
  }
});

test('each product has one stock and one discount for each tier', () => {
  const item = testItem({ stocks: [9], values: [3] });
  const three = normalizeMarketingForm(testForm({ items: [item] }), { tiers: 3 });
  const [first] = three.items;
  assert.deepEqual(
    [first?.stocks, first?.values, first?.skus[0]?.values],
    [
      [9, null, null],
      [3, null, null],
      [3, null, null],
    ],
  );
  // Back at one tier, the added nulls are cut off and the product equals the one it began as.
  assert.deepEqual(normalizeMarketingForm(three, { tiers: 1 }).items, [item]);
});
