import { money } from '../contract/money.ts';
import type { Amount, SourcingRow } from '../contract/sourcing/preview.ts';
import { calculate } from '../skus/tables/sop-source-skus/index.ts';

const AMOUNT = /^\d+(?:\.\d{1,6})?$/;

export function isAmount(value: unknown): value is Amount {
  return (typeof value === 'string' || typeof value === 'number') && AMOUNT.test(String(value));
}

/** Fields of a page turn “7.50” into 7.5. Values that are no amounts are all the same. */
export function isSameAmount(one: unknown, other: unknown): boolean {
  const [first, second] = [one, other].map(value => (isAmount(value) ? Number(value) : null));
  return first === second;
}

/** Whether a store can ask this price: above zero, and in whole cents. */
export function isSellingPrice(value: unknown): boolean {
  try {
    return money(value) > 0;
  } catch {
    return false;
  }
}

/** Null when something is missing for it. */
export function sellingPrice({
  cost,
  shipping_fee,
  multiplier,
}: Pick<SourcingRow, 'cost' | 'shipping_fee' | 'multiplier'>): number | null {
  try {
    return calculate(cost, shipping_fee, multiplier);
  } catch {
    return null;
  }
}
