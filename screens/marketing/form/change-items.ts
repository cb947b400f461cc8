import type { Discount, MarketingItem, MarketingPlanForm } from '../../../contract/marketing.ts';
import { normalizeMarketingForm } from '../change-form.ts';
import { marketingItemKey } from '../items.ts';
import type { OpenMarketingPlan } from '../open-plan.ts';

/** Changes a field that others depend on, such as the number of tiers. */
export function changeShape(plan: OpenMarketingPlan, patch: Partial<MarketingPlanForm>): void {
  const { form } = plan.state();
  if (form) plan.change(normalizeMarketingForm(form, patch));
}

/** Changes one product. All others stay the same objects, so that only its row is drawn again. */
export function changeItem(
  plan: OpenMarketingPlan,
  key: string,
  change: (item: MarketingItem) => Partial<MarketingItem>,
): void {
  const items = plan.state().form?.items ?? [];
  plan.patch({
    items: items.map(item => (marketingItemKey(item) === key ? { ...item, ...change(item) } : item)),
  });
}

export function removeItem(plan: OpenMarketingPlan, key: string): void {
  const items = plan.state().form?.items ?? [];
  plan.patch({ items: items.filter(item => marketingItemKey(item) !== key) });
}

/** Changes the discount of a product, or that of its SKU at this position. */
export function changeDiscount(
  plan: OpenMarketingPlan,
  key: string,
  position: number | undefined,
  change: (discount: Discount) => Partial<Discount>,
): void {
  changeItem(plan, key, item =>
    position === undefined
      ? change(item)
      : { skus: item.skus.map((sku, index) => (index === position ? { ...sku, ...change(sku) } : sku)) },
  );
}
