import {
  type Discount,
  type MarketingItem,
  type MarketingPlanForm,
  type MarketingProduct,
  tierCount,
} from '../../contract/marketing.ts';
import { type StoreRecord, storeName } from '../../contract/stores.ts';

/** A product in a store. Items are found by this key and by nothing else. */
export function marketingItemKey({ store_id, product_id }: Pick<MarketingItem, 'store_id' | 'product_id'>) {
  return JSON.stringify([store_id, product_id]);
}

/** One empty place for each tier. */
export function emptyTiers(form: MarketingPlanForm): null[] {
  return Array<null>(tierCount(form)).fill(null);
}

/** A product that the seller has just chosen. With a plan from a template, it begins with the template's discount. */
export function newMarketingItem(
  { skus, ...product }: MarketingProduct,
  store: StoreRecord,
  form: MarketingPlanForm,
): MarketingItem {
  const { template_discount } = form;
  const discount = (): Discount => ({
    mode: template_discount?.mode ?? 'reduction',
    values: emptyTiers(form).map((_, tier) => template_discount?.values[tier] ?? null),
  });
  return {
    ...product,
    store_id: store.record_id,
    store_name: storeName(store),
    dimension: form.kind === 'full' ? 'sku' : 'product',
    stock_mode: 'shared',
    stocks: emptyTiers(form),
    ...discount(),
    issue_count: null,
    member_traffic: false,
    skus: skus.map(sku => ({ ...sku, ...discount() })),
  };
}
