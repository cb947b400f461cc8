import { typedNumber } from '../../contract/money.ts';

const COUNT = /^\d{1,9}$/;

/** A stock as the seller types or pastes it. */
export function typedStock(text: string): number {
  return typedCount(text, '库存');
}

/** How many pieces one SKU sells. */
export function typedQuantity(text: string): number {
  return typedPositiveCount(text, '销售数量');
}

/** A count of at least one. `name` says what is counted. */
export function typedPositiveCount(text: string, name: string): number {
  const count = typedCount(text, name);
  if (count === 0) throw new Error(`${name}必须大于0`);
  return count;
}

function typedCount(text: string, name: string): number {
  const typed = text.trim();
  if (typed === '') throw new Error(`请填写${name}`);
  const digits = typedNumber(typed, 'pieces') ?? '';
  if (!COUNT.test(digits)) throw new Error(`${name}“${typed}”有误，请填写整数，最多 9 位`);
  return Number(digits);
}
