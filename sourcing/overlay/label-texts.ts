/*
 * Turns an offer found in the search into its label: the texts to show, and beside them the plain
 * values by which the filters decide. The price is an estimate that `sellingPrice` makes from the
 * card's list price and shipping fee and the seller's multiplier.
 */
import { amountText } from '../../contract/money.ts';
import type { SearchCard } from '../../contract/sourcing/offers.ts';
import type { Amount } from '../../contract/sourcing/preview.ts';
import { sellingPrice } from '../selling-price.ts';
import type { OfferLabel } from './in-page.ts';

/** What the label of an offer says. */
export function labelOf(
  card: SearchCard,
  { multiplier, isGenerated }: { multiplier: Amount; isGenerated: boolean },
): OfferLabel {
  const { id, url, list_price, shipping_fee, shipping_hours } = card;
  // Suppliers who want to be asked for their price show 0.
  const price = sellingPrice({ cost: list_price || null, shipping_fee, multiplier });
  // What couldn't be read is said to be so, not left out. Only the mark for an existing plan can
  // be missing; its false is filtered out below.
  const facts: (OfferLabel['facts'][number] | false)[] = [
    isGenerated && { text: '已生成', kind: 'generated' },
    { text: card.dropship ? '一件代发' : '代发未读到' },
    price === null ? { text: '估算售价未读到' } : { text: `估算售价 ¥${price.toFixed(2)}`, kind: 'price' },
    { text: shippingText(shipping_fee) },
    { text: card.sales ?? '销量未读到' },
    { text: card.repurchase_rate ?? '回头率未读到' },
    { text: card.origin ?? '发货地未读到' },
    { text: shipping_hours === null ? '时效未读到' : `${shipping_hours}小时发货` },
  ];
  // The filters get the numbers, not the texts, and null stays null. For `dropship`, unread counts
  // as no.
  return {
    id,
    link: url,
    facts: facts.filter(fact => fact !== false),
    dropship: card.dropship === true,
    estimated_price: price,
    shipping_hours,
  };
}

function shippingText(fee: number | null): string {
  // Null is an unknown fee, 0 is free shipping, so the two mustn't be treated alike.
  if (fee === null) return '运费未读到';
  // A fee of 5 is shown as ¥5, one of 4.5 as ¥4.50.
  return fee === 0 ? '包邮' : `运费 ¥${Number.isInteger(fee) ? fee : amountText(fee)}`;
}
