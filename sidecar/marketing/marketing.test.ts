/*
 * Drives the marketing commands through a started sidecar, from saving a form to the end of its
 * task. A script written into the test root sets the time, the pause between steps and how the
 * executor ends. The helpers save a plan, hand it over and ask for the newest task until it has
 * come far enough. Saving a changed form raises the revision, so later saves and dispatches have
 * to pass the newest one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  DiscountedSku,
  MarketingItem,
  MarketingPlan,
  MarketingPlanForm,
  MarketingTask,
  MarketingTemplate,
} from '../../contract/marketing.ts';
import { startSidecar, testRoot, until, writeScript } from '../test-process.ts';

type Sidecar = ReturnType<typeof startSidecar>;

/**
 * Lies before the activity times of the example plan, so 2027-02-01 08:00 is still to come while
 * 2027-01-01 08:00 counts as past.
 */
const NOW = '2027-01-02T00:00:00Z';

/** A plan for the example products of two stores, each 5 yuan cheaper. */
async function discount(sidecar: Sidecar, change: Partial<MarketingPlanForm> = {}): Promise<MarketingPlan> {
  const items: MarketingItem[] = [];
  for (const store_id of ['recstore01', 'recstore02']) {
    const { items: products } = await sidecar.invoke('marketing.catalog', { store_id });
    for (const { skus, ...product } of products)
      items.push({
        ...product,
        store_id,
        store_name: store_id,
        dimension: 'product',
        stock_mode: 'shared',
        stocks: [null],
        mode: 'reduction',
        values: [5],
        issue_count: null,
        member_traffic: false,
        skus: skus.map(sku => ({ ...sku, mode: 'reduction', values: [5] })),
      });
  }
  // The new plan has revision 1 and an empty form, and the save below makes it revision 2. The
  // empty form supplies what isn't set here, such as a single tier, and change comes last so that
  // it wins.
  const { id, revision, form } = await sidecar.invoke('marketing.create');
  const times = ['2027-02-01 08:00', '2027-02-04 23:59'];
  const changed = {
    ...form,
    kind: 'promotion',
    name: '元旦限时购',
    times,
    items,
    ...change,
  } as MarketingPlanForm;
  return sidecar.invoke('marketing.save', { id, revision, form: changed });
}

const dispatch = (sidecar: Sidecar, { id, revision }: MarketingPlan) =>
  sidecar.invoke('marketing.manage', { action: 'dispatch', id, revision }) as Promise<MarketingTask>;

function taskWhen(sidecar: Sidecar, isReached: (task: MarketingTask) => boolean): Promise<MarketingTask> {
  return until(async () => {
    const tasks = await sidecar.invoke('marketing.manage', { action: 'task_list' });
    // The list is newest first. Cutting it to one task before the search keeps an older task that
    // happens to match from being taken for the new one.
    return (tasks as MarketingTask[]).slice(0, 1).find(isReached);
  });
}

/**
 * Useful only after a dispatch with an executor, because a task that waits as 待执行 counts as ended
 * here, too.
 */
const ended = (sidecar: Sidecar) => taskWhen(sidecar, ({ status }) => status !== '执行中');

test('a plan is checked as its kind of activity needs it', async t => {
  const root = testRoot();
  writeScript(root, { now: NOW });
  const sidecar = startSidecar(t, root);
  const plan = await discount(sidecar);
  const item = plan.form.items[0] as MarketingItem;
  // A store that exists is named by its number, although store_name in the item is recstore01. The
  // deleted store below has no number to look up and goes by the store_name kept in the item.
  const name = `ST01 · ${item.name}`;
  // White costs 29.90 yuan and blue 35.90. The cases rely on it: a reduction of 30 yuan is too
  // much for white but not for blue, so the error names white alone.
  const [white, blue] = item.skus as [DiscountedSku, DiscountedSku];
  // Three tiers come with four times instead of two. They rise, so no error about times mixes with
  // those about the discounts.
  const tiers = { tiers: 3 as const, times: [...plan.form.times, '2027-02-05 08:00', '2027-02-06 08:00'] };
  const cases: [change: Partial<MarketingPlanForm>, errors: string[]][] = [
    [{}, []],
    [{ name: ' ', items: [] }, ['请填写活动名称', '请选择参加活动的商品']],
    [{ times: ['2027-01-01 08:00', '2027-02-04 23:59'] }, ['开始时间已经过去']],
    [{ times: ['2027-02-05 08:00', '2027-02-04 23:59'] }, ['结束时间要晚于开始时间']],
    [{ times: ['2027-02-05 08:00', ''] }, ['请填写活动时间']],
    // The times don't count while the hours of each day do.
    [{ times: ['', ''], daily: true, daily_start: '08:00', daily_end: '20:00' }, []],
    [{ items: [{ ...item, values: [29.9] }] }, [`${name}：优惠要低于售价`]],
    [{ items: [{ ...item, mode: 'discount', values: [8.5] }] }, []],
    [{ items: [{ ...item, mode: 'discount', values: [10] }] }, [`${name}：优惠要低于售价`]],
    [{ promotion_type: 'stock', items: [item] }, [`${name}：请填写库存`]],
    [
      { items: [{ ...item, store_id: 'gone', store_name: '旧店' }] },
      [`旧店 · ${item.name}：店铺已经删除，请移除这个商品`],
    ],
    [
      { kind: 'repurchase', name: '复购', times: ['2027-01-02', '2027-01-02'], items: [item] },
      [`${name}：请填写发行张数`],
    ],
  ];
  // Each tier counts, and so does each SKU with its own price.
  cases.push(
    [{ ...tiers, items: [{ ...item, values: [5, 6, null] }] }, [`${name}：请填写优惠`]],
    [{ ...tiers, items: [{ ...item, values: [5, 6, 30] }] }, [`${name}：优惠要低于售价`]],
    [{ ...tiers, items: [{ ...item, values: [5, 6, 7] }] }, []],
    [{ kind: 'full', items: [{ ...item, skus: [] }] }, [`${name}：请选择规格`]],
    [
      {
        kind: 'full',
        items: [{ ...item, values: [], skus: [white, blue].map(sku => ({ ...sku, values: [30] })) }],
      },
      [`${name}：${white.name}，优惠要低于售价`],
    ],
    [
      {
        kind: 'full',
        items: Array(4).fill({ ...item, skus: [white, blue].map(sku => ({ ...sku, values: [] })) }),
      },
      [`${name} 等 4 个商品：请填写优惠`],
    ],
  );
  let { revision } = plan;
  // Each form is built from the first plan, so the cases don't add up, but they are all saved over
  // the same record. The revision is taken from the answer and not counted, as the first case
  // changes nothing and keeps its number.
  for (const [change, errors] of cases) {
    const form = { ...plan.form, ...change };
    ({ revision } = await sidecar.invoke('marketing.save', { id: plan.id, revision, form }));
    const check = await sidecar.invoke('marketing.check', { id: plan.id });
    assert.deepEqual([check.errors, check.valid], [errors, errors.length === 0]);
  }
  // With the 5 yuan of the coupon this takes 30 yuan off 29.90. That brings a warning but no
  // error, so the plan can still be dispatched below.
  const extras = { extra_surprise: true, extra_surprise_amount: 25 };
  // White falls to 29.90 - 20 = 9.90 yuan and blue to 35.90 - 33 = 2.90, so the warning has to
  // show the price of blue.
  const skus = [
    { ...white, values: [20] },
    { ...blue, values: [33] },
  ];
  const cheap: [change: Partial<MarketingPlanForm>, warning: string][] = [
    // The price that falls lowest, whichever SKU has it.
    [{ kind: 'full', items: [{ ...item, skus }] }, '原价 35.90 元，优惠后只有 2.90 元'],
    [{ kind: 'coupon', items: [{ ...item, issue_count: 9 }], ...extras }, '加上附加优惠，优惠后一分不剩'],
  ];
  for (const [change, warning] of cheap) {
    const form = { ...plan.form, ...change };
    ({ revision } = await sidecar.invoke('marketing.save', { id: plan.id, revision, form }));
    const { warnings } = await sidecar.invoke('marketing.check', { id: plan.id });
    assert.deepEqual(warnings, [`${name}：${warning}`]);
  }
  // Hands over what was saved last, the coupon. dispatch sends just the id and the revision, so
  // the old form in plan plays no part.
  const { stores, product_results } = await dispatch(sidecar, { ...plan, revision });
  assert.deepEqual(
    [stores[0]?.message, product_results[0]?.offer],
    [
      '商品优惠券 · 2027-02-01 08:00 ~ 2027-02-04 23:59 · 惊喜立减 25.00 元',
      '减 5.00 元，优惠后最低 0.00 元\n发行 9 张',
    ],
  );
  // A save that names an older revision is refused, so it can't overwrite newer work.
  await assert.rejects(sidecar.invoke('marketing.save', { ...plan, revision: revision - 1 }));
});

test('a version of a plan is registered once, however it ends', async t => {
  const root = testRoot();
  writeScript(root, { now: NOW, step_ms: 20 });
  const sidecar = startSidecar(t, root);
  const plan = await discount(sidecar);
  // The script names no executor yet, so the task waits for the seller and no step is timed.
  const waiting = await dispatch(sidecar, plan);
  assert.equal(waiting.status, '待执行');
  assert.match(waiting.execution_error, /不会自动报名/);

  // What was certainly not submitted starts anew, as the same task.
  for (const marketing_executor of ['failed', 'unclear', 'done'] as const) {
    writeScript(root, { now: NOW, step_ms: 20, marketing_executor });
    assert.equal((await dispatch(sidecar, plan)).id, waiting.id);
    const task = await ended(sidecar);
    // failed ends before submit_intent is set, so the next round can start the task again. unclear
    // leaves it at 待核验 with submit_intent set. In the round with done, dispatch therefore returns
    // the task as it stands, and the expected values are those of the round before.
    const expected = marketing_executor === 'failed' ? ['失败', false] : ['待核验', true];
    assert.deepEqual([task.status, task.submit_intent], expected);
  }

  // The new name makes a new revision, which gets a task of its own. plan still has the old
  // revision, so dispatching it is refused. The script still says done, and this time the task
  // does get submitted.
  const next = await sidecar.invoke('marketing.save', { ...plan, form: { ...plan.form, name: '第二版' } });
  await assert.rejects(dispatch(sidecar, plan));
  await dispatch(sidecar, next);
  assert.deepEqual((await ended(sidecar)).submitted, true);
});

test('only the newest version of a plan waits, with its prices', async t => {
  const root = testRoot();
  writeScript(root, { now: NOW });
  const sidecar = startSidecar(t, root);
  const plan = await discount(sidecar);
  await dispatch(sidecar, plan);
  // Who types the new price where the reduction belongs gives nearly everything away.
  const [first, second] = plan.form.items as [MarketingItem, MarketingItem];
  const [white, blue] = second.skus as [DiscountedSku, DiscountedSku];
  // The two SKUs differ in mode: white keeps its 5 yuan off and comes to 24.90, blue gets 8.5 折,
  // and 35.90 × 0.85 = 30.515 is rounded to 30.52.
  const skus: DiscountedSku[] = [white, { ...blue, mode: 'discount', values: [8.5] }];
  const items: MarketingItem[] = [
    { ...first, values: [19.9] },
    { ...second, dimension: 'sku', skus },
  ];
  const next = await sidecar.invoke('marketing.save', { ...plan, form: { ...plan.form, items } });
  // Until it is handed over again, nobody sets the old prices by hand.
  const changed = await taskWhen(sidecar, ({ status }) => status === '待执行');
  // The task itself is still 待执行 after the save. What its products show is worked out anew when
  // the list is read, by comparing the two revisions.
  assert.deepEqual(
    changed.product_results.map(({ status }) => status),
    ['待更新', '待更新'],
  );
  const task = await dispatch(sidecar, next);
  // Exactly one task is left, since the dispatch removed the one that waited for the earlier
  // revision.
  assert.deepEqual(await sidecar.invoke('marketing.manage', { action: 'task_list' }), [task]);
  assert.deepEqual(
    task.product_results.map(({ offer }) => offer),
    [
      '减 19.90 元，优惠后最低 10.00 元',
      `${white.name}：减 5.00 元，优惠后 24.90 元\n${blue.name}：8.5 折，优惠后 30.52 元`,
    ],
  );
  assert.match(task.check.warnings[0] ?? '', /原价 29.90 元，优惠后只有 10.00 元/);
});

test('what was about to be submitted when the program ended is never sent again', async t => {
  const root = testRoot();
  const switches = { now: NOW, marketing_executor: 'done' } as const;
  // The first step is timed when the plan is dispatched, so half a second is left to write the
  // slower script. That one counts from the second step on.
  writeScript(root, { ...switches, step_ms: 500 });
  const sidecar = startSidecar(t, root);
  const plan = await discount(sidecar);
  await dispatch(sidecar, plan);
  // It submits in the next step, and the one after that never comes.
  writeScript(root, { ...switches, step_ms: 60_000 });
  // From here on submit_intent is saved but no result is, so after a restart nobody can tell
  // whether the store got the registration.
  await taskWhen(sidecar, ({ submit_intent }) => submit_intent);
  await sidecar.end();
  const next = startSidecar(t, root);
  const task = await dispatch(next, plan);
  // Though the script says done, nothing runs again: the leftover task was settled as 待核验 and
  // dispatch gives it back unchanged. submitted stays false because no success was recorded.
  assert.deepEqual([task.status, task.submit_intent, task.submitted], ['待核验', true, false]);
});

test('a template keeps what holds for other products, too', async t => {
  const root = testRoot();
  writeScript(root, { now: NOW });
  const sidecar = startSidecar(t, root);
  const plan = await discount(sidecar);
  // Whoever got no answer sends each step again.
  const save = () => sidecar.invoke('marketing.manage', { action: 'template_save', id: plan.id });
  await save();
  await save();
  const [template, ...others] = (await sidecar.invoke('marketing.manage', {
    action: 'template_list',
  })) as MarketingTemplate[];
  // The second save found a template with an equal form and added none.
  assert.deepEqual(others, []);
  const use = () =>
    sidecar.invoke('marketing.manage', {
      action: 'template_use',
      id: template?.id ?? '',
    }) as Promise<MarketingPlan>;
  const made = await use();
  // The first plan is still at revision 1 with the form of the template, so it is given again
  // instead of a second one.
  assert.equal((await use()).id, made.id);
  const { name, items, times, template_discount } = made.form;
  assert.deepEqual([name, items, times], ['元旦限时购', [], ['', '']]);
  // The items are gone, but each product and SKU had the same 5 yuan off, so that discount
  // outlives them.
  assert.deepEqual(template_discount, { mode: 'reduction', values: [5] });
});
