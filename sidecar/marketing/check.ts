import { LONGEST_ACTIVITY_NAMES, LOW_PRICE } from '../../contract/limits.ts';
import {
  type DiscountTarget,
  discountedCents,
  discountTargets,
  hasDailyHours,
  hasExtraAmounts,
  hasStocks,
  hasTimes,
  isCoupon,
  isDiscount,
  isPerSku,
  LOCAL_CHECK,
  type MarketingCheck,
  type MarketingItem,
  type MarketingPlanForm,
  priceOf,
  tierCount,
  timeCount,
} from '../../contract/marketing.ts';
import { nearestCents, yuan, yuanText } from '../../contract/money.ts';
import { isValidPublishDate } from '../../contract/readiness/index.ts';
import { shortStoreName } from '../../contract/stores.ts';
import { now } from '../clock.ts';
import type { Sidecar } from '../sidecar.ts';
import { readStore } from '../stores.ts';

/** How many products are named with the same error. */
const MOST_NAMED = 3;

/** Checks the values that are known here. What the marketplace says of them, nobody asks. */
export function checkForm(form: MarketingPlanForm, sidecar: Sidecar): MarketingCheck {
  const products = form.items.map(item => ({ item, name: nameInStore(item, sidecar) }));
  const errors = [
    ...generalErrors(form),
    ...timeErrors(form, now(sidecar)),
    ...saidOnce(
      products.flatMap(({ item, name }) => {
        // The seller may have given it up since its products were chosen.
        const isGone = !readStore(sidecar.records, item.store_id);
        const errors = isGone ? ['店铺已经删除，请移除这个商品'] : itemErrors(form, item);
        return errors.map(error => ({ name, error }));
      }),
    ),
  ];
  const warnings = saidOnce(
    products.flatMap(({ item, name }) => lowPrices(form, item).map(error => ({ name, error }))),
  );
  const valid = errors.length === 0;
  const message = `${LOCAL_CHECK}，没有提交平台。`;
  return { valid, errors, warnings, complete: valid, message, reason: message };
}

/** What many products have in common is said once. Otherwise nobody would find the other errors. */
function saidOnce(found: { name: string; error: string }[]): string[] {
  return [...Map.groupBy(found, ({ error }) => error)].flatMap(([error, alike]) =>
    alike.length > MOST_NAMED
      ? `${alike[0]?.name} 等 ${alike.length} 个商品：${error}`
      : alike.map(({ name }) => `${name}：${error}`),
  );
}

/** A product can be in several stores of a plan. */
export function nameInStore(item: MarketingItem, { records }: Sidecar): string {
  const store = readStore(records, item.store_id);
  return [store ? shortStoreName(store) : item.store_name, item.name].filter(Boolean).join(' · ');
}

function generalErrors(form: MarketingPlanForm): string[] {
  const longest = LONGEST_ACTIVITY_NAMES[form.kind];
  return [
    !form.name.trim() && '请填写活动名称',
    form.name.length > longest && `活动名称最多 ${longest} 个字`,
    form.items.length === 0 && '请选择参加活动的商品',
    form.kind === 'repurchase' && !form.per_person && '请填写每人限领张数',
    hasExtraAmounts(form) &&
      ((form.extra_full && !form.extra_full_amount) ||
        (form.extra_surprise && !form.extra_surprise_amount)) &&
      '请填写附加优惠的金额',
  ].filter(error => error !== false);
}

function timeErrors(form: MarketingPlanForm, now: Date): string[] {
  if (hasDailyHours(form)) {
    if (!form.daily_start || !form.daily_end) return ['请填写每天的时段'];
    return form.daily_end > form.daily_start ? [] : ['每天的结束时间要晚于开始时间'];
  }
  if (!hasTimes(form)) return [];
  const times = form.times.slice(0, timeCount(form));
  if (times.length < timeCount(form) || !times.every(isTime)) return ['请填写活动时间'];
  const isInOrder = times.every((time, index) => index === 0 || isAfter(time, times[index - 1] as string));
  return [
    hasPassed(times[0] as string, now) && '开始时间已经过去',
    !isInOrder && '结束时间要晚于开始时间',
  ].filter(error => error !== false);
}

function isTime(time: string): boolean {
  return isValidPublishDate(time.slice(0, 10)) && !Number.isNaN(Date.parse(time));
}

/** One that has only days ends with the last of them. */
function isAfter(end: string, start: string): boolean {
  return end > start || (end === start && end.length === 10);
}

/** An activity that begins with a day can still begin today. */
function hasPassed(time: string, now: Date): boolean {
  const isDay = time.length === 10;
  return new Date(isDay ? `${time}T23:59:59` : time.replace(' ', 'T')) < now;
}

function itemErrors(form: MarketingPlanForm, item: MarketingItem): string[] {
  const tiers = tierCount(form);
  const isMissing = (values: (number | null)[]) => values.length < tiers || values.some(value => !value);
  return [
    hasStocks(form, item) && isMissing(item.stocks) && '请填写库存',
    isCoupon(form) && !item.issue_count && '请填写发行张数',
    isPerSku(form, item) && item.skus.length === 0 && '请选择规格',
    ...discountErrors(discountTargets(form, item), tiers),
  ].filter(error => error !== false);
}

/** Names the SKUs, unless all of them have the same error. */
function discountErrors(targets: readonly DiscountTarget[], tiers: number): string[] {
  const errors = targets.map(target => discountError(target, tiers));
  const [first] = errors;
  if (first && errors.every(error => error === first)) return [first];
  return targets.flatMap(({ name }, index) => (errors[index] ? `${name}，${errors[index]}` : []));
}

function discountError(target: DiscountTarget, tiers: number): string | false {
  const { mode, values } = target;
  const price = priceOf(target);
  const filled = values.slice(0, tiers).filter(value => value !== null);
  if (filled.length < tiers) return '请填写优惠';
  if (price === null) return '没有读到售价，请重新选择这个商品';
  return !filled.every(value => isDiscount(price, value, mode)) && '优惠要低于售价';
}

interface DiscountedPrice {
  target: DiscountTarget;
  /** From 0. */
  tier: number;
  value: number;
  /** In yuan. */
  before: number;
  /** In cents. Zero or less when nothing is left. */
  after: number;
}

/**
 * The least that a product can cost with the discount: each of its SKUs, in each tier. The buyer can have the extra reductions
 * on top. Without those that are no discount.
 */
export function discountedPrices(form: MarketingPlanForm, item: MarketingItem): DiscountedPrice[] {
  const extra = extraCents(form);
  return discountTargets(form, item).flatMap(target => {
    const before = priceOf(target);
    if (before === null) return [];
    return target.values.slice(0, tierCount(form)).flatMap((value, tier) => {
      if (value === null || !isDiscount(before, value, target.mode)) return [];
      const after = Number(discountedCents(before, value, target.mode)) - extra;
      return [{ target, tier, value, before, after }];
    });
  });
}

/** A price that is very low may be a typing error, such as the new price where the reduction belongs. */
function lowPrices(form: MarketingPlanForm, item: MarketingItem): string[] {
  const [lowest] = discountedPrices(form, item)
    .filter(
      ({ before, after }) =>
        after * 2 < nearestCents(before) || (before >= LOW_PRICE && yuan(after) < LOW_PRICE),
    )
    .toSorted((one, other) => one.after - other.after);
  if (!lowest) return [];
  const { before, after } = lowest;
  const reduced = extraCents(form) > 0 ? '加上附加优惠，优惠后' : '优惠后';
  return [
    after > 0 ? `原价 ${yuanText(before)}，${reduced}只有 ${yuanText(yuan(after))}` : `${reduced}一分不剩`,
  ];
}

function extraCents(form: MarketingPlanForm): number {
  if (!hasExtraAmounts(form)) return 0;
  const { extra_full, extra_full_amount, extra_surprise, extra_surprise_amount } = form;
  return (
    nearestCents((extra_full && extra_full_amount) || 0) +
    nearestCents((extra_surprise && extra_surprise_amount) || 0)
  );
}
