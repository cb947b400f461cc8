import {
  canBeDaily,
  canRenew,
  endsWithTime,
  isPromotion,
  type MarketingKind,
  type MarketingPlanForm,
  tierCount,
  timeCount,
} from '../../contract/marketing.ts';

/** The form for another kind of activity. What belongs to the old one is emptied. */
export function switchMarketingKind(form: MarketingPlanForm, kind: MarketingKind): MarketingPlanForm {
  const next: MarketingPlanForm = {
    ...form,
    kind,
    name: '',
    template_id: '',
    template_discount: null,
    items: [],
    tiers: 1,
    daily: false,
    renew: false,
    extra_full: false,
    extra_surprise: false,
  };
  return { ...next, times: Array<string>(timeCount(next)).fill('') };
}

/** What the seller would lose with another kind; empty for a form that is still empty. */
export function lostWithKind({ name, times, items }: MarketingPlanForm): string {
  return new Intl.ListFormat('zh').format([
    ...(name ? ['名称'] : []),
    ...(times.some(Boolean) ? ['时间'] : []),
    ...(items.length > 0 ? [` ${items.length} 个商品`] : []),
  ]);
}

/** Changes what other fields depend on. What is filled in already stays in its place. */
export function normalizeMarketingForm(
  form: MarketingPlanForm,
  patch: Partial<MarketingPlanForm>,
): MarketingPlanForm {
  const next = { ...form, ...patch, template_discount: null };
  next.daily &&= canBeDaily(next);
  next.renew &&= canRenew(next);
  if (isPromotion(next)) {
    next.extra_surprise = false;
    next.extra_surprise_amount = null;
    next.extra_full &&= !endsWithTime(next);
  }
  const tiers = tierCount(next);
  return {
    ...next,
    times: resized(next.times, timeCount(next), ''),
    items: next.items.map(item => ({
      ...item,
      stocks: resized(item.stocks, tiers, null),
      values: resized(item.values, tiers, null),
      skus: item.skus.map(sku => ({ ...sku, values: resized(sku.values, tiers, null) })),
    })),
  };
}

function resized<T>(list: readonly T[], length: number, empty: T): T[] {
  return Array.from({ length }, (_, index) => list[index] ?? empty);
}
