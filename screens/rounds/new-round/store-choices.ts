import { MAX_ROUND_STORES } from '../../../contract/limits.ts';
import type { RoundStore } from '../../../contract/rounds/publishing.ts';
import type { MultiLinkRound } from '../../../contract/rounds/state.ts';

/** A store that the product is for. */
export interface TaskStore extends RoundStore {
  /** It has the product already. */
  published: boolean;
}

export interface StoreChoice extends TaskStore {
  /** An earlier round was made for it. */
  has_round: boolean;
}

/** The stores of a product, and what they have of it already. */
export function storeChoices(
  taskStores: readonly TaskStore[],
  rounds: readonly MultiLinkRound[],
): StoreChoice[] {
  const covered = new Set(rounds.flatMap(({ stores }) => stores));
  const publishedIn = new Set(rounds.flatMap(({ published_store_ids }) => published_store_ids));
  const stores = new Map(taskStores.map(store => [store.store_record_id, store]));
  stores.delete('');
  return [...stores.values()].map(store => {
    const published = store.published || publishedIn.has(store.store_record_id);
    return { ...store, published, has_round: !published && covered.has(store.store_record_id) };
  });
}

/** A store that has something of the product already is only chosen by the seller. */
export function isFree({ published, has_round }: StoreChoice): boolean {
  return !published && !has_round;
}

export function freeStores(stores: readonly StoreChoice[]): string[] {
  return stores
    .filter(isFree)
    .slice(0, MAX_ROUND_STORES)
    .map(({ store_record_id }) => store_record_id);
}
