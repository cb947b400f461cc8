import { type DraftForm, type DraftSku, storeOffer } from '../../contract/drafts.ts';
import type { SnapshotOffer } from '../../contract/rounds/snapshot.ts';
import { shortStoreName } from '../../contract/stores.ts';
import type { Records } from '../database.ts';
import { readStore } from '../stores.ts';
import type { StoredRound } from './records.ts';

/** What the seller calls these stores, by their ids. */
export function storeNames(ids: readonly string[], records: Records): Map<string, string> {
  const nameOf = (id: string) => {
    const store = readStore(records, id);
    return (store && shortStoreName(store)) || '已移除的店铺';
  };
  return new Map(ids.map(id => [id, nameOf(id)]));
}

/** A store can have a price or a stock of its own. */
export function offersOf(
  sku: Pick<DraftSku, 'id' | 'price' | 'stock'>,
  form: DraftForm,
  stores: ReadonlyMap<string, string>,
): SnapshotOffer[] {
  const offers = Map.groupBy(stores.keys(), store => {
    const { price, stock } = storeOffer(sku, form, store);
    return `${price} ${stock}`;
  });
  return [...offers.values()].map(([store = '', ...others]) => ({
    stores: [store, ...others].map(id => stores.get(id) ?? ''),
    ...storeOffer(sku, form, store),
  }));
}

/** The lowest and the highest price in each store. All links of a round have the same ones. */
export function pricesOf(
  { store_record_ids }: Pick<StoredRound, 'store_record_ids'>,
  form: DraftForm = {},
): Record<string, number[]> {
  const { skus = [] } = form;
  const pricesIn = (store: string) => {
    const prices = skus.flatMap(sku => storeOffer(sku, form, store).price ?? []);
    return prices.length > 0 ? [Math.min(...prices), Math.max(...prices)] : [];
  };
  return Object.fromEntries(store_record_ids.map(store => [store, pricesIn(store)]));
}
