import { MOST_CENTS, nearestCents, percentageOf } from './money.ts';

/** The activities that a marketing plan can prepare, in the order in which the seller is offered them. */
export const MARKETING_KINDS = ['full', 'promotion', 'coupon', 'new_customer', 'repurchase'] as const;
export type MarketingKind = (typeof MARKETING_KINDS)[number];

/** What the marketplace calls each of them. */
export const MARKETING_KIND_NAMES: Readonly<Record<MarketingKind, string>> = {
  full: '商品直降',
  promotion: '限时限量购',
  coupon: '商品优惠券',
  new_customer: '新客立减',
  repurchase: '订单复购商品券',
};

/** A discount for many products in several stores. */
export interface MarketingPlan {
  id: string;
  revision: number;
  form: MarketingPlanForm;
}

export interface ListedMarketingPlan {
  id: string;
  kind: MarketingKind;
  name: string;
}

export interface MarketingTemplate {
  id: string;
  name: string;
}

/** `reduction` takes an amount in yuan off the price. `discount` is in tenths: 8.5 keeps 85 % of it. */
export type DiscountMode = 'reduction' | 'discount';

/** A value that isn't filled in yet is null. Lists of tiers have one entry for each tier. */
export interface Discount {
  mode: DiscountMode;
  values: (number | null)[];
}

/** Amounts are in yuan. Fields of other kinds keep their values, and count for nothing. */
export interface MarketingPlanForm {
  kind: MarketingKind;
  name: string;
  promotion_type: 'stock' | 'time';
  customer_type: 'all' | 'new';
  note: string;
  tiers: 1 | 2 | 3;
  /** The same hours every day. */
  daily: boolean;
  /** HH:mm */
  daily_start: string;
  daily_end: string;
  /** Local times, YYYY-MM-DD HH:mm; for `repurchase` only days. As many as `timeCount` says, empty until they are filled in. */
  times: string[];
  renew: boolean;
  per_person: number | null;
  extra_full: boolean;
  extra_full_amount: number | null;
  extra_surprise: boolean;
  extra_surprise_amount: number | null;
  template_id: string;
  /** Of a plan that was made from a template: what its products begin with. */
  template_discount: Discount | null;
  items: MarketingItem[];
}

/** A product that a store has. */
export interface MarketingProduct {
  product_id: string;
  name: string;
  /** The seller's own number of the product. */
  attribute: string;
  /** ISO 8601 */
  published_at: string;
  price_min: number | null;
  price_max: number | null;
  price: number | null;
  skus: MarketingSku[];
}

export interface MarketingSku {
  id: string;
  name: string;
  task_sku_code: string;
  price: number | null;
}

/** A product in a plan. */
export interface MarketingItem extends Omit<MarketingProduct, 'skus'>, Discount {
  store_id: string;
  store_name: string;
  /** Whether the discount is the same for all SKUs. */
  dimension: 'product' | 'sku';
  stock_mode: 'shared' | 'per_tier';
  stocks: (number | null)[];
  issue_count: number | null;
  member_traffic: boolean;
  skus: DiscountedSku[];
}

export interface DiscountedSku extends MarketingSku, Discount {}

/** What the sidecar knows of a store's products. */
export interface MarketingCatalog {
  store_id: string;
  items: MarketingProduct[];
  /** Whether all of them can be chosen at once. */
  available: boolean;
  message: string;
  /** Whether the records of the store's tasks could be read. */
  records_read: boolean;
}

export interface MarketingCapabilities {
  browser_execution: boolean;
  executor_enabled: boolean;
}

export interface MarketingCheck {
  valid: boolean;
  errors: string[];
  warnings: string[];
  /** Nothing is missing and nothing is wrong. Before that, no plan is handed over. */
  complete: boolean;
  message: string;
  /** What the seller reads below the errors and warnings. */
  reason: string;
}

/** Only the values on this computer were checked. Nobody has asked the marketplace. */
export const LOCAL_CHECK = '仅检查本机参数';

export type MarketingTaskStatus = '待执行' | '执行中' | '已完成' | '失败' | '待核验';

/** A plan that was handed over. A version of a plan is never registered twice. */
export interface MarketingTask {
  id: string;
  plan_id: string;
  plan_name: string;
  source: string;
  status: MarketingTaskStatus;
  /** Of the plan. */
  revision: number;
  check: MarketingCheck;
  /** Until it has ended, `message` says what to set in the store: the kind of activity and its times. */
  stores: { store_id: string; store_name: string; count: number; status: string; message: string }[];
  /** `name` also says in which store it is, and `offer` each discount with the price that comes of it. */
  product_results: { product_id: string; name?: string; offer?: string; status: string; error: string }[];
  execution_id: string;
  execution_ref: string;
  execution_error: string;
  /** The marketplace has registered the activity. */
  submitted: boolean;
  /** It was sent to the marketplace, or was about to be. */
  submit_intent: boolean;
  observation: Record<string, unknown> | null;
}

/** Only what was certainly not submitted. */
export function mayStartAgain({ status, submitted, submit_intent }: MarketingTask): boolean {
  return !submitted && !submit_intent && (status === '失败' || status === '待执行');
}

/**
 * The kind with the most choices: its type, its tiers, a discount as a part of the price, and for each product whether its SKUs
 * have discounts of their own.
 */
export function isPromotion({ kind }: Pick<MarketingPlanForm, 'kind'>): boolean {
  return kind === 'promotion';
}

/** Ends when its stock is sold out. */
export function endsWithStock(form: MarketingPlanForm): boolean {
  return isPromotion(form) && form.promotion_type === 'stock';
}

export function endsWithTime(form: MarketingPlanForm): boolean {
  return isPromotion(form) && form.promotion_type === 'time';
}

export function isCoupon({ kind }: MarketingPlanForm): boolean {
  return kind === 'coupon' || kind === 'repurchase';
}

export function tierCount(form: MarketingPlanForm): number {
  return isPromotion(form) ? form.tiers : 1;
}

/** How many times a plan of this kind has: its start, and an end for each tier. */
export function timeCount(form: MarketingPlanForm): number {
  return form.kind === 'new_customer' ? 1 : tierCount(form) + 1;
}

/** Whether the seller fills in the hours of each day. */
export function hasDailyHours(form: MarketingPlanForm): boolean {
  return endsWithTime(form) && form.daily;
}

/** Whether the seller fills in `times`. */
export function hasTimes(form: MarketingPlanForm): boolean {
  return (endsWithTime(form) && !form.daily) || isCoupon(form) || form.kind === 'new_customer';
}

export function isPerSku(form: MarketingPlanForm, item: Pick<MarketingItem, 'dimension'>): boolean {
  return form.kind === 'full' || (isPromotion(form) && item.dimension === 'sku');
}

/** Whether a product needs a stock for each tier. */
export function hasStocks(form: MarketingPlanForm, item: Pick<MarketingItem, 'stock_mode'>): boolean {
  return endsWithStock(form) || (form.kind === 'full' && item.stock_mode === 'per_tier');
}

/** Whether the seller can add the two extra reductions. */
export function hasExtras(form: MarketingPlanForm): boolean {
  return form.kind === 'coupon' || form.kind === 'new_customer' || endsWithStock(form);
}

/** Whether these two have amounts. */
export function hasExtraAmounts(form: MarketingPlanForm): boolean {
  return hasExtras(form) && !endsWithStock(form);
}

/** Whether the hours of each day can take the place of `times`. */
export function canBeDaily(form: MarketingPlanForm): boolean {
  return endsWithTime(form) && form.tiers === 1;
}

/** Whether the activity can begin anew after its end. */
export function canRenew(form: MarketingPlanForm): boolean {
  return isPromotion(form) && form.tiers === 1 && !form.daily;
}

/** What has a discount of its own: a product, or one of its SKUs. */
export type DiscountTarget = Discount & { name: string; price: number | null; price_min?: number | null };

export function discountTargets(form: MarketingPlanForm, item: MarketingItem): readonly DiscountTarget[] {
  return isPerSku(form, item) ? item.skus : [item];
}

/** The price that a discount is taken from: the lowest, so that nothing becomes cheaper than the seller reads. */
export function priceOf({ price_min, price }: DiscountTarget): number | null {
  return price_min ?? price;
}

/**
 * What is left of a price, in whole cents, rounded half up. Zero or less is no price, and neither is as much as before. Null when
 * the values are no amounts.
 */
export function discountedCents(price: number, value: number, mode: DiscountMode): number | null {
  const [whole, off] = [nearestCents(price), nearestCents(value)];
  if (!(Math.abs(whole) <= MOST_CENTS && Math.abs(off) <= MOST_CENTS)) return null;
  return mode === 'discount' ? percentageOf(whole, off * 10) : whole - off;
}

/** A discount has to leave something, and to take something. */
export function isDiscount(price: number, value: number, mode: DiscountMode): boolean {
  const left = discountedCents(price, value, mode);
  return left !== null && left > 0 && left < nearestCents(price);
}
