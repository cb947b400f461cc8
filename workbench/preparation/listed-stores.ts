import type { StoreRecord } from '../../contract/stores.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Services } from './work.ts';

/** All stores that the seller has set up. */
export async function listStores({ invoke }: Services): Promise<StoreRecord[]> {
  const stores = await invoke('stores.list');
  return Array.isArray(stores) ? stores : [];
}

/** Fails when the seller's store table doesn't have the store any more. */
export async function requireListedStore(services: Services, store_id: string): Promise<void> {
  const stores = await listStores(services);
  if (!stores.some(({ record_id }) => record_id === store_id))
    throw refuse('目标店铺已经不在店铺列表中，请重新选择店铺');
}
