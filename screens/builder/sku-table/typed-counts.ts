import { typedNumber } from '../../../contract/money.ts';

const COUNT = /^\d{1,9}$/;

/** A stock as the seller types or pastes it. */
export function typedStock(text: string): number {
  return typedCount(text, '库存');
}

/** How many pieces one SKU sells. */
export function typedQuantity(text: string): number {
  const quantity = typedCount(text, '销售数量');
  if (quantity === 0) throw new Error('销售数量必须大于0');
  return quantity;
}

function typedCount(text: string, name: string): number {
  const typed = text.trim();
  if (typed === '') throw new Error(`请填写${name}`);
  const digits = typedNumber(typed, 'pieces') ?? '';
  if (!COUNT.test(digits)) throw new Error(`${name}“${typed}”有误，请填写整数，最多9位`);
  return Number(digits);
}
