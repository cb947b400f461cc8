/** Marks the field for one price for all SKUs while its price isn't applied. */
export const UNAPPLIED_PRICE = 'data-unapplied-price';

/** Fails when the seller has typed a price for all SKUs and not applied it. They would publish the old prices. */
export function requireAppliedPrice(): void {
  if (document.querySelector(`[${UNAPPLIED_PRICE}]`))
    throw new Error('批量价格还没有应用。请点“应用到全部”，或清空这个价格');
}
