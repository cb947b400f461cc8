/*
 * Computes new prices for many SKUs in whole cents, which avoids the errors of adding fractions of
 * a yuan. A typed text goes through `read` of the chosen change, `changedPrices` applies the
 * amount to SKUs narrowed by `isPriced`, and `isValidPrice` judges each result. Invalid results
 * are returned like the others, so the caller must check them before applying.
 */
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import {
  MOST_CENTS,
  nearestCents,
  percentageOf,
  typedDifference,
  typedPercentage,
} from '../../../contract/money.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';

/** The ways to change many prices at once. `read` reads the typed amount, `newPrice` computes a price in cents. */
export const PRICE_CHANGES = {
  add: {
    label: '按金额调整',
    unit: '元',
    read: typedDifference,
    // Both numbers are cents: 9.99 plus a typed 1.5 is 999 + 150 = 1149.
    newPrice: (cents: number, amount: number) => cents + amount,
  },
  percent: {
    label: '按百分比调整',
    unit: '%',
    read: typedPercentage,
    // The share is rounded before it is added: 10% of 999 cents counts as 100, which gives 1099.
    newPrice: (cents: number, amount: number) => cents + percentageOf(cents, amount),
  },
};
export type PriceChange = keyof typeof PRICE_CHANGES;

export interface ChangedPrice {
  id: string;
  label: string;
  /** The old price in yuan. */
  before: number;
  /**
   * The new price, in cents unlike `before`. It may be zero, negative or too high.
   */
  cents: number;
}

type PricedSku = DraftSku & { price: number };

/**
 * A price of 0 passes, since only the type is tested.
 */
export function isPriced(sku: DraftSku): sku is PricedSku {
  return typeof sku.price === 'number';
}

export function changedPrices(skus: PricedSku[], change: PriceChange, amount: number): ChangedPrice[] {
  // The old price is rounded to cents first, as a stored one may hold parts of a cent: 1.005
  // counts as 101.
  return skus.map(sku => ({
    id: sku.id,
    label: skuLabel(sku),
    before: sku.price,
    cents: PRICE_CHANGES[change].newPrice(nearestCents(sku.price), amount),
  }));
}

export function isValidPrice({ cents }: ChangedPrice): boolean {
  return cents > 0 && cents <= MOST_CENTS;
}
