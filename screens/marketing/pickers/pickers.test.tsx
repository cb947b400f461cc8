/*
 * Calls the search rule directly, and drives the pickers through the rendered page: by button
 * texts, table rows and the search field. `show` mounts a picker and routes its catalog reads to a
 * function of the test, which can answer at once, late or with another store's catalog. `click`
 * and `settle` let React apply what follows before the test goes on. All tests share one `root`,
 * so a picker has to be unmounted before the next is mounted.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { act, type ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import type {
  DiscountedSku,
  MarketingCatalog,
  MarketingItem,
  MarketingPlanForm,
  MarketingProduct,
} from '../../../contract/marketing.ts';
import { typeInto } from '../../kit/test-typing.ts';
import { newMarketingItem } from '../new-item.ts';
import { MarketingProductPicker, MarketingSkuPicker } from './index.tsx';
import { matchesProductQuery } from './matches-product-query.ts';

const STORES = [
  { record_id: 'a', 店铺编号: 'ST01', name: '暖屿家居' },
  { record_id: 'b', 店铺编号: 'ST02', name: '小满厨房' },
];
const SKUS = ['白', '蓝'].map(name => ({ id: name, name, task_sku_code: `M-${name}`, price: 30 }));

const product = (product_id: string, name: string): MarketingProduct => ({
  product_id,
  name,
  attribute: '',
  published_at: '',
  skus: SKUS,
  price_min: 30,
  price_max: 30,
  price: 30,
});
const CUP = product('123', '马克杯 XL');
const BOX = product('456', '保鲜盒');
/**
 * Holds just the fields given here, hence the cast. A picker that begins to read another one gets
 * undefined.
 */
const FORM = {
  kind: 'promotion',
  tiers: 1,
  template_discount: null,
  items: [],
} as unknown as MarketingPlanForm;
/**
 * The 5 sets these items apart: one that the picker adds has `[null]`, so a lost discount shows in
 * the comparison.
 */
const itemIn = (store: number, { name, product_id }: MarketingProduct): MarketingItem => ({
  ...newMarketingItem(product(product_id, name), STORES[store] as (typeof STORES)[0], FORM),
  values: [5],
});

/**
 * Both stores offer the same two products, so a picker that compared product ids alone would mix
 * up their items.
 */
const catalogOf = (store_id: string, change: Partial<MarketingCatalog> = {}): MarketingCatalog => ({
  store_id,
  items: [CUP, BOX],
  available: true,
  message: '',
  records_read: true,
  ...change,
});

let root: Root | undefined;
afterEach(() => act(async () => root?.unmount()));

async function show(picker: ReactNode, read: (store_id: string) => Promise<MarketingCatalog>): Promise<void> {
  const invoke = (_: string, { store_id }: { store_id: string }) => read(store_id);
  Object.assign(window, { listingApp: { invoke } });
  root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () => root?.render(picker));
}

/**
 * Waits one turn of the event loop inside `act`, so that answers already given reach their
 * handlers and React renders the outcome.
 */
const settle = () => act(() => new Promise<void>(done => setImmediate(done)));
async function click(text: string, selector = 'button'): Promise<void> {
  const found = [...document.querySelectorAll<HTMLElement>(selector)].find(element =>
    element.textContent?.includes(text),
  );
  assert.ok(found, `There is no ${selector} with ${text}.`);
  // A table row is chosen by its checkbox, so that gets the click in place of the row.
  await act(async () => (found.querySelector('input') ?? found).click());
  await settle();
}
const text = (selector = 'body') => document.querySelector(selector)?.textContent ?? '';

test('a search finds whole ids and parts of names', () => {
  // “12” is the whole id of one product but only a part of 123 and 1234, whose names don't contain
  // it either.
  const products = [CUP, BOX, product('789', '收纳箱'), product('12', '12 色彩笔'), product('1234', '')];
  const cases: [query: string, ids: string[]][] = [
    [' ', ['123', '456', '789', '12', '1234']],
    ['123, 456 789', ['123', '456', '789']],
    ['12', ['12']],
    ['xl，收纳', ['123', '789']],
    ['手机', []],
  ];
  for (const [query, ids] of cases) {
    const found = products.filter(product => matchesProductQuery(product, query));
    // The query is compared along with the ids, so that a failure names its case.
    assert.deepEqual([query, found.map(({ product_id }) => product_id)], [query, ids]);
  }
});

test('a choice in one store leaves the others and all discounts as they are', async () => {
  const [there, elsewhere] = [itemIn(0, CUP), itemIn(1, CUP)];
  let chosen: MarketingItem[] = [];
  let isDropped = false;
  await show(
    <MarketingProductPicker
      stores={STORES}
      form={{ ...FORM, items: [there, elsewhere] }}
      onCancel={() => {
        isDropped = true;
      }}
      onOk={items => {
        chosen = items;
      }}
    />,
    async store_id => catalogOf(store_id),
  );
  await settle();
  // The first store is open and has its cup already, so this adds just the box: 2 + 1 = 3.
  await click('全部加入');
  assert.match(text(), /已选 2家 \/ 3件/);
  await click('ST02');
  await typeInto(document.querySelector('[aria-label=搜索商品]') as HTMLInputElement, '保鲜');
  await click('保鲜盒', 'tbody tr');
  assert.match(text(), /已选 2家 \/ 4件/);
  // Beside the dialog.
  const around = document.querySelector('.ant-modal-wrap');
  for (const type of ['mousedown', 'mouseup', 'click'])
    await act(async () => around?.dispatchEvent(new window.MouseEvent(type, { bubbles: true })));
  assert.ok(!isDropped);
  await click('确认选择');
  assert.deepEqual(chosen.slice(0, 2), [there, elsewhere]);
  assert.deepEqual(
    chosen.slice(2).map(({ store_id, product_id, values }) => [store_id, product_id, values]),
    [
      ['a', '456', [null]],
      ['b', '456', [null]],
    ],
  );

  // `onOk` only records the items, so the dialog stays and goes on from four. Both products of
  // ST02 go, which leaves the cup and the box of ST01. Taking the cup out and in again puts it
  // last, with `[null]` instead of its 5.
  await click('全部移出');
  await click('ST01');
  await click('马克杯', 'tbody tr');
  await click('马克杯', 'tbody tr');
  await click('确认选择');
  assert.deepEqual(
    chosen.map(({ store_id, product_id, values }) => [store_id, product_id, values]),
    [
      ['a', '456', [null]],
      ['a', '123', [null]],
    ],
  );
});

test('the table only shows products of the store that is open', async () => {
  const answers = new Map<string, (catalog: MarketingCatalog) => void>();
  await show(
    <MarketingProductPicker stores={STORES} form={FORM} onCancel={() => {}} onOk={() => {}} />,
    store_id => new Promise(answer => answers.set(store_id, answer)),
  );
  await click('ST02');
  // This answer comes after the switch to the second store, and must not fill that one's table.
  answers.get('a')?.(catalogOf('a'));
  await settle();
  assert.doesNotMatch(text(), /马克杯/);
  // Now the second store's own read gets a catalog whose `store_id` is `a`. That has to count as a
  // failed read.
  answers.get('b')?.(catalogOf('a'));
  await settle();
  assert.doesNotMatch(text(), /马克杯/);
  assert.match(text(), /没能读到商品/);
  await click('重新读取');
  // The retry has put a new function under `b`. The promise of the first read is settled and can't
  // be answered again.
  answers.get('b')?.(catalogOf('b'));
  await settle();
  assert.match(text('tbody'), /马克杯/);
});

test('a SKU keeps its discount, and one that has gone is dropped only when that is known', async () => {
  const item = itemIn(0, CUP);
  const [white, blue] = item.skus.map(sku => ({ ...sku, values: [5] })) as [DiscountedSku, DiscountedSku];
  const red = { id: '红', name: '红', task_sku_code: '', price: 35 };
  const current = { ...CUP, skus: [...SKUS.slice(1), red] };
  // Only the first catalog proves that white has gone: its records were read and it lists the
  // product. Without the product, or without the records, both SKUs stay with their 5.
  const cases: [catalog: Partial<MarketingCatalog>, notice: boolean, skus: DiscountedSku[]][] = [
    [{ items: [current] }, false, [blue, { ...red, mode: item.mode, values: [null] }]],
    [{ items: [BOX] }, true, [white, blue]],
    [{ items: [current], records_read: false }, true, [white, blue]],
  ];
  for (const [catalog, notice, skus] of cases) {
    let chosen: DiscountedSku[] = [];
    await show(
      <MarketingSkuPicker
        item={{ ...item, skus: [white, blue] }}
        onCancel={() => {}}
        onOk={skus => {
          chosen = skus;
        }}
      />,
      async store_id => catalogOf(store_id, catalog),
    );
    await settle();
    assert.equal(text().includes('仅显示方案中已有规格'), notice);
    if (!notice) await click('红', 'tbody tr');
    await click('确认选择');
    assert.deepEqual(chosen, skus);
    // Each pass mounts a new root, and `afterEach` only reaches the last one.
    await act(async () => root?.unmount());
  }
});
