import type { DraftForm } from '../../../contract/listings/drafts.ts';
import type { PricingRule } from '../../../contract/skus/skus-from-tables.ts';

/** Where prices come from that the seller has typed. */
export const TYPED_PRICES = '手动填写';

/**
 * The pricing of a product after the seller has typed prices. Without a source table, no rule could give it any, and the
 * typed ones would be lost. As soon as every SKU has its price, the seller has confirmed them by typing them. With a source
 * table, they haven't typed the others.
 */
export function pricingAfter(
  pricing: PricingRule | undefined,
  before: DraftForm,
  { skus = [] }: DraftForm,
  hasSource: boolean,
): PricingRule | undefined {
  const known = new Map(before.skus?.map(({ id, price }) => [id, price]));
  const isTyped = skus.some(({ id, price }) => price && price !== known.get(id));
  const isDirect = pricing?.mode === 'direct';
  if (!pricing || !isTyped || hasSource || (isDirect && pricing.confirmed)) return pricing;
  const source = (isDirect && pricing.source) || TYPED_PRICES;
  return { ...pricing, mode: 'direct', confirmed: skus.every(({ price }) => price), source };
}
