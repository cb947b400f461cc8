import { type MarketingItem, type MarketingPlanForm, tierCount } from '../../contract/marketing.ts';

/** A product in a store. Items are found by this key and by nothing else. */
export function marketingItemKey({ store_id, product_id }: Pick<MarketingItem, 'store_id' | 'product_id'>) {
  return JSON.stringify([store_id, product_id]);
}

/** One empty place for each tier. */
export function emptyTiers(form: MarketingPlanForm): null[] {
  return Array<null>(tierCount(form)).fill(null);
}
