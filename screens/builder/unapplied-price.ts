import { message } from 'antd';

/** Marks a field that changes the prices of many SKUs while they don't have what was typed. Its value says how to go on. */
export const UNAPPLIED_PRICE = 'data-unapplied-price';

/**
 * Whether all typed price changes are applied. Otherwise the seller would publish the old prices: they are led to the field,
 * and what they wanted to do must not run.
 */
export function arePricesApplied(): boolean {
  const field = document.querySelector<HTMLElement>(`[${UNAPPLIED_PRICE}]`);
  if (!field) return true;
  field.focus();
  void message.error({ key: UNAPPLIED_PRICE, content: field.getAttribute(UNAPPLIED_PRICE) });
  return false;
}
