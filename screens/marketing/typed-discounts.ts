import {
  type Discount,
  type DiscountMode,
  discountedCents,
  isDiscount,
  type MarketingItem,
  type MarketingPlanForm,
  tierCount,
} from '../../contract/marketing.ts';
import { amountText, typedAmount, typedNumber, yuan } from '../../contract/money.ts';

const TENTHS = /^\d(?:\.\d{1,2})?$/;

/** An amount that is taken off, in yuan. Null when the seller has emptied the field. */
export function typedReduction(text: string): number | null {
  if (text.trim() === '') return null;
  const cents = typedAmount(text);
  if (cents === 0) throw new Error('优惠金额必须大于0');
  return yuan(cents);
}

/** The same for a discount in either mode. */
export function typedDiscount(text: string, mode: DiscountMode): number | null {
  const typed = text.trim();
  if (mode === 'reduction' || typed === '') return typedReduction(typed);
  const tenths = typedNumber(typed.replace(/折$/, '')) ?? '';
  // Who types 0.85 means 85 % of the price, not 8.5 %.
  if (!TENTHS.test(tenths) || Number(tenths) < 1) throw new Error(`折扣“${typed}”有误，打八五折请填 8.5`);
  return Number(tenths);
}

export function discountText(value: number | null, mode: DiscountMode): string {
  if (value === null) return '';
  return mode === 'discount' ? String(value) : amountText(value);
}

interface Preview {
  text: string;
  isWrong: boolean;
}

/** What a price becomes with a discount, or why it can't. Empty without a discount. */
export function discountPreview(price: number | null, value: number | null, mode: DiscountMode): Preview {
  if (price === null) return { text: '没有读到售价', isWrong: true };
  if (value === null) return { text: '', isWrong: false };
  const cents = discountedCents(price, value, mode);
  return cents !== null && isDiscount(price, value, mode)
    ? { text: priceText(yuan(cents)), isWrong: false }
    : { text: '优惠后价格无效', isWrong: true };
}

export function priceText(price: number): string {
  return `¥${amountText(price)}`;
}

/** All products with the same discount, also their SKUs. Throws when it isn't complete. */
export function applyBulkDiscount(form: MarketingPlanForm, { mode, values }: Discount): MarketingItem[] {
  const tiers = tierCount(form);
  const filled = values.slice(0, tiers).filter(value => value !== null && value > 0);
  if (filled.length < tiers) throw new Error(tiers > 1 ? '请先填写每个梯度的优惠' : '请先填写优惠');
  const discount = (): Discount => ({ mode, values: [...filled] });
  return form.items.map(item => ({
    ...item,
    ...discount(),
    skus: item.skus.map(sku => ({ ...sku, ...discount() })),
  }));
}
