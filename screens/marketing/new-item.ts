import type {
  Discount,
  MarketingItem,
  MarketingPlanForm,
  MarketingProduct,
} from '../../contract/marketing.ts';
import { type StoreRecord, storeName } from '../../contract/stores.ts';
import { emptyTiers } from './items.ts';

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
