import type { MarketingKind } from '../../contract/marketing.ts';

/** What the marketplace calls each kind of activity. */
export const KIND_NAMES: Readonly<Record<MarketingKind, string>> = {
  full: '商品直降',
  promotion: '限时限量购',
  coupon: '商品优惠券',
  new_customer: '新客立减',
  repurchase: '订单复购商品券',
};
