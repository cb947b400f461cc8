import { useMemo } from 'react';
import { storeLabel } from '../../contract/stores.ts';
import { useStores } from '../kit/use-stores.ts';

/** Names the stores of a listing, which knows only the ids of their records. */
export function useStoreNames(): (id: string) => string {
  const { stores, failure } = useStores();
  return useMemo(() => {
    const names = new Map(stores?.map(store => [store.record_id, storeLabel(store)]));
    const unknown = failure ? '没能读到店铺名称' : '正在读取店铺名称…';
    return id => names.get(id) || (stores ? '已删除的店铺' : unknown);
  }, [stores, failure]);
}
