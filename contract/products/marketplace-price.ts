import { typedPrice } from '../money.ts';
import { asText } from '../payload.ts';
import type { GoodsSku } from './marketplace-product.ts';

/** The price of a SKU, in yuan. Null when its page doesn't name exactly one, but "9.9-12" or "面议". */
export function priceOf({ groupPrice }: GoodsSku): number | null {
  try {
    return typedPrice(asText(groupPrice));
  } catch {
    return null;
  }
}
