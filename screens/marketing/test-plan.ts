/*
 * Builds a complete item and a complete plan form for tests, which name only the fields they care
 * about. `change` is spread last and replaces whole fields, so nested values are not merged.
 */
import type { MarketingItem, MarketingPlanForm } from '../../contract/marketing.ts';

/** A product with one SKU, which has the same discount. */
export function testItem(change: Partial<MarketingItem> = {}): MarketingItem {
  // Taken from `change` first, so that a changed mode or changed values reach the SKU too. A
  // `skus` in `change` still replaces the SKU as a whole.
  const discount = { mode: change.mode ?? 'reduction', values: change.values ?? [3] };
  return {
    product_id: '728193046',
    name: '保鲜盒',
    attribute: 'SP-1',
    published_at: '',
    price_min: 15.9,
    price_max: 15.9,
    price: 15.9,
    store_id: 'recstore01',
    store_name: '暖屿家居',
    dimension: 'product',
    stock_mode: 'shared',
    stocks: [null],
    issue_count: null,
    ...discount,
    member_traffic: false,
    skus: [{ id: 'S1', name: '白色', task_sku_code: '', price: 15.9, ...discount }],
    ...change,
  };
}

/**
 * Holds one default item unless `items` is given. An empty list makes a form without products.
 */
export function testForm(change: Partial<MarketingPlanForm> = {}): MarketingPlanForm {
  return {
    kind: 'promotion',
    name: '元旦限时购',
    promotion_type: 'time',
    customer_type: 'all',
    note: '',
    tiers: 1,
    daily: false,
    daily_start: '',
    daily_end: '',
    renew: false,
    per_person: 1,
    times: ['2027-02-01 08:00', '2027-02-04 23:59'],
    extra_full: false,
    extra_full_amount: null,
    extra_surprise: false,
    extra_surprise_amount: null,
    template_id: '',
    template_discount: null,
    items: [testItem()],
    ...change,
  };
}
