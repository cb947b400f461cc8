import { yuanText } from '../../../contract/money.ts';
import type { SnapshotOffer } from '../../../contract/rounds/published-round.ts';

/** For what a SKU is sold. The stores are only named when they don't all have the same price and stock. */
export function offerTexts(offers: readonly SnapshotOffer[]): string[] {
  return offers.map(({ stores, price, stock }) => {
    const offer = `${price === null ? '没有价格' : yuanText(price)} · 库存 ${stock}`;
    return offers.length > 1 ? `${stores.join('、')}：${offer}` : offer;
  });
}
