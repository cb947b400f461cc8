/*
 * Renders the form into a DOM and fills it in as a seller would, above a sidecar that is started
 * for each test. `openForm` connects the two and returns the plan with `begin`, which puts a plan
 * of a given kind and shape on the screen. The tests then type into the inputs they find there,
 * and compare what the plan holds or what its check reports. One React root serves both tests, so
 * each `openForm` replaces what the one before had rendered.
 */
import assert from 'node:assert/strict';
import { after, mock, type TestContext, test } from 'node:test';
import { ConfigProvider, message } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { MarketingPlanForm } from '../../../contract/marketing.ts';
import { startSidecar, testRoot, writeScript } from '../../../sidecar/test-process.ts';
import { typeInto } from '../../kit/test-typing.ts';
import { normalizeMarketingForm, switchMarketingKind } from '../change-form.ts';
import { newMarketingItem } from '../new-item.ts';
import { createOpenPlan } from '../open-plan.ts';
import { OpenPlanContext } from '../open-plan-context.ts';
import { PlanForm } from './index.tsx';

// A toast would go on counting down after its test.
mock.method(message, 'error', () => {});
const root = createRoot(document.getElementById('root') as HTMLElement);
after(() => act(async () => root.unmount()));

/**
 * Looked up anew at each call, because the inputs depend on the kind and shape of the plan.
 */
const fields = () => [...document.querySelectorAll<HTMLInputElement>('.activity-form input:not([readonly])')];

/**
 * The blur is what hands the text to the plan. Each step has its own `act`, so that React has
 * finished with one before the next begins.
 */
async function type(field: HTMLInputElement, text: string): Promise<void> {
  await act(async () => field.focus());
  await typeInto(field, text);
  await act(async () => field.blur());
}

/** What a seller fills in, by the last words of the field's name. */
function answerTo(label: string, kind: MarketingPlanForm['kind']): string {
  // Loose spellings, which the form brings to 20:00 and 08:00.
  if (label === '每天结束时间') return '20点';
  if (label === '每天开始时间') return '8:00';
  const time = /^时间(\d)$/.exec(label)?.[1];
  // 时间2 becomes `2027/2/2 8:00`, so each time lies a day after the one before. A repurchase plan
  // has days without a time.
  if (time) return `2027/2/${time}${kind === 'repurchase' ? '' : ' 8:00'}`;
  return label === '活动名称' ? '元旦活动' : '1';
}

/** The form above the real sidecar, with the products of a store. */
async function openForm(t: TestContext) {
  const folder = testRoot();
  writeScript(folder, { now: '2027-01-02T00:00:00Z' });
  const { invoke } = startSidecar(t, folder);
  Object.assign(window, { listingApp: { invoke } });
  const plan = createOpenPlan(async () => true);
  await act(async () =>
    root.render(
      <ConfigProvider theme={{ token: { motion: false } }}>
        <OpenPlanContext value={plan}>
          <PlanForm chooseProducts={() => {}} chooseSkus={() => {}} />
        </OpenPlanContext>
      </ConfigProvider>,
    ),
  );
  const [store] = await invoke('stores.list');
  assert.ok(store);
  const { items } = await invoke('marketing.catalog', { store_id: store.record_id });

  return {
    plan,
    async begin(kind: MarketingPlanForm['kind'], shape: Partial<MarketingPlanForm>): Promise<void> {
      await act(() => plan.open());
      const empty = plan.state().form as MarketingPlanForm;
      const form = normalizeMarketingForm(switchMarketingKind(empty, kind), shape);
      // The items come last, because `newMarketingItem` makes as many places for discounts and
      // stocks as the finished form has tiers.
      const chosen = items.map(item => newMarketingItem(item, store, form));
      await act(async () => plan.change({ ...form, items: chosen }));
    },
  };
}

test('a plan passes the check when each of its fields is filled in', async t => {
  const { plan, begin } = await openForm(t);
  const cases: [kind: MarketingPlanForm['kind'], shape: Partial<MarketingPlanForm>][] = [
    ['full', {}],
    ['promotion', { promotion_type: 'time', tiers: 3 }],
    ['promotion', { promotion_type: 'time', daily: true }],
    ['promotion', { promotion_type: 'stock', tiers: 2, extra_full: true }],
    ['coupon', { extra_full: true, extra_surprise: true }],
    ['new_customer', { extra_surprise: true }],
    ['repurchase', { per_person: null }],
  ];
  for (const [kind, shape] of cases) {
    await begin(kind, shape);
    // Only empty text fields are filled, so what `begin` has set stays as it is. A combobox is
    // passed over, since text typed there is no answer.
    for (const field of fields())
      if (field.type === 'text' && field.ariaLabel && !field.value && field.role !== 'combobox')
        await type(field, answerTo(field.ariaLabel, kind));
    await act(() => plan.check());
    // Without a check the errors would be undefined, which fails here as well. The message tells
    // which case it was.
    assert.deepEqual(
      [plan.state().check?.errors, plan.state().failure],
      [[], ''],
      JSON.stringify([kind, shape]),
    );
  }
});

test('each SKU has its own discount, and a refused one is not saved as something else', async t => {
  const { plan, begin } = await openForm(t);
  await begin('full', {});
  const discounts = () => plan.state().form?.items[0]?.skus.map(({ values }) => values);
  // The first product has two SKUs, each with a field of this name. The second is taken, to see
  // that the first keeps its null.
  const [, second] = fields().filter(field => field.ariaLabel?.endsWith('梯度1优惠'));
  assert.ok(second);
  const price = () => second.parentElement?.querySelector('output')?.textContent;
  await act(async () => second.focus());
  await typeInto(second, '￥5');
  // The price follows each key, and the plan what was finished.
  assert.deepEqual([price(), discounts()], ['¥30.90', [[null], [null]]]);
  await act(async () => second.blur());
  assert.deepEqual(discounts(), [[null], [5]]);

  // The refused text stays in the field, the plan keeps the 5 from before, and the save reports
  // false.
  await type(second, '1,29');
  assert.equal(await act(() => plan.save()), false);
  assert.deepEqual([second.value, discounts()], ['1,29', [[null], [5]]]);
  // An empty field is a valid answer: it sets the discount back to null, and the plan can be saved
  // without one.
  await type(second, '');
  assert.equal(await act(() => plan.save()), true);
  assert.deepEqual(discounts(), [[null], [null]]);
});
