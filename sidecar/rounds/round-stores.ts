import { MAX_ROUND_STORES } from '../../contract/limits.ts';
import { type DraftForm, type DraftSku, storeOffer } from '../../contract/listings/drafts.ts';
import { asList } from '../../contract/payload.ts';
import type { SnapshotOffer } from '../../contract/rounds/published-round.ts';
import type { RoundStore } from '../../contract/rounds/publishing.ts';
import { normalizeStoreCode, storeCode, storeName } from '../../contract/stores.ts';
import type { Records } from '../database.ts';
import { refuse } from '../refusal.ts';
import { readStores } from '../stores.ts';
import { readTasks } from '../tasks/task-records.ts';
import type { StoredRound } from './records.ts';

export function storeOf(store_record_id: string, records: Records): RoundStore {
  const store = readStores(records).find(({ record_id }) => record_id === store_record_id);
  if (store) return { store_record_id, code: storeCode(store), store_name: storeName(store) };
  // It was removed since. The seller may still have to look there for an unclear result.
  const { code = '', platform_name = '' } =
    readTasks(records).find(task => task.store_record_id === store_record_id)?.store ?? {};
  return { store_record_id, code: normalizeStoreCode(code), store_name: platform_name || '已移除的店铺' };
}

/** What the seller calls these stores in short, by their ids. */
export function storeNames(ids: readonly string[], records: Records): Map<string, string> {
  const stores = ids.map(id => storeOf(id, records));
  return new Map(
    stores.map(({ store_record_id, code, store_name }) => [store_record_id, code || store_name]),
  );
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

/** One to five different stores. */
export function storesOf(payload: object): string[] {
  const stores = asList(Object(payload).store_record_ids);
  const isFew = stores.length >= 1 && stores.length <= MAX_ROUND_STORES;
  if (!isFew || new Set(stores).size < stores.length || !stores.every(id => typeof id === 'string' && id))
    throw refuse('目标店铺必须是1至5个不重复店铺', 'invalid_stores');
  return stores as string[];
}
