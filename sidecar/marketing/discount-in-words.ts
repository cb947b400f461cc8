/*
 * Puts a plan's discounts into short Chinese texts that a seller can read while setting up the
 * activity. One function describes the settings of the form in a single line, the other gives a
 * line for each discount of one product, then its stock and coupon count. Both list their parts
 * with false or empty ones for what doesn't apply and drop those before joining.
 */
import {
  hasDailyHours,
  hasExtraAmounts,
  hasStocks,
  hasTimes,
  isCoupon,
  isPerSku,
  MARKETING_KIND_NAMES,
  type MarketingItem,
  type MarketingPlanForm,
  tierCount,
  timeCount,
} from '../../contract/marketing.ts';
import { yuan, yuanText } from '../../contract/money.ts';
import { discountedPrices } from './check.ts';

/** What is the same for all products of the activity, for sellers who set it by hand. */
export function activityText(form: MarketingPlanForm): string {
  const { extra_full_amount, extra_surprise_amount } = form;
  return [
    MARKETING_KIND_NAMES[form.kind],
    hasDailyHours(form) && `每天 ${form.daily_start} ~ ${form.daily_end}`,
    hasTimes(form) && form.times.slice(0, timeCount(form)).join(' ~ '),
    form.kind === 'new_customer' && form.customer_type === 'new' && '只限店铺新客',
    form.kind === 'repurchase' && `每人限领 ${form.per_person} 张`,
    hasExtraAmounts(form) && form.extra_full && `满减 ${yuanText(Number(extra_full_amount))}`,
    hasExtraAmounts(form) && form.extra_surprise && `惊喜立减 ${yuanText(Number(extra_surprise_amount))}`,
  ]
    .filter(Boolean)
    .join(' · ');
}

/** The same for a product: a line for each discount. */
export function offerText(form: MarketingPlanForm, item: MarketingItem): string {
  const perSku = isPerSku(form, item);
  const discounts = discountedPrices(form, item).map(({ target, tier, value, after }) => {
    // tier counts from 0 but the text from 1. With one tier and no prices per SKU nothing is left,
    // and the line starts with the discount itself.
    const place = [perSku && target.name, tierCount(form) > 1 && `梯度${tier + 1}`].filter(Boolean).join(' ');
    const off = target.mode === 'discount' ? `${value} 折` : `减 ${yuanText(value)}`;
    // Extra amounts can push the price below zero: 29.90 - 5 - 25 gives -0.10, which is shown as
    // 0.00 元.
    const price = `${perSku ? '优惠后' : '优惠后最低'} ${yuanText(yuan(Math.max(0, after)))}`;
    return `${place && `${place}：`}${off}，${price}`;
  });
  return [
    ...discounts,
    hasStocks(form, item) && `库存 ${item.stocks.join('、')}`,
    isCoupon(form) && `发行 ${item.issue_count} 张`,
  ]
    .filter(Boolean)
    .join('\n');
}
