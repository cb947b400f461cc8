import { amountText } from '../contract/money.ts';
import type { OfferExtract, OfferSku, OfferTier } from '../contract/sourcing/offers.ts';
import type { SourcingRow } from '../contract/sourcing/preview.ts';
import { isAmount } from './selling-price.ts';

/**
 * What one piece of a SKU costs. A price that the page shows for the whole offer counts only where it can't be that of
 * another SKU.
 */
export function costFor(offer: OfferExtract, sku: OfferSku): Pick<SourcingRow, 'cost' | 'cost_source'> {
  const isOnlySku = offer.skus.length === 1;
  if (!isOnlySku && offer.dropship_price !== null && !hasOwnPrice(sku))
    return { cost: null, cost_source: '全局一件代发报价，未确认逐 SKU 成本' };

  const dropship = sku.dropship_price ?? (isOnlySku ? offer.dropship_price : null);
  if (isCost(dropship)) return { cost: dropship, cost_source: `一件代发价 ¥${amountText(dropship)}` };

  // Where SKUs have prices of their own, the offer's are those of its cheapest one.
  const shared = isOnlySku || !offer.skus.some(hasOwnPrice) ? offer.tiers : [];
  const tier = lowestTier(sku.tiers.length > 0 ? sku.tiers : shared);
  if (tier) return { cost: tier.price, cost_source: `${tier.min} 件起批价 ¥${amountText(tier.price)}` };

  if (isCost(sku.price))
    return { cost: sku.price, cost_source: `1688 页面 SKU 价 ¥${amountText(sku.price)}` };
  return { cost: null, cost_source: '未读到成本' };
}

function hasOwnPrice({ dropship_price, price, tiers }: OfferSku): boolean {
  return dropship_price !== null || price !== null || tiers.length > 0;
}

function lowestTier(tiers: OfferTier[]): OfferTier | undefined {
  return tiers
    .filter(({ min, price }) => Number.isSafeInteger(min) && min > 0 && isCost(price))
    .toSorted((one, other) => one.min - other.min)[0];
}

/** Suppliers who want to be asked for their price show 0. */
function isCost(price: number | null): price is number {
  return isAmount(price) && Number(price) > 0;
}
